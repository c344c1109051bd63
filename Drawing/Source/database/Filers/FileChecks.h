// Checks of what a file contains, which is no failure of the library. They call an application's KvAssertFunc like
// KV_ASSERT, but without one, nothing is written.
#pragma once

#include "KvAssert.h"

#define KV_CHECK_FILE(cond) ((cond) ? (void)0 : KvAssert(#cond, __FILE__, __LINE__, "KVERR"))

// These report only the first failure in the process.
#define KV_CHECK_FILE_TEXT_ONCE(cond, text) KV_REPORT_ONCE(cond, text, "KVERR")
#define KV_CHECK_FILE_ONCE(cond) KV_CHECK_FILE_TEXT_ONCE(cond, #cond)
#define KV_REPORT_FILE_ONCE() KV_CHECK_FILE_TEXT_ONCE(false, "Invalid Execution.")
