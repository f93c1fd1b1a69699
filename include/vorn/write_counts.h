// Lets a copy of a table's rows find out whether it is current, since not every write sends an event.
//
// If a table does not count its writes, the rows that a sorted cursor has read ahead are trusted until the table sends
// IObjectClassEvents, or its workspace IWorkspaceEditEvents. After a write without an event, the cursor may still
// return them as they were: about a hundred rows, or a few thousand of a join. Other copies are not used again, so
// joins search for the related rows anew. Selections depend on events alone, and do not notice a rollback that sends
// none.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// While all three counts stay the same, so do the table's rows and fields. The counts never decrease.
struct TableWriteCounts {
  // The rows that were inserted, stored or deleted through this workspace object. Each event of IObjectClassEvents
  // stands for one of them, but some are written without an event.
  uint64_t rows = 0;
  uint64_t rollbacks = 0;  // of the whole workspace; an undo is one
  // Grows when anything else may have changed the table: ExecuteSQL, another connection, or a schema change.
  // For a view or a system table, it grows with every write to the workspace. A back end that does not notice the
  // writes of other clients lets it grow with the time, for example every second.
  uint64_t others = 0;
  friend bool operator==(const TableWriteCounts&, const TableWriteCounts&) = default;
};
static_assert(sizeof(TableWriteCounts) == 3 * 8);  // compiled hosts and back ends pass it

// Optional. Implemented by stored tables.
struct ITableWriteCounts : IUnknown {
  static constexpr Guid iid{"26FBA622-92FB-45BD-8692-B7A242CDFD68"};
  // Is fast enough to be called for every row of a search. Fails with error::TableNotFound after a drop.
  virtual HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept = 0;
};

}  // namespace vorn
