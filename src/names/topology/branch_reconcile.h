// The topologies' share in reconciling and posting a branch version.
#pragma once

#include <vorn/unknown.h>

namespace vorn::topologies {

enum class BranchStep : uint8_t { Reconcile, Post };

// Forwards the step to each topology that has a changed table. Throws at the first failure.
void forwardToChangedTopologies(IUnknown* workspace, BranchStep step);

}  // namespace vorn::topologies
