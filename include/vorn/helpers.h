// Helpers link an object back to its owner, and the table name set maps names to objects.
#pragma once

#include <vorn/workspace_extensions.h>

namespace vorn {

// The owner's side of IWorkspaceHelper.
struct IWorkspaceHelperImpl : IUnknown {
  static constexpr Guid iid{"DA10C1BF-09A3-11D4-9FAA-00C04F6BDF0C"};
  // Passes this helper to the workspace's IWorkspaceExtensionControl::Init (E_FAIL if it has none), then holds a
  // reference to the workspace until Clear. `tag` is stored for the owner.
  virtual HRESULT Init(int64_t tag, IUnknown* workspace) noexcept = 0;
  virtual HRESULT get_Object(IUnknown** workspace) noexcept = 0;
  // Calls the workspace's IWorkspaceExtensionControl::Shutdown and releases it.
  virtual HRESULT Clear() noexcept = 0;
};

struct IClassHelper : IUnknown {
  static constexpr Guid iid{"65DED622-A14E-11D3-9F97-00C04F6BDF0C"};
  virtual HRESULT get_Object(IUnknown** object) noexcept = 0;  // null before Init and after Clear
};

// What a class helper calls on its object. Any interface that begins with these two methods can be passed.
struct IClassHelperClient : IUnknown {
  static constexpr Guid iid{"3C1F6A52-8B0E-4D77-A5C9-6E24B7D09F13"};
  virtual HRESULT Init(IClassHelper* helper, IUnknown* argument) noexcept = 0;
  virtual HRESULT Shutdown() noexcept = 0;
};

struct IClassHelperImpl : IUnknown {
  static constexpr Guid iid{"65DED623-A14E-11D3-9F97-00C04F6BDF0C"};
  // Calls the object's Init and, if that succeeds, holds the object until Clear. `tag` is stored for the owner.
  virtual HRESULT Init(int64_t tag, IClassHelperClient* object, IUnknown* argument) noexcept = 0;
  virtual HRESULT get_Object(IUnknown** object) noexcept = 0;
  // Calls the object's Shutdown and releases it.
  virtual HRESULT Clear() noexcept = 0;
};

// Names are case-insensitive. An empty name fails with E_INVALIDARG.
struct ITableNameSet : IUnknown {
  static constexpr Guid iid{"612806D1-9887-4BF7-B555-03B84AA8C8E5"};
  virtual HRESULT Add(BSTR name, IUnknown* object) noexcept = 0;    // replaces the object of an existing name
  virtual HRESULT Remove(BSTR name) noexcept = 0;                   // S_FALSE if the name is missing
  virtual HRESULT Find(BSTR name, IUnknown** object) noexcept = 0;  // E_FAIL if the name is missing
  virtual HRESULT Contains(BSTR name, VARIANT_BOOL* contains) noexcept = 0;
};

}  // namespace vorn
