// KvBlockReserve: memory for the blocks of KvBlocks.h that other threads are about to allocate. The heap gives each
// thread a region of its own, which it returns to the system as soon as the blocks are freed, and getting it back is
// expensive. With a reserve, all blocks lie in the region of the thread that has made it.
#pragma once

#include <cstddef>

class KvBlockReserve {
public:
  explicit KvBlockReserve(size_t bytes); // less if there is not enough memory
  ~KvBlockReserve();                     // frees what has not been used
  KvBlockReserve(const KvBlockReserve&) = delete;
  KvBlockReserve& operator=(const KvBlockReserve&) = delete;
};
