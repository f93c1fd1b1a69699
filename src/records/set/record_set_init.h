// The entries through which a record set gets its source and its settings.
#pragma once

#include <vorn/value_transformers.h>

#include "records/set/record_set_entry.h"

namespace vorn {

// CreateRowBuffer and Insert work on own rows that accept inserts. After a successful
// SetSourceTable or SetCursorSource they fail, because writableRows then throws, until the record
// set gets own rows again.
class RecordSetInit : public RecordSetEntry<RecordSetInit, IRecordSetInit> {
 public:
  HRESULT get_MaxRecordCount(int32_t* count) noexcept override;
  HRESULT put_MaxRecordCount(int32_t count) noexcept override;
  HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) noexcept override;
  HRESULT SetCursorSource(IQueryDefinition* source) noexcept override;
  HRESULT CreateTable(IFields* fields) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT Insert(ICursor** cursor) noexcept override;
};

// A change of source leaves the other settings in place. A transformer attached here reaches only
// searches opened afterwards, as an open cursor holds its own copy of the transformers.
class RecordSetSettings : public RecordSetEntry<RecordSetSettings, IRecordSetInitImpl> {
 public:
  HRESULT SetSourceIdEnumerator(IEnumIdsAndRows* enumerator, IFields* fields) noexcept override;
  // Uses the first transformer slot; null stands for the missing second object.
  HRESULT AttachListener(IUnknown* object) noexcept override { return AttachListeners(object, nullptr); }
  HRESULT MaterializeTable() noexcept override;
  HRESULT putref_IdCollector(IIdCollector* collector) noexcept override;
  HRESULT putref_ScratchWorkspace(IWorkspace* workspace) noexcept override;
  HRESULT put_ScratchTableName(BSTR name) noexcept override;
  HRESULT put_MaxInMemoryRows(int32_t count) noexcept override;
  HRESULT get_Table(ITable** table) noexcept override;
  HRESULT CopyToTable(VARIANT_BOOL keepInMemory, int32_t maxRows, IWorkspace* workspace, BSTR tableName,
                      BSTR sequenceField, ITable** table, int32_t* count) noexcept override;
  HRESULT SetSourceCursor(ICursor* cursor, IFields* fields) noexcept override;
  HRESULT SetCursorSourceEx(IQueryDefinition* source, VARIANT_BOOL fieldsLater) noexcept override;
  HRESULT SetSourceCursorWithFilter(ICursor* cursor, IFields* fields, IQueryFilter* filter) noexcept override;
  HRESULT SetCleanupTarget(ICleanupTarget* target, BSTR text) noexcept override;
  HRESULT AttachListeners(IUnknown* first, IUnknown* second) noexcept override;

 private:
  // Fills the given slot if the object is a transformer, and adds the progress listeners among its
  // connections to the shared list. It can throw, so call it inside guard.
  void attach(IUnknown* object, Ref<IValueTransformer>& transformer);
};

}  // namespace vorn
