// Measures work in turns with a baseline, so that a busy machine slows down both. For benchmarks with UseManualTime.
#pragma once

#include <benchmark/benchmark.h>
#include <chrono>

// Answers the seconds that the work took in all; the counter of that name is the ratio.
template<class Baseline, class Work>
double compareInTurns(benchmark::State& state, const char* counter, Baseline baseline, Work work) {
  using Clock = std::chrono::steady_clock;
  std::chrono::duration<double> plain{}, working{};
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    baseline();
    const Clock::time_point middle = Clock::now();
    work();
    const std::chrono::duration<double> turn = Clock::now() - middle;
    plain += middle - start;
    working += turn;
    state.SetIterationTime(turn.count());
  }
  state.counters[counter] = working / plain;
  return working.count();
}

template<class Copy, class Work> double compareWithMemcpy(benchmark::State& state, Copy copy, Work work) {
  return compareInTurns(state, "times_memcpy", copy, work);
}
