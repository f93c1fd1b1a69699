// Selection sets: subsets of a table's rows, held as ids or, for small sets, as row objects.
#pragma once

#include <vorn/id_sets.h>
#include <vorn/tables.h>

namespace vorn {

struct ISelectionSet : IUnknown {
  static constexpr Guid iid{"F7AD47D1-D55E-11D1-8882-0000F877762D"};
  virtual HRESULT get_Descriptor(IUnknown** descriptor) noexcept = 0;
  virtual HRESULT get_Target(ITable** table) noexcept = 0;
  virtual HRESULT MakePersistent() noexcept = 0;
  virtual HRESULT get_Count(int64_t* count) noexcept = 0;
  virtual HRESULT Add(int64_t oid) noexcept = 0;
  virtual HRESULT AddList(int64_t count, const int64_t* oids) noexcept = 0;
  // 1: union, 2: intersection, 3: difference, 4: symmetric difference
  virtual HRESULT Combine(ISelectionSet* other, int32_t operation, ISelectionSet** result) noexcept = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                         IWorkspace* container, ISelectionSet** selection) noexcept = 0;
  virtual HRESULT Refresh() noexcept = 0;
  virtual HRESULT get_IDs(IEnumIDs** oids) noexcept = 0;
  virtual HRESULT RemoveList(int64_t count, const int64_t* oids) noexcept = 0;
};

// Used by tables to initialize a selection, and by its cursors and other selections. `container` stores the ids if
// the table's own workspace cannot; it may be null.
struct ISelectionSetImpl : IUnknown {
  static constexpr Guid iid{"F87875E1-D8B4-11D1-89EA-006097AFF44E"};
  virtual HRESULT InitRows(ITable* table, IWorkspace* container, ITable* idTable) noexcept = 0;
  virtual HRESULT Init(ITable* table, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                       IWorkspace* container) noexcept = 0;
  virtual HRESULT InitFromCursor(ITable* table, ICursor* cursor, vornSelectionOption option,
                                 IWorkspace* container) noexcept = 0;
  virtual HRESULT ConvertToIDs() noexcept = 0;
  virtual HRESULT UpdateCount() noexcept = 0;
  virtual HRESULT GetStoredCount(int64_t* count) noexcept = 0;
  virtual HRESULT GetRow(int64_t position, IRow** row) noexcept = 0;
  virtual HRESULT AddRow(IRow* row) noexcept = 0;
  virtual HRESULT ContainsRow(IRow* row, VARIANT_BOOL* contains) noexcept = 0;
  virtual HRESULT AttachStorage(IWorkspace* workspace, int32_t selectionId) noexcept = 0;
  virtual HRESULT get_Storage(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT get_SelectionID(int32_t* id) noexcept = 0;
  virtual HRESULT get_IDTable(ITable** table) noexcept = 0;
};

}  // namespace vorn
