// Lets failed checks show texts instead of bytes.
#pragma once

#include "KvString.h"
#include <ostream>

inline void PrintTo(const KvString& text, std::ostream* out) { *out << '"' << text.toUtf8() << '"'; }
