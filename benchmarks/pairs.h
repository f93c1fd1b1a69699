// Benchmarks come in pairs: one uses this library, and the other does the same work on the same data directly with
// the underlying library. On a shared machine only the ratio of their processor times is meaningful, and only that of
// the fastest repetitions.
//
//   static void ours(benchmark::State& state) { for (auto _ : state) ...; }
//   static void bare(benchmark::State& state) { for (auto _ : state) ...; }
//   static const Pair pair("create", ours, bare);
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

class Pair {
 public:
  using Run = void(benchmark::State&);
  // `repetitions` is for runs that take seconds. By default the command line decides; see main.cpp.
  Pair(const std::string& name, Run* ours, Run* bare, int repetitions = 0) {
    for (const auto& [side, run] : {std::pair("/ours", ours), std::pair("/bare", bare)}) {
      auto* const added = benchmark::RegisterBenchmark((name + side).c_str(), run);
      added->ComputeStatistics("min", [](const std::vector<double>& times) { return std::ranges::min(times); });
      if (repetitions) added->Repetitions(repetitions);
    }
  }
};
