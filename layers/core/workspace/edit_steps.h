// What the workspaces and their edit sessions share; see IOwnedEditSession.
#pragma once

#include <vorn/edit_sessions.h>

namespace vorn {

constexpr bool isEndOfSession(vornEditStep step) noexcept {
  return step == vornEditStepSave || step == vornEditStepDiscard;
}

}  // namespace vorn
