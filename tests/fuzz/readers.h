// What the fuzz program gives damaged input to.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorn {

struct Reader {
  const char* name;
  // Reads what can be read and uses it a little. Whatever the input, it must come back soon, without
  // much memory, and leave no object behind.
  void (*read)(std::string_view input);
  // Good input to begin with, made by saving real objects.
  std::vector<std::string> (*seeds)();
};

std::span<const Reader> readers();

}  // namespace vorn
