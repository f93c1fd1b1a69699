/*
 * Turns a folder and an open workspace into lines of text, so that two states can be compared line
 * by line. contentOf goes beneath the interfaces: it walks the folder and has addTables dump each
 * SQLite database, while other files add their bytes. shownBy goes through the interfaces, where
 * addDatasets descends from dataset to dataset and calls addTable for those with rows.
 * hideRandomValues and hideNumbers then rewrite such lines in place, and both sort again because
 * replaced text changes the order.
 */
#include "failures/content.h"

#include <cctype>
#include <set>
#include <span>

#include "datasets/listed.h"
#include "platform/system/locale.h"
#include "support/file_content.h"

namespace vorn::failures {
namespace {

using namespace stored;

std::string inQuotes(const std::string& name) { return '"' + name + '"'; }

// GEOS repeats its work in another way if it lacks memory, and a ring then begins at another of the same vertices.
std::string withSortedVertices(const std::string& shape) {
  // A vertex is two doubles, 16 bytes. The remainder of the size is what stands before the
  // vertices: of 93 bytes, 93 % 16 = 13 stay in front, and 80 bytes are five vertices.
  constexpr size_t kVertex = 2 * sizeof(double);
  const size_t start = shape.size() % kVertex;
  std::set<std::string> vertices;  // the vertices end the shape, and the first one of a ring stands there twice
  for (size_t at = start; at < shape.size(); at += kVertex) vertices.insert(shape.substr(at, kVertex));
  std::string sorted = shape.substr(0, start);
  // The set orders vertices by their bytes, not by their coordinates. That is enough here, since
  // the result is only compared and never read as a shape.
  for (const std::string& vertex : vertices) sorted += vertex;
  return sorted;
}

void addTables(const std::string& path, Lines& lines) {
  // Only the name of the file goes into the lines, so copies in different folders give equal
  // lines.
  const std::string file = std::filesystem::path(path).filename().string() + ' ';
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
  const auto eachRow = [&](const std::string& sql, const auto& take) {
    sqlite3_stmt* statement = nullptr;
    int result = sqlite3_prepare_v2(database, sql.c_str(), -1, &statement, nullptr);
    if (result == SQLITE_OK)
      while ((result = sqlite3_step(statement)) == SQLITE_ROW) take(statement);
    // If the statement can't be prepared, the loop is skipped and the error code stays in
    // `result`, so this check covers both preparing and stepping.
    EXPECT_EQ(result, SQLITE_DONE) << sql << ": " << sqlite3_errmsg(database);
    sqlite3_finalize(statement);
  };
  const auto select = [&](const std::string& what, const std::string& sql) {
    eachRow(sql, [&](sqlite3_stmt* statement) {
      // The reference stays valid because nothing else is added to `lines` until the row is
      // complete.
      std::string& line = lines.emplace_back(file + what);
      for (int column = 0; column < sqlite3_column_count(statement); ++column) {
        // SQLite turns numbers into text here, so the integer 12 reads "12". The size must be
        // asked after this call, since the conversion can change it. NULL gives a null pointer,
        // which becomes an empty string.
        const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, column));
        const std::string value(bytes ? bytes : "", bytes ? sqlite3_column_bytes(statement, column) : 0);
        const bool isOutline =
            what == "GDB_Items" && std::string_view(sqlite3_column_name(statement, column)) == "Shape";
        line.append("|").append(isOutline ? withSortedVertices(value) : value);
      }
    });
  };
  select("schema", "SELECT type, name, sql FROM sqlite_schema");
  // An intact database gives the single row "ok". Any damage gives other rows and so shows up as a
  // difference.
  select("integrity", "PRAGMA integrity_check");
  // A rollback does not reset the sequences. The spatial index lists its content itself.
  eachRow(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND NOT name GLOB 'sqlite_*' "
      "AND NOT name GLOB 'vorn_shapes_*_*'",
      [&](sqlite3_stmt* statement) {
        const std::string table = reinterpret_cast<const char*>(sqlite3_column_text(statement, 0));
        // In quotes, a table name may also be a keyword or contain spaces. The outer query is
        // still being stepped meanwhile, which works because each eachRow call has a statement of
        // its own.
        select(table, "SELECT * FROM " + inQuotes(table));
      });
  sqlite3_close(database);
}

