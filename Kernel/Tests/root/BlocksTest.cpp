/*
 * Exercises the block allocator by filling every block with a mark and checking, just before it is
 * freed, that all its bytes still hold it. A block that overlapped another would carry foreign
 * bytes by then. The tests mix sizes in random order, watch the allocator's total memory fall
 * again, and free blocks on threads that didn't allocate them. Blocks have no destructor, so each
 * must pass through checkAndFree() exactly once.
 */
#include "KvBlocks.h"
#include <gtest/gtest.h>
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

namespace {

struct Block { // filled with a byte that distinguishes it from its neighbours
  Block(size_t bytes, size_t number) : size(bytes), mark(static_cast<char>(number)) { std::memset(data, mark, size); }
  void checkAndFree() const {
    EXPECT_EQ(static_cast<size_t>(std::count(data, data + size, mark)), size);
    kvrxFreeBlock(data, size);
  }
  size_t size;
  char mark;
  // Must stay declared after size: members are initialized in that order, and the allocation reads
  // size.
  char* data = static_cast<char*>(kvrxAllocBlock(size));
};

} // namespace

TEST(Blocks, areAlignedAndNeverOverlap) {
  const size_t sizes[] = {1, 8, 20, 24, 48, 505, 512, 513};
  std::mt19937 random(3);
  std::vector<Block> blocks;
  for (size_t i = 0; i < 30000; ++i) {
    if (blocks.empty() || random() % 100 < (i % 10000 < 5000 ? 80 : 20)) { // the pages are filled and emptied in turn
      const Block& block = blocks.emplace_back(sizes[random() % std::size(sizes)], i);
      // Sizes divisible by 16 need an alignment of 16, the others 8: 48 gives 16, while 24 and 505
      // give 8.
      ASSERT_EQ(reinterpret_cast<std::uintptr_t>(block.data) % (block.size % 16 ? 8 : 16), 0u);
    } else {
      // Swapping the chosen block to the end lets pop_back() remove it without shifting the rest.
      std::swap(blocks[random() % blocks.size()], blocks.back());
      blocks.back().checkAndFree();
      blocks.pop_back();
    }
  }
  for (const Block& block : blocks) block.checkAndFree();
}

TEST(Blocks, giveEmptyPagesBack) {
  std::vector<Block> blocks;
  const size_t before = kvrxBlockMemory();
  for (size_t i = 0; i < 20000; ++i) blocks.emplace_back(200, i);
  const size_t filled = kvrxBlockMemory();
  std::shuffle(blocks.begin(), blocks.end(), std::mt19937(3));
  for (const Block& block : blocks) block.checkAndFree();
  // Comes after the blocks are freed, so that skipping leaks nothing.
  if (filled == 0) GTEST_SKIP() << "a sanitizer watches the heap";
  // 20000 blocks of 200 bytes make 4000000 bytes.
  EXPECT_GT(filled, before + 4000000);
  EXPECT_LT(kvrxBlockMemory(), before + 100000);
}

TEST(Blocks, areFreedByOtherThreadsThanMadeThem) {
  constexpr size_t kThreads = 6; // more than there are pools
  std::vector<Block> made[3][kThreads];
  for (size_t round = 1; round < 3; ++round) {
    // The jthreads join at the end of each round, so a list is complete and no longer written when
    // the next round's threads free its blocks.
    std::vector<std::jthread> threads;
    for (size_t t = 0; t < kThreads; ++t)
      threads.emplace_back([&, t] {
        // The lists of round 0 stay empty, so round 1 only allocates and round 2 frees what round
        // 1 made.
        const std::vector<Block>& foreign = made[round - 1][(t + 1) % kThreads];
        for (size_t i = 0; i < 3000; ++i) {
          made[round][t].emplace_back(72, i + t);
          if (i < foreign.size()) foreign[i].checkAndFree();
        }
      });
  }
  for (const std::vector<Block>& blocks : made[2])
    for (const Block& block : blocks) block.checkAndFree();
}
