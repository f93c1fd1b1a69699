// Tables that join two tables along a relationship class.
//
// A joined table is read-only. Each of its rows consists of a row of the source table and the row of the destination
// table that is related to it. Its fields are named Table.Field, and it is a feature class if its source is one. If two
// tables have the same name, a repeated field gets a number, as in Trees.Height_1. Filters need no table in front of a
// name that only one of the tables has. Searches ignore unknown and ambiguous names in a list of sub-fields, and copies
// refuse them. The ObjectIDs are those of the source table; there are none if several destination rows may be related
// to a source row. A source or destination may itself be a joined table.
//
// The relationship class may be stored, or be one in memory (memory_relationships.h):
//
//   auto joins = create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory);
//   joins->Open(relationshipClass, VARIANT_TRUE, nullptr, nullptr, nullptr, VARIANT_FALSE, VARIANT_TRUE, &joined);
//
// The rows are joined by one SQL query if both tables are in one workspace, each source row has at most one destination
// row, and SQL compares the types of the keys as memory_relationships.h describes. Otherwise they are joined in memory,
// as are all left outer joins, except in local database workspaces and in back ends that know JOIN (see
// workspace_dialect.h). The two ways differ in this:
//
// - With duplicate destination keys in a class that should have none, the query returns a row for each of them.
// - If several destination rows may be related to a source row, each gives a joined row.
// - A where clause with a subquery works only in the query; in memory it fails with error::InvalidSql.
// - A where clause that names a field which the joined table leaves out works only in the query. In memory it fails
//   with error::FieldNotFound.
// - In memory, a filter can order rows only by fields of the source. Other orders, LIMIT, DISTINCT and GROUP BY fail
//   with error::NotSupported; IQueryFilterDefinition3::SetOffsetAndLimit works. CLSID_TableSort (table_sort.h) sorts by
//   any field, if the joined table has ObjectIDs. If it has none, and both tables are in one workspace,
//   IWorkspaceQueryTable::OpenQueryTable (query_definitions.h) can order the rows, also in an area if the query selects
//   the shape field.
//
// A joined table follows changes of the fields and names of its tables. Until the joined table is opened anew, fields
// that one of them gains come last, and the others keep their order and the numbers of repeated names. It also shows
// the pending edits of a folder workspace: while that is being edited, its rows are joined in memory. Unlike those of a
// plain table, its cursors read ahead: they may return rows that were changed or deleted since they were opened, with
// their former values.
//
// ITable::GetRow returns a joined row also if the source row has no related row, whose values are then null. Searches
// leave such rows out, unless the join is a left outer one.
//
// If neither key is indexed, a search by a destination field can take far longer than reading all joined rows: 7 s
// instead of 0.5 s for a million source rows. An index on the destination's key avoids this, and one on the source's
// key finds the rows without reading the others. The classes of a stored relationship class have these indexes.
//
// In memory, ITable::GetRow and each hundred rows of a CLSID_TableSort search the destination for their keys. If the
// relationship class is not stored, index its key fields, or each of these searches reads the whole destination. An
// index does not help if the destination's key is a string and the source's a number or a GUID.
// In a file system workspace, the same goes for the key of a destination with more than about a million rows. They take
// too much memory to be read only once, so without an index they are read again for each part of the source.
//
// In memory, a where clause that names fields of both tables is tested on every joined row. If either table is large,
// put the conditions on the source's fields into the source filter of IRelQueryTableFactory::Open.
//
// In memory, a page takes as long as joining all rows before it. Only in a left outer join without a condition on
// destination fields does the source skip these rows itself, if each of its rows has at most one related row.
#pragma once

#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IName;
struct IRelationshipClass;
struct IRelQueryTableFactoryImpl;

// Shares its id and its first method with ITableWrapper.
struct IRelQueryTable : IUnknown {
  static constexpr Guid iid{"E9075692-7072-11D3-A11E-0000F8775BF9"};
  virtual HRESULT get_SourceTable(ITable** table) noexcept = 0;
  virtual HRESULT get_DestinationTable(ITable** table) noexcept = 0;
  virtual HRESULT get_RelationshipClass(IRelationshipClass** relationshipClass) noexcept = 0;
};

