// In every build, a failed assertion is only reported, and execution continues: the code after it must handle the case.
// Trace texts are diagnostics for application developers. They are written to stderr only if the environment variable
// KV_TRACE is set, unless the application installs a function of its own.
#pragma once

#include "KvTypes.h"
#include <atomic>

void KvAssert(const char* expression, const char* file, int line, const char* group = nullptr);
void KvTrace(const KvChar* format, ...); // printf-like; text arguments are "%ls"

using KvAssertFunc = void (*)(const char* expression, const char* file, int line, const char* group);
using KvTraceFunc = void (*)(const KvChar* text);
KvAssertFunc kvSetAssertFunc(KvAssertFunc); // null restores the default; returns the previous function
KvTraceFunc kvSetTraceFunc(KvTraceFunc);

#define KV_ASSERT(cond) ((cond) ? (void)0 : KvAssert(#cond, __FILE__, __LINE__))
#define KV_FAIL() KvAssert("Invalid Execution.", __FILE__, __LINE__)
// For a refusal, which the next statement throws: an application's KvAssertFunc is called, but nothing is written.
#define KV_REFUSE() KvAssert("Invalid Execution.", __FILE__, __LINE__, "KVERR")

// These report only the first failure in the process.
#define KV_REPORT_ONCE(cond, text, group)                                                                              \
  do {                                                                                                                 \
    static std::atomic_flag reported = ATOMIC_FLAG_INIT;                                                               \
    if (!(cond) && !reported.test_and_set()) KvAssert(text, __FILE__, __LINE__, group);                                \
  } while (false)
#define KV_ASSERT_TEXT_ONCE(cond, text) KV_REPORT_ONCE(cond, text, nullptr)
#define KV_ASSERT_ONCE(cond) KV_ASSERT_TEXT_ONCE(cond, #cond)
#define KV_FAIL_ONCE() KV_ASSERT_TEXT_ONCE(false, "Invalid Execution.")
