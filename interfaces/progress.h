// How a caller follows a long operation and stops it. These objects are the caller's own.
#pragma once

#include "interfaces/unused_slots.h"

namespace vorn {

struct ITrackCancel : Unused<IUnknown, 3, 8> {
  static constexpr Guid iid{"6C41DCE1-3B0E-4B6B-8D6C-1F2A7E9B5D30"};
  virtual HRESULT Continue(VARIANT_BOOL* goOn) noexcept = 0;  // false, or any answer but S_OK: stop
};

}  // namespace vorn
