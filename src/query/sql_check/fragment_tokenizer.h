// The tokenizer of SQLCheck. Its rules belong to no particular database, and clients depend on which fragments they
// accept, so it cannot be replaced by SqlTokenizer, which follows SQLite.
#pragma once

#include <cstdint>
#include <string_view>

namespace vorn {

struct FragmentToken {
  enum Kind : uint8_t { End, Operator, Number, String, Word, QuotedName, Separator, Comment, Invalid };
  Kind kind = End;
  std::u16string_view text;  // as written, including quotes
};

class FragmentTokenizer {
 public:
  explicit FragmentTokenizer(std::u16string_view fragment) noexcept : rest_(fragment) {}
  // After a Comment or an Invalid token, the tokens that follow have no meaning.
  FragmentToken next() noexcept;

 private:
  char16_t at(size_t index) const noexcept { return index < rest_.size() ? rest_[index] : u'\0'; }
  bool isDigitAt(size_t index) const noexcept { return at(index) >= u'0' && at(index) <= u'9'; }
  FragmentToken take(FragmentToken::Kind kind, size_t length) noexcept;
  FragmentToken takeThrough(char16_t closing, FragmentToken::Kind kind) noexcept;
  FragmentToken takeString() noexcept;
  FragmentToken takeNumber() noexcept;
  FragmentToken takeWord() noexcept;

  std::u16string_view rest_;
};

}  // namespace vorn
