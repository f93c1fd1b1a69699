// The fields and the rows of a joined table.
#pragma once

#include <vorn/joined_tables.h>

#include "core/tables/read_only_table.h"
#include "joins/table/join_entry.h"

namespace vorn {

inline constexpr ReadOnlyResults kJoinRefusals{.schemaChange = E_NOTIMPL, .edit = E_NOTIMPL};

class JoinRows : public JoinEntry<JoinRows, ITable, ReadOnlyTable<kJoinRefusals>::Body<RelQueryTable>> {
 public:
  // Returns the joined row that contains a row of either table. Returns null for a destination row to which no source
  // row is related. Throws on a failure.
  Ref<IRow> joinedRow(IRow& row);
  // Like Search and Select, restricted to the source rows of `selection` unless that is null.
  HRESULT search(ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept;
  HRESULT select(ISelectionSet* selection, IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                 IWorkspace* container, ISelectionSet** result) noexcept;

  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_Indexes(IIndexes** indexes) noexcept override { return clearOut(indexes); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, join().hasObjectIds); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override;
  HRESULT get_CLSID(IUID** clsid) noexcept override;

  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return search(nullptr, filter, recycling, cursor);
  }
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override {
    return select(nullptr, filter, type, option, container, selection);
  }

 private:
  // Returns the table that the database joins, or null if the rows are joined in memory.
  Ref<ITable> queryTable();
};

}  // namespace vorn
