// How a table inserts, updates and deletes rows.
#include <cmath>

#include <vorn/collections.h>
#include <vorn/geometry.h>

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
    const Rows next = connection_->run("SELECT nextval(pg_get_serial_sequence($1, 'objectid'))", {{quoteName(name_)}});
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

std::vector<Table::Assignment> Table::assignments(IRowBuffer& row, bool onlyChanged) const {
  std::vector<Assignment> found;
  Ref<IFields> fields;  // those of another table are matched by name
  check(row.get_Fields(fields.out()));
  const auto changes = query<IRowChanges>(&row);
  const auto shapeChanges = query<IFeatureChanges>(&row);
  for (const Column& column : columns_) {
    int32_t index = -1;
    check(fields->FindField(BString(utf16(column.name)), &index));
    if (index < 0 || &column == &columns_[oidField_]) continue;
    VARIANT_BOOL isChanged = VARIANT_TRUE;
    const bool isShape = column.type == VT_UNKNOWN;
    if (onlyChanged && isShape && shapeChanges) check(shapeChanges->get_HasShapeChanged(&isChanged));
    if (onlyChanged && !isShape && changes) check(changes->get_ValueChanged(index, &isChanged));
    Variant value;
    check(row.get_Value(index, value.out()));
    if (!isChanged || value.vt == VT_EMPTY) continue;
    if (!isShape) {
      found.push_back({column.name, value.isNull() ? Parameter() : Parameter{textOf(value)}});
      continue;
    }
    WKSEnvelope bounds;
    Ref<IClone> copy;  // the row keeps its own shape, which may be in another coordinate system
    if (!value.isNull()) check(query<IClone>(value.punkVal)->Clone(copy.out()));
    const auto shape = query<IEnvelopeQuery>(copy);
    if (shape) check(shape->Project(reference_.get()));
    if (shape) check(shape->QueryWKSEnvelope(&bounds));
    const bool isEmpty = bounds.IsEmpty();
    found.push_back({column.name, isEmpty ? Parameter() : Parameter{toWkb(*shape), true}});
    found.push_back({"shape_box", isEmpty ? Parameter() : Parameter{boxText(bounds)}});
  }
  return found;
}

int64_t Table::insert(IRowBuffer& row, std::optional<int64_t> id) {
  std::string names = "objectid", places = "DEFAULT";
  Parameters parameters;
  if (id) places = place(parameters, {std::to_string(*id)});
  for (auto& [column, value] : assignments(row, false)) {
    names += ", " + quoteName(column);
    places += ", " + place(parameters, std::move(value));
  }
  const Rows added = connection_->run(
      "INSERT INTO " + quoteName(name_) + " (" + names + ") VALUES (" + places + ") RETURNING objectid", parameters);
  return std::stoll(*added.at(0, 0));
}

void Table::update(IRow& row, int64_t id) {
  std::string list = "objectid = objectid";  // a deleted row is noticed even if no field has changed
  Parameters parameters;
  for (auto& [column, value] : assignments(row, true))
    list += ", " + quoteName(column) + " = " + place(parameters, std::move(value));
  const std::string key = place(parameters, {std::to_string(id)});
  const Rows changed = connection_->run(
      "UPDATE " + quoteName(name_) + " SET " + list + " WHERE objectid = " + key + " RETURNING 1", parameters);
  if (changed.count() == 0) throw Failure{error::RowNotFound, "The row " + std::to_string(id) + " was deleted."};
}

void Table::remove(int64_t id) {
  const Rows removed =
      connection_->run("DELETE FROM " + quoteName(name_) + " WHERE objectid = $1 RETURNING 1", {{std::to_string(id)}});
  if (removed.count() == 0) throw Failure{error::RowNotFound, "The row " + std::to_string(id) + " was deleted."};
}

bool Table::has(IRow& row) const {
  const std::string id = std::to_string(idOf(row));
  return connection_->run("SELECT 1 FROM " + quoteName(name_) + " WHERE objectid = $1", {{id}}).count() > 0;
}

void Table::write(IRow& row) {
  const int64_t id = idOf(row);
  if (created_.contains(id))
    insert(row, id);
  else
    update(row, id);
}

HRESULT Table::WriteRow(IRow* row) noexcept {
  return attempt([&] {
    write(*row);
    created_.erase(idOf(*row));
  });
}
HRESULT Table::DeleteRow(IRow* row) noexcept {
  return attempt([&] { remove(idOf(*row)); });
}
HRESULT Table::WriteSet(ISet* rows) noexcept {
  return attempt([&] {
    connection_->changeAll([&] { forEach(*rows, [&](IRow& row) { write(row); }); });
    forEach(*rows, [&](IRow& row) {
      created_.erase(idOf(row));
      check(query<IRowImpl>(&row)->OnStored());
    });
  });
}
HRESULT Table::DeleteSet(ISet* rows) noexcept {
  return attempt([&] { connection_->changeAll([&] { forEach(*rows, [&](IRow& row) { remove(idOf(row)); }); }); });
}

HRESULT Table::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  return attempt([&] {
    connection_->changeAll([&] {
      const Ref<ICursor> rows = open(filter, true);
      for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) {
        for (int32_t i = 0; i < static_cast<int32_t>(columns_.size()); ++i) {
          Variant value;
          check(buffer->get_Value(i, value.out()));
          if (i != oidField_ && value.vt != VT_EMPTY) check(row->put_Value(i, &value));
        }
        check(rows->UpdateRow(row.get()));
      }
    });
  });
}
HRESULT Table::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt([&] {
    connection_->changeAll([&] {
      const Ref<ICursor> rows = open(filter, true);
      for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) check(rows->DeleteRow());
    });
  });
}

}  // namespace postgres
