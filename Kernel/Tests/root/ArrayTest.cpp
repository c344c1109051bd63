// KvArray compared with std::vector, for all three allocators, and the behaviour that only KvArray has.
#include "Assertions.h"
#include "KvArray.h"
#include "KvBinaryData.h"
#include "KvString.h"
#include "KvVector.h"
#include <gtest/gtest.h>
#include <random>

namespace {

// Each of the three lists pairs an array type with a maker of test values and tells whether
// elements added by resize() read as null. The typed test takes everything type-specific from
// here, so another allocator needs only another such struct in Lists.
struct TextList {
  using Array = KvArray<KvString>;
  static KvString value(int n) { return KvString().format(L"text %d", n); }
  static constexpr bool kNewElementsAreNull = true;
};
struct PlainList {
  using Array = KvArray<int, KvMemoryAllocator<int>>;
  static int value(int n) { return n; }
  static constexpr bool kNewElementsAreNull = false;
};
struct IdList {
  using Array = KvArray<KvUInt64, KvClrMemAllocator<KvUInt64>>;
  static KvUInt64 value(int n) { return n; }
  static constexpr bool kNewElementsAreNull = true;
};

template<class List> class Arrays : public testing::Test {};
using Lists = testing::Types<TextList, PlainList, IdList>;
TYPED_TEST_SUITE(Arrays, Lists);

// The sizes are compared first because std::equal gets no end for the array and would read past it
// if the vector were longer.
template<class Array, class Vector> bool same(const Array& array, const Vector& vector) {
  return array.size() == vector.size() && std::equal(vector.begin(), vector.end(), array.begin());
}

} // namespace