// Each thread has one CLSID_RelQueryTableFactory. It lists the tables that it opened, but does not own them.
struct IRelQueryTableFactory : IUnknown {
  static constexpr Guid iid{"B3949D86-3078-4F3B-9DC8-651053366119"};
  // Returns the open table that has exactly these settings, or a new one.
  //
  // If `forward`, the origin class is the source. `sourceFilter` may be null; it restricts every search of the joined
  // table, and its sub-fields choose the source fields. `sourceSelection` may be null; it is stored with the table but
  // restricts nothing. `targetColumns` lists the destination fields; null, empty and "*" mean all of them. With
  // `leftOuterJoin`, source rows without a related row are included.
  //
  // Fails with E_FAIL if both classes have a stored table in common.
  virtual HRESULT Open(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
                       ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
                       VARIANT_BOOL leftOuterJoin, IRelQueryTable** table) noexcept = 0;
  // Like Open. With `mustUseDatabaseJoin`, fails with error::NoDatabaseJoin rather than join in memory.
  virtual HRESULT OpenEx(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
                         ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
                         VARIANT_BOOL mustUseDatabaseJoin, VARIANT_BOOL leftOuterJoin,
                         IRelQueryTable** table) noexcept = 0;
};

struct IRelQueryTableSettings : IUnknown {
  static constexpr Guid iid{"2D0398F9-F7EE-4ABF-A48C-5E4FA05F3E45"};
  // Whether the table forwards the events of its two tables, with joined rows. True in a new table.
  virtual HRESULT get_FireEvents(VARIANT_BOOL* fire) noexcept = 0;
  virtual HRESULT put_FireEvents(VARIANT_BOOL fire) noexcept = 0;
};

enum vornJoinType : int32_t { vornLeftOuterJoin = 0, vornInnerJoin = 1 };

struct IRelQueryTableInfo : IUnknown {
  static constexpr Guid iid{"D5A1B5BC-9A9F-4A40-BF34-69800D27EBE3"};
  virtual HRESULT get_JoinType(vornJoinType* type) noexcept = 0;
  // Returns a copy of the query that joins the tables, or S_FALSE and null if they are joined in memory.
  virtual HRESULT get_JoinQueryDef(IQueryDefinition** definition) noexcept = 0;
  // Returns the stored table that has this field. Returns S_FALSE and null if none or several have it.
  virtual HRESULT GetFieldTable(BSTR fieldName, ITable** table) noexcept = 0;
};
struct IRelQueryTableInfo2 : IRelQueryTableInfo {
  static constexpr Guid iid{"453CA42B-A24A-4A6B-AE71-91283A72DC83"};
  // Whether an in-memory join looks the destination rows up in a prepared map.
  virtual HRESULT get_HasRelationshipMap(VARIANT_BOOL* has) noexcept = 0;
  // Returns the position of the field in the joined table, or -1. The name may be written as in any of the workspaces.
  virtual HRESULT FindFieldIndex(BSTR fieldName, int32_t* index) noexcept = 0;
  // Compares the names without their tables and without regard to case. Returns S_FALSE if they differ.
  virtual HRESULT IsSameField(BSTR first, BSTR second, VARIANT_BOOL* same) noexcept = 0;
};

struct IRelQueryTableManage : IUnknown {
  static constexpr Guid iid{"F54EE236-8365-4678-B47D-8CA65164F82D"};
  // Replaces the joined tables that are in `oldWorkspace` by the tables of the same name in `newWorkspace`, also inside
  // joined tables. `changes` may be null; if it implements ICollectionTableVersionChanges, it receives each replaced
  // pair. Returns S_FALSE if nothing was replaced, also if the new tables cannot be related.
  virtual HRESULT ReplaceTables(IWorkspace* oldWorkspace, IWorkspace* newWorkspace, IUnknown* changes) noexcept = 0;
};

// What joined tables offer to each other, and to the other classes of this library.
struct IRelQueryTableImpl : IUnknown {
  static constexpr Guid iid{"4561D304-1DFF-11D3-9F5D-00C04F6BC886"};
  // Called once, by the factory. The arguments are those of IRelQueryTableFactory::OpenEx.
  virtual HRESULT Init(IRelationshipClass* relationshipClass, VARIANT_BOOL forward, IQueryFilter* sourceFilter,
                       ISelectionSet* sourceSelection, BSTR targetColumns, VARIANT_BOOL doNotPushJoinToDB,
                       VARIANT_BOOL mustUseDatabaseJoin, VARIANT_BOOL leftOuterJoin) noexcept = 0;
  virtual HRESULT get_SourceQueryFilter(IQueryFilter** filter) noexcept = 0;
  virtual HRESULT putref_SourceQueryFilter(IQueryFilter* filter) noexcept = 0;
  // Returns the relationship classes of the innermost source table.
  virtual HRESULT GetSourceRelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept = 0;
  virtual HRESULT putref_Factory(IRelQueryTableFactoryImpl* factory) noexcept = 0;
  // Like ITable::Search and ITable::Select, restricted to the source rows of the selection.
  virtual HRESULT SearchSourceSelection(ISelectionSet* selection, IQueryFilter* filter, VARIANT_BOOL recycling,
                                        ICursor** cursor) noexcept = 0;
  virtual HRESULT SelectSourceSelection(ISelectionSet* selection, IQueryFilter* filter, vornSelectionType type,
                                        vornSelectionOption option, IWorkspace* container,
                                        ISelectionSet** result) noexcept = 0;
  virtual HRESULT get_SourceWorkspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT get_DestinationWorkspace(IWorkspace** workspace) noexcept = 0;
  // False if the rows are joined in memory.
  virtual HRESULT get_IsDatabaseJoin(VARIANT_BOOL* inDatabase) noexcept = 0;
  // Returns the stored table that has this field. Otherwise returns S_FALSE and null, and sets `ambiguous` if several
  // have it. The caller clears `ambiguous` beforehand.
  virtual HRESULT FindFieldOwner(BSTR fieldName, VARIANT_BOOL* ambiguous, ITable** table) noexcept = 0;
};

