#include "platform/system/resources.h"

#include <algorithm>

namespace vorn {
namespace {
std::span<const StringResource> stringTable;
}

void setStringTable(std::span<const StringResource> table) noexcept { stringTable = table; }

std::u16string_view loadString(uint32_t id) noexcept {
  const auto found = std::ranges::lower_bound(stringTable, id, {}, &StringResource::id);
  return found != stringTable.end() && found->id == id ? std::u16string_view(found->text) : std::u16string_view();
}

}  // namespace vorn
