// Looks up the properties of a class by its name. Both functions fail if the workspace has no such table.
#pragma once

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn::FdaCoreUtil {

// Returns S_FALSE and -1 for a table that is not registered as a class.
HRESULT GetObjectClassID(IWorkspace* workspace, BSTR name, int32_t& id) noexcept;

// The model name is empty if the class has none.
HRESULT GetObjectClassModelName(IWorkspace* workspace, BSTR name, BString& modelName) noexcept;

}  // namespace vorn::FdaCoreUtil