struct IRelQueryTableFactoryImpl : IUnknown {
  static constexpr Guid iid{"E766DB9C-6DDA-4881-A219-BA81BDF102E2"};
  // Called by a table that is being destroyed. Returns S_FALSE if the table is not listed.
  virtual HRESULT Remove(IRelQueryTable* table) noexcept = 0;
};

// Implemented by a table that stands in for a joined table.
struct IRelQueryTableHolder : IUnknown {
  static constexpr Guid iid{"03FEFAEE-B008-4433-A98F-85D1CB0853B8"};
  virtual HRESULT get_RelQueryTable(IRelQueryTable** table) noexcept = 0;
};

// A row of a table that is joined in memory.
struct IRelQueryRow : IUnknown {
  static constexpr Guid iid{"096310A6-6CC3-489B-84E8-08FA5F6BA48F"};
  // These are rows of the two tables, which can be changed and stored unless they have been deleted meanwhile.
  virtual HRESULT get_SourceRow(IRow** row) noexcept = 0;
  virtual HRESULT get_DestinationRow(IRow** row) noexcept = 0;  // null if no row is related
};

// A selection of a joined table, which is kept as a selection of the innermost source table.
struct IRelQueryTableSelectionSet : IUnknown {
  static constexpr Guid iid{"90D0F0B9-5B96-4FBC-948C-D6C04B57910F"};
  virtual HRESULT get_SourceSelectionSet(ISelectionSet** selection) noexcept = 0;
};

// The settings from which a CLSID_RelQueryTableName opens its joined table. The same object implements IName and
// IDatasetName.
struct IRelQueryTableName : IUnknown {
  static constexpr Guid iid{"64485E14-DCCA-4747-8046-EE7D82A01928"};
  virtual HRESULT putref_RelationshipClassName(IName* name) noexcept = 0;
  virtual HRESULT get_RelationshipClassName(IName** name) noexcept = 0;
  virtual HRESULT put_ForwardDirection(VARIANT_BOOL forward) noexcept = 0;
  virtual HRESULT get_ForwardDirection(VARIANT_BOOL* forward) noexcept = 0;
  virtual HRESULT putref_SourceQueryFilter(IQueryFilter* filter) noexcept = 0;
  virtual HRESULT get_SourceQueryFilter(IQueryFilter** filter) noexcept = 0;
  virtual HRESULT putref_SourceSelectionSet(ISelectionSet* selection) noexcept = 0;
  virtual HRESULT get_SourceSelectionSet(ISelectionSet** selection) noexcept = 0;
  virtual HRESULT put_TargetColumns(BSTR columns) noexcept = 0;
  virtual HRESULT get_TargetColumns(BSTR* columns) noexcept = 0;
  virtual HRESULT put_DoNotPushJoinToDB(VARIANT_BOOL doNotPush) noexcept = 0;
  virtual HRESULT get_DoNotPushJoinToDB(VARIANT_BOOL* doNotPush) noexcept = 0;
  virtual HRESULT put_LeftOuterJoin(VARIANT_BOOL leftOuter) noexcept = 0;
  virtual HRESULT get_LeftOuterJoin(VARIANT_BOOL* leftOuter) noexcept = 0;
};
struct IRelQueryTableName2 : IRelQueryTableName {
  static constexpr Guid iid{"7042B894-FB07-4BC4-917D-15E282BA1B27"};
  virtual HRESULT get_FireEvents(VARIANT_BOOL* fire) noexcept = 0;
  virtual HRESULT put_FireEvents(VARIANT_BOOL fire) noexcept = 0;
};

}  // namespace vorn
