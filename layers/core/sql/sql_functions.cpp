// SQL functions and collations that make SQLite's case handling work for all of Unicode.
#include <sqlite3.h>
#include <unicode/stringoptions.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "core/sql/sql.h"
#include "framework/text/lower_case.h"
#include "framework/text/upper_case.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn {
namespace {

constexpr char upperAscii(char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; }
constexpr char lowerAscii(char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; }
constexpr bool isAscii(char c) { return static_cast<unsigned char>(c) < 0x80; }

icu::UnicodeString wide(std::string_view text) {
  return icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
}

template <char (*Ascii)(char), std::u16string (*Full)(std::u16string_view)>
void changeCase(sqlite3_context* context, int, sqlite3_value** values) {
  const auto* characters = reinterpret_cast<const char*>(sqlite3_value_text(values[0]));
  if (!characters) return;  // null stays null
  const std::string_view text(characters, sqlite3_value_bytes(values[0]));
  const HRESULT result = guard([&] {
    std::string changed;
    if (std::ranges::all_of(text, isAscii)) {
      changed.resize(text.size());
      std::ranges::transform(text, changed.begin(), Ascii);
    } else {
      changed = toUtf8(Full(toUtf16(text)));
    }
    sqlite3_result_text64(context, changed.data(), changed.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  });
  if (failed(result)) sqlite3_result_error_nomem(context);
}

// --- LIKE ----------------------------------------------------------------------------------------

// Translates a pattern of LIKE to one of GLOB, which is case-sensitive. The escape character may be missing.
template <class Char>
std::basic_string<Char> globOf(std::basic_string_view<Char> pattern, std::basic_string_view<Char> escape = {}) {
  std::basic_string<Char> glob;
  while (!pattern.empty()) {
    const bool isEscaped = !escape.empty() && pattern.starts_with(escape);
    if (isEscaped) pattern.remove_prefix(escape.size());
    if (pattern.empty()) return glob += '[';  // like LIKE, GLOB then matches nothing
    const Char c = pattern[0];
    pattern.remove_prefix(1);
    if (c == '*' || c == '?' || c == '[') {
      glob.append({'[', c, ']'});
    } else {
      glob += isEscaped ? c : c == '%' ? Char('*') : c == '_' ? Char('?') : c;
    }
  }
  return glob;
}

// The operator REGEXP, which stands for a LIKE whose pattern is computed or has an escape character. withFileFunctions
// marks these patterns, because the SQL of clients and the views of other programs may contain a real REGEXP.
constexpr char kPatternMark = '\1';
void isLike(sqlite3_context* context, int count, sqlite3_value** values) {
  const bool isBlob = sqlite3_value_type(values[1]) == SQLITE_BLOB;  // reading the text changes the type
  std::string_view texts[3];
  for (int i = 0; i < count; ++i) {
    const auto* characters = reinterpret_cast<const char*>(sqlite3_value_text(values[i]));
    if (!characters) return;  // null, or too little memory, which SQLite notices itself
    texts[i] = {characters, static_cast<size_t>(sqlite3_value_bytes(values[i]))};
  }
  if (!texts[0].starts_with(kPatternMark)) return sqlite3_result_error(context, "REGEXP is not supported.", -1);
  if (isBlob) return sqlite3_result_int(context, 0);  // like GLOB, which replaces other LIKEs
  texts[0].remove_prefix(1);
  const HRESULT result = guard([&] {
    if (count == 3 && toUtf16(texts[2]).size() != 1)
      return sqlite3_result_error(context, "ESCAPE expression must be a single character", -1);
    sqlite3_result_int(context, !sqlite3_strglob(globOf(texts[0], texts[2]).c_str(), texts[1].data()));
  });
  if (failed(result)) sqlite3_result_error_nomem(context);
}

// Returns the position after the pattern that begins at `at`. It reaches up to a comparison or a keyword, because all
// other operators precede LIKE.
size_t endOfPattern(const std::vector<SqlToken>& tokens, size_t at) {
  bool hasValue = false;  // whether an operator or the end follows
  for (int depth = 0; tokens[at].kind != SqlToken::End; ++at) {
    const SqlToken& token = tokens[at];
    const bool closes = token.isSymbol(u')') || (depth && token.isWord(u"END"));
    const bool collates = token.isWord(u"COLLATE");
    const bool compares = token.isSymbol(u'=') || token.isSymbol(u'<') || token.isSymbol(u'>') || token.isSymbol(u'!');
    if (!depth && (closes || token.isSymbol(u',') || (hasValue && (compares || (token.isName() && !collates))))) break;
    depth += token.isSymbol(u'(') + token.isWord(u"CASE") - closes;
    hasValue = closes || (token.kind != SqlToken::Symbol && !collates);
  }
  return at;
}

// -------------------------------------------------------------------------------------------------

int compareExactly(void*, int sizeA, const void* a, int sizeB, const void* b) {
  return std::string_view(static_cast<const char*>(a), sizeA)
      .compare(std::string_view(static_cast<const char*>(b), sizeB));
}

// Must order strings as MerivalUtil::CompareFoldCase does.
int compareFoldCase(void* connection, int sizeA, const void* dataA, int sizeB, const void* dataB) {
  const std::string_view a(static_cast<const char*>(dataA), sizeA);
  const std::string_view b(static_cast<const char*>(dataB), sizeB);
  if (a == b) return 0;  // every match of a key ends here, without folding
  const size_t shared = std::min(a.size(), b.size());
  size_t i = 0;
  for (; i < shared && isAscii(a[i]) && isAscii(b[i]); ++i)
    if (const int difference = lowerAscii(a[i]) - lowerAscii(b[i])) return difference;
  if (i == shared) return static_cast<int>(a.size() > b.size()) - static_cast<int>(a.size() < b.size());
  const icu::UnicodeString wideA = wide(a.substr(i)), wideB = wide(b.substr(i));
  // A collation cannot report that memory has run out.
  if (wideA.isBogus() || wideB.isBogus()) sqlite3_interrupt(static_cast<sqlite3*>(connection));
  return wideA.caseCompare(wideB, U_COMPARE_CODE_POINT_ORDER);
}

// -------------------------------------------------------------------------------------------------

// Not SQLITE_DIRECTONLY: a file whose schema uses REGEXP, such as in a CHECK, could not be opened.
constexpr int kText = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;

bool registerCaseFunctions(sqlite3* connection, const char* upper, const char* lower) noexcept {
  return sqlite3_create_function_v2(connection, upper, 1, kText, nullptr, changeCase<upperAscii, MakeUpper>, nullptr,
                                    nullptr, nullptr) == SQLITE_OK &&
         sqlite3_create_function_v2(connection, lower, 1, kText, nullptr, changeCase<lowerAscii, MakeLower>, nullptr,
                                    nullptr, nullptr) == SQLITE_OK;
}

bool configure(sqlite3* connection) noexcept {
  return sqlite3_create_collation(connection, "CASE", SQLITE_UTF8, nullptr, compareExactly) == SQLITE_OK &&
         sqlite3_create_collation(connection, "ICUFOLDCASE", SQLITE_UTF8, connection, compareFoldCase) == SQLITE_OK &&
         // If SQLite is built with fts3_tokenizer, a clause could use it to pass the address of code to run.
         sqlite3_db_config(connection, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr) == SQLITE_OK &&
         sqlite3_db_config(connection, SQLITE_DBCONFIG_DQS_DML, 0, nullptr) == SQLITE_OK &&
         sqlite3_db_config(connection, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr) == SQLITE_OK;
}

}  // namespace

HRESULT registerSqlFunctions(sqlite3* connection) noexcept {
  const bool done = configure(connection) && registerCaseFunctions(connection, "upper", "lower") &&
                    sqlite3_exec(connection, "PRAGMA case_sensitive_like = ON", nullptr, nullptr, nullptr) == SQLITE_OK;
  return done ? S_OK : E_OUTOFMEMORY;  // nothing else can go wrong
}

HRESULT registerFileFunctions(sqlite3* connection) noexcept {
  bool done = configure(connection) && registerCaseFunctions(connection, "vorn_upper", "vorn_lower");
  for (const int count : {2, 3})
    done = done && sqlite3_create_function_v2(connection, "regexp", count, kText, nullptr, isLike, nullptr, nullptr,
                                              nullptr) == SQLITE_OK;
  return done ? S_OK : E_OUTOFMEMORY;
}

std::u16string withFileFunctions(std::u16string_view sql) {
  const std::vector<SqlToken> tokens = tokensInSql(sql);
  std::u16string result;
  const char16_t* copied = sql.data();
  const auto replace = [&](const SqlToken& token, std::u16string_view text) {
    result.append(copied, token.text.data()).append(text);
    copied = token.text.data() + token.text.size();
  };
  std::vector<size_t> ends;  // of the patterns that contain the token
  for (size_t i = 0; tokens[i].kind != SqlToken::End; ++i) {
    const SqlToken &token = tokens[i], &next = tokens[i + 1];
    for (; !ends.empty() && ends.back() == i; ends.pop_back())
      replace({SqlToken::Symbol, token.text.substr(0, 0)}, u")");
    if (next.isSymbol(u'(') && (token.isWord(u"UPPER") || token.isWord(u"LOWER")))
      replace(token, token.isWord(u"UPPER") ? u"vorn_upper" : u"vorn_lower");
    if (!token.isWord(u"LIKE")) continue;
    // With a constant pattern, GLOB can use an index.
    const size_t end = endOfPattern(tokens, i + 1);
    const bool isConstant = next.kind == SqlToken::Text && end == i + 2 && !tokens[end].isWord(u"ESCAPE");
    replace(token, isConstant ? u"GLOB" : u"REGEXP '\1' || (");
    if (isConstant)
      replace(next, globOf(next.text));
    else
      ends.push_back(end);
  }
  return result.append(copied, sql.data() + sql.size()).append(ends.size(), u')');
}

}  // namespace vorn
