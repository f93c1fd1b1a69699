// Optional interfaces of a workspace that has versions, and of its datasets. A workspace file has none.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IVersion : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"CE1023AF-3DA1-4CDE-9D3F-54F43CA86541"};
  virtual HRESULT get_VersionName(BSTR* name) noexcept = 0;  // compared without regard to case
};

struct IVersionedObject : IUnknown {
  static constexpr Guid iid{"4A1FB361-B863-11D1-9CE7-0000F8780619"};
  // The version through which the dataset was opened.
  virtual HRESULT get_Version(IVersion** version) noexcept = 0;
  virtual HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* isRegistered) noexcept = 0;
  virtual HRESULT put_IsRegisteredAsVersioned(VARIANT_BOOL /*isRegistered*/) noexcept { return E_NOTIMPL; }
  virtual HRESULT get_HasVersionState(VARIANT_BOOL* /*has*/) noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7(VARIANT_BOOL* /*value*/) noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved8() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  // `movesEditsToBase`: the edits of the default version go to the table itself. Such data cannot be replicated both
  // ways.
  virtual HRESULT GetRegistration(VARIANT_BOOL* /*isRegistered*/, VARIANT_BOOL* /*movesEditsToBase*/) noexcept {
    return E_NOTIMPL;
  }
};

struct IVersionedWorkspace : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"1B256191-B380-11D1-9CE6-0000F8780619"};
  virtual HRESULT get_DefaultVersion(IUnknown** version) noexcept = 0;  // a workspace
  virtual HRESULT FindVersion(BSTR name, IUnknown** version) noexcept = 0;
};

namespace versions {

struct Named : Unused<IUnknown, 3, 4> {
  virtual HRESULT get_VersionName(BSTR* name) noexcept = 0;
};

}  // namespace versions

// Implemented by a workspace that was opened through a version, and by the results of IVersionedWorkspace.
struct IWorkspaceVersion : Unused<versions::Named, 6, 11> {
  static constexpr Guid iid{"1A945841-B381-11D1-9CE6-0000F8780619"};
  virtual HRESULT Discard() noexcept = 0;
};

namespace versions {

struct Hidden : Unused<IUnknown, 3, 6> {
  virtual HRESULT get_IsHidden(VARIANT_BOOL* isHidden) noexcept = 0;
};

}  // namespace versions

struct IVersionState : Unused<versions::Hidden, 8, 25> {
  static constexpr Guid iid{"2E31D995-E9D4-11D1-AA82-00C04FA37585"};
  virtual HRESULT get_IsObsolete(VARIANT_BOOL* isObsolete) noexcept = 0;  // its finder is to discard it
};

}  // namespace vorn
