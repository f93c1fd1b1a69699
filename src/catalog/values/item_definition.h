// The definition of a catalog item, and the columns that are derived from it. All functions throw on a failure.
#pragma once

#include "catalog/values/new_values.h"

namespace vorn::catalog {

// Sets the item's definition, and its subtypes, infos and shape. Returns the element in the form that was stored.
Ref<IUnknown> storeDefinition(IUnknown& element, ItemValues& item);

// Returns the shape that searches by location find, or null if the element has no extent.
Ref<IGeometry> footprintOf(IUnknown& element);

// Sets what is not stored in a definition, or is outdated there.
void completeDefinition(IUnknown& element, int32_t objectId);

// Returns a definition with the fields of the open table.
Ref<IUnknown> fullDefinition(IUnknown& element, ITable* table, const Guid& item);

}  // namespace vorn::catalog
