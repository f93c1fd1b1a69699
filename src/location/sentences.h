// Applies a receiver's sentences to a fix.
#pragma once

#include <string>
#include <string_view>

#include "location/fix.h"

namespace vorn::nmea {

// What the sentences so far have established.
struct ReceiverState {
  Fix fix;
  bool reportsErrors = false;  // the last GST sentence had both position errors, so dilutions set no accuracy
  // The systems of the latest GSA sentences: of the last one that had a fix, and of those that followed it without one.
  std::string systemsSinceFix;
  SteadyTime satellitesPurgedAt = steadyNow();
};

// Applies one sentence of at least three bytes. Returns false if more sentences of its group must follow before the fix
// is worth reporting. Throws E_FAIL for an invalid number; the fields before it have then been stored.
bool applySentence(std::string_view line, SteadyTime now, ReceiverState& state);

}  // namespace vorn::nmea
