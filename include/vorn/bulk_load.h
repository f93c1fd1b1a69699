// Loading many rows into a table, and copying a table into another workspace.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IFields;
struct IGeometryDef;
struct IQueryFilter;

// Implemented by stored tables. In load mode, the rows that are inserted into the table share one transaction,
// whether they come from buffered cursors, unbuffered cursors or IRow::Store. What is written does not change.
//
// The transaction is committed when load mode is turned off, or earlier by any other write to the workspace, but not
// by flushing or releasing this table's cursors. Until then, other connections cannot write. Inside a client's
// transaction, load mode has no effect.
struct ITableLoadMode : IUnknown {
  static constexpr Guid iid{"C3BFF943-E069-11D1-AA82-00C04FA37585"};
  virtual HRESULT get_LoadMode(VARIANT_BOOL* on) noexcept = 0;
  // Turning it off fails if the rows could not be committed; the mode is off even then. Releasing the table commits
  // too, but cannot report a failure.
  virtual HRESULT put_LoadMode(VARIANT_BOOL on) noexcept = 0;
};

// The next two are implemented by the tables of a server workspace. While generation is suspended, ICursor::InsertRow
// keeps the buffer's id, and generates one only for a buffer that has none. The setting lasts as long as the table
// object. If the rows have a class of their own, suspending the ObjectIDs also keeps the GlobalIDs. All methods fail
// with error::FieldNotFound unless `field` names the table's field of that kind.
struct IObjectIdGeneration : IUnknown {
  static constexpr Guid iid{"7065C0A5-1700-11D4-812D-00C04F686238"};
  // Later ObjectIDs are greater than all that were inserted. `configuration` is ignored and may be null.
  virtual HRESULT ResumeObjectIds(BSTR field, BSTR configuration) noexcept = 0;
  virtual HRESULT SuspendObjectIds(BSTR field) noexcept = 0;
};
struct IGlobalIdGeneration : IUnknown {
  static constexpr Guid iid{"F14139C3-B498-4B42-AA6C-5960028554E0"};
  virtual HRESULT ResumeGlobalIds(BSTR field) noexcept = 0;
  virtual HRESULT SuspendGlobalIds(BSTR field) noexcept = 0;
};

// Creates a table or feature class and copies the rows of another into it. A failure leaves no table behind. The
// copy of a relationship table is a plain table.
//
// `source` is a name object that opens a table, and `target` is an IDatasetName (CLSID_FeatureClassName or
// CLSID_TableName) with a name and a workspace name. An IFeatureClassName may also name a feature dataset, which then
// gets the class. `fields` are those of the new table, or null for the source's, which get the names that IFieldChecker
// suggests if the workspace refuses one, such as the Trees.OBJECTID of a join. Given fields correspond to the source's
// by position, so they may be renamed; another count gives E_INVALIDARG. A table that lacks an ObjectID field gains
// one.
//
// The rows get new ObjectIDs and keep their GlobalIDs. Foreign keys are copied as they are, so those that hold
// ObjectIDs can lead to wrong rows: relate tables by GlobalID if you copy them. In a folder workspace that is being
// edited, the rows are edits; discarding them leaves an empty table.
//
// `filter` may be null. The new table has only the fields that its sub-fields name, and its output spatial reference.
// Subtypes and indexes are copied as well. Domains are added to the workspace; one gets another name if the workspace
// has a different domain of its name.
//
// `flushInterval` and `window` are ignored. The first row that cannot be copied fails the call, so `rejectedRows`,
// which may be null, always receives null.
struct IDataConverter : IUnknown {
  static constexpr Guid iid{"4ED85A73-7054-11D2-AAFE-00C04FA33C20"};
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  // `featureDataset` and `geometryDef` must be null (E_NOTIMPL).
  virtual HRESULT ConvertFeatureClass(IUnknown* source, IQueryFilter* filter, IUnknown* featureDataset,
                                      IUnknown* target, IGeometryDef* geometryDef, IFields* fields, BSTR configuration,
                                      int32_t flushInterval, int32_t window, IUnknown** rejectedRows) noexcept = 0;
  virtual HRESULT ConvertTable(IUnknown* source, IQueryFilter* filter, IUnknown* target, IFields* fields,
                               BSTR configuration, int32_t flushInterval, int32_t window,
                               IUnknown** rejectedRows) noexcept = 0;
};
inline constexpr Guid CLSID_DataConverter{"78B08005-7054-11D2-AAFE-00C04FA33C20"};

}  // namespace vorn
