// The number of objects that a benchmark works with.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdlib>

// `full`, or a part of it: with KV_BENCHMARK_PART=100 in the environment, a hundredth. That shows quickly whether all
// benchmarks still run. The figures are only true with the full size.
template<class Number> Number sized(Number full) {
  const char* part = std::getenv("KV_BENCHMARK_PART");
  return part ? std::max<Number>(full / std::max(std::atoi(part), 1), 1) : full;
}
