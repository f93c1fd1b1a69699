// Restricts the files that PROJ opens.
#pragma once

#include <proj.h>

#include <string>

namespace vorn::geometry {

// Returns the folders in which PROJ searches for its database and its grids, separated by colons.
std::string projSearchPath();

// Makes the context open only files in these folders. Otherwise, a coordinate system from a document could name any
// file as its grid, and some devices would block the thread for ever. The string must outlive the context.
void openOnlyFilesIn(const std::string& searchPath, PJ_CONTEXT* context);

}  // namespace vorn::geometry
