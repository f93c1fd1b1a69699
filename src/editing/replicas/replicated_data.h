// What decides whether data can be replicated. Functions throw Failure.
#pragma once

#include <vector>

#include <vorn/name_mappings.h>
#include <vorn/ref.h>
#include <vorn/workspace_extensions.h>

namespace vorn::GDBReplicationUtil {

// Whether a mapped dataset has a spatial reference of low precision.
bool HasLowPrecisionData(IEnumNameMapping& mappings);
// Whether a mapped dataset of high precision has a counterpart of low precision in the target workspace.
bool IsHighToLowPrecisionReuse(IEnumNameMapping& mappings, IUnknown* target);

// Returns the mappings of classes that only serve other datasets, as the signposts and turns of a network do. They are
// the private classes of the workspace's extensions.
std::vector<Ref<INameMapping>> GetSignPostStreetAndTurnClasses(IEnumNameMapping& mappings,
                                                               const std::vector<Ref<IWorkspaceExtension>>& extensions);

// Removes the feature datasets in which nothing but topologies and networks is mapped.
void ExcludeEmptyFeatureDatasets(IEnumNameMapping& mappings);

// A class in a topology or network must be edited together with the others, in an edit session of its own.
bool RequiresHighIsolationEditSession(IUnknown* dataset);
bool CanByPassEditSession(IUnknown* dataset);

}  // namespace vorn::GDBReplicationUtil

namespace vorn::GDBSyncReplicationUtil {

// See ISyncDataOptionsImpl.
struct SyncDataOptions {
  bool IsFlagSet(int64_t flag) const noexcept { return flags & flag; }
  int64_t flags;
};

}  // namespace vorn::GDBSyncReplicationUtil
