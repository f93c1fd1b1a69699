/*
 * Passes changes of rows and of the schema on to the connected sinks. Where only an id is known,
 * fireFor reads the row back from the table, and only if a sink for IObjectClassEvents is
 * connected. Where a row object exists, notifyStored passes on that object or a fresh copy, as
 * objectForEvent decides. A row that cannot be read back causes no event.
 */
#include "storage/table/table_events.h"

#include "storage/table/table.h"

namespace vorn::storage {

void TableEvents::notifyInserted(int64_t id) noexcept { fireFor(&IObjectClassEvents::OnCreate, id); }
void TableEvents::notifyUpdated(int64_t id) noexcept { fireFor(&IObjectClassEvents::OnChange, id); }

void TableEvents::fireFor(HRESULT (IObjectClassEvents::*event)(IObject*) noexcept, int64_t id) noexcept {
  Ref<IRow> row;
  if (hasSinks<IObjectClassEvents>() && succeeded(table().getWholeRow(id, row.out())))
    if (const auto object = query<IObject>(row)) fire(event, object.get());
}

void TableEvents::notifyStored(IRow& row, Stored stored) noexcept {
  Ref<IObject> object;
  // The result is dropped on purpose: if no object can be had, `object` stays null and the event
  // is skipped, and the caller sees no error.
  static_cast<void>(guard([&] { object = objectForEvent(row); }));
  if (object)
    fire(stored == Stored::Inserted ? &IObjectClassEvents::OnCreate : &IObjectClassEvents::OnChange, object.get());
}

void TableEvents::notifyDeleted(std::span<const int64_t> ids) noexcept {
  if (!ids.empty()) fire(&IRowDeletionEvents::OnRowsDeleted, std::ssize(ids), ids.data());
}

void TableEvents::notifySchemaChanged(HRESULT (IObjectClassSchemaEvents::*event)(BSTR) noexcept, BSTR field) {
  const Ref<ITable> kept(&table());
  if (event) fire(event, field);
  fire(&IObjectClassSchemaEvents::OnSchemaChanged);
}

bool TableEvents::isNarrowed(IRow& row) {
  // A field collection other than the schema's own is not enough: the table must also have defined
  // fields or hold attachments.
  return ask(row, &IRow::get_Fields) != schema()->fieldObjects &&
         (!table().definedFields().empty() || table().isAttachmentTable());
}

Ref<IObject> TableEvents::objectForEvent(IRow& row) {
  if (!hasSinks<IObjectClassEvents>()) return {};
  const auto setup = query<IRowSetup>(&row);
  if (!setup) return query<IObject>(&row);
  if (!isNarrowed(row) && !ask(*setup, &IRowSetup::get_Recycled)) return query<IObject>(&row);
  Ref<IRow> copy;
  return hasValue(table().getWholeRow(requireObjectId(row), copy.out())) ? query<IObject>(copy) : nullptr;
}

}  // namespace vorn::storage
