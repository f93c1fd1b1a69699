// Workspaces: creating and opening a database, its tables and domains, transactions and edit sessions.
#pragma once

#include <vorn/collections.h>
#include <vorn/names.h>
#include <vorn/tables.h>
#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct ICatalogUpgraderImpl;
struct IEnumDatasetName;

enum vornWorkspaceType : int32_t {
  vornFileSystemWorkspace = 0,
  vornLocalDatabaseWorkspace = 1,
  vornRemoteDatabaseWorkspace = 2
};

struct IWorkspaceFactory;

// An open database file. Query it for IWorkspaceOpen, IWorkspaceDomains, ITransactions and IWorkspaceEdit. The
// file stays open while the workspace or any of its tables, cursors or rows is referenced. Closing it rolls back
// an open transaction or edit session.
//
// What was written outside a transaction survives a power failure once the call has returned, and so do committed
// transactions and saved edit sessions.
//
// Each call sees everything that any client of the file committed before it, even while cursors are open. Only
// ICursor::NextRow may return rows as they were when another method was last called.
//
// Two things make SQLite lose its locks on the file, and other clients can then damage it:
//  - A process that was forked cannot use the workspaces and files that its parent had open. Open them after the fork,
//    also in a server that calls daemon().
//  - Do not open the file itself while this process has it open as a workspace, not even to copy it. Let another
//    process make the copy.
//
// The file is an ordinary SQLite database. Other programs, such as sqlite3, can read all of it, and change and delete
// rows, but not insert features or change their shapes.
//
// Close a workspace before its file is moved or renamed. The latest changes may still be in its log, the file NAME-wal
// beside it, which stays behind.
//
// Any write can fail with error::ReadOnly, with error::DatabaseError (a full disk, a damaged file), or with
// error::LockRefused: after another client has held the file for five seconds, or if several take turns for a minute.
struct IWorkspace : IUnknown {
  static constexpr Guid iid{"D4803EE1-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept = 0;
  virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept = 0;
  // Both list the datasets of a type that are outside any feature dataset. vornDTAny gives the feature datasets,
  // then the tables and feature classes, each sorted by name, then the relationship classes.
  virtual HRESULT get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept = 0;
  virtual HRESULT get_DatasetNames(vornDatasetType type, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT get_PathName(BSTR* path) noexcept = 0;  // absolute, with symbolic links resolved
  virtual HRESULT get_Type(vornWorkspaceType* type) noexcept = 0;
  // True for a back end that cannot store selections or join tables in the database, and that finds the metadata of a
  // feature class by "FeatureDataset:FeatureClass". This library's workspaces return false.
  virtual HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept = 0;
  // Runs one statement and discards any result rows. It sends no row events. Statements that control transactions,
  // alter tables, create triggers or temporary objects, attach files, set pragmas or vacuum the file fail with
  // error::NotSupported. In the library's own tables, SQL and other programs must write dates like
  // '2024-05-06 07:08:09', '2024-05-06' in a DateOnly and '07:08:09' in a TimeOnly field, timestamps like
  // '2024-05-06T07:08:09+02:00', and GUIDs in braces, because clauses compare the stored text. Round what is stored in
  // an integer field: Pop = round(Pop * 1.02). Rows show a fraction there as a whole number, but clauses compare it as
  // it is, and in a BigInteger field it makes the row unreadable. A table that was created without an ObjectID field
  // has one more column in SQL, vorn$row, which identifies its rows. So name the columns in an INSERT, and in place of
  // * where rows are compared, as by DISTINCT or UNION. NATURAL JOIN compares it, too.
  virtual HRESULT ExecuteSQL(BSTR statement) noexcept = 0;
};

// Creates and opens workspaces; CLSID_LocalWorkspaceFactory is the usual class. `window` is ignored: pass 0.
//
// Copy, move or replace the file of a workspace only while no program has it open. If its log, the -wal file, is still
// there then, because a program was killed or the last one could not write, it belongs to the file and goes with it.
// Nothing can detect that a backup was written over an open file, or beside the log of the file that it replaces: the
// two contents are mixed. The empty -locks file only coordinates clients.
struct IWorkspaceFactory : IUnknown {
  static constexpr Guid iid{"F173FC16-D63A-11D1-AA81-00C04FA33A15"};
  virtual HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept = 0;
  // `is` is false if the file is missing or is not a workspace. An empty path fails with E_INVALIDARG.
  virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept = 0;
  // Creates the empty workspace `name` in the folder `parent`, without opening it. An empty `parent` means the
  // temporary folder. `workspaceName` may be null; otherwise it receives a workspace name, whose Open returns the new
  // workspace. A `name` that is a path fails with E_INVALIDARG. An existing file is never replaced: of several clients
  // that create the same file at once, one succeeds and the others get error::DatasetExists.
  //
  // The workspace has a catalog (see catalog.h), unless the property "CATALOG" is "false" or the factory is that of
  // scratch or folder workspaces. `properties` may be null, and its other properties are ignored.
  virtual HRESULT Create(BSTR parent, BSTR name, IPropertySet* properties, int32_t window,
                         IName** workspaceName) noexcept = 0;
  // Like OpenFromFile, with the path in the property "DATABASE" (E_INVALIDARG if it is missing).
  virtual HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) noexcept = 0;
  // Returns the existing object if this thread already has the file open through the same factory class. A client
  // without write access gets a new object if the file has changed; the calls of the old one then fail. Fails with
  // error::DatasetNotFound, error::NoPermission, or error::WrongWorkspaceType if the file is not a workspace.
  virtual HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) noexcept = 0;
  virtual HRESULT GetClassID(IUID** clsid) noexcept = 0;
  virtual HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept = 0;
  // Value 0 is a property set that describes the factory's workspaces: "CATEGORY" is their IDataset::get_Category.
  // Any other `id` fails with E_INVALIDARG.
  virtual HRESULT QueryValue(int32_t id, IUnknown** value) noexcept = 0;
};

