// Looks up the properties of a class by its name or id. A lookup by name fails if there is no such table.
#pragma once

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::FdaCoreUtil {

// Returns S_FALSE and -1 for a table that is not registered as a class.
HRESULT GetObjectClassID(IWorkspace* workspace, BSTR name, int32_t& id) noexcept;

// The model name is empty if the class has none.
HRESULT GetObjectClassModelName(IWorkspace* workspace, BSTR name, BString& modelName) noexcept;

// Returns S_FALSE and null if no class has this id.
HRESULT GetObjectClassName(IWorkspace* workspace, int32_t id, BString& name) noexcept;

}  // namespace vorn::FdaCoreUtil