// A random walk applies every operation to the array and to a std::vector, then compares both
// pairs after each step. Only case 7 assigns to copy, so a write to array that reached storage
// shared with copy would show in the second comparison at that very step.
TYPED_TEST(Arrays, behaveAsAVectorWhileCopiesStayAsTheyWere) {
  using Array = typename TypeParam::Array;
  using Value = typename Array::value_type;
  // The fixed seed repeats the same sequence in every run, so the step number in a failure message
  // can be reached again.
  std::mt19937 random(1);
  const auto below = [&random](size_t n) { return static_cast<unsigned>(random() % n); };
  Array array, copy;
  std::vector<Value> vector, copied;
  for (int step = 0; step < 20000; ++step) {
    const unsigned size = static_cast<unsigned>(vector.size());
    // at may equal size, since inserting at the end is allowed, while own must name an existing
    // element. An empty array draws only cases 0 to 2, which don't use own.
    const unsigned at = below(size + 1), own = size ? below(size) : 0;
    switch (size ? below(18) : below(3)) {
    case 0:
    case 1: array.push_back(TypeParam::value(step)), vector.push_back(TypeParam::value(step)); break;
    case 2:
      array.insertAt(at, TypeParam::value(step)), vector.insert(vector.begin() + at, TypeParam::value(step));
      break;
    // The value comes out of the array that is being changed, so growing must not lose it before
    // it is stored. The vector gets an explicit copy as the model.
    case 3: array.push_back(array.getAt(own)), vector.push_back(Value(vector[own])); break;
    case 4: array.insertAt(at, array.getAt(own)), vector.insert(vector.begin() + at, Value(vector[own])); break;
    case 5: array.removeAt(own), vector.erase(vector.begin() + own); break;
    case 6: array[own] = TypeParam::value(step), vector[own] = TypeParam::value(step); break;
    case 7: copy = array, copied = vector; break;
    case 8: array = copy, vector = copied; break;
    case 9: { // inserts a range of the array after itself
      const Value* first = std::as_const(array).begin();
      // std::vector doesn't accept a range of its own elements in insert, hence the separate copy.
      // The range is the first own elements and is empty if own is 0.
      const std::vector<Value> range(vector.begin(), vector.begin() + own);
      array.insert(first + size, first, first + own), vector.insert(vector.end(), range.begin(), range.end());
      break;
    }
    case 10: {
      const Value* before = std::as_const(array).begin() + at;
      const Value* placed = array.insert(before, 3, array.getAt(own));
      // The distance is taken from a fresh begin(), because the insertion may have moved the
      // elements and left before pointing to old storage.
      EXPECT_EQ(placed - std::as_const(array).begin(), at);
      vector.insert(vector.begin() + at, 3, Value(vector[own]));
      break;
    }
    case 11: {
      // last is inclusive and stays below size: with size 10 and own 4, below(6) gives at most 5,
      // so last is at most 9. The vector's erase excludes its end, hence the + 1.
      const unsigned last = own + below(size - own);
      array.removeSubArray(own, last), vector.erase(vector.begin() + own, vector.begin() + last + 1);
      break;
    }
    case 12:
      array.resize(size + 5);
      for (unsigned i = size; i < size + 5; ++i) {
        // Without the guarantee of null elements the condition is true before getAt() is called,
        // so the new ints aren't read until they have been assigned.
        EXPECT_TRUE(!TypeParam::kNewElementsAreNull || array.getAt(i) == Value());
        array[i] = TypeParam::value(step);
      }
      vector.resize(size + 5, TypeParam::value(step));
      break;
    case 13:
      // own + 1 is at most size, so a physical length below the current length must also cut off
      // the elements behind it.
      array.setPhysicalLength(own + 1), vector.resize(own + 1);
      EXPECT_EQ(array.physicalLength(), own + 1);
      break;
    // This changes only how later growth is sized, not the contents, so the vector needs no
    // counterpart.
    case 14: array.setGrowLength(below(2) ? -50 : 5); break;
    case 15: {
      // A moved-from array must be empty and still usable: it is assigned to again two lines
      // below.
      Array taken(std::move(array));
      EXPECT_TRUE(array.isEmpty());
      array = std::move(taken);
      EXPECT_TRUE(taken.isEmpty());
      break;
    }
    case 16: {
      // remove() has to drop the first equal element, which needn't be the one at own, as cases 3,
      // 4, 9, 10 and 12 create duplicates. sought is a copy, so it outlives the erased element.
      const Value sought = vector[own];
      const auto hit = std::find(vector.begin(), vector.end(), sought);
      EXPECT_TRUE(array.remove(sought));
      vector.erase(hit);
      break;
    }
    case 17:
      if (size > 100) array.clear(), vector.clear();
      break;
    }
    // ASSERT ends the test at the first difference; after it the later steps would only report
    // consequences.
    ASSERT_TRUE(same(array, vector)) << "step " << step;
    ASSERT_TRUE(same(copy, copied)) << "step " << step;
  }
}

// Refused calls must throw and leave the four bytes as they were, which the comparison near the
// end confirms. p stays usable throughout because bytes keeps its buffer.
TEST(Array, refusesPlacesOutsideAndRangesThatWouldMove) {
  Assertions assertions;
  KvBinaryData bytes{1, 2, 3, 4};
  const KvUInt8* p = std::as_const(bytes).begin();
  // Returns eOk if nothing is thrown, so a call that was wrongly accepted shows up as an unequal
  // code.
  const auto codeOf = [](auto action) {
    try {
      action();
    } catch (const KvError& error) {
      return error.code();
    }
    return eOk;
  };
  // Places 0 to 4 are valid for inserting into four bytes, so 5 is the first one refused. The ends
  // of removeSubArray() are inclusive, so 4 is already outside there.
  EXPECT_EQ(codeOf([&] { bytes.insertAt(5, 0); }), eInvalidIndex);
  EXPECT_EQ(codeOf([&] { bytes.removeSubArray(2, 1); }), eInvalidIndex);
  EXPECT_EQ(codeOf([&] { bytes.removeSubArray(1, 4); }), eInvalidIndex);
  EXPECT_EQ(codeOf([&] { bytes.insert(p + 5, p, p + 1); }), eInvalidInput);
  EXPECT_EQ(codeOf([&] { KvBinaryData(0xFFFFFFFFu); }), eOutOfMemory);
  // The source lies in the buffer that would be changed, and inserting at 1 would shift its second
  // element while it is being copied.
  EXPECT_THROW(bytes.insert(p + 1, p, p + 2), KvError);
  EXPECT_THROW(bytes.assign(p, p + 1), KvError);
  // Here bytes still holds the same buffer, so shared must move to a new one and p keeps pointing
  // to unchanged elements. Inserting {1, 2} before index 1 gives 1, 1, 2, 2, 3, 4.
  KvBinaryData shared = bytes;
  shared.insert(p + 1, p, p + 2);
  EXPECT_EQ(shared, (KvBinaryData{1, 1, 2, 2, 3, 4}));
  shared = bytes;
  shared.assign(p + 1, p + 3);
  EXPECT_EQ(shared, (KvBinaryData{2, 3}));
  EXPECT_THROW(bytes.getAt(4), KvError_InvalidIndex);
  EXPECT_THROW(KvBinaryData().last(), KvError_InvalidIndex);
  EXPECT_EQ(bytes, (KvBinaryData{1, 2, 3, 4}));
  EXPECT_FALSE(Assertions::take().empty());
}