// The fixed locale keeps the text of numbers and dates independent of the machine. A value that
// can't be converted shows its type number instead, such as "(13)" for VT_UNKNOWN.
std::string describe(const VARIANT& value) {
  Variant text;
  return succeeded(VariantChangeTypeEx(&text, &value, LOCALE_ENGLISH_US, 0, VT_BSTR))
             ? toUtf8(view(text.bstrVal))
             : '(' + std::to_string(value.vt) + ')';
}

std::string textOf(const BString& text) { return toUtf8(text.view()); }

std::string fieldsOf(const Ref<IFields>& fields) {
  std::string text;
  for (const auto& field : elementsOf(fields)) {
    text += ' ' + textOf(ask(*field, &IField::get_Name)) + ':' + std::to_string(ask(*field, &IField::get_Type));
    Ref<IDomain> domain;
    // Only S_OK counts, since another success code such as S_FALSE may come without a domain to
    // ask for its name.
    if (field->get_Domain(domain.out()) == S_OK) text += '(' + textOf(ask(*domain, &IDomain::get_Name)) + ')';
  }
  return text;
}

void addTable(const Ref<ITable>& table, const std::string& name, Lines& lines) {
  // The qualified function gets the fields of the table, the one above turns them into text.
  lines.push_back(name + " has" + fieldsOf(stored::fieldsOf(table)));
  for (const auto& index : elementsOf(ask(*table, &ITable::get_Indexes)))
    lines.push_back(name + " index " + textOf(ask(*index, &IIndex::get_Name)) +
                    fieldsOf(ask(*index, &IIndex::get_Fields)));
  if (const auto subtypes = query<IClassSubtypes>(table)) {
    const auto each = query<IEnumSubtype>(ask(*subtypes, &IClassSubtypes::get_Subtypes));
    int32_t code = 0;
    for (BString called; fetched(each->Next(&code, called.out()));)
      lines.push_back(name + " subtype " + std::to_string(code) + ' ' + textOf(called));
  }
  const int32_t count = ask(*stored::fieldsOf(table), &IFields::get_FieldCount);
  const auto cursor = search(table);
  while (const auto row = next(cursor)) {
    std::string& line = lines.emplace_back(name + " row");
    for (int32_t i = 0; i < count; ++i) line += ' ' + describe(valueOf(row, i));
  }
}

// The names of containers lead the name: a class Trees in the feature dataset Park is listed as
// "dataset Park/Trees".
void addDatasets(const std::vector<Ref<IDataset>>& datasets, const std::string& container, Lines& lines) {
  for (const auto& dataset : datasets) {
    const std::string name = container + nameOf(dataset);
    lines.push_back("dataset " + name);
    if (const auto table = query<ITable>(dataset)) addTable(table, name, lines);
    if (ask(*dataset, &IDataset::get_Type) == vornDTFeatureDataset) addDatasets(contentsOf(dataset), name + '/', lines);
  }
}

}  // namespace

Lines contentOf(const std::string& folder) {
  Lines lines;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string path = entry.path(), name = entry.path().filename();
    const auto is = [&](std::string_view end) { return path.ends_with(end); };
    // Rows that are committed but still in the write-ahead log are not missed, because SQLite
    // reads the log when addTables opens the database.
    if (!entry.is_regular_file() || is("-wal") || is("-shm") || is("-locks")) continue;
    const std::string bytes = fileContent(path);
    // The content decides, not the extension. A file of zero bytes is thus listed as a plain file.
    if (bytes.starts_with("SQLite format 3"))
      addTables(path, lines);
    else
      lines.push_back("file " + name + ' ' + bytes);
  }
  // Neither the directory iterator nor a SELECT without ORDER BY promises an order.
  std::ranges::sort(lines);
  return lines;
}

Lines shownBy(const Ref<IWorkspace>& workspace) {
  Lines lines;
  addDatasets(datasetsOf(workspace), "", lines);
  for (const auto& domain : itemsOf(ask(*query<IWorkspaceDomains>(workspace), &IWorkspaceDomains::get_Domains)))
    lines.push_back("domain " + textOf(ask(*domain, &IDomain::get_Name)));
  std::ranges::sort(lines);
  return lines;
}

