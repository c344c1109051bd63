// What the tests of typed values share: the errors and assertions that a call raises.
#pragma once

#include "KvAssert.h"
#include "KvError.h"

template<class Call>
int codeOf(Call call) { // eOk when nothing was thrown
  try {
    call();
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  }
}

// Counts the assertions reported while it lives, in place of printing them.
class Assertions {
public:
  Assertions() : m_previous(kvSetAssertFunc([](const char*, const char*, int, const char*) { ++s_count; })) { s_count = 0; }
  ~Assertions() { kvSetAssertFunc(m_previous); }
  int count() const { return s_count; }

private:
  static inline int s_count = 0;
  KvAssertFunc m_previous;
};
