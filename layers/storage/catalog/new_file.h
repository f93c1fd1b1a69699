// Creates workspace files of the newer kind.
#pragma once

#include <string>

namespace vorn::storage {

// Like createFile. The catalog holds the types and the items that every workspace needs.
void createFileWithCatalog(const std::string& path);

}  // namespace vorn::storage
