/*
 * Splits a text into tokens, one for each call of `next`, by cutting them off the front of
 * `rest_`. The first characters decide the kind, and the order of the tests matters. The scanning
 * loops stop where `at` gives zero.
 */
#include "query/sql_check/fragment_tokenizer.h"

#include <unicode/uchar.h>

namespace vorn {
namespace {

bool isAmong(char16_t character, std::u16string_view characters) noexcept {
  return characters.find(character) != characters.npos;
}

}  // namespace

FragmentToken FragmentTokenizer::next() noexcept {
  using enum FragmentToken::Kind;
  while (u_isUWhiteSpace(at(0))) rest_.remove_prefix(1);
  if (rest_.empty()) return {};
  // Numbers are tested before operators, so ".5" is one number while a lone "." is an operator.
  if (isDigitAt(0) || (at(0) == u'.' && isDigitAt(1))) return takeNumber();
  // Only the two characters that open the comment are taken. What follows them is split like other
  // text.
  if (rest_.starts_with(u"--") || rest_.starts_with(u"/*")) return take(Comment, 2);
  // Pairs come before single characters, or "<=" would be split in two and "||" would be invalid.
  for (const char16_t* pair : {u"<=", u"<>", u">=", u"||"})
    if (rest_.starts_with(pair)) return take(Operator, 2);
  if (isAmong(at(0), u"()*+,=?-/.<>")) return take(Operator, 1);
  if (isAmong(at(0), u"!#%&@[]^`}~|")) return take(Invalid, 1);
  switch (at(0)) {
    case u'\0':
      return take(Invalid, 1);
    case u';':
      return take(Separator, 1);
    case u'{':
      return takeThrough(u'}', Comment);
    case u'"':
      return takeThrough(u'"', at(1) == u'"' ? Invalid : QuotedName);
    case u'\'':
      return takeString();
    default:
      return takeWord();
  }
}

FragmentToken FragmentTokenizer::take(FragmentToken::Kind kind, size_t length) noexcept {
  // `substr` stops at the end of the text, so a length that goes past it, as for an unclosed
  // quote, takes what is left.
  const FragmentToken token{kind, rest_.substr(0, length)};
  rest_.remove_prefix(token.text.size());
  return token;
}

FragmentToken FragmentTokenizer::takeThrough(char16_t closing, FragmentToken::Kind kind) noexcept {
  size_t end = 1;
  while (at(end) && at(end) != closing) ++end;
  return take(at(end) ? kind : FragmentToken::Invalid, end + 1);
}

// Two quotes in a row stand for one.
FragmentToken FragmentTokenizer::takeString() noexcept {
  // In 'a''b' the scan steps over both quotes at 2 and 3, and stops at the closing one at 5.
  size_t end = 1;
  while (at(end) && (at(end) != u'\'' || at(end + 1) == u'\'')) end += at(end) == u'\'' ? 2 : 1;
  return take(at(end) ? FragmentToken::String : FragmentToken::Invalid, end + 1);
}

FragmentToken FragmentTokenizer::takeNumber() noexcept {
  size_t end = 0;
  // A second point ends the token as invalid: "1.2.3" gives "1.2." first.
  for (int points = 0; isDigitAt(end) || at(end) == u'.'; ++end)
    if (at(end) == u'.' && ++points > 1) return take(FragmentToken::Invalid, end + 1);
  if (isAmong(at(end), u"DEde")) {
    // The letter belongs to the number only if a digit follows it or its sign. "1e5" is one
    // number, but "1e" gives the number "1" and then a word.
    const size_t exponent = end + (isAmong(at(end + 1), u"+-") ? 2 : 1);
    if (isDigitAt(exponent))
      for (end = exponent; isDigitAt(end);) ++end;
  }
  return take(FragmentToken::Number, end);
}

FragmentToken FragmentTokenizer::takeWord() noexcept {
  // The first character is taken untested, since `next` has ruled out the others. Some characters
  // that are invalid at the start are kept inside a word, as in "a#b".
  size_t end = 1;
  while (at(end) && !u_isUWhiteSpace(at(end)) && !isAmong(at(end), u"\"'()*+,-./;<=>?|")) ++end;
  return take(FragmentToken::Word, end);
}

}  // namespace vorn
