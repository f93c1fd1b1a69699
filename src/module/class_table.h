#pragma once

#include "platform/class_table.h"

namespace vorn {

const ObjectMap& objectMap();

}  // namespace vorn
