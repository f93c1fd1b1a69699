// The flag of a query definition, and the names of tables that queries define. IQueryDefinition is in query.h.
//
// The definitions of IWorkspaceOpen::CreateQueryDefinition also implement IClone, and follow these rules:
// - The texts are validated by Evaluate and IWorkspaceOpen::OpenQuery, which fail with error::TableNotFound,
//   error::ColumnNotFound, error::InvalidSql or error::SqlWithComments. They can only form one reading statement.
// - A field is named Column in a query over one table, and Table.Column in a query over several. ICursor::FindField
//   accepts both forms. The type of an expression is inferred from its values.
// - The cursor of Evaluate does not recycle. It returns the rows as they were when it was opened.
#pragma once

#include <vorn/query.h>

namespace vorn {

// A flag that a query definition keeps for its owner. It starts cleared, and does not affect the query's rows.
struct IQueryDefinitionFlag : IUnknown {
  static constexpr Guid iid{"A263E873-7501-11D3-9F67-00C04F68E600"};
  virtual HRESULT get_Flag(VARIANT_BOOL* isSet) noexcept = 0;
  virtual HRESULT SetFlag() noexcept = 0;
};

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
  // Whether the opened table is a local copy of the query's rows.
  virtual HRESULT put_CopyLocally(VARIANT_BOOL copy) noexcept = 0;
  virtual HRESULT get_CopyLocally(VARIANT_BOOL* copy) noexcept = 0;
  // The comma-separated fields from which the opened table derives its ObjectIDs.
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
