// Converts between the rows of a record set and Record objects. Everything here throws on a failure.
#pragma once

#include <span>

#include <vorn/records.h>
#include <vorn/schema.h>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

// The record shares the objects among the values.
Ref<IRecord> recordOf(std::span<const Variant> values);

// Throws E_FAIL if outside input has far more fields than a table can have. Checking and matching their names takes
// quadratic time.
void limitFieldCount(int32_t count);

// Returns the fields that were read from outside input. Throws E_FAIL if the object is not a complete collection.
Ref<IFields> loadedFields(IUnknown* object);

}  // namespace vorn
