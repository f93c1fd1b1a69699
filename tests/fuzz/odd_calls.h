// Calls methods of all classes in a random order, with odd arguments.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vorn {

// The input makes every choice. With PRINT_CALLS in the environment, writes each method's name before calling it.
void callOddly(std::string_view input);
std::vector<std::string> oddCallSeeds();

}  // namespace vorn
