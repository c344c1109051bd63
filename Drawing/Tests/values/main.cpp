/*
 * Starts the runtime and then the result buffers before the first test, and ends them in reverse
 * order.
 */
#include "KvRxInit.h"
#include "ResBuf.h"
#include <gtest/gtest.h>

namespace {
struct Library : testing::Environment {
  void SetUp() override {
    kvrxInitialize(nullptr);
    KvResBuf::rxInit();
  }
  void TearDown() override {
    KvResBuf::rxUninit();
    kvrxUninitialize();
  }
};
const auto* const kLibrary = testing::AddGlobalTestEnvironment(new Library);
} // namespace
