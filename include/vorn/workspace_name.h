// The name object of a workspace: its location, and the factory that opens it.
#pragma once

#include <vorn/workspace.h>

namespace vorn {

struct IWorkspaceName : IUnknown {
  static constexpr Guid iid{"FADD975C-E36F-11D1-AA81-00C04FA33A15"};
  virtual HRESULT get_PathName(BSTR* path) noexcept = 0;
  virtual HRESULT put_PathName(BSTR path) noexcept = 0;
  virtual HRESULT get_WorkspaceFactoryProgID(BSTR* progId) noexcept = 0;
  virtual HRESULT put_WorkspaceFactoryProgID(BSTR progId) noexcept = 0;
  // Empty until put_BrowseName is called, also in the name that a workspace returns. To show that workspace to a user,
  // take its own IDataset::get_BrowseName.
  virtual HRESULT get_BrowseName(BSTR* name) noexcept = 0;
  virtual HRESULT put_BrowseName(BSTR name) noexcept = 0;
  virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept = 0;
  virtual HRESULT put_ConnectionProperties(IPropertySet* properties) noexcept = 0;
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept = 0;
  virtual HRESULT get_Type(vornWorkspaceType* type) noexcept = 0;
  // Returns value 0 of the factory; see IWorkspaceFactory::QueryValue.
  virtual HRESULT QueryFactoryValue(IUnknown** value) noexcept = 0;
};
struct IWorkspaceName2 : IWorkspaceName {
  static constexpr Guid iid{"05FC30E9-3007-11D4-8140-00C04F686238"};
  virtual HRESULT get_ConnectionString(BSTR* text) noexcept = 0;
  virtual HRESULT put_ConnectionString(BSTR text) noexcept = 0;
};

}  // namespace vorn
