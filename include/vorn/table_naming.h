// The names that a workspace's tables have in SQL.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

namespace table_naming {

struct Names : IUnknown {
  // Returns the SQL name of the system table with this constant. Any other name is returned unchanged. The table
  // need not exist.
  virtual HRESULT GetSystemTableName(BSTR constant, BSTR* name) noexcept = 0;
  // Adds the database and the owner to the name, if the workspace uses them.
  virtual HRESULT QualifyDatasetName(BSTR name, BSTR* qualifiedName) noexcept = 0;
  // Whether the connected user is this owner. A file has no users, so it always reports true.
  virtual HRESULT IsOwner(BSTR owner, VARIANT_BOOL* is) noexcept = 0;
};
struct Functions : Unused<Names, 6, 8> {
  // The SQL function that converts a string to upper case.
  virtual HRESULT get_UpperFunctionName(BSTR* name) noexcept = 0;
};
struct Tables : Unused<Functions, 10, 10> {
  // Whether there is a table or view with this SQL name, in any case.
  virtual HRESULT TableExists(BSTR name, VARIANT_BOOL* exists) noexcept = 0;
};

}  // namespace table_naming

struct IWorkspaceTableNaming : Unused<table_naming::Tables, 12, 13> {
  static constexpr Guid iid{"5AEE067F-FFD2-11D1-AA8A-00C04FA37585"};
};

}  // namespace vorn
