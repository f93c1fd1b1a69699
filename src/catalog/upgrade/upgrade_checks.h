// The checks before an upgrade. They continue after a failure, and return the code of the first one. The log has all.
#pragma once

#include "catalog/upgrade/upgrade_context.h"

namespace vorn::catalog {

// With `all` false, only the state of the workspace is checked. `upgrader` is passed to the workspace.
HRESULT checkWorkspace(UpgradeContext& context, ICatalogUpgraderImpl& upgrader, bool all) noexcept;

// Checks a dataset with everything in it.
HRESULT checkDataset(UpgradeContext& context, IDatasetName& name) noexcept;

// Throws if the workspace already has a catalog or would lose rows, after logging the reason.
void requireUpgradable(UpgradeContext& context, ICatalogUpgraderImpl& upgrader);

}  // namespace vorn::catalog
