// Record sets, which carry the rows of a query away from their table.
//
//   const auto init = create<IRecordSetInit>(CLSID_RecordSet);
//   init->SetSourceTable(table, filter);
//   query<IRecordSet2>(init)->Detach();   // it now owns a copy of the rows, and no longer needs the table
//
// A record set either reads a source that the caller supplies, or owns its rows. It keeps up to 2000 rows of its
// own in memory, and moves them all to a table in a scratch workspace when more arrive. Most failures are bare
// codes, without error information.
//
// A record set that is loaded from XML, JSON or a stream changes the field names that no table accepts: the
// Trees.Height of a join becomes Trees_Height.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct ICursor;
struct IFields;
struct IGeometryResultOptions;
struct IPropertySet;
struct IQueryDefinition;
struct IQueryFilter;
struct IRecordArray;
struct IRow;
struct IRowBuffer;
struct ITable;
struct IWorkspace;

// --- Objects that the caller supplies ------------------------------------------------------------

// Enumerates ObjectIDs with their rows; S_FALSE at the end. If a row is null, its id stands for all of its values.
struct IEnumIdsAndRows : IUnknown {
  static constexpr Guid iid{"C4A7092E-61F3-4B8D-9E25-7F0B38D1A5C6"};
  virtual HRESULT Next(int64_t* oid, IRow** row) noexcept = 0;
};
// Preferred to IEnumIdsAndRows if the enumerator implements it. The record set always passes true.
struct IEnumIdsAndRowsEx : IUnknown {
  static constexpr Guid iid{"40BEFC36-520B-48AA-B4B0-D3DB3DE72761"};
  virtual HRESULT NextEx(int64_t* oid, IRow** row, VARIANT_BOOL fetchRow) noexcept = 0;
};

// Receives the ObjectID of every record that is written out.
struct IIdCollector : IUnknown {
  static constexpr Guid iid{"5D93F1B8-A74C-4E06-8B3A-E61C20F7D954"};
  virtual HRESULT Add(int64_t oid) noexcept = 0;
};

// Frees what was set up for a search, such as a temporary table, once its rows have been read.
struct ICleanupTarget : Unused<IUnknown, 3, 25> {
  static constexpr Guid iid{"A2F68D03-39BE-47C1-95D7-4B8E1C60F32A"};
  virtual HRESULT CleanUp(BSTR text) noexcept = 0;
};

// Is called after each record that IXMLObjectElement::WriteXMLElement writes.
struct IRecordProgress : Unused<IUnknown, 3, 7> {
  static constexpr Guid iid{"29D3B6DD-3917-11D2-AADF-00C04FA33C20"};
  virtual HRESULT Step() noexcept = 0;
  virtual HRESULT get_IsCancelled(VARIANT_BOOL* cancelled) noexcept = 0;  // true ends the write with E_ABORT
};

// Optional on a source's cursor that applies the record limit itself.
struct ICursorTotals : IUnknown {
  static constexpr Guid iid{"2BC26A9C-9F6E-4F6F-98BC-ABD12E227F67"};
  // Total 0 is the number of rows that match, including those that the cursor did not return.
  virtual HRESULT get_Total(int32_t which, VARIANT* total) noexcept = 0;
};

// --- Reading a record set ------------------------------------------------------------------------

struct IRecordSet : IUnknown {
  static constexpr Guid iid{"4510A65B-ACD1-4046-B8B0-10F9D0DA673F"};
  // The present fields of the source; for a query, those of the latest search. S_FALSE and null if there are none yet.
  // Do not modify the collection.
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  // Opens a read-only cursor, which implements IRecordSetCursorImpl. It returns at most MaxRecordCount rows. E_FAIL
  // if there is no source, or only an id enumerator. A cursor over rows in memory fails with E_FAIL after they have
  // moved to a table, and once a row that it has returned is deleted.
  // Own rows that are in memory can be deleted, but not changed: IRow::Store fails with E_FAIL, and the row object gets
  // its old values back, except for a shape that was changed in place. Other searches return other row objects. Call
  // get_Table first to change rows. Delete also works after the rows have moved to a table. Once the record set has
  // replaced its own rows by others, as Detach does, the old ones cannot be stored or deleted (error::RowNotFound, but
  // E_FAIL from Store if they are in memory). Cursors that are open go on returning them.
  virtual HRESULT Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
};

