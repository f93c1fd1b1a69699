#pragma once

#include "platform/class_table.h"

namespace vorn {

// Returns the map of the classes that this library exports.
const ObjectMap& objectMap();

}  // namespace vorn
