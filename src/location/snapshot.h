// Creates the snapshots that a processor hands out.
#pragma once

#include <vorn/location.h>
#include <vorn/ref.h>

#include "location/fix.h"

namespace vorn::nmea {

// Returns a new NMEASnapshot with a copy of the fix.
Ref<ILocationSnapshot> snapshotOf(const Fix& fix);

}  // namespace vorn::nmea
