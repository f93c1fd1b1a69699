// Benchmarks come in pairs: one uses this library, and the other does the same work on the same data directly with
// the underlying library. On a shared machine only their ratio is meaningful.
//
//   static void ours(benchmark::State& state) { for (auto _ : state) ...; }
//   static void bare(benchmark::State& state) { for (auto _ : state) ...; }
//   static const Pair pair("create", ours, bare);
#pragma once

#include <benchmark/benchmark.h>

#include <string>

class Pair {
 public:
  using Run = void(benchmark::State&);
  Pair(const std::string& name, Run* ours, Run* bare) {
    benchmark::RegisterBenchmark((name + "/ours").c_str(), ours);
    benchmark::RegisterBenchmark((name + "/bare").c_str(), bare);
  }
};