struct IRecordSet2 : IRecordSet {
  static constexpr Guid iid{"2D6CB9CC-C6A0-437F-A431-9C9B7FDC4862"};
  virtual HRESULT get_HasShape(VARIANT_BOOL* has) noexcept = 0;
  // Returns the source table, or the record set's own table; rows that are in memory move there first. Null for a
  // cursor. An own table in a scratch workspace is deleted with the record set, or when the record set gets other rows
  // of its own. Until then it can be used, also as the record set's source.
  virtual HRESULT get_Table(ITable** table) noexcept = 0;
  // Copies the rows into a new table, keeping their ObjectIDs where the workspace allows it. If it refuses the name of
  // a field, such as the Trees.OBJECTID of a join, the copy gets valid names (Trees_OBJECTID). Outside scratch
  // workspaces, rows get an ObjectID field if they have none. A failure, such as error::TableExists, leaves no table
  // behind. In a folder workspace the rows get new ObjectIDs, and a record set that reads a query or a cursor cannot be
  // saved there (E_FAIL).
  virtual HRESULT SaveAsTable(IWorkspace* workspace, BSTR name, ITable** table) noexcept = 0;
  // Replaces the source with a copy of its rows, which the record set owns.
  virtual HRESULT Detach() noexcept = 0;
};

struct IRecordSetCursorImpl : IUnknown {
  static constexpr Guid iid{"848BA1A6-0C3C-4457-90C1-BA7B13A1DE6B"};
  // After the last row: whether the source had more than MaxRecordCount rows.
  virtual HRESULT get_LimitExceeded(VARIANT_BOOL* exceeded) noexcept = 0;
};

// --- Filling a record set ------------------------------------------------------------------------

struct IRecordSetInit : IUnknown {
  static constexpr Guid iid{"40D32697-0B40-4023-8D73-20E004B5377B"};
  // The most rows that a search returns. Any negative number means no limit, and reads back as -1.
  virtual HRESULT get_MaxRecordCount(int32_t* count) noexcept = 0;
  virtual HRESULT put_MaxRecordCount(int32_t count) noexcept = 0;
  // `filter` may be null. It is not copied, and writing the record set MODIFIES IT: the ObjectID field is added to
  // its subfields, and its output spatial reference is replaced by a high-precision copy.
  virtual HRESULT SetSourceTable(ITable* table, IQueryFilter* filter) noexcept = 0;
  // Every search evaluates the query anew. So does this call, to learn the fields.
  virtual HRESULT SetCursorSource(IQueryDefinition* source) noexcept = 0;
  // Starts an empty record set that owns its rows. The fields are copied. A line or polygon field gains a length
  // field, and a polygon field an area field too; these come last.
  virtual HRESULT CreateTable(IFields* fields) noexcept = 0;
  // Both fail with E_FAIL unless the record set owns its rows. Beyond the memory limit, inserts are committed when the
  // cursor is flushed or released, or the record set is read. If a release cannot commit them, the next Search or
  // IRecordSet2::get_Table fails. The record set returns its rows in the order of insertion, and its table in the order
  // of their ObjectIDs. The table gives an id above one billion to a row whose id is taken. If a client deletes one
  // of its fields, open insert cursors fail with error::CursorInvalidated. Inserted rows keep their GlobalIDs.
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept = 0;
  virtual HRESULT Insert(ICursor** cursor) noexcept = 0;
};

struct IRecordSetInitImpl : IUnknown {
  static constexpr Guid iid{"C29D73CB-1E36-4127-B425-5A9418A556D5"};
  // Such a record set can be written out once, but not searched.
  virtual HRESULT SetSourceIdEnumerator(IEnumIdsAndRows* enumerator, IFields* fields) noexcept = 0;
  // If the object implements IEnumConnections, its connections that implement IRecordProgress become listeners. If
  // it implements IValueTransformer, it becomes the first transformer. Transformers convert each row once: the rows of
  // a table or query when they are read, and own rows when they are inserted. One that is attached after CreateTable or
  // a load converts the own rows only when they are detached, and so are the rows of a caller's cursor, whose objects
  // the caller may still use.
  virtual HRESULT AttachListener(IUnknown* object) noexcept = 0;
  // Moves the rows that are in memory to the record set's own table. After a failure they are still in memory.
  virtual HRESULT MaterializeTable() noexcept = 0;
  virtual HRESULT putref_IdCollector(IIdCollector* collector) noexcept = 0;  // may be null
  // Where the own table is created, and its name. A name that is taken gets a number.
  virtual HRESULT putref_ScratchWorkspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT put_ScratchTableName(BSTR name) noexcept = 0;
  virtual HRESULT put_MaxInMemoryRows(int32_t count) noexcept = 0;  // at least 1
  // Like IRecordSet2::get_Table, but moves no rows: it may return the memory table (IMemTableImpl).
  virtual HRESULT get_Table(ITable** table) noexcept = 0;
  // Copies the rows, with their ObjectIDs, into a new table of `workspace`, which must not be a scratch workspace.
  // With `keepInMemory`, up to `maxRows` rows are returned as a memory table instead. If `sequenceField` is not empty,
  // that field numbers the rows from 1, and is added if necessary. `count` may be null.
  virtual HRESULT CopyToTable(VARIANT_BOOL keepInMemory, int32_t maxRows, IWorkspace* workspace, BSTR tableName,
                              BSTR sequenceField, ITable** table, int32_t* count) noexcept = 0;
  // The cursor can be read only once.
  virtual HRESULT SetSourceCursor(ICursor* cursor, IFields* fields) noexcept = 0;
  // With `fieldsLater`, the source is not run until its fields or rows are needed.
  virtual HRESULT SetCursorSourceEx(IQueryDefinition* source, VARIANT_BOOL fieldsLater) noexcept = 0;
  // The filter only selects the output fields and their spatial reference.
  virtual HRESULT SetSourceCursorWithFilter(ICursor* cursor, IFields* fields, IQueryFilter* filter) noexcept = 0;
  // The target is called once: after the rows have been read to their end, or when the record set is destroyed.
  virtual HRESULT SetCleanupTarget(ICleanupTarget* target, BSTR text) noexcept = 0;
  // AttachListener for two objects, which supply the first and the second transformer.
  virtual HRESULT AttachListeners(IUnknown* first, IUnknown* second) noexcept = 0;
};

