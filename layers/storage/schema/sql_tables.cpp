#include "storage/schema/sql_tables.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <set>

#include <vorn/class_ids.h>
#include <vorn/errors.h>
#include <vorn/tables.h>

#include "core/schema/field_types.h"
#include "core/schema/shape_fitting.h"
#include "core/sql/sql.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "storage/sqlite/values.h"

namespace vorn::storage {
namespace {

// Derives a field type from the declared type of a column.
vornFieldType typeOf(std::string_view declared) {
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; };
  std::string type(declared.substr(0, declared.find('(')));
  std::ranges::transform(type, type.begin(), upper);
  for (const FieldTypeInfo& known : kFieldTypes) {
    const std::string_view declaration = known.column;
    const bool isSame = type == declaration || type == declaration.substr(0, declaration.find(' '));
    if (known.type != vornFieldTypeOID && isSame) return known.type;
  }
  const auto has = [&](std::string_view part) { return type.find(part) != std::string::npos; };
  if (has("INT") || has("BOOL")) return vornFieldTypeBigInteger;
  if (has("REAL") || has("FLOA") || has("DOUB") || has("NUM") || has("DEC") || has("MONEY")) return vornFieldTypeDouble;
  if (type.empty() || has("BLOB")) return vornFieldTypeBlob;
  return vornFieldTypeString;
}

// Returns the value of a default that is a number or a string. SQLite computes any other for each row.
Variant constantDefault(Connection& connection, const std::u16string& sql, vornFieldType type) {
  Variant value;
  SqlTokenizer tokens(sql);
  SqlToken token = tokens.next();
  if (token.isSymbol(u'-') || token.isSymbol(u'+')) token = tokens.next();
  if ((token.kind != SqlToken::Number && token.kind != SqlToken::Text) || tokens.next().kind != SqlToken::End)
    return value;
  Statement constant = connection.prepare("SELECT " + toUtf8(sql));
  constant.step();
  try {
    ValueReader(type).read(constant.get(), 0, value);
  } catch (const Failure& failure) {
    if (failure.result != error::ValueTypeMismatch) throw;
  }
  return value;
}

// What the values of a column are, as a set of flags. Some of the shapes may have Z or M values.
constexpr uint8_t kNumbers = 1, kLongNumbers = 2, kTexts = 4, kBlobs = 8, kShapes = 16, kZ = 32, kM = 64;

uint8_t contentOf(sqlite3_stmt* row, int column) {
  constexpr int64_t kExactInDouble = int64_t{1} << 53;
  switch (sqlite3_column_type(row, column)) {
    case SQLITE_INTEGER: {
      const int64_t number = sqlite3_column_int64(row, column);
      return number > kExactInDouble || number < -kExactInDouble ? kNumbers | kLongNumbers : kNumbers;
    }
    case SQLITE_FLOAT:
      return kNumbers;
    case SQLITE_TEXT:
      return sqlite3_column_bytes(row, column) ? kTexts : 0;  // an empty string may stand for a missing number
    case SQLITE_BLOB:
      break;
    default:
      return 0;
  }
  const Ref<IGeometry> shape = shapeIn(row, column);
  if (!shape) return kBlobs;
  return kShapes | (isZAware(shape.get()) ? kZ : 0) | (isMAware(shape.get()) ? kM : 0);
}

// Returns what the first values of each column of the result are. Nulls do not count.
std::vector<uint8_t> sampleContents(Statement rows) {
  constexpr int kValues = 100, kMilliseconds = 1000;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(kMilliseconds);
  std::vector<uint8_t> contents(sqlite3_column_count(rows.get()));
  std::vector<int> wanted(contents.size(), kValues);
  rows.limitTime(kMilliseconds);  // for each row
  try {
    while (std::ranges::any_of(wanted, [](int values) { return values > 0; }) &&
           std::chrono::steady_clock::now() < end && rows.step())
      for (int column = 0; column < std::ssize(contents); ++column) {
        if (rows.isNull(column) || wanted[column]-- <= 0) continue;
        contents[column] |= contentOf(rows.get(), column);
      }
  } catch (const Failure&) {  // searches report it
  }
  return contents;
}

vornFieldType typeOfContents(uint8_t contents) {
  if (contents & kBlobs) return vornFieldTypeBlob;
  if (contents & kShapes) return vornFieldTypeGeometry;
  if (contents & kTexts) return vornFieldTypeString;
  if (contents & kLongNumbers) return vornFieldTypeBigInteger;
  return contents & kNumbers ? vornFieldTypeDouble : vornFieldTypeString;
}

// Describes the columns of a table or view. Returns the positions of those whose fields depend on their first values.
//
// A primary key is an ObjectID only if it is an alias of the rowid. SQLite creates an index for any other primary
// key, which is how the query tells them apart.
std::vector<int> describeColumns(Connection& connection, TableSchema& table, UntypedColumns untyped) {
  std::vector<int> inferred;
  const Statement values = connection.prepare("SELECT * FROM " + table.sqlName);
  const bool isCompound = table.isView && readsCompound(connection, toUtf16("FROM " + table.sqlName));
  Statement columns = connection.prepare(
      "SELECT name, type, \"notnull\", pk AND NOT EXISTS (SELECT 1 FROM pragma_index_list(?1) WHERE origin = 'pk'), "
      "type LIKE '%CHAR%' OR type LIKE '%CLOB%' OR type LIKE '%TEXT%' OR (SELECT strict FROM pragma_table_list(?1)), "
      "hidden, dflt_value FROM pragma_table_xinfo(?1) WHERE hidden <> 1",
      table.name);
  for (int column = 0; columns.step(); ++column) {
    if (isHiddenKey(columns.text(0))) continue;
    // For a view with a UNION, SQLite reports the declared type of the first SELECT, but the stored column of the last.
    const char* const shown = sqlite3_column_decltype(values.get(), column);
    const std::string declared(shown ? shown : columns.characters(1));
    const char* const origin = isCompound ? nullptr : sqlite3_column_table_name(values.get(), column);
    const bool isOwn = origin && isOwnTable(connection, toUtf16(origin));
    const bool key = columns.integer(3);
    const auto type = key ? vornFieldTypeOID : isOwn ? typeOf(declared) : typeOfDeclared(declared);
    FieldSchema& field = table.fields.emplace_back();
    field.type = type.value_or(vornFieldTypeBlob);
    if (isOwn) {
      int isKeyOfTable = 0;
      sqlite3_table_column_metadata(connection.get(), "main", origin, sqlite3_column_origin_name(values.get(), column),
                                    nullptr, nullptr, nullptr, &isKeyOfTable, nullptr);
      if (isKeyOfTable && !key) field.type = vornFieldTypeBigInteger;  // ObjectIDs may exceed 32 bits
      // SQLite enforces no lengths, so only the library's own tables have them.
      if (const size_t length = declared.find('('); length != std::string::npos)
        field.length = std::atoi(declared.data() + length + 1);
    }
    if (!type && (untyped == UntypedColumns::Inferred || !table.isView))
      inferred.push_back(static_cast<int>(table.fields.size()) - 1);
    if (!columns.integer(4)) field.numericColumnType = toUtf16(columns.characters(1));
    field.name = columns.text(0);
    field.isComputed = columns.integer(5);
    field.nullable = field.isComputed || (!columns.integer(2) && !key);
    field.required = field.isKey();
    field.editable = !field.isKey() && !field.isComputed;
    field.sqlName = quotedName(field.name);
    field.hasSqlDefault = !columns.isNull(6);
    if (field.hasSqlDefault && type) field.defaultValue = constantDefault(connection, columns.text(6), field.type);
  }
  return inferred;
}

}  // namespace

