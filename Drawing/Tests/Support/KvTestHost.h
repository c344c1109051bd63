// KvTestHost: the base fixture of all database tests. It starts the library in its constructor and stops it in its
// destructor, so derived fixtures may have objects as members. A test fails if there is an assertion that it does not
// expect:
//
//   TEST_F(KvTestHost, refusesANegativeCount) {
//     ...
//     EXPECT_EQ(asserted("count >= 0"), 1);
//   }
#pragma once

#include "../../../Kernel/Tests/ErrorCode.h"
#include "../../../Kernel/Tests/PrintText.h"
#include "KvAssert.h"
#include "KvThreads.h"
#include "KvToolKit.h"
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

class KvTestHost : public testing::Test {
protected:
  explicit KvTestHost(KvRxSystemServices* services = nullptr) : m_previous(kvSetAssertFunc(&collect)) {
    kvInitializeDbCore(services);
  }
  ~KvTestHost() override {
    kvUninitializeDbCore();
    kvSetAssertFunc(m_previous);
    for (const std::string& text : std::exchange(s_texts, {})) ADD_FAILURE() << "unexpected assertion: " << text;
  }

  // Returns the number of assertions that contain `part`, and removes them from the list.
  static int asserted(const std::string& part) {
    KvMutexAutoLock lock(s_mutex);
    return static_cast<int>(
        std::erase_if(s_texts, [&](const std::string& text) { return text.find(part) != text.npos; }));
  }

private:
  static void collect(const char* text, const char* file, int line, const char*) {
    KvMutexAutoLock lock(s_mutex);
    s_texts.push_back(std::string(text) + " (" + file + ":" + std::to_string(line) + ")");
  }
  static inline KvMutex s_mutex;
  static inline std::vector<std::string> s_texts;
  KvAssertFunc m_previous;
};
