// The name object of a file.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// CLSID_FileName also implements IName, whose name string is the path. IName::Open gives E_NOTIMPL.
struct IFileName : IUnknown {
  static constexpr Guid iid{"53DA75E0-D01A-11D2-9F27-00C04F6BC69E"};
  virtual HRESULT put_Path(BSTR path) noexcept = 0;  // the file need not exist
  virtual HRESULT get_Path(BSTR* path) noexcept = 0;
};

inline constexpr Guid CLSID_FileName{"C77CA633-2667-4EB9-B92B-28DF31A237FD"};

}  // namespace vorn
