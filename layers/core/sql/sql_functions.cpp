// SQL functions and collations that make SQLite's case handling work for all of Unicode.
#include <sqlite3.h>
#include <unicode/stringoptions.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <string_view>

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

}  // namespace

HRESULT registerSqlFunctions(sqlite3* connection) noexcept {
  constexpr int kText = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  const bool done =
      sqlite3_create_function_v2(connection, "upper", 1, kText, nullptr, changeCase<upperAscii, MakeUpper>, nullptr,
                                 nullptr, nullptr) == SQLITE_OK &&
      sqlite3_create_function_v2(connection, "lower", 1, kText, nullptr, changeCase<lowerAscii, MakeLower>, nullptr,
                                 nullptr, nullptr) == SQLITE_OK &&
      sqlite3_create_collation(connection, "CASE", SQLITE_UTF8, nullptr, compareExactly) == SQLITE_OK &&
      sqlite3_create_collation(connection, "ICUFOLDCASE", SQLITE_UTF8, connection, compareFoldCase) == SQLITE_OK &&
      // If SQLite is built with fts3_tokenizer, a clause could use it to pass the address of code to run.
      sqlite3_db_config(connection, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr) == SQLITE_OK &&
      sqlite3_db_config(connection, SQLITE_DBCONFIG_DQS_DML, 0, nullptr) == SQLITE_OK &&
      sqlite3_db_config(connection, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr) == SQLITE_OK &&
      sqlite3_exec(connection, "PRAGMA case_sensitive_like = ON", nullptr, nullptr, nullptr) == SQLITE_OK;
  return done ? S_OK : E_OUTOFMEMORY;  // nothing else can go wrong
}

}  // namespace vorn