// The workspace factories. All use the same file format; the factory determines the workspace's type, which is
// vornLocalDatabaseWorkspace unless noted.
inline constexpr Guid CLSID_LocalWorkspaceFactory{"71FE75F0-EA0C-4406-873E-B7D53748AE7E"};
inline constexpr Guid CLSID_ScratchWorkspaceFactory{"7F2BC55C-B902-43D0-A566-AA47EA9FDA2C"};
// vornFileSystemWorkspace: edits stay pending until they are saved, and can be redone. See IWorkspaceEdit2.
inline constexpr Guid CLSID_FolderWorkspaceFactory{"A06ADB96-D95C-11D1-AA81-00C04FA33A15"};
// Like local workspaces. The catalog reads its tables one by one while such a workspace is being edited.
inline constexpr Guid CLSID_PersonalWorkspaceFactory{"DD48C96A-D92A-11D1-AA81-00C04FA33A15"};
// The last two: vornRemoteDatabaseWorkspace.
inline constexpr Guid CLSID_ServerWorkspaceFactory{"D9B4FA40-D6D9-11D1-AA81-00C04FA33A15"};
inline constexpr Guid CLSID_SqlWorkspaceFactory{"5297187B-FD2B-4A5F-8991-EB3F6F1CA502"};

// Opens and creates tables. Names are case-insensitive. Opening a table twice returns the same object.
struct IWorkspaceOpen : IUnknown {
  static constexpr Guid iid{"D9CAB491-3F69-11D1-B095-0000F8780820"};
  // Opens a table, feature class or view. Fails with error::TableNotFound. The fields of a view, and of a table that
  // was created with SQL, are described in undescribed_tables.h.
  virtual HRESULT OpenTable(BSTR name, ITable** table) noexcept = 0;
  // Like CreateFeatureClass, but needs neither a geometry nor an ObjectID field. Without an ObjectID, stored rows
  // can be changed only through an update cursor or a filter. With a geometry field, the table is a feature class.
  virtual HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR keyword,
                              ITable** table) noexcept = 0;
  // Fails with error::TableNotFound, or with error::DatasetNotFound if the table has no shape field.
  virtual HRESULT OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept = 0;
  // Creates a feature class with its spatial index, and opens it. A failure creates nothing.
  //   name            Must be usable in SQL without quotes, and must not begin with "vorn_" or "sqlite_"
  //                   (error::InvalidName). error::TableExists if it is taken.
  //   fields          Must include one ObjectID field (error::NoOidField) and one geometry field
  //                   (error::FieldNotFound) that has an IGeometryDef (error::NoGeometryDef). A bad name fails
  //                   with error::InvalidFieldName, error::FieldNameIsKeyword or error::FieldExists. The fields are
  //                   copied; their domains are added to the workspace unless it has domains of those names.
  //   clsid           The class of the row objects. Null means CLSID_Feature.
  //   extensionClsid  The class of an extension, or null. It is stored for IClass::get_EXTCLSID.
  //   featureType     Usually kSimpleFeatureType. It is stored for get_FeatureType.
  //   shapeFieldName  The name of the geometry field (otherwise error::FieldNotFound), or null to find it by type.
  //   keyword         A storage configuration keyword. It is ignored: pass null.
  //   featureClass    Receives the new class.
  virtual HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                                     BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept = 0;  // error::DatasetNotFound
  // Fails with error::InvalidName, or with error::DatasetExists if any table or dataset has the name. With a null
  // `reference`, the classes of the feature dataset have no spatial reference.
  virtual HRESULT CreateFeatureDataset(BSTR name, ISpatialReference* reference, IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT CreateQueryDefinition(IQueryDefinition** definition) noexcept = 0;
  // Opens a container (IClassContainer) whose only class is the query's result. IWorkspaceQueryTable::OpenQueryTable
  // returns that table itself.
  virtual HRESULT OpenQuery(BSTR name, IQueryDefinition* definition, IUnknown** container) noexcept = 0;
  // Opens the IRelationshipClass wherever it is, also inside a feature dataset. Fails with error::DatasetNotFound.
  virtual HRESULT OpenRelationshipClass(BSTR name, IUnknown** relationshipClass) noexcept = 0;
};

