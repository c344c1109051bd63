// Lifetime of objects: smart pointers, counted and static objects, shared pointers, auxiliary data.
#include "Assertions.h"
#include "KvArray.h"
#include "KvDbStub.h"
#include "KvRxArrayIterator.h"
#include "KvRxDefs.h"
#include "KvSharedPtr.h"
#include <gtest/gtest.h>

namespace {

// Counts the Living objects that exist, so a test sees both leaks and deletions that come too
// early. It has to be back at 0 when a test ends.
int g_living = 0;
struct Living {
  Living() { ++g_living; }
  ~Living() { --g_living; }
};
class Part : public KvRxObject {
public:
  int plain;
  Living living;
};
using Counted = KvRxObjectImpl<Part>;

struct PartWithImplData : Living {};
class PartWithImpl : public KvRxObject {
public:
  // Deletes the data it was given. Data embedded in the object, as with KvObjectWithImpl, must not
  // reach this delete.
  ~PartWithImpl() override { delete m_pImpl; }

protected:
  explicit PartWithImpl(PartWithImplData* impl) : m_pImpl(impl) {}
  PartWithImplData* m_pImpl;
};

class Stub : public KvDbStub {
public:
  Stub() : KvDbStub(nullptr, KvDbHandle()) {}
};

} // namespace

TEST(Pointers, countEachHolderOnce) {
  KvSmartPtr<Part> first = Counted::createObject();
  EXPECT_EQ(first->numRefs(), 1);
  {
    KvSmartPtr<Part> second = first, third;
    third = second;
    third = third.get();
    KvRxObjectPtr any = first.get(), moved;
    // The holders are first, second, third and any; "moved" is still empty.
    EXPECT_EQ(first->numRefs(), 4);
    moved = std::move(any);
    // Detaching gives up the pointer without lowering the count, and attaching takes it without
    // raising the count, so the reference changes hands and the sum stays 4. One step without the
    // other would leak the object or release it once too often.
    moved = KvRxObjectPtr(moved.detach(), kKvRxAttach);
    EXPECT_EQ(first->numRefs(), 4);
    third = Counted::createObject();
    EXPECT_EQ(g_living, 2);
    third = std::move(second); // the previous object is deleted at once
    EXPECT_EQ(g_living, 1);
    // Left are first, third and moved, since second was emptied by the move.
    EXPECT_EQ(first->numRefs(), 3);
  }
  EXPECT_EQ(first->numRefs(), 1);
  first.release();
  // Releasing an empty pointer does nothing.
  first.release();
  EXPECT_EQ(g_living, 0);
}

TEST(Pointers, doNotGovernStaticObjectsAndEmbeddedImplementations) {
  {
    KvStaticRxObject<Part> part;
    // Each of these pointers releases a reference that it never added. A counted object would be
    // deleted in the first round; the static one keeps its count of 1.
    for (int i = 0; i < 3; ++i) KvSmartPtr<Part>(&part, kKvRxAttach).release();
    EXPECT_EQ(part.numRefs(), 1);
    EXPECT_EQ(g_living, 1);
    const auto whole = KvRxObjectImpl<KvObjectWithImpl<PartWithImpl, PartWithImplData>>::createObject();
    const auto counted = KvRxObjectImpl<KvStaticRxObject<Part>>::createObject(); // the outer template decides
    // One Living each for the static part, the embedded data and the counted part.
    EXPECT_EQ(g_living, 3);
  }
  EXPECT_EQ(g_living, 0);
}

TEST(SharedPointer, deletesWithItsLastCopy) {
  Assertions assertions;
  {
    KvSharedPtr<Living> empty, one(new Living), two(one), other(new Living);
    two = one;
    // The first object lives on in "two" until that pointer is given the other one, which brings
    // the count from 2 to 1.
    one = empty;
    EXPECT_EQ(g_living, 2);
    two = other;
    EXPECT_EQ(g_living, 1);
  }
  EXPECT_EQ(g_living, 0);
  EXPECT_TRUE(Assertions::take().empty());
}

TEST(AuxiliaryData, holdsThreeKindsInAnyOrder) {
  int values[4];
  const KvUInt32 kinds[] = {kIndexUpdateData, kRedirectionData, kPagingData};
  // Starts sorted, which next_permutation needs to go through all six orders.
  int order[] = {0, 1, 2};
  do {
    Stub stub;
    for (int i : order) stub.setData(kinds[i], &values[i]);
    // A second value of the same kind replaces the first. With true, getData also takes the value
    // out, so asking again gives null while the other two kinds stay in place.
    stub.setData(kinds[order[1]], &values[3]);
    EXPECT_EQ(stub.getData(kinds[order[1]], true), &values[3]);
    EXPECT_EQ(stub.getData(kinds[order[1]]), nullptr);
    EXPECT_EQ(stub.getData(kinds[order[0]], true), &values[order[0]]);
    EXPECT_EQ(stub.getData(kinds[order[2]], true), &values[order[2]]);
    // Once all three are taken out, no trace of them may remain in the flags.
    EXPECT_EQ(stub.flags(), 0u);
  } while (std::next_permutation(order, order + 3));
}

TEST(ArrayIterator, walksTheObjectsAsTheyWere) {
  KvArray<KvRxObjectPtr> objects;
  EXPECT_TRUE(KvRxObjectImpl<KvRxArrayIterator>::createObject(objects)->done());
  for (int i = 0; i < 3; ++i) objects.append(Counted::createObject().get());
  const auto it = KvRxObjectImpl<KvRxArrayIterator>::createObject(objects);
  const KvArray<KvRxObjectPtr> before = objects;
  // Emptying the array must not reach the iterator, which goes on over the objects as they were
  // when it was created.
  objects.clear();
  int n = 0;
  for (; !it->done(); it->next()) EXPECT_EQ(it->object().get(), before[n++].get());
  EXPECT_EQ(n, 3);
  // Past the end there is no object, and asking for one gives null.
  EXPECT_TRUE(it->object().isNull());
}
