// Looks up the properties of a class by its name or id. A lookup by name fails if there is no such table.
#pragma once

#include <string>
#include <vector>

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

namespace vorn::MerivalUtil {

struct ObjectClassInfo {
  std::u16string name;
  int32_t id;
  bool isFeatureClass;
};
// Lists the classes in the system table c_tnObjectClasses by id, also those whose tables no longer exist. Leaves out
// system tables, and tables that are part of another dataset, such as those of relationship classes. Throws on a
// failure.
std::vector<ObjectClassInfo> GetObjectClassesInfo(IWorkspace& workspace);

// Returns the highest id in that table, or -1 if it is empty. Throws on a failure.
int32_t GetMaxObjectClassID(IWorkspace& workspace);

}  // namespace vorn::MerivalUtil
