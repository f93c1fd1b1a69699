// Query classes: read-only tables and feature classes that the text of an SQL query defines, and their names.
#pragma once

#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

// A query and the kind of its result. The same object implements IPersistStream, so that names can save it.
struct IQueryShapeDescription : Unused<IUnknown, 3, 8> {
  // Supplies the type of the shapes if the query's tables do not know it, like tables that were created with SQL.
  // A class that knows its type keeps it.
  virtual HRESULT put_ShapeType(vornGeometryType type) noexcept = 0;
  virtual HRESULT get_ShapeType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;  // empty without a shape field
};
struct IQueryTextDescription : Unused<IQueryShapeDescription, 12, 13> {
  virtual HRESULT get_Query(BSTR* query) noexcept = 0;
};
struct ISqlQueryDescription : Unused<IQueryTextDescription, 15, 15> {
  static constexpr Guid iid{"2E060684-E14C-44D3-858A-442AB6A0A863"};
  // Whether the result has a shape field, and so is a feature class.
  virtual HRESULT get_IsSpatial(VARIANT_BOOL* isSpatial) noexcept = 0;
};

// The descriptions that workspaces create, for streams.
inline constexpr Guid CLSID_SqlQueryDescription{"F6C3D182-9053-4BC8-9BF4-8847A00BF3F4"};

// Implemented by workspaces. The query is one SELECT statement, without comments; other statements fail with
// error::InvalidSql or error::SqlWithComments. Its result is like that of IWorkspaceQueryTable::OpenQueryTable.
struct IWorkspaceQueryClass : IUnknown {
  static constexpr Guid iid{"EED692F3-04E5-42D8-A232-4AAD0085E471"};
  virtual HRESULT DescribeQuery(BSTR query, ISqlQueryDescription** description) noexcept = 0;
  // Nothing is stored. Fails with error::InvalidQueryClassName if a table could not have the name, and with
  // error::FeatureClassExists if the workspace has a dataset of that name. MakeValidName solves both.
  virtual HRESULT OpenQueryClass(BSTR name, ISqlQueryDescription* description, ITable** queryClass) noexcept = 0;
  virtual HRESULT MakeValidName(BSTR name, ISqlQueryDescription* description, BSTR* validName) noexcept = 0;
};

// Implemented by query classes, which have no stored alias.
struct IQueryClassAlias : Unused<IUnknown, 3, 5> {
  static constexpr Guid iid{"64654191-E2E8-11D2-8A56-000000000000"};
  virtual HRESULT put_AliasName(BSTR alias) noexcept = 0;
};

// The name of a query class (CLSID_QueryTableName). The same object implements IName and IDatasetName, and also
// IFeatureClassName if its description is spatial.
struct IQueryTableName : IUnknown {
  static constexpr Guid iid{"EF234C65-4FC8-473F-8CA1-94B3DBC39B5B"};
  // Keeps the object itself, and drops the query text.
  virtual HRESULT putref_QueryDescription(ISqlQueryDescription* description) noexcept = 0;
  // If only the text is set, the name's workspace describes it and the name keeps the description. Fails with
  // error::MissingQuery or error::MissingWorkspace.
  virtual HRESULT get_QueryDescription(ISqlQueryDescription** description) noexcept = 0;
  // E_FAIL once the name has a description. The text is not saved, only the description is.
  virtual HRESULT put_Query(BSTR query) noexcept = 0;
  virtual HRESULT get_Query(BSTR* query) noexcept = 0;
};

}  // namespace vorn
