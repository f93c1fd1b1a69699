#include "platform/system/memory_status.h"

#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace vorn {
namespace {

constexpr int64_t kKilobyte = 1024;

std::atomic<MemoryStatusHook> memoryStatusHook = nullptr;

// Returns the rest of the file's first line that starts with `label`, or an empty string.
std::string textAfter(const std::filesystem::path& file, std::string_view label) {
  std::ifstream lines(file);
  for (std::string line; std::getline(lines, line);)
    if (line.starts_with(label)) return line.substr(label.size());
  return {};
}
// Returns 0 if no number follows, as for the limit "max".
int64_t numberAfter(const std::filesystem::path& file, std::string_view label = {}) {
  return std::strtoll(textAfter(file, label).c_str(), nullptr, 10);
}

MemoryBudget budgetOf(int64_t limit, int64_t used) { return {limit, std::max<int64_t>(limit - used, 0)}; }

// Adds the process's control group and the groups above it. The file cache does not count as used, because the
// system reclaims it.
void addControlGroups(std::vector<MemoryBudget>& budgets) {
  const std::filesystem::path root = "/sys/fs/cgroup", own = textAfter("/proc/self/cgroup", "0::/");
  for (std::filesystem::path group = own;; group = group.parent_path()) {
    const auto directory = root / group, statistics = directory / "memory.stat";
    if (const int64_t limit = numberAfter(directory / "memory.max")) {
      const int64_t cache = numberAfter(statistics, "active_file ") + numberAfter(statistics, "inactive_file ");
      budgets.push_back(budgetOf(limit, numberAfter(directory / "memory.current") - cache));
    }
    if (!group.has_relative_path()) return;
  }
}

}  // namespace

MemoryStatus QueryMemoryStatus() {
  if (const MemoryStatusHook hook = memoryStatusHook) return hook();
  const auto machine = [](std::string_view label) { return numberAfter("/proc/meminfo", label) * kKilobyte; };
  const MemoryBudget physical{machine("MemTotal:"), machine("MemAvailable:")};
  std::vector<MemoryBudget> budgets{
      {physical.total + machine("SwapTotal:"), physical.available + machine("SwapFree:")}};
  addControlGroups(budgets);
  if (rlimit space{}; getrlimit(RLIMIT_AS, &space) == 0 && space.rlim_cur <= INT64_MAX)
    budgets.push_back(budgetOf(space.rlim_cur, numberAfter("/proc/self/status", "VmSize:") * kKilobyte));
  return {physical, std::ranges::min(budgets, {}, &MemoryBudget::shareAvailable)};
}

void setMemoryStatusHook(MemoryStatusHook hook) noexcept { memoryStatusHook = hook; }

}  // namespace vorn
