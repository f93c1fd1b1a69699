// Restricts the files that PROJ opens.
#pragma once

#include <proj.h>

namespace vorn::geometry {

// Creates a context that opens only files in the folders in which PROJ searches for its database and its grids.
// Otherwise, a coordinate system from a document could name any file as its grid, and some devices would block the
// thread for ever. Returns null if memory runs out.
PJ_CONTEXT* newContext();

}  // namespace vorn::geometry
