// Large pages of the operating system, which save page faults while a block of many megabytes is filled.
#pragma once

#include <cstddef>

constexpr size_t kKvLargePage = size_t(2) << 20;

// Asks the system to use large pages for the part of the range that consists of whole ones. It is only a hint, and does
// nothing where the system has no large pages.
void kvrxPreferLargePages(void* begin, size_t size);

// Memory of the size and the alignment of a large page, which kvrxPreferLargePages can turn into one. Returns null if
// there is none left.
void* kvrxAllocLargePage();
void kvrxFreeLargePage(void* page);
