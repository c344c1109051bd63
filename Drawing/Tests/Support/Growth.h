// Checks that the processor time of an operation does not grow quadratically with its size. Unlike elapsed time,
// processor time hardly depends on other programs.
#pragma once

#include <algorithm>
#include <ctime>
#include <gtest/gtest.h>

// For eight times the size, linear work takes 8 times as long, and quadratic work 64 times.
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
