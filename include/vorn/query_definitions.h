// Query definitions, and the tables that they define. IQueryDefinition is in query.h.
//
// The definitions of IWorkspaceOpen::CreateQueryDefinition also implement IClone, and follow these rules:
// - The texts are validated by Evaluate and IWorkspaceOpen::OpenQuery, which fail with error::TableNotFound,
//   error::ColumnNotFound, error::InvalidSql or error::SqlWithComments. They can only form one reading statement.
// - A field is named Column in a query over one table, and Table.Column in a query over several. ICursor::FindField
//   accepts both forms. The type of an expression is inferred from its values.
// - The field list * includes the hidden key of a table without an ObjectID (see IWorkspace::ExecuteSQL). UNION,
//   INTERSECT and NATURAL JOIN compare it, too, so name the columns there.
// - If the query or one of its views unites tables with UNION, a field has neither a domain nor a coordinate system.
//   Its type is that of the column in one of the tables, except that numbers are BigInteger or Double. Reading a value
//   that does not fit fails with error::ValueTypeMismatch.
// - The cursor of Evaluate does not recycle. It returns the rows as they were when it was opened.
#pragma once

#include <vorn/query.h>

namespace vorn {

struct IRow;
struct ITable;

// A flag that a query definition keeps for its owner. It starts cleared, and does not affect the query's rows.
struct IQueryDefinitionFlag : IUnknown {
  static constexpr Guid iid{"A263E873-7501-11D3-9F67-00C04F68E600"};
  virtual HRESULT get_Flag(VARIANT_BOOL* isSet) noexcept = 0;
  virtual HRESULT SetFlag() noexcept = 0;
};

// Implemented by workspaces.
struct IWorkspaceQueryTable : IUnknown {
  static constexpr Guid iid{"94EEEE07-4A02-4DC4-8F4A-65BB9CFF3C52"};
  // Opens the query's result as a read-only table, or as a feature class if the query selects a geometry field. Fails
  // like IQueryDefinition::Evaluate. The table keeps a copy of the texts, and runs the query again for each search. A
  // cursor returns the rows as they were when it was opened.
  //
  // The table keeps the fields that it had first until one of them is deleted or gets another type. It then describes
  // the query anew, or fails like Evaluate if the query names a field that no longer exists.
  //
  // The where clause of a filter becomes part of the same SELECT, so it may name any column of the query's tables. A
  // query with DISTINCT, a postfix clause or expressions is the exception: the clause then applies to its fields.
  //
  // The table has ObjectIDs only if the query selects the ObjectID of its only source table. All other ids are ordinary
  // BigInteger and GUID fields, and a filter's FID set fails with error::NoOidField. To find rows of a join by the ids
  // of one of its tables, list them in the where clause, as in "Trees.OID IN (3, 8)".
  virtual HRESULT OpenQueryTable(BSTR name, IQueryDefinition* definition, ITable** table) noexcept = 0;
};

// Implemented by the tables of OpenQueryTable, whose rows may have no ObjectIDs.
struct IRowKeyLookup : IUnknown {
  static constexpr Guid iid{"2875F68F-0CCA-4C6B-BBAC-3FE1401CED66"};
  // Returns the first row that has these values in these fields, or error::RowNotFound. A null value finds null. Each
  // call with the same fields as the last one is fast, if the database has an index of them.
  virtual HRESULT FindRow(int32_t fieldCount, const int32_t* fields, const VARIANT* values, IRow** row) noexcept = 0;
};

// Implemented by the tables of OpenQueryTable.
struct IQueryIDField : IUnknown {
  static constexpr Guid iid{"7C1E4B0A-52D6-4E0F-9B6B-2F0B7F6C9A35"};
  // Sets the integer field whose values a filter's FID set lists. Has no effect if the table has ObjectIDs.
  virtual HRESULT put_IDField(int32_t field) noexcept = 0;
};

namespace error {
// A query name has no workspace or no query, or the query table has not been opened.
inline constexpr HRESULT QueryNotReady = static_cast<HRESULT>(0x8000000A);
}  // namespace error

// The name of a table that a query defines. The same object implements IName and IDatasetName.
struct IQueryName : IUnknown {
  static constexpr Guid iid{"C833C1F6-90B8-11D3-9F7B-00C04F6BC886"};
  // Returns the name's own definition, so changing it changes the name. If the name has none, it creates one in its
  // workspace; without a workspace that opens, the result is S_OK and null.
  virtual HRESULT get_QueryDef(IQueryDefinition** definition) noexcept = 0;
  // Stores a clone. The definition may be null. After a failure the name keeps its previous query.
  virtual HRESULT putref_QueryDef(IQueryDefinition* definition) noexcept = 0;
};
struct IQueryName2 : IQueryName {
  static constexpr Guid iid{"C1E0F902-0857-434E-84DB-351B6747F155"};
  // Whether the opened table is a local copy of the query's rows. Its shape is named SHAPE, with the former name as the
  // alias.
  virtual HRESULT put_CopyLocally(VARIANT_BOOL copy) noexcept = 0;
  virtual HRESULT get_CopyLocally(VARIANT_BOOL* copy) noexcept = 0;
  // The comma-separated fields from which the opened table derives its ObjectIDs. A search with a FID set can then use
  // neither DISTINCT nor a limit (error::NotSupported). Unless the ids are the values of an integer field, the same
  // holds for a where clause that names them, and rows cannot be ordered by them. Such ids number the rows that exist
  // when the table is opened: later ones have the ObjectID -1 and cannot be selected. If two keys differ only in case,
  // the table is a local copy.
  virtual HRESULT put_PrimaryKey(BSTR fields) noexcept = 0;
  virtual HRESULT get_PrimaryKey(BSTR* fields) noexcept = 0;
};

// Opens the tables of query names that need more than the workspace offers (CLSID_QueryTableFactory).
struct IQueryTableFactory : IUnknown {
  static constexpr Guid iid{"8B452EDC-39C5-48A7-B68B-741F70B6B7EC"};
  virtual HRESULT Open(IQueryName2* name, IUnknown** table) noexcept = 0;
  // Removes a table from the factory's list of open tables.
  virtual HRESULT Remove(IUnknown* table) noexcept = 0;
};

}  // namespace vorn
