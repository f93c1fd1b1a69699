// Class factories for the rows of a class table.
#pragma once

#include "platform/class_table.h"

namespace vorn {

// A per-process singleton may implement this to be notified whenever its factory checks whether it is still in
// use.
struct IUnloadNotify : IUnknown {
  static constexpr Guid iid{"D56FBC9F-464D-4F9C-8797-F3290095115C"};
  virtual HRESULT OnUnloadCheck() noexcept = 0;
};

// Creates the factory for a row. The factory's LockServer changes `lockCount`.
Ref<IClassFactory> makeFactory(const ClassRow& row, std::atomic<int32_t>& lockCount);

}  // namespace vorn