// The domains that a workspace stores, identified by name. Changes to a domain object are not stored until
// AlterDomain is called. The getters return the object that the workspace's fields share, so clone it to
// experiment. An object that gets another name is no longer shared.
struct IWorkspaceDomains : IUnknown {
  static constexpr Guid iid{"56A5E6D4-01C6-11D4-A057-00C04F6BDD84"};
  // Stores a copy, and sets the new id in `domain` too, unless that is the object of another workspace. Fails with
  // error::InvalidName if the name is empty, and with error::DatasetExists if it is taken.
  virtual HRESULT AddDomain(IDomain* domain, int32_t* id) noexcept = 0;
  // Replaces the stored domain of the same name (error::DatasetNotFound). Existing rows are not checked.
  virtual HRESULT AlterDomain(IDomain* domain) noexcept = 0;
  // Fails with error::DatasetNotFound, or with error::LockRefused while a field or subtype uses the domain.
  virtual HRESULT DeleteDomain(BSTR name) noexcept = 0;
  virtual HRESULT get_Domains(IEnumDomain** domains) noexcept = 0;
  virtual HRESULT get_DomainByName(BSTR name, IDomain** domain) noexcept = 0;  // S_FALSE and null if none
};

// Whether the workspace is of the newer kind, which describes its datasets in a catalog; see catalog.h. Workspaces of
// the older kind present them in system tables. The other methods are for the upgrader (CLSID_CatalogUpgrader).
struct IWorkspaceCatalogSchema : IUnknown {
  static constexpr Guid iid{"F305BA60-54B0-4EAE-B813-F9F6A3F8B073"};
  virtual HRESULT get_UsesCatalog(VARIANT_BOOL* uses) noexcept = 0;
  // Fails if the workspace cannot be upgraded. Pass -1 as `option`.
  virtual HRESULT CheckUpgrade(ICatalogUpgraderImpl* upgrader, int32_t option) noexcept = 0;
  // Forgets the catalog object that IWorkspaceCatalog has returned.
  virtual HRESULT ResetCatalog() noexcept = 0;
  // Opens the catalog anew. Fails with error::TableNotFound if there is none.
  virtual HRESULT ReinitializeCatalog() noexcept = 0;
};

enum vornSQLSpecialCharacters : int32_t {
  vornSQLAnyString = 1,     // the wildcard of LIKE for any string
  vornSQLAnyCharacter = 2,  // the wildcard of LIKE for one character
  vornSQLOpeningQuote = 3,  // begins a quoted name
  vornSQLClosingQuote = 4,  // ends a quoted name
  vornSQLEscapeStart = 5,   // in a LIKE pattern; without an end, one character is escaped
  vornSQLEscapeEnd = 6,
};
enum vornSQLFunctions : int32_t {
  vornSQLUpper = 10,
  vornSQLSubstring = 12,
  vornSQLUpperCase = 14,  // the same function as vornSQLUpper
  vornSQLLength = 43,
};

