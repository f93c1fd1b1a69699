// Benchmarks come in pairs: what the library does beside the same work done by hand with the bare
// library below it, on the same data, in one program. Only their ratio says something on a machine
// that others use too.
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
