/*
 * Hands failed assertions and trace texts to two replaceable functions, which write to stderr by
 * default. Both pointers are atomic, so one thread can exchange them while another reports. With
 * the default function, assertions of the group KVERR go on to KvTrace and so appear as traces.
 */
#include "KvAssert.h"

#include "KvString.h"
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

void reportAssertion(const char* expression, const char* file, int line, const char* group) {
  // What users type and what files contain is no fault of the program, and errors that are thrown report themselves.
  if (group && std::string_view(group) == "KVERR")
    return KvTrace(L"%ls\n", KvString::fromUtf8(expression ? expression : "").c_str());
  std::fprintf(stderr, "%s:%d: assertion failed: %s%s%s\n", file ? file : "?", line, expression ? expression : "",
               group ? " " : "", group ? group : "");
}

void writeTrace(const KvChar* text) {
  // The environment is read at the first trace; later changes of KV_TRACE have no effect.
  static const bool wanted = std::getenv("KV_TRACE") != nullptr;
  if (wanted) std::fprintf(stderr, "%s", KvString(text).toUtf8().c_str());
}

std::atomic<KvAssertFunc> g_assertFunc{reportAssertion};
std::atomic<KvTraceFunc> g_traceFunc{writeTrace};

} // namespace

void KvAssert(const char* expression, const char* file, int line, const char* group) {
  g_assertFunc.load()(expression, file, line, group);
}

void KvTrace(const KvChar* format, ...) {
  KvString text;
  va_list args;
  va_start(args, format);
  try {
    text.formatV(format, args);
  } catch (...) { // out of memory; destructors trace, too
  }
  va_end(args);
  g_traceFunc.load()(text.c_str());
}

// Null restores the default. The previous function is returned so that the caller can put it back.
KvAssertFunc kvSetAssertFunc(KvAssertFunc func) { return g_assertFunc.exchange(func ? func : reportAssertion); }

KvTraceFunc kvSetTraceFunc(KvTraceFunc func) { return g_traceFunc.exchange(func ? func : writeTrace); }
