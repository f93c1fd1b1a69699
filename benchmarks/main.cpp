#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "growth.h"
#include "pairs.h"

namespace {

// Prints the usual table of times, then one line for each pair: our time divided by the bare library's.
class RatioReporter : public benchmark::ConsoleReporter {
 public:
  RatioReporter() : ConsoleReporter(OO_None) {}  // no colours: an escape code would precede the first ratio

 private:
  void ReportRuns(const std::vector<Run>& runs) override {
    ConsoleReporter::ReportRuns(runs);
    for (const Run& run : runs)
      if (run.aggregate_name == "min") times_[run.run_name.function_name] = run.GetAdjustedCPUTime();
  }
  void Finalize() override {
    for (const auto& [name, ours] : times_) {
      const size_t end = name.rfind("/ours");
      if (end == std::string::npos) continue;
      const std::string pair = name.substr(0, end);
      if (const auto bare = times_.find(pair + "/bare"); bare != times_.end())
        std::printf("ratio %s %.2f\n", pair.c_str(), ours / bare->second);
    }
  }
  std::map<std::string, double> times_;
};

}  // namespace

int main(int count, char** arguments) {
  if (count > 1 && !std::strcmp(arguments[1], "--growth")) {
    std::vector<int32_t> sizes;
    for (int i = 2; i < count; ++i) sizes.push_back(std::atoi(arguments[i]));
    if (sizes.empty() || std::ranges::min(sizes) < 11'000) {  // the first 10,000 rows are deleted on the way
      std::fprintf(stderr, "Usage: bench --growth ROWS..., each at least 11000\n");
      return 1;
    }
    vorn::bench::printGrowth(sizes);
    return 0;
  }
  // Interleave the repetitions, so that load on the machine affects both sides alike. The command line comes last
  // and overrides these defaults.
  std::vector<char*> all{arguments[0]};
  char repetitions[] = "--benchmark_repetitions=7", mixed[] = "--benchmark_enable_random_interleaving=true";
  char brief[] = "--benchmark_report_aggregates_only=true", shortRuns[] = "--benchmark_min_time=0.1";
  all.insert(all.end(), {repetitions, mixed, brief, shortRuns});
  all.insert(all.end(), arguments + 1, arguments + count);
  int total = static_cast<int>(all.size());
  benchmark::Initialize(&total, all.data());
  if (benchmark::ReportUnrecognizedArguments(total, all.data())) return 2;
  RatioReporter reporter;
  benchmark::RunSpecifiedBenchmarks(&reporter);
}
