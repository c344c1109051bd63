// Memory of many megabytes that is about to be filled is had with far fewer page faults in the system's large pages.
#pragma once

#include <cstddef>

constexpr size_t kKvLargePage = size_t(2) << 20;

// A hint, for the whole large pages within that stretch of a block. Where the system has none, nothing happens.
void kvrxPreferLargePages(void* begin, size_t size);
