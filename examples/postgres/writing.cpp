// How a table inserts, updates and deletes rows.
#include <algorithm>
#include <cmath>
#include <numeric>

#include <vorn/collections.h>
#include <vorn/geometry.h>
#include <vorn/streams.h>

#include "shapes.h"
#include "table.h"

namespace postgres {
namespace {

std::string textOf(const VARIANT& value) {
  if ((value.vt == VT_R8 && std::isnan(value.dblVal)) || (value.vt == VT_R4 && std::isnan(value.fltVal)))
    throw Failure{error::ValueTypeMismatch, "NaN cannot be stored."};
  Variant text;
  check(VariantChangeTypeEx(&text, &value, kAnyLocale, 0, VT_BSTR));
  const std::string result = utf8(view(text.bstrVal));
  const bool lacksDay = value.vt == VT_DATE && result.find('-') == result.npos;  // a time on day zero
  return (lacksDay ? "1899-12-30 " : "") + result;
}

std::string bytesOf(const VARIANT& blob) {
  const auto stream = blob.vt == VT_UNKNOWN ? query<IByteBufferStream>(blob.punkVal) : nullptr;
  if (!stream) throw Failure{error::ValueTypeMismatch, "The value of a blob field is no IByteBufferStream."};
  void* data = nullptr;
  uint32_t size = 0;
  check(stream->GetBuffer(&data, &size));
  return {static_cast<const char*>(data), size};
}

int64_t idOf(IRow& row) {
  int64_t id = 0;
  check(row.get_OID(&id));
  return id;
}

template <class Action>
void forEach(ISet& rows, Action&& action) {
  check(rows.Reset());
  for (Ref<IUnknown> each; fetched(rows.Next(each.out()));) action(*query<IRow>(each));
}

}  // namespace

HRESULT Table::CreateRow(IRow** row) noexcept {
  return attempt([&] {
    const Rows next = connection_->run("SELECT nextval(pg_get_serial_sequence($1, 'objectid'))", {{table_}});
    if (!next.at(0, 0))
      throw Failure{error::NotSupported, "The column objectid has no sequence, as bigserial makes it."};
    const int64_t id = std::stoll(*next.at(0, 0));
    std::vector<Variant> values(columns_.size());
    values[oidField_] = Variant(id);
    const Ref<IRow> made = newRow(std::move(values));
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_TRUE));
    created_.insert(id);
    check(answer(row, made));
  });
}
HRESULT Table::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return attempt([&] { check(answer(buffer, newRow({}))); });
}

