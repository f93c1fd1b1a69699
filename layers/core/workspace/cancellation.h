// Lets a client cancel a long operation.
#pragma once

#include <vorn/progress.h>

namespace vorn {

// The tracker may be null. Any result other than S_OK also cancels.
inline bool isCancelled(ITrackCancel* tracker) noexcept {
  VARIANT_BOOL shouldContinue = VARIANT_TRUE;
  return tracker && (tracker->Continue(&shouldContinue) != S_OK || !shouldContinue);
}

}  // namespace vorn
