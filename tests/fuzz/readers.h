// The fuzz targets.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorn {

struct Reader {
  const char* name;
  // Parses the input and exercises the result. For any input it must return quickly, use little memory
  // and leak no object.
  void (*read)(std::string_view input);
  // Returns valid inputs for the initial corpus.
  std::vector<std::string> (*seeds)();
  // Whether objects may leak, because the input makes some that contain themselves.
  bool mayLeak = false;
};

std::span<const Reader> readers();

}  // namespace vorn