// The row may come from another table. Its fields are matched by name, or by that of a copy, which has Trees_Height for
// the Trees.Height of a join. The shape is found under any name.
std::vector<int32_t> Table::locate(IFields& ofRow) const {
  std::vector<int32_t> indexes(columns_.size(), -1);
  if (&ofRow == fields_.get()) {
    std::iota(indexes.begin(), indexes.end(), 0);
    return indexes;
  }
  int32_t count = 0, found = 0, lost = 0;
  check(ofRow.get_FieldCount(&count));
  for (int32_t i = 0; i < count; ++i) {
    Ref<IField> field;
    BString name;
    vornFieldType type{};
    int32_t column = -1;
    check(ofRow.get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    std::u16string copiedName(name.view());
    std::ranges::replace(copiedName, u'.', u'_');
    check(fields_->FindField(name, &column));
    if (column < 0) check(fields_->FindField(BString(copiedName), &column));
    const bool isShape = type == vornFieldTypeGeometry;
    if (isShape != (column == shapeField_)) column = isShape ? shapeField_ : -1;
    if (!isShape && type != vornFieldTypeOID) ++(column < 0 ? lost : found);
    if (column >= 0 && indexes[column] < 0) indexes[column] = i;
  }
  const bool hasValues = columns_.size() > (hasShapes() ? 2 : 1);  // beside the ObjectID and the shape
  if (hasValues && lost > 0 && found == 0)
    throw Failure{error::FieldNotFound, "The table " + name_ + " has none of the row's fields."};
  return indexes;
}

std::vector<Table::Assignment> Table::assignments(IRowBuffer& row, bool onlyChanged) const {
  std::vector<Assignment> found;
  Ref<IFields> fields;
  check(row.get_Fields(fields.out()));
  const auto indexes = locate(*fields);
  const auto changes = query<IRowChanges>(&row);
  const auto shapeChanges = query<IFeatureChanges>(&row);
  for (size_t i = 0; i < columns_.size(); ++i) {
    const Field& field = columns_[i];
    const int32_t index = indexes[i];
    if (index < 0 || field.type == vornFieldTypeOID || field.isGenerated) continue;
    VARIANT_BOOL isChanged = VARIANT_TRUE;
    const bool isShape = field.type == vornFieldTypeGeometry;
    if (onlyChanged && isShape && shapeChanges) check(shapeChanges->get_HasShapeChanged(&isChanged));
    if (onlyChanged && !isShape && changes) check(changes->get_ValueChanged(index, &isChanged));
    Variant value;
    check(row.get_Value(index, value.out()));
    if (!isChanged || value.vt == VT_EMPTY) continue;
    if (!isShape) {
      found.push_back({field.column, value.isNull()                    ? Parameter()
                                     : field.type == vornFieldTypeBlob ? Parameter{bytesOf(value), true}
                                                                       : Parameter{textOf(value)}});
      continue;
    }
    WKSEnvelope bounds;
    Ref<IClone> copy;  // the row keeps its own shape, which may be in another coordinate system
    if (!value.isNull()) check(query<IClone>(value.punkVal)->Clone(copy.out()));
    const auto shape = query<IEnvelopeQuery>(copy);
    if (shape) check(shape->Project(reference_.get()));
    if (shape) check(shape->QueryWKSEnvelope(&bounds));
    const bool isEmpty = bounds.IsEmpty();
    found.push_back({field.column, isEmpty ? Parameter() : Parameter{toWkb(*shape), true}});
    found.push_back({"shape_box", isEmpty ? Parameter() : Parameter{boxText(bounds)}});
  }
  return found;
}

Rows Table::insert(IRowBuffer& row, std::optional<int64_t> id, bool isBuffered) {
  std::string names = "objectid", places = "DEFAULT";
  Parameters parameters;
  if (id) places = place(parameters, {std::to_string(*id)});
  for (auto& [column, value] : assignments(row, false)) {
    names += ", " + quoteName(column);
    places += ", " + place(parameters, std::move(value));
  }
  // An identity column that is GENERATED ALWAYS refuses the row's own ObjectID otherwise.
  const std::string columns = id ? columnList(false) : "objectid";
  const std::string statement =
      "INSERT INTO " + table_ + " (" + names + ") OVERRIDING SYSTEM VALUE VALUES (" + places + ") RETURNING " + columns;
  Rows stored = isBuffered ? connection_->load(statement, parameters) : connection_->run(statement, parameters);
  // Nothing is returned if a trigger has moved the row to a child table, as in tables that were partitioned by hand.
  if (stored.count() == 0) {
    const std::string newest = id ? std::to_string(*id) : "currval(pg_get_serial_sequence($1, 'objectid'))";
    stored = connection_->run("SELECT " + columns + " FROM " + table_ + " WHERE objectid = " + newest,
                              id ? Parameters() : Parameters{{table_}});
  }
  if (stored.count() == 0) throw Failure{error::DatabaseError, "A trigger has refused the new row."};
  return stored;
}

Rows Table::update(IRow& row, int64_t id) {
  std::string list;
  Parameters parameters;
  for (auto& [column, value] : assignments(row, true))
    list += (list.empty() ? "" : ", ") + quoteName(column) + " = " + place(parameters, std::move(value));
  const std::string key = place(parameters, {std::to_string(id)});
  const Rows stored = list.empty() ? read({&id, 1})  // a deleted row is noticed even if no field has changed
                                   : connection_->run("UPDATE " + table_ + " SET " + list + " WHERE objectid = " + key +
                                                          " RETURNING " + columnList(false),
                                                      parameters);
  if (stored.count() == 0) failUnwritten(id);
  return stored;
}

void Table::failUnwritten(int64_t id) const {
  const std::string row = "The row " + std::to_string(id);
  if (read({&id, 1}).count() == 0) throw Failure{error::RowNotFound, row + " was deleted."};
  throw Failure{error::DatabaseError, row + " still exists: a trigger has refused the change, or made another one."};
}

void Table::remove(int64_t id) {
  const Rows removed =
      connection_->run("DELETE FROM " + table_ + " WHERE objectid = $1 RETURNING 1", {{std::to_string(id)}});
  if (removed.count() == 0) failUnwritten(id);
}

Rows Table::write(IRow& row) {
  const int64_t id = idOf(row);
  return created_.contains(id) ? insert(row, id, false) : update(row, id);
}

// Gives the row object the values that the server has stored: it may have rounded some, and filled in others. Shapes
// and blobs stay as they are. A failure is ignored, because the row is stored already.
void Table::onWritten(IRow& row, const Rows& stored) noexcept {
  static_cast<void>(attempt([&] {
    created_.erase(idOf(row));
    Ref<IFields> fields;
    check(row.get_Fields(fields.out()));
    const auto values = query<IRowBufferImpl>(&row);
    const auto changes = query<IRowChanges>(&row);
    const auto marks = query<IRowChangesImpl>(&row);
    const auto indexes = locate(*fields);
    for (size_t i = 0; i < columns_.size(); ++i) {
      const int32_t index = indexes[i];
      VARIANT_BOOL wasChanged = VARIANT_FALSE;
      if (index < 0 || columns_[i].valueType == VT_UNKNOWN) continue;
      const Variant value = valueOf(columns_[i], stored.at(0, static_cast<int>(i)));
      check(changes->get_ValueChanged(index, &wasChanged));
      check(values->WriteValue(index, &value));
      check(marks->put_ValueChanged(index, wasChanged));  // WriteValue marks each field as changed by the client
    }
  }));
}

HRESULT Table::WriteRow(IRow* row) noexcept {
  return attempt([&] { onWritten(*row, write(*row)); });
}
HRESULT Table::DeleteRow(IRow* row) noexcept {
  return attempt([&] { remove(idOf(*row)); });
}
HRESULT Table::WriteSet(ISet* rows) noexcept {
  return attempt([&] {
    std::vector<std::pair<Ref<IRow>, Rows>> written;
    connection_->changeAll([&] { forEach(*rows, [&](IRow& row) { written.emplace_back(&row, write(row)); }); });
    for (const auto& [row, stored] : written) {
      onWritten(*row, stored);
      check(query<IRowImpl>(row)->OnStored());
    }
  });
}
HRESULT Table::DeleteSet(ISet* rows) noexcept {
  return attempt([&] { connection_->changeAll([&] { forEach(*rows, [&](IRow& row) { remove(idOf(row)); }); }); });
}

// --- Searched rows -------------------------------------------------------------------------------

// The server decides which rows match, and changes them in one statement. It waits for other clients that are changing
// a row, tests the row as it is then (FOR UPDATE), and leaves out those that they have deleted.
template <class Command>
void Table::changeWhere(Condition condition, Command&& command) {
  const std::string statement = command(condition.parameters) + " WHERE objectid IN (SELECT objectid FROM " + source_ +
                                " WHERE " + condition.where + " FOR UPDATE)";
  connection_->run(statement, condition.parameters);
}

template <class Command>
void Table::changeSearched(IQueryFilter* filter, Command&& command) {
  Condition condition = readFilter(filter, *fields_, reference_);
  if (!condition.area) return changeWhere(std::move(condition), command);
  // The server knows only the bounds of the shapes. It locks the rows first, so that nobody moves a shape between the
  // test and the change.
  connection_->changeAll([&] {
    condition.order = " FOR UPDATE";
    std::vector<int64_t> inside;
    const Ref<ICursor> rows = openCursor(this, find(condition), condition);
    for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) inside.push_back(idOf(*row));
    Condition isInside;
    isInside.where = "objectid = ANY(" + place(isInside.parameters, {arrayText(inside)}) + "::bigint[])";
    changeWhere(std::move(isInside), command);
  });
}

HRESULT Table::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  return attempt([&] {
    const std::vector<Assignment> values = assignments(*buffer, false);
    if (values.empty()) return;
    changeSearched(filter, [&](Parameters& parameters) {
      std::string list;
      for (const auto& [column, value] : values)
        list += (list.empty() ? "" : ", ") + quoteName(column) + " = " + place(parameters, value);
      return "UPDATE " + table_ + " SET " + list;
    });
  });
}
HRESULT Table::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt([&] { changeSearched(filter, [&](Parameters&) { return "DELETE FROM " + table_; }); });
}

}  // namespace postgres
