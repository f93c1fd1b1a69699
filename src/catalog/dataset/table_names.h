// The names and UUIDs of the tables that were looked up in a catalog.
#pragma once

#include <map>
#include <string>
#include <unordered_map>

#include <vorn/guid.h>

#include "framework/text/text.h"

namespace vorn::catalog {

struct TableNames {
  std::map<std::u16string, Guid, FoldCaseLess> uuids;
  std::unordered_map<Guid, std::u16string> names;
};

}  // namespace vorn::catalog
