// Whether work grows in step with its size. Processor time, which other programs on the machine hardly disturb.
#pragma once

#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>

// Eight times the size takes eight times as long, or 64 times.
template<class Work> testing::AssertionResult isNotQuadratic(int size, Work work) {
  const auto timeOf = [&](int n) {
    const std::clock_t start = std::clock();
    work(n);
    return static_cast<double>(std::max<std::clock_t>(std::clock() - start, 1));
  };
  double ratio = 0;
  for (int attempt = 0; attempt < 3; ++attempt) {
    const double small = timeOf(size / 8);
    if ((ratio = timeOf(size) / small) < 24) return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << "eight times the size took " << ratio << " times as long";
}
