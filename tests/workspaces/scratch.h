// The scratch workspace, which record sets and query tables use for their copies.
#pragma once

#include <vorn/workspace_connections.h>

#include "storage/workspaces.h"

namespace vorn::stored {

// Returns the calling thread's own. It lasts as long as it is referenced.
inline Ref<IWorkspace> scratchWorkspace() {
  return ask(*create<IScratchWorkspaceSource>(CLSID_ScratchWorkspaceSource),
             &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
}

}  // namespace vorn::stored
