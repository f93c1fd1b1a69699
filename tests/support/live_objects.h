#pragma once

#include <vorn/exports.h>

#include "platform/class_table.h"

namespace vorn {

// The number of objects that exist, except for idle singletons. A leak increases it.
inline int32_t liveObjects() {
  static_cast<void>(SetErrorInfo(0, nullptr));
  static_cast<void>(DllCanUnloadNow());  // releases idle singletons
  return countLiveObjects() + ModuleLockCount;
}

}  // namespace vorn
