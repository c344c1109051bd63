// Assertions report and go on, in every build: the statement after a failed assertion still runs and decides what
// happens. Trace texts are diagnostics for the developer of a host; they are silent unless the host or KV_TRACE asks
// for them.
#pragma once

#include "KvTypes.h"
#include <atomic>

void KvAssert(const char* expression, const char* file, int line, const char* group = nullptr);
void KvTrace(const KvChar* format, ...); // printf-like; text arguments are "%ls"

using KvAssertFunc = void (*)(const char* expression, const char* file, int line, const char* group);
using KvTraceFunc = void (*)(const KvChar* text);
KvAssertFunc kvSetAssertFunc(KvAssertFunc); // null restores the default; answers the previous function
KvTraceFunc kvSetTraceFunc(KvTraceFunc);

#define KV_ASSERT(cond) ((cond) ? (void)0 : KvAssert(#cond, __FILE__, __LINE__))
#define KV_FAIL() KvAssert("Invalid Execution.", __FILE__, __LINE__)

// Report only the first time in the process.
#define KV_ASSERT_TEXT_ONCE(cond, text)                                                                                \
  do {                                                                                                                 \
    static std::atomic_flag reported = ATOMIC_FLAG_INIT;                                                               \
    if (!(cond) && !reported.test_and_set()) KvAssert(text, __FILE__, __LINE__);                                       \
  } while (false)
#define KV_ASSERT_ONCE(cond) KV_ASSERT_TEXT_ONCE(cond, #cond)
#define KV_FAIL_ONCE() KV_ASSERT_TEXT_ONCE(false, "Invalid Execution.")
