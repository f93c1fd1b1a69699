/*
 * Asks the workspace behind a table or cursor for its id limit, and falls back to kNoIdListLimit
 * when there is no dataset, workspace or positive value.
 */
#include "core/tables/id_list_limit.h"

#include <vorn/workspace.h>

#include "core/tables/wrappers.h"
#include "core/workspace/workspaces.h"
#include "platform/answer.h"

namespace vorn {

int32_t GetWorkspaceIdListLimit(IUnknown* object) {
  constexpr int32_t kGroup = 1, kIdListLimit = 8;
  const auto dataset = query<IDataset>(innermostObject(object));
  Ref<IWorkspace> workspace;
  if (!dataset || !hasValue(dataset->get_Workspace(workspace.out()))) return kNoIdListLimit;
  const Variant value = workspacePropertyValue(workspace.get(), kGroup, kIdListLimit);
  // A VT_I2 variant only sets the 16-bit member, so lVal could contain stray upper bits.
  const int32_t limit = value.vt == VT_I2 ? value.iVal : value.lVal;
  return !value.isNull() && limit > 0 ? limit : kNoIdListLimit;
}

}  // namespace vorn
