// The events of a table: changes of its rows and of its schema.
#pragma once

#include <span>

#include <vorn/events.h>
#include <vorn/row_changes.h>
#include <vorn/tables.h>

#include "framework/events/connection_points.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

enum class Stored : uint8_t;

using TableConnectionPoints =
    ConnectionPointContainer<IObjectClassEvents, IObjectClassSchemaEvents, IRowDeletionEvents>::Body<Table>;

class TableEvents : public TableEntry<TableEvents, IConnectionPointContainer, TableConnectionPoints> {
 public:
  using TableConnectionPoints::fire;
  using TableConnectionPoints::hasSinks;

  // Fires OnCreate for a row that was inserted without a row object.
  void notifyInserted(int64_t id) noexcept;
  // Fires OnChange for a row that was updated without a row object.
  void notifyUpdated(int64_t id) noexcept;
  // Fires OnCreate or OnChange.
  void notifyStored(IRow& row, Stored stored) noexcept;
  // Fires OnRowsDeleted, unless the list is empty.
  void notifyDeleted(std::span<const int64_t> ids) noexcept;
  // Fires the given event of a field, if any, and then OnSchemaChanged. A sink may release the table's last reference,
  // so the caller must not use the table afterwards.
  void notifySchemaChanged(HRESULT (IObjectClassSchemaEvents::*event)(BSTR) noexcept = nullptr, BSTR field = nullptr);
  // Whether a query definition may have kept fields from this row, as from an attachment that was read without data.
  bool isNarrowed(IRow& row);
  // Returns the object to pass to sinks, or null if none is connected or the row is not an IObject. Sinks
  // may keep the object, so a recycled row is replaced by a fresh copy from the table. So is a narrowed row.
  Ref<IObject> objectForEvent(IRow& row);

 private:
  void fireFor(HRESULT (IObjectClassEvents::*event)(IObject*) noexcept, int64_t id) noexcept;
};

}  // namespace vorn::storage
