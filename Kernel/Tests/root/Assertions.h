// Collects failed assertions while it exists, instead of printing them.
#pragma once

#include "KvAssert.h"
#include <string>
#include <utility>
#include <vector>

class Assertions {
public:
  Assertions()
      : m_old(kvSetAssertFunc([](const char* text, const char*, int, const char*) { texts().push_back(text); })) {
    texts().clear();
  }
  ~Assertions() { kvSetAssertFunc(m_old); }
  // Empties the list, so a second call returns only what failed in between.
  static std::vector<std::string> take() { return std::exchange(texts(), {}); }

private:
  // The hook is a plain function pointer and can't carry an object, so the texts are static and
  // the constructor clears what an earlier instance left.
  static std::vector<std::string>& texts() {
    static std::vector<std::string> all;
    return all;
  }
  KvAssertFunc m_old;
};
