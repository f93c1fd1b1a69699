// What the edit sessions of all workspaces have in common.
#pragma once

#include <cstdint>

#include "platform/failure.h"

namespace vorn::storage {

//   Closed       StartEditing -> Editing
//   Editing      StartEditOperation -> InOperation; StopEditing -> Closed
//   InOperation  StopEditOperation, AbortEditOperation -> Editing; StopEditing without saving -> Closed
enum class EditState : uint8_t { Closed, Editing, InOperation };

// Throws E_UNEXPECTED unless the state is `expected`.
inline void requireEditState(EditState state, EditState expected) {
  if (state == expected) return;
  if (state == EditState::Closed) throw Failure(E_UNEXPECTED, u"No edit session is open.");
  if (expected == EditState::Closed) throw Failure(E_UNEXPECTED, u"An edit session is open.");
  throw Failure(E_UNEXPECTED,
                state == EditState::Editing ? u"No edit operation is open." : u"An edit operation is open.");
}

}  // namespace vorn::storage
