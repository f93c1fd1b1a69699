#include "storage/rows/row_writer.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/schema/field_types.h"
#include "core/schema/shape_fitting.h"
#include "core/schema/stored_values.h"
#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "storage/rows/row_ids.h"
#include "storage/schema/delta_tables.h"
#include "storage/schema/schema_tables.h"
#include "storage/sqlite/values.h"

namespace vorn::storage {
namespace {

// Returns whether put_Value would leave the value as it is. A copy also keeps the GUIDs and dates of other programs.
bool isInForm(vornFieldType type, const VARIANT& value, bool isCopy) {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return true;
  VARTYPE wanted = VT_EMPTY;
  check(FdaCoreUtil::FieldTypeToVarType(type, wanted));
  if (value.vt != wanted || isCopy) return value.vt == wanted;
  if (wanted == VT_DATE) return dateForField(value.date, type) == value.date;
  return type != vornFieldTypeGUID || FdaCoreUtil::ValidateGuidFormat(view(value.bstrVal));
}

// Whether a new row has no value for the field. Null is one only in a field that is nullable.
bool lacksValue(const FieldSchema& field, const VARIANT& value) {
  return value.vt == VT_EMPTY || (value.vt == VT_NULL && !field.nullable);
}

// Returns nothing for a table whose shapes may or may not have Z and M values: that of another program, or a class for
// shapes of any type.
std::optional<RowWriter::ShapeDimensions> dimensionsOf(const TableSchema& table) {
  if (table.shape < 0 || table.id < 0 || !table.geometryDef || takesAnyShape(table.geometryType)) return std::nullopt;
  return RowWriter::ShapeDimensions{.hasZ = ask(*table.geometryDef, &IGeometryDef::get_HasZ) != VARIANT_FALSE,
                                    .hasM = ask(*table.geometryDef, &IGeometryDef::get_HasM) != VARIANT_FALSE};
}

// Without the second SELECT, SQLite would count the depth of the query's conditions twice, and refuse long ones.
std::string amongRowsOf(const TableQuery& query) { return "IN (SELECT * FROM (" + query.selectIds() + "))"; }

}  // namespace

void throwLeftOut(const TableSchema& table) {
  throw Failure(error::DatabaseError, u"A trigger of the table " + table.name + u" does not allow the change.");
}

RowWriter::RowWriter(Connection& connection, std::shared_ptr<const TableSchema> table, bool isScratch)
    : connection_(connection),
      table_(std::move(table)),
      holdsCopies_(isScratch || isDeltaTable(*table_)),
      dimensions_(holdsCopies_ ? std::nullopt : dimensionsOf(*table_)),
      rowWrites_(connection.history().rowWrites(table_->name)),
      memory_(table_->fields.size()) {}

// Scratch tables and pending edits hold copies of rows that another program may have stored.
void RowWriter::requireStorable(const FieldSchema& field, const VARIANT& value, Source source) const {
  vorn::requireStorable(value, {.name = field.name,
                                .type = field.type,
                                .length = holdsCopies_ ? 0 : field.length,
                                .isNullable = field.nullable || holdsCopies_ || source == Source::EditSession});
  if (!field.numericColumnType.empty() && value.vt == VT_BSTR) requireKept(field, view(value.bstrVal));
}

// A cast to NUMERIC also converts text that only begins like a number. The column does not, and neither does the
// comparison.
void RowWriter::requireKept(const FieldSchema& field, std::u16string_view text) const {
  constexpr char kChanges[] = "SELECT CAST(?1 AS NUMERIC) = ?1 AND CAST(CAST(?1 AS NUMERIC) AS TEXT) <> ?1";
  if (connection_.prepare(kChanges, text).number())
    throw Failure(error::FieldError, u"The field " + field.name + u" cannot store the string " + std::u16string(text) +
                                         u" unchanged, because SQLite treats the type of its column, " +
                                         field.numericColumnType + u", as numeric.");
}

void RowWriter::bind(Statement& statement, int parameter, int field, const RowValues& values, Source source) {
  const FieldSchema& schema = table_->fields[field];
  const VARIANT& value = values.value(field);
  if (schema.type == vornFieldTypeGeometry) {
    requireStorable(schema, value, source);
    return bindShape(statement, parameter, field, value, source);
  }
  const VARIANT* stored = &value;
  Variant converted;
  if (!isInForm(schema.type, value, holdsCopies_)) {
    // The buffer predates a schema change or belongs to another table. The database would store its value as it is, and
    // searches could not read the row.
    converted = value.vt == VT_DATE && schema.type == vornFieldTypeString
                    ? Variant(stringOfDate(value.date, *values.sourceOf(field)))
                    : convertedToField(value, schema.type, schema.name);
    stored = &converted;
  }
  requireStorable(schema, *stored, source);
  bindValue(statement, parameter, schema.type, *stored, memory_[field]);
}

// putref_Shape has checked and fitted most shapes. Others come from rows of another class, or were changed in place.
void RowWriter::bindShape(Statement& statement, int parameter, int field, const VARIANT& value, Source source) {
  const Ref<ISpatialReference>& wanted = field == table_->shape ? table_->reference : table_->fields[field].reference;
  auto shape = value.vt == VT_UNKNOWN ? query<IGeometry>(value.punkVal) : nullptr;
  const ShapeDimensions* const dimensions = source == Source::Client && dimensions_ ? &*dimensions_ : nullptr;
  Variant fitted;
  const VARIANT* stored = &value;
  if (shape) {
    if (field == table_->shape) checkShapeType(*shape);
    if (dimensions) requireZs(*shape, dimensions->hasZ);
    const bool hasM = dimensions && dimensions->hasM, hasGrid = wanted || hasM;
    const bool isFitted = (!hasGrid || ask(*shape, &IGeometry::get_SpatialReference) == wanted) &&
                          (!dimensions || isMAware(shape.get()) == hasM);
    if (!isFitted) {
      shape = cloneOf(shape);  // the row keeps its own
      if (!shape) throw Failure(error::ValueTypeMismatch, table_->fields[field].name);
      fitted = Variant(shape);
      stored = &fitted;
    }
    check(fitToReference(*shape, wanted.get()));
    if (hasM || (dimensions && !isFitted)) check(fitMeasures(*shape, *table_->geometryDef));
  }
  bindValue(statement, parameter, vornFieldTypeGeometry, *stored, memory_[field]);
  if (field == table_->shape) shapeChecksum_ = checksumOf(memory_[field].data(), memory_[field].size());
  if (field == table_->shape && (table_->length >= 0 || table_->area >= 0)) measures_ = measuresOf(shape.get());
}

// The extension of a class may accept points.
void RowWriter::checkShapeType(IGeometry& shape) const {
  const vornGeometryType type = ask(shape, &IGeometry::get_GeometryType);
  if (type == table_->geometryType || takesAnyShape(table_->geometryType)) return;
  if (type == vornGeometryPoint && table_->extension != Guid{}) return;
  throw Failure(error::GeometryTypeUnsupported, table_->name);
}

void RowWriter::bindMeasure(Statement& statement, int parameter, int field) {
  statement.bind(parameter, field == table_->area ? measures_.area : measures_.length);
}

int64_t RowWriter::write(Statement& statement) {
  statement.run();
  const int64_t written = connection_.changedRows();
  rowWrites_ += written;
  return written;
}

bool RowWriter::writeOne(Statement& statement, int64_t id) {
  if (write(statement)) return true;
  if (hasStoredRow(connection_, *table_, id)) throwLeftOut(*table_);
  return false;
}

int64_t RowWriter::insert(const RowValues& values, std::optional<int64_t> id, std::u16string_view globalId,
                          Source source) {
  const auto count = static_cast<int>(table_->fields.size());
  shapeChecksum_ = 0;
  std::vector<int> leftToSql;
  for (int i = 0; i < count; ++i) {
    const FieldSchema& field = table_->fields[i];
    const bool isGiven = i == table_->key || i == table_->globalId;  // the caller has chosen the ids
    if (field.isComputed || (field.hasSqlDefault && !isGiven && lacksValue(field, values.value(i))))
      leftToSql.push_back(i);
  }
  const auto isLeftToSql = [&](int field) { return std::ranges::count(fieldsLeftToSql_, field) > 0; };
  if (!insert_ || leftToSql != fieldsLeftToSql_) {
    fieldsLeftToSql_ = std::move(leftToSql);
    std::string columns, parameters;
    for (int i = 0; i < count; ++i) {
      if (isLeftToSql(i)) continue;
      addToSqlList(columns, table_->fields[i].sqlName);
      addToSqlList(parameters, fmt::format("?{}", i + 1));
    }
    const std::string row = columns.empty() ? "DEFAULT VALUES" : fmt::format("({}) VALUES ({})", columns, parameters);
    insert_ = connection_.prepare(fmt::format("INSERT INTO {} {}", table_->sqlName, row));
  }
  for (int i = 0; i < count; ++i) {
    if (isLeftToSql(i)) continue;
    if (i == table_->key)
      id ? insert_.bind(i + 1, *id) : insert_.bind(i + 1, nullptr);
    else if (i == table_->globalId)
      bindGuid(insert_, i + 1, globalId, memory_[i]);
    else if (!table_->isMeasure(i))
      bind(insert_, i + 1, i, values, source);
  }
  for (const int field : {table_->length, table_->area})
    if (field >= 0) bindMeasure(insert_, field + 1, field);
  const auto insertRow = [&] {
    if (!write(insert_) && !table_->isView) throwLeftOut(*table_);  // SQLite does not count what triggers do for a view
    return sqlite3_last_insert_rowid(connection_.get());
  };
  const bool hasIndex = table_->shape >= 0 && table_->id >= 0;
  return hasIndex ? connection_.waitingBoxes().collect(*table_, insertRow) : insertRow();
}

std::vector<int> RowWriter::fieldsToWrite(const RowValues& values, int except) const {
  std::vector<int> written;
  for (int i = 0; i < static_cast<int>(table_->fields.size()); ++i) {
    if (i == table_->key || i == except || table_->isMeasure(i) || table_->fields[i].isComputed) continue;
    if (values.isChanged(i)) written.push_back(i);
  }
  // The measures come last, because binding the shape computes them.
  for (const int measure : {table_->length, table_->area})
    if (measure >= 0 && std::ranges::count(written, table_->shape)) written.push_back(measure);
  return written;
}

void RowWriter::requireRowNumbers() const {
  if (!table_->hasRowNumbers)
    throw Failure(error::NotSupported, u"Single rows of " + table_->name +
                                           u" cannot be changed or deleted, because it is a view or a table WITHOUT "
                                           u"ROWID.");
}

// `rows` is a condition on the rowid, whose parameters the caller binds.
std::string RowWriter::updateSql(const std::vector<int>& fields, std::string_view rows) const {
  std::string columns;
  for (size_t i = 0; i < fields.size(); ++i)
    columns +=
        fmt::format("{}{} = ?{}", i ? ", " : "", table_->fields[fields[i]].sqlName, TableQuery::kParameters + 1 + i);
  return fmt::format("UPDATE {} SET {} WHERE {} {}", table_->sqlName, columns, kRowId, rows);
}

void RowWriter::bindUpdate(Statement& update, const std::vector<int>& fields, const RowValues& values, Source source) {
  int parameter = TableQuery::kParameters;
  for (const int field : fields) {
    if (table_->isMeasure(field))
      bindMeasure(update, ++parameter, field);
    else
      bind(update, ++parameter, field, values, source);
  }
}

bool RowWriter::update(const RowValues& values, int64_t id, Source source) {
  shapeChecksum_ = 0;
  std::vector<int> fields = fieldsToWrite(values);
  if (fields.empty()) {
    ++rowWrites_;  // the caller fires an event for this row too
    return hasStoredRow(connection_, *table_, id);
  }
  if (!update_ || fields != updatedFields_) {
    update_ = connection_.prepare(updateSql(fields, "= ?1"));
    updatedFields_ = std::move(fields);
  }
  bindUpdate(update_, updatedFields_, values, source);
  update_.bind(1, id);
  return writeOne(update_, id);
}

void RowWriter::updateAll(const RowValues& values, const TableQuery& query) {
  requireRowNumbers();
  const std::vector<int> fields = fieldsToWrite(values, table_->globalId);
  if (fields.empty()) return;
  Statement update = connection_.prepare(updateSql(fields, amongRowsOf(query)));
  bindUpdate(update, fields, values);
  query.bind(update);
  write(update);
}

bool RowWriter::remove(int64_t id) {
  Statement deletion = connection_.prepare(fmt::format("DELETE FROM {} WHERE {} = ?", table_->sqlName, kRowId), id);
  return writeOne(deletion, id);
}

void RowWriter::removeAll(const TableQuery& query) {
  std::string sql = "DELETE FROM " + table_->sqlName;
  if (!query.isWholeTable()) {
    requireRowNumbers();
    sql += fmt::format(" WHERE {} {}", kRowId, amongRowsOf(query));
  }
  Statement deletion = connection_.prepare(sql);
  query.bind(deletion);
  write(deletion);
}

void RowWriter::removeAll(const IdList& ids) {
  const std::string rows = fmt::format("FROM {} WHERE {} {}", table_->sqlName, kRowId, amongIds(ids));
  Statement deletion = connection_.prepare("DELETE " + rows);
  bindIds(deletion, 1, ids);
  if (write(deletion) == std::ssize(ids)) return;
  // Triggers may also have deleted some of the rows before the statement reached them.
  Statement left = connection_.prepare("SELECT 1 " + rows);
  bindIds(left, 1, ids);
  if (left.number()) throwLeftOut(*table_);
}

}  // namespace vorn::storage
