// Compiled into every library and program that has components of its own.
#include "platform/class_table.h"

namespace vorn {
VORN_OF_THIS_LIBRARY std::atomic<int32_t> ModuleLockCount{0};
}
