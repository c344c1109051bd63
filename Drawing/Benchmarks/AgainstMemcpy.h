// Measures work in turns with plain copying, so that a busy machine slows down both. For benchmarks with UseManualTime.
#pragma once

#include <benchmark/benchmark.h>
#include <chrono>

// Answers the seconds that the work took in all; the counter "times_memcpy" is the ratio.
template<class Copy, class Work> double compareWithMemcpy(benchmark::State& state, Copy copy, Work work) {
  using Clock = std::chrono::steady_clock;
  std::chrono::duration<double> copying{}, working{};
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    copy();
    const Clock::time_point middle = Clock::now();
    work();
    const std::chrono::duration<double> turn = Clock::now() - middle;
    copying += middle - start;
    working += turn;
    state.SetIterationTime(turn.count());
  }
  state.counters["times_memcpy"] = working / copying;
  return working.count();
}