namespace {

// Calls `take` with the characters of each GUID in the text.
template <class Take>
void eachGuid(std::string& text, Take&& take) {
  constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  // Does not check the bounds. The loop below does that before it calls this, and it looks for
  // hyphens from index 8 on, so `start` can't fall below zero.
  const auto matches = [&](size_t start) {
    for (size_t i = 0; i < kForm.size(); ++i)
      if (kForm[i] == '-' ? text[start + i] != '-' : !std::isxdigit(static_cast<unsigned char>(text[start + i])))
        return false;
    return true;
  };
  // A match must have its first hyphen here, so most of the text is skipped.
  for (size_t hyphen = text.find('-', 8); hyphen != text.npos; hyphen = text.find('-', hyphen + 1))
    if (const size_t start = hyphen - 8; start + kForm.size() <= text.size() && matches(start)) {
      // The span points into the text, so `take` can overwrite the characters but not change their
      // number.
      take(std::span(text).subspan(start, kForm.size()));
      // Continues behind the GUID: for one at 0, this is 35, and the next search begins at 36.
      hyphen = start + kForm.size() - 1;
    }
}

// Replaces numbers of eight and more digits, with their signs, by "#". They are dates, times and random marks of
// changes.
void hideLongNumbers(std::string& text) {
  constexpr char kDigits[] = "0123456789";
  std::string shorter;
  for (size_t at = 0; at < text.size();) {
    // `min` turns "not found" into the end of the text, so a rest without digits is copied whole.
    // Example: "a-12345678 b7" becomes "a# b7".
    const size_t start = std::min(text.find_first_of(kDigits, at), text.size());
    const size_t end = std::min(text.find_first_not_of(kDigits, start), text.size());
    shorter.append(text, at, start - at);
    if (end - start >= 8) {
      if (shorter.ends_with('-')) shorter.pop_back();
      shorter += '#';
    } else {
      shorter.append(text, start, end - start);
    }
    at = end;
  }
  text = std::move(shorter);
}

std::string inUpperCase(std::span<const char> text) {
  std::string upper(text.begin(), text.end());
  for (char& c : upper) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  return upper;
}

}  // namespace

void hideNumbers(Lines& lines) {
  constexpr ptrdiff_t kLongestWord = 200;  // a longer one is an object in Base64
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  const auto isLetter = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '+' || c == '/'; };
  for (std::string& line : lines) {
    std::string hidden;
    for (auto at = line.begin(); at != line.end();) {
      // Drops the long word without a trace, as its length may vary too. Since `at` is at the
      // start of a word when this first applies, no part of it is left over.
      if (const auto end = std::find_if_not(at, line.end(), isLetter); end - at > kLongestWord) at = end;
      const auto end = std::find_if_not(at, line.end(), isDigit);
      // Each run of digits becomes one zero, whatever its length: "row 12 3.5" becomes "row 0
      // 0.0".
      if (end != at) hidden += '0';
      if (end != line.end()) hidden += *end;
      at = end == line.end() ? end : end + 1;
    }
    line = std::move(hidden);
  }
  std::ranges::sort(lines);
}

void hideRandomValues(Lines& lines, const Lines& known) {
  std::set<std::string> old;
  // Works on copies, as eachGuid needs text that it may change. The GUIDs in `known` must not have
  // been hidden before, or they would count as new.
  for (std::string line : known) eachGuid(line, [&](std::span<char> guid) { old.insert(inUpperCase(guid)); });
  for (std::string& line : lines) {
    eachGuid(line, [&](std::span<char> guid) {
      // The hyphens are overwritten too, and "n" is no hexadecimal digit, so a hidden GUID is not
      // found again.
      if (!old.contains(inUpperCase(guid))) std::ranges::fill(guid, 'n');
    });
    // Must follow the GUIDs: one that begins with eight decimal digits would lose them here and no
    // longer be recognized.
    hideLongNumbers(line);
  }
  std::ranges::sort(lines);
}

}  // namespace vorn::failures
