// KvLinkedArray compared with std::list, with the page sizes in use and the smallest one.
#include "Assertions.h"
#include "KvLinkedArray.h"
#include <gtest/gtest.h>
#include <list>
#include <random>

using Numbers = KvLinkedArray<int>;

// The parameter is the page size, and it also seeds the random numbers.
class LinkedArray : public testing::TestWithParam<unsigned> {};
INSTANTIATE_TEST_SUITE_P(PageSizes, LinkedArray, testing::Values(1u, 2u, 8u, 16u));

TEST_P(LinkedArray, behavesAsAList) {
  Assertions assertions;
  std::mt19937 random(GetParam());
  Numbers array(GetParam());
  std::list<int> list;
  for (int step = 1; step < 20000; ++step) {
    // A place from 0 to size, so the end is included: inserting there appends, while the removals
    // below first check that there is an item.
    const unsigned size = static_cast<unsigned>(list.size()), at = random() % (size + 1);
    Numbers::iterator place = array.begin();
    if (size) place += at;
    const auto listPlace = std::next(list.begin(), at);
    switch (random() % 8) {
    case 0: array.append(step), list.push_back(step); break;
    case 1:
    case 2: {
      const Numbers::iterator placed = array.insert(place, step);
      EXPECT_EQ(*placed, step);
      list.insert(listPlace, step);
      break;
    }
    case 3:
    case 4:
      if (at < size) {
        EXPECT_EQ(array.remove(place), *listPlace);
        list.erase(listPlace);
      }
      break;
    case 5:
      if (size) {
        EXPECT_EQ(array.removeLast(), list.back());
        list.pop_back();
      }
      break;
    case 6:
      if (at < size) {
        const int value = *listPlace;
        EXPECT_EQ(*array.find(value), value);
        // The argument refers to an item inside the array, so its value has to survive the moves
        // that make room for it.
        array.insert(array.begin(), *place), list.push_front(value); // an item of the list itself
      }
      break;
    case 7: {
      // Shrinks when there are more than 100 items and otherwise grows by up to a quarter: 80
      // items become at most 100. The list thus passes many page boundaries but stays short enough
      // to be compared at each step.
      const unsigned wanted = size > 100 ? at : size + at / 4;
      array.resize(wanted);
      list.resize(wanted, step);
      Numbers::iterator fresh = array.end();
      for (unsigned i = size; i < wanted; ++i) *--fresh = step; // they are not initialised
      break;
    }
    }
    ASSERT_EQ(array.size(), list.size());
    auto expected = list.begin();
    for (int value : array) ASSERT_EQ(value, *expected++) << "step " << step;
    auto backward = list.rbegin();
    // The way back is checked on its own, as stepping to the previous page is another path than
    // stepping to the next.
    for (Numbers::iterator it = array.end(); backward != list.rend();) ASSERT_EQ(*--it, *backward++) << "step " << step;
  }
  EXPECT_TRUE(Assertions::take().empty());
}

TEST(LinkedArrayOfNothing, neverReadsOutside) {
  Assertions assertions;
  EXPECT_THROW(Numbers(0), KvError);
  Numbers array;
  EXPECT_TRUE(array.begin().done());
  EXPECT_EQ(array.begin(), array.end());
  // Removing from an empty array gives a zero item, whereas reading its first or last item throws.
  EXPECT_EQ(array.removeLast(), 0);
  EXPECT_THROW(array.first(), KvError);
  EXPECT_THROW(std::as_const(array).last(), KvError);
  array.append(1);
  EXPECT_THROW(*array.end(), KvError);
  EXPECT_THROW(array.remove(array.end()), KvError);
  Numbers::iterator before = array.begin();
  EXPECT_THROW(*--before, KvError);
  // The refused accesses must not have removed the only item.
  EXPECT_EQ(array.size(), 1u);
}