// For code that writes record sets out and reads them in.
struct IRecordsetImpl : IUnknown {
  static constexpr Guid iid{"79731722-6A02-4DAA-8ED8-18258C47E394"};
  virtual HRESULT DetachWithOptions(IGeometryResultOptions* options, IPropertySet** nameMap) noexcept = 0;
  // Each property is named after a field, and holds the name or alias under which that field is written. Writers
  // use a map only after it was set here.
  virtual HRESULT putref_FieldNameMap(IPropertySet* map) noexcept = 0;
  virtual HRESULT putref_FieldAliasMap(IPropertySet* map) noexcept = 0;
  virtual HRESULT get_FieldNameMap(IPropertySet** map) noexcept = 0;
  virtual HRESULT get_FieldAliasMap(IPropertySet** map) noexcept = 0;
  // A string that the record set keeps for the caller.
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;
  // Returns the fields that a writer writes and, as VT_I4 elements, the index of each in the rows. `cursor` may be
  // null; it receives a recycling cursor, or null for an id enumerator.
  virtual HRESULT GetOutputFields(int32_t unused, ICursor** cursor, IFields** fields, SAFEARRAY** indexes,
                                  VARIANT_BOOL* subfieldsChanged) noexcept = 0;
  // IRecordSet2::Detach, which applies `options` to the shapes. All arguments may be null.
  virtual HRESULT DetachEx(IGeometryResultOptions* options, IPropertySet** nameMap, int32_t* count) noexcept = 0;
  // Like IRecordSetInit::CreateTable, but first replaces names that are not valid in SQL. It MODIFIES `fields`, so
  // do not pass a table's own collection. `nameMap` may be null; it maps each new name to the old one.
  virtual HRESULT InitFromFields(IFields* fields, IPropertySet** nameMap) noexcept = 0;
  virtual HRESULT SearchFinished() noexcept = 0;  // calls the cleanup target, unless it was called before
};
struct IRecordsetImpl2 : IRecordsetImpl {
  static constexpr Guid iid{"9910CBA4-DF13-430A-A579-CA3811780C4B"};
  // Inserts the records with their ObjectIDs. `fields` describes their values, and is matched by name. `records`
  // may be null.
  virtual HRESULT AddRecords(IFields* fields, int32_t unused, IRecordArray* records) noexcept = 0;
};

// --- The memory table ----------------------------------------------------------------------------

// Holds the rows of a record set while they are in memory. It also implements ITable and, with a shape field,
// IFeatureClass, but only their methods that describe the fields and create a row buffer.
struct IMemTableImpl : IUnknown {
  static constexpr Guid iid{"4E894C83-2153-49AE-AE73-311D87BE8BE9"};
  // Keeps the collection, and adds the length and area fields to it.
  virtual HRESULT SetFields(IFields* fields) noexcept = 0;
  // Returns the table's own row objects, in the order of insertion. `recycling` is ignored.
  virtual HRESULT Search(VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT get_RowCount(int64_t* count) noexcept = 0;
  virtual HRESULT GetRow(int64_t index, IRow** row) noexcept = 0;  // by position; E_FAIL if there is no such row
  // Both copy the buffer, which must have as many fields as the table (E_FAIL). `oid` may be null; it receives -1
  // if there is no ObjectID field.
  virtual HRESULT AddRow(IRowBuffer* buffer, int64_t* oid) noexcept = 0;
  virtual HRESULT AddRowWithID(IRowBuffer* buffer) noexcept = 0;
  virtual HRESULT Clear() noexcept = 0;  // ObjectIDs are not reused afterwards
};

struct IMemCursorImpl : IUnknown {
  static constexpr Guid iid{"42DDEC46-0635-4B72-A33C-6D4B2064DBB9"};
  // Starts at the first row. Rows that are added later are not returned.
  virtual HRESULT Init(IMemTableImpl* table, VARIANT_BOOL hasFeatures) noexcept = 0;
};

}  // namespace vorn
