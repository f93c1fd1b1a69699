// SQL generation and reserved words.
#include "core/sql/sql.h"

#include <sqlite3.h>

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

#include "core/sql/new_names.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// Each quote inside the text is copied and then doubled, so a"b becomes "a""b".
std::u16string quoted(std::u16string_view text, char16_t quote) {
  std::u16string result;
  result.reserve(text.size() + 2);
  result += quote;
  for (size_t at; (at = text.find(quote)) != text.npos; text.remove_prefix(at + 1))
    result.append(text.substr(0, at + 1)) += quote;
  result.append(text) += quote;
  return result;
}

bool isDatabaseWord(std::u16string_view word) {
  // Narrowing drops the high byte, so U+0141 followed by S would read as AS. The ASCII test below
  // rejects such words before SQLite is asked.
  const std::string ascii(word.begin(), word.end());
  return std::ranges::all_of(word, [](char16_t c) { return c < 0x80; }) &&
         sqlite3_keyword_check(ascii.data(), static_cast<int>(ascii.size()));
}

}  // namespace

// The list is built on the first call and kept until the program ends, so the returned span stays
// valid.
std::span<const std::u16string> SqlParse::GetKeywords() {
  static const std::vector<std::u16string> words = [] {
    std::vector<std::u16string> all;
    for (int i = 0; i < sqlite3_keyword_count(); ++i) {
      const char* word;
      int length;
      // SQLite does not terminate these names with a NUL, so the length must be used.
      if (sqlite3_keyword_name(i, &word, &length) == SQLITE_OK) all.emplace_back(word, word + length);
    }
    return all;
  }();
  return words;
}