TEST(Array, growsByItsGrowLengthAndAtLeastByHalf) {
  const auto capacityAfterOneMore = [](unsigned length, int growLength) {
    KvBinaryData bytes(length, growLength);
    // Filling the array up to its capacity forces the following push_back() to grow it.
    bytes.resize(length);
    bytes.push_back(0);
    return bytes.physicalLength();
  };
  EXPECT_EQ(capacityAfterOneMore(0, 0), 8u);
  EXPECT_EQ(capacityAfterOneMore(8, 8), 16u);
  // A negative grow length is a percentage: 50 percent of 10 adds 5, which makes 15.
  EXPECT_EQ(capacityAfterOneMore(10, -50), 15u);
  EXPECT_EQ(capacityAfterOneMore(1, -50), 2u);
  // Adding 8 would give 1008, less than the 1500 that growing by half requires; the result is
  // 1504, the next multiple of 8.
  EXPECT_EQ(capacityAfterOneMore(1000, 8), 1504u);
}

// Each Watcher records the list's length while it is being destroyed. The assignment must
// therefore have put the two new elements in place before it lets go of the three old ones, or a
// destructor would see a half-changed list.
TEST(Array, isWholeWhileTheElementsThatItHadGo) {
  struct Watcher {
    const KvArray<std::shared_ptr<Watcher>>& list;
    std::vector<KvUInt32>& seen;
    ~Watcher() { seen.push_back(list.length()); }
  };
  // Declared before the list so that it is destroyed after it, as the watchers write to it.
  std::vector<KvUInt32> seen;
  KvArray<std::shared_ptr<Watcher>> list, two;
  two.resize(2);
  for (int i = 0; i < 3; ++i) list.append(std::shared_ptr<Watcher>(new Watcher{list, seen}));
  list = two;
  EXPECT_EQ(seen, (std::vector<KvUInt32>{2, 2, 2}));
}

TEST(Vector, copiesItsElementsAndChecksIndexes) {
  Assertions assertions;
  KvVector<KvString> names;
  // The pushed string is taken from the vector itself, so growing must not destroy the old
  // elements before it is copied.
  for (int i = 0; i < 100; ++i) names.push_back(i ? names[0] : KvString(L"0"));
  KvVector<KvString> copy(names);
  copy[99] = L"changed";
  EXPECT_EQ(names[99], L"0");
  EXPECT_TRUE(Assertions::take().empty());
  EXPECT_THROW(names[100], KvError_InvalidIndex);
  // 0x20000000 doubles of 8 bytes need 0x100000000 bytes, just beyond 32 bits; the size must be
  // refused and not wrap to 0.
  EXPECT_THROW(KvVector<double>(0x20000000u), KvError);
}
