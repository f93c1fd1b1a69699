// The methods of ITable that count rows, open cursors and create selections.
#pragma once

#include "storage/table/table_fields.h"

namespace vorn::storage {

enum class Edits : uint8_t;

class TableCursors : public TableFields {
 public:
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;

  enum class InsertMode : uint8_t {
    Normal,
    Silent,            // fires no events
    SilentKeepingIds,  // also keeps the ObjectID and GlobalID that each buffer holds
  };
  HRESULT openInsert(VARIANT_BOOL buffered, InsertMode mode, ICursor** cursor) noexcept;
  HRESULT openSearch(IQueryFilter* filter, VARIANT_BOOL recycling, Edits edits, ICursor** cursor) noexcept;
  // Opens a cursor that writes through row objects; see CLSID_ObjectCursor. The filter is only for updates.
  HRESULT openObjectCursor(VARIANT_BOOL forUpdate, IQueryFilter* filter, ICursor** cursor) noexcept;
};

}  // namespace vorn::storage