// The SQL dialect of a workspace.
struct ISQLSyntax : IUnknown {
  static constexpr Guid iid{"18E2854E-EDC8-11D2-AAEF-00C04FA37849"};
  virtual HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept = 0;
  virtual HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept = 0;
  virtual HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept = 0;
  virtual HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept = 0;
  // These two return S_FALSE for a function or character that the dialect does not have.
  virtual HRESULT GetFunctionName(int32_t code, BSTR* name) noexcept = 0;
  virtual HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept = 0;
  virtual HRESULT GetKeywords(IEnumBSTR** keywords) noexcept = 0;
  virtual HRESULT GetInvalidCharacters(BSTR* characters) noexcept = 0;
  virtual HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept = 0;
  virtual HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) noexcept = 0;
};

enum vornNameKind : uint32_t { vornTableNameKind = 1, vornFieldNameKind = 3 };

// Returns the name under which the workspace would store a table or field, for example a shortened one. A
// different name is a suggested replacement; an empty one rejects the name.
struct IWorkspaceNameRules : IUnknown {
  static constexpr Guid iid{"27EAC2DF-89C1-496D-88BA-7A82C2DDBA05"};
  virtual HRESULT ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept = 0;
};
// Returns the name to use for a field in the workspace's queries.
struct IQueryNameSupport : IUnknown {
  static constexpr Guid iid{"02A26BFF-C48D-11D4-9FF2-00C04F6BDF06"};
  virtual HRESULT GetQueryName(BSTR fieldName, BSTR* queryName) noexcept = 0;
};

// Groups writes so that they are committed or rolled back together. Outside a transaction, each IRow::Store and
// each other write commits by itself, which costs tens of times as much as the write: use a transaction or a
// buffered insert cursor for many rows. Transactions do not nest. While one is open, other connections can read
// the committed data but cannot write.
struct ITransactions : IUnknown {
  static constexpr Guid iid{"F05D9BC1-D03C-11D1-887F-0000F877762D"};
  virtual HRESULT get_InTransaction(VARIANT_BOOL* in) noexcept = 0;  // also true during an edit session
  // Returns S_FALSE if a transaction is already open. The caller must then leave it to its owner to end.
  virtual HRESULT StartTransaction() noexcept = 0;
  // If the commit fails, the transaction is rolled back. E_UNEXPECTED if no transaction is open, or during an edit
  // session.
  virtual HRESULT CommitTransaction() noexcept = 0;
  // Rolls back rows and schema changes. Row objects keep their values: read them again, and release those of new rows.
  // E_UNEXPECTED if no transaction is open, or during an edit session.
  virtual HRESULT AbortTransaction() noexcept = 0;
};

// An edit session: a transaction that is divided into operations, which can be undone in reverse order until the
// session stops. A write outside an operation becomes part of the previous operation. Neither sessions nor
// operations nest. A call in the wrong state fails with E_UNEXPECTED.
//
// Like any transaction, a session keeps other clients from writing until it stops: they wait some seconds, and fail
// with error::LockRefused. So do not leave it open while a user thinks. Only folder workspaces let others write
// meanwhile; see IWorkspaceEdit2.
struct IWorkspaceEdit : IUnknown {
  static constexpr Guid iid{"ACECFB13-1443-439F-97C6-5CCAFD5B4A9B"};
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept = 0;
  virtual HRESULT StartEditing() noexcept = 0;  // no transaction may be open
  // Commits or discards the session's edits. To save, stop or abort the open operation first. If the commit fails,
  // the session still ends and its edits are lost.
  virtual HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept = 0;
  virtual HRESULT StartEditOperation() noexcept = 0;
  // Aborts the operation and fails if the database has rolled back the whole session, as it may when memory or disk
  // space runs out. Nothing can be written then until the session is stopped.
  virtual HRESULT StopEditOperation() noexcept = 0;
  // Rolls back the open operation. Fails if the database has rolled back the whole session.
  virtual HRESULT AbortEditOperation() noexcept = 0;
  // Rolls back the last completed operation; S_FALSE if there is none. No operation may be open. Only folder workspaces
  // can restore it; see IWorkspaceEdit2.
  virtual HRESULT UndoEditOperation() noexcept = 0;
};

// Implemented by workspaces of every type.
struct IWorkspaceEditState : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"199A1F9D-435A-4118-9B3F-4E0B8F984AA0"};
  virtual HRESULT get_IsBeingEdited(VARIANT_BOOL* edited) noexcept = 0;  // through this workspace object
};

