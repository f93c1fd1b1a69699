// The fields of a search that fetches only some of them.
#pragma once

#include <span>

#include <vorn/ref.h>
#include <vorn/schema.h>

namespace vorn {

// Returns a collection of the same field objects. Its field map gives a slot only to the fetched fields, in their
// order. Throws on a failure.
Ref<IFields> withFetchedFields(IFields& all, std::span<const int32_t> fetched);

}  // namespace vorn
