// Reads the names of the datasets that are to be transferred.
#pragma once

#include <vorn/enumerators.h>
#include <vorn/name_mappings.h>
#include <vorn/ref.h>

namespace vorn {

// Opens the workspace of the first dataset. Returns null if none of the names is that of a dataset. Throws on a
// failure.
Ref<IUnknown> openSourceWorkspace(IEnumName& names);

// Maps the names that are not mapped yet. Feature datasets come first, because they bring their contents. Throws on a
// failure.
void mapSourceNames(IEnumName& names, INameMappingEdit& mappings);

}  // namespace vorn
