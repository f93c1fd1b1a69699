// Makes the factory that a row of the class table asks for.
#pragma once

#include "platform/class_table.h"

namespace vorn {

// A per-process singleton that wants to know when its factory looks whether it is still used.
struct IUnloadNotify : IUnknown {
  static constexpr Guid iid{"D56FBC9F-464D-4F9C-8797-F3290095115C"};
  virtual HRESULT OnUnloadCheck() noexcept = 0;
};

Ref<IClassFactory> makeFactory(const ClassRow& row, std::atomic<int32_t>& lockCount);

}  // namespace vorn