void describeSqlTable(Connection& connection, TableSchema& table, UntypedColumns untyped) {
  connection.history().schemaMark();  // or a cached statement could return the columns of an earlier table of this name
  Statement kind = connection.prepare("SELECT type = 'view', wr FROM pragma_table_list(?)", table.name);
  if (!kind.step()) throw Failure(error::TableNotFound, table.name);
  table.isView = kind.integer(0);
  table.hasRowNumbers = !table.isView && !kind.integer(1);
  if (table.isView) table.version ^= versionOfView(connection, table);

  const auto firstValues = [&](const std::string& columns) {
    constexpr int kRows = 10'000;  // a column may hold only nulls
    return connection.prepare(fmt::format("SELECT {} FROM {} LIMIT {}", columns, table.sqlName, kRows));
  };
  if (const std::vector<int> inferred = describeColumns(connection, table, untyped); !inferred.empty()) {
    std::string columns;
    for (const int column : inferred) addToSqlList(columns, table.fields[column].sqlName);
    const std::vector<uint8_t> contents = sampleContents(firstValues(columns));
    for (size_t i = 0; i < inferred.size(); ++i) table.fields[inferred[i]].type = typeOfContents(contents[i]);
  }
  const int shape = table.findType(vornFieldTypeGeometry);
  table.rowClass = shape >= 0 ? CLSID_Feature : CLSID_Row;
  if (shape < 0) return;
  if (untyped == UntypedColumns::Inferred)
    describeShapes(table, firstValues(table.fields[shape].sqlName));
  else
    assumeShapes(table, vornGeometryAny, nullptr);
}

