// Finds a field by a name as clauses and lists of fields write it.
#pragma once

#include <string_view>

#include <vorn/schema.h>

namespace vorn {

// The name may be quoted. If no field has it, returns the only field whose name differs just by the table in front of
// it: Height and Trees.Height find each other. Returns -1 if there is none, or if there are several. Throws on a
// failure.
int32_t findColumn(IFields& fields, std::u16string_view name);

}  // namespace vorn
