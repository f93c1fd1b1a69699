// The names and UUIDs of the tables that were looked up in a catalog.
#pragma once

#include <map>
#include <string>
#include <unordered_map>

#include <vorn/guid.h>

#include "framework/text/text.h"

namespace vorn::catalog {

struct TableNames {
  // Call these when an item was added, changed or deleted. The next lookup reads the table again.
  void forget(std::u16string_view name) noexcept {
    if (const auto found = uuids.find(name); found != uuids.end()) forgetPair(found, names.find(found->second));
  }
  void forget(const Guid& uuid) noexcept {
    if (const auto found = names.find(uuid); found != names.end()) forgetPair(uuids.find(found->second), found);
  }

  std::map<std::u16string, Guid, FoldCaseLess> uuids;
  std::unordered_map<Guid, std::u16string> names;

 private:
  void forgetPair(decltype(uuids)::iterator uuid, decltype(names)::iterator name) noexcept {
    if (uuid != uuids.end()) uuids.erase(uuid);
    if (name != names.end()) names.erase(name);
  }
};

}  // namespace vorn::catalog