std::u16string_view SqlParse::GetInvalidCharacters() noexcept { return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:; \n\r"; }
std::u16string_view SqlParse::GetInvalidStartingCharacters() noexcept {
  return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:; _0123456789";
}

// Checks the name token by token as name, dot, name, and quotes only the parts that are keywords:
// Trees.order becomes Trees."order". Anything that does not fit this pattern is quoted as a whole.
std::u16string sqlName(std::u16string_view name) {
  if (name.empty() || name.find(u'\0') != name.npos) throw Failure(error::InvalidName);
  std::u16string result;
  size_t length = 0;  // of the tokens, which are without the blanks around them
  SqlTokenizer tokenizer(name);
  for (SqlToken token = tokenizer.next(); token.isName(); token = tokenizer.next()) {
    result += token.kind == SqlToken::Word && isDatabaseWord(token.text) ? quoted(token.text, u'"') : token.text;
    length += token.text.size();
    token = tokenizer.next();
    // The lengths differ if the tokenizer has skipped blanks. "Height " has 7 characters but its
    // token has 6, so the whole name is quoted and keeps its blank.
    if (token.kind == SqlToken::End && length == name.size()) return result;
    if (token.text != u".") break;
    result += u'.';
    ++length;
  }
  return quoted(name, u'"');  // not a valid plain or qualified identifier
}

NameFault faultOfNewName(std::u16string_view name) {
  const auto inside = [&](std::u16string_view characters) {
    return name.find_first_of(characters) != std::u16string_view::npos;
  };
  // The empty name is tested first, because name[0] is read below. The extra characters need an
  // explicit length, since the last of them is NUL.
  if (name.empty() || inside(SqlParse::GetInvalidCharacters()) || inside({u".\"\0", 3}) ||
      SqlParse::GetInvalidStartingCharacters().find(name[0]) != std::u16string_view::npos)
    return NameFault::InvalidCharacter;
  // Only a keyword can still make sqlName add quotes here, because the invalid characters are
  // already excluded.
  return sqlName(name) == name ? NameFault::None : NameFault::Keyword;
}

// A literal of a, NUL and b becomes ('a'||char(0)||'b'). The parentheses keep it a single operand
// beside other operators.
std::u16string sqlLiteral(std::u16string_view written) {
  if (written.find(u'\0') == written.npos) return std::u16string(written);
  std::u16string result = u"(";
  for (const char16_t c : written) {
    if (c)
      result += c;
    else
      result += u"'||char(0)||'";
  }
  return result += u')';
}
std::u16string sqlText(std::u16string_view text) { return sqlLiteral(quoted(text, u'\'')); }

void addToSqlList(std::u16string& list, std::u16string_view item) {
  if (!list.empty()) list += u',';
  list += item;
}

void addToSqlList(std::string& list, std::string_view item) {
  if (!list.empty()) list += ',';
  list += item;
}

// The parentheses preserve precedence: a OR b combined with c gives (a OR b) AND (c). If one
// clause is blank, the other is returned as written, without being parsed.
std::u16string bothClauses(std::u16string_view first, std::u16string_view second) {
  if (isBlankClause(first)) return std::u16string(second);
  if (isBlankClause(second)) return std::u16string(first);
  std::u16string both = u"(";
  both += SqlClause(first).print();
  both += u") AND (";
  both += SqlClause(second).print();
  return both += u")";
}

std::u16string SqlFormatHelper::Format(std::u16string_view clause) const {
  // Names in the map count as columns even if they are TRUE or FALSE, so that they can be replaced
  // too.
  const SqlClause read(clause, [&](std::u16string_view name) { return names_.contains(std::u16string(name)); });
  return read.print([&](size_t column) -> std::u16string {
    // Look up the fully qualified name first, then drop one qualifier at a time.
    const std::u16string& name = read.columns()[column];
    SqlTokenizer parts(name);
    for (size_t start = 0;;) {
      // For main.Trees.Height, this tries the whole name, then Trees.Height, then Height. The
      // qualifiers dropped before the match are put back in front of the new name.
      const auto known = names_.find(withoutSqlQuotes(std::u16string_view(name).substr(start)));
      if (known != names_.end()) return name.substr(0, start) + sqlName(known->second);
      // The added 1 is for the separator. It is a single character, and no blanks surround it,
      // because readName joins only the tokens.
      start += parts.next().text.size() + 1;
      // An empty result makes print leave the column as it is written.
      if (parts.next().kind == SqlToken::End) return {};
    }
  });
}

HRESULT MerivalUtil::TranslateClause(std::u16string_view clause, std::u16string& translated,
                                     std::vector<std::u16string>* columns) noexcept {
  return guard([&] {
    const SqlClause read(clause);
    translated = read.print();
    if (columns) *columns = read.columns();
  });
}

// Both names stay empty if the table is not a feature class, and ReplaceSpecialFields then skips
// them.
MerivalUtil::SpecialFields MerivalUtil::GetSpecialFields(ITable* table) {
  SpecialFields fields;
  const auto featureClass = query<IFeatureClass>(table);
  if (!featureClass) return fields;
  const auto name = [&](auto getter) {
    Ref<IField> field;
    BString text;
    if (hasValue((featureClass.get()->*getter)(field.out())) && field) check(field->get_Name(text.out()));
    return text.str();
  };
  fields.area = name(&IFeatureClass::get_AreaField);
  fields.length = name(&IFeatureClass::get_LengthField);
  return fields;
}

// Works in both directions. With `byPlainNames`, Shape.area > 5 becomes SHAPE_AREA_FIELD > 5;
// without it, the plain name is turned back. If the table has neither field, the clause is
// returned without being parsed.
std::u16string MerivalUtil::ReplaceSpecialFields(std::u16string_view clause, const SpecialFields& fields,
                                                 bool byPlainNames) {
  SqlFormatHelper helper;
  for (const auto& [name, plain] : {std::pair{std::u16string_view(fields.area), std::u16string_view(SAFEAREAFIELD)},
                                    {fields.length, SAFELENGTHFIELD}})
    if (!name.empty()) byPlainNames ? helper.AddName(name, plain) : helper.AddName(plain, name);
  return helper.IsEmpty() ? std::u16string(clause) : helper.Format(clause);
}

}  // namespace vorn