// Implemented by workspaces of type vornFileSystemWorkspace. They keep the edits of each table in a delta table (see
// edit_sessions.h) until the session is saved, so their sessions differ from those of the other workspaces:
//
// - ITable and IFeatureClass show the edits, and IRow::Store and IRow::Delete make them. IStoredClassImpl, the insert
//   cursors of IClassRowWrite, views, query definitions and ExecuteSQL read and write the stored rows, which include
//   the inserted ones, but no other edits.
//   Searches with ORDER BY return the rows in the order that they will have once the edits are saved. Rows with equal
//   values are ordered by ObjectID, and so are all rows if there is an offset or a limit but no order. So clients can
//   read and edit a table page by page. All other searches, and those for DISTINCT values without ORDER BY, return the
//   edited rows last. Subqueries that read a table with pending edits fail with error::NotSupported, and so do the
//   clauses that IQueryFilterDefinition (query.h) lists.
// - The fields of an edited row that were not edited keep the values that they had when the row was first edited.
//   Saving keeps what others have changed in them meanwhile.
// - An edit outside an operation cannot be undone. But undoing or redoing an operation replaces later values of the
//   fields that the operation has changed, unless that would break a unique index (error::DatabaseError).
// - No transaction is open, and each edit commits by itself. Clients can group edits in transactions, which takes a
//   fraction of the time for many edits. They must be ended before an undo, a redo and the end of the session. After an
//   abort, a cursor that was opened or read in the transaction may fail or leave out rows.
// - Rows may be edited while a search of their table is open. But once edits of the table are undone, redone or
//   aborted, or the session has ended, the search fails with error::CursorInvalidated.
// - If saving fails, as with edits that break a new unique index, the session goes on. If the process ends, the edits
//   are pending again in the next session. A power failure can undo the latest ones, as only saving waits for the disk.
// - Only one client at a time can edit the workspace (error::LockRefused). Others can write to its tables meanwhile.
// - Some tables can only be read meanwhile: those without an ObjectID (error::NoOidField), those that were created with
//   plain SQL (error::ClassNotRegistered), and one whose delta table would replace another table (error::TableExists).
// - Schema changes take effect at once, and are neither undone nor discarded. While a table has pending edits, no
//   client can change its fields, and only the workspace that is being edited can delete it (error::LockRefused).
struct IWorkspaceEdit2 : IWorkspaceEdit {
  static constexpr Guid iid{"8F8ABB0B-8C4B-4499-938D-4D8E470888E2"};
  // Restores the operation that was undone last; S_FALSE if there is none. No operation may be open.
  virtual HRESULT RedoEditOperation() noexcept = 0;
};

// A property of a workspace, such as a capability. Its value is meaningless if it is not supported.
struct IWorkspaceProperty : IUnknown {
  static constexpr Guid iid{"7771B899-02CD-46D1-AAE1-5392B662C8D0"};
  virtual HRESULT get_PropertyValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_PropertyValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_IsReadOnly(VARIANT_BOOL* readOnly) noexcept = 0;
  virtual HRESULT put_IsReadOnly(VARIANT_BOOL readOnly) noexcept = 0;
  virtual HRESULT get_IsSupported(VARIANT_BOOL* supported) noexcept = 0;
  virtual HRESULT put_IsSupported(VARIANT_BOOL supported) noexcept = 0;
};
// The library asks every workspace for these. Without the interface or the property, it assumes the value in brackets.
//
//   Group  Id  Type     Meaning
//   1      2   VT_BOOL  selections may not be stored in its tables [false]
//   1      7   VT_BOOL  rows keep their ObjectIDs when they are copied into its tables. Otherwise its classes cannot
//                       have attachments, and record sets cannot be saved as its tables [false]
//   1      8   VT_I4    how many ObjectIDs a where clause may list [no limit]
//   1      11  VT_BOOL  its network datasets are listed among the extension datasets [false]
//   2      1   VT_I4    -1: a join finds the related rows in its tables by searches, even if they are few;
//                       0: it may read them into memory [-1, or 0 for vornFileSystemWorkspace]
//   2      6   VT_I4    1: a join may remember the related rows of its tables [1 only for vornFileSystemWorkspace]
struct IWorkspaceProperties : IUnknown {
  static constexpr Guid iid{"0F1B2257-E2D8-4046-B749-7FF1B058A943"};
  // A property that the workspace does not know is returned as unsupported.
  virtual HRESULT GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept = 0;
};

// Groups the writes between the two calls into one edit. `started` is false if a set edit is already open; the
// caller must then not call EndSetEdit.
struct IWorkspaceSetEdit : IUnknown {
  static constexpr Guid iid{"C80702E2-D7FD-11D2-8A52-000000000000"};
  virtual HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept = 0;
  virtual HRESULT EndSetEdit() noexcept = 0;
};

}  // namespace vorn