int64_t versionOfView(Connection& connection, const TableSchema& view) {
  const Statement values = connection.prepare("SELECT * FROM " + view.sqlName);
  std::string description;
  for (int column = 0; column < sqlite3_column_count(values.get()); ++column) {
    const char* const name = sqlite3_column_name(values.get(), column);
    const char* const declared = sqlite3_column_decltype(values.get(), column);
    description.append(name ? name : "").append(" ").append(declared ? declared : "").append(",");
  }
  return static_cast<int64_t>(std::hash<std::string>()(description));
}

std::optional<vornFieldType> typeOfDeclared(std::string_view declared) {
  if (declared.empty() || declared == "NUM") return std::nullopt;  // CREATE TABLE AS SELECT declares shapes as NUM
  const vornFieldType type = typeOf(declared);
  if (declared.ends_with(" TEXT")) return type;  // only the library declares a column like DATE TEXT
  switch (type) {
    // SQLite stores numbers of any size in such a column, and a plain TIMESTAMP has no offset.
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
      return vornFieldTypeBigInteger;
    case vornFieldTypeSingle:
      return vornFieldTypeDouble;
    case vornFieldTypeTimestampOffset:
      return vornFieldTypeDate;
    case vornFieldTypeGUID:  // searches distinguish the case of its letters
      return vornFieldTypeString;
    case vornFieldTypeBigInteger:
    case vornFieldTypeDouble:
    case vornFieldTypeString:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeOID:
    case vornFieldTypeGlobalID:
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      break;
  }
  return type;
}

bool readsCompound(Connection& connection, std::u16string_view sql) {
  const auto isOperator = [](const SqlToken& token) {
    return token.isWord(u"UNION") || token.isWord(u"INTERSECT") || token.isWord(u"EXCEPT");
  };
  std::set<std::u16string, FoldCaseLess> known;
  std::vector<std::u16string> unread{std::u16string(sql)};
  while (!unread.empty()) {
    const std::u16string next = std::move(unread.back());
    unread.pop_back();
    if (std::ranges::any_of(tokensInSql(next), isOperator)) return true;
    for (const SqlSource& source : sourcesInSql(next)) {
      if (source.isAlias || !known.insert(source.name).second) continue;
      Statement view = connection.prepare(
          "SELECT sql FROM sqlite_schema WHERE type = 'view' AND name = ? COLLATE ICUFOLDCASE", source.name);
      if (view.step()) unread.push_back(view.text(0));
    }
  }
  return false;
}

Ref<IGeometry> shapeIn(sqlite3_stmt* row, int column) {
  Variant value;
  try {
    ValueReader(vornFieldTypeGeometry).read(row, column, value);
  } catch (const Failure&) {
    return nullptr;
  }
  return query<IGeometry>(value.punkVal);
}

void requireShapeType(vornGeometryType type) {
  constexpr vornGeometryType kTypes[] = {vornGeometryPoint,   vornGeometryMultipoint, vornGeometryPolyline,
                                         vornGeometryPolygon, vornGeometryMultiPatch, vornGeometryAny};
  if (!std::ranges::count(kTypes, type)) throw Failure(E_INVALIDARG, u"A feature class cannot have this shape type.");
}

void assumeShapes(TableSchema& table, vornGeometryType type, const Ref<ISpatialReference>& reference) {
  auto definition = query<IGeometryDefEdit>(cloneOf(table.geometryDef));
  if (!definition) check(create(CLSID_GeometryDef, definition));
  check(definition->put_GeometryType(type));
  check(definition->putref_SpatialReference(reference.get()));
  table.featureType = kSimpleFeatureType;
  table.geometryType = type;
  table.geometryDef = query<IGeometryDef>(definition);
  table.reference = reference;
}

void describeShapes(TableSchema& table, Statement shapes) {
  const uint8_t contents = sampleContents(std::move(shapes)).front();
  assumeShapes(table, vornGeometryAny, nullptr);
  const auto definition = query<IGeometryDefEdit>(table.geometryDef);
  check(definition->put_HasZ(flag(contents & kZ)));
  check(definition->put_HasM(flag(contents & kM)));
}

}  // namespace vorn::storage
