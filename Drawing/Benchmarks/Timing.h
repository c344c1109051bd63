// Measuring the time and memory of benchmarks.
#pragma once

#include "HeapInUse.h"
#include "Size.h"
#include <benchmark/benchmark.h>
#include <chrono>

template<class Work> double secondsOf(Work&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Runs both alternately, so that a busy machine slows down both. For benchmarks with UseManualTime. Returns the total
// time of `work` in seconds. The counter gets the ratio.
template<class Baseline, class Work>
double compareInTurns(benchmark::State& state, const char* counter, Baseline baseline, Work work) {
  double plain = 0, working = 0;
  for (auto _ : state) {
    plain += secondsOf(baseline);
    const double turn = secondsOf(work);
    working += turn;
    state.SetIterationTime(turn);
  }
  state.counters[counter] = working / plain;
  return working;
}

template<class Copy, class Work> double compareWithMemcpy(benchmark::State& state, Copy copy, Work work) {
  return compareInTurns(state, "times_memcpy", copy, work);
}

// Both functions create `count` objects and keep them, so that their memory is compared too.
template<class Baseline, class Work>
void compareMaking(benchmark::State& state, double count, Baseline baseline, Work work) {
  double bytes = 0, plainBytes = 0;
  compareInTurns(
      state, "times_plain", [&] { plainBytes = heapTakenBy(baseline); }, [&] { bytes = heapTakenBy(work); });
  state.counters["bytes"] = bytes / count;
  state.counters["bytes_times_plain"] = bytes / plainBytes;
}
