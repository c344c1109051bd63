// Ids and stubs by themselves: what they answer with and without an object, forwarded or not, within and across
// databases.
#include "DbSubentId.h"
#include "DbStubFactory.h"
#include "KvRxObjectImpl.h"
#include <gtest/gtest.h>
#include <memory>

namespace {

class Thing : public KvRxObject {};
KvSmartPtr<Thing> newThing() { return KvRxObjectImpl<Thing>::createObject(); }

// Makes stubs for two databases and frees them when the test ends. The destructor body runs before
// the members are destroyed, so the factory and both database objects still exist while the stubs
// are freed.
struct TwoDatabases : testing::Test {
  KvSmartPtr<Thing> a = newThing(), b = newThing(); // stand for databases: stubs only compare them
  KvDbStubExtFactory factory;
  std::vector<KvDbStub*> stubs;

  KvDbObjectId newId(const KvSmartPtr<Thing>& database, KvUInt64 handle) {
    stubs.push_back(factory.createStub(database, handle));
    return stubs.back();
  }
  // Forwarding takes both the target, stored as data of the stub, and the flag that says to follow
  // it.
  static void forward(KvDbObjectId from, KvDbObjectId to) {
    from->setData(kRedirectionData, static_cast<KvDbStub*>(to));
    from->setFlags(kRedirected, kRedirected);
  }
  ~TwoDatabases() override {
    for (KvDbStub* stub : stubs) factory.freeStub(stub);
  }
};

} // namespace

TEST_F(TwoDatabases, aNullIdAnswersEveryQuestion) {
  const KvDbObjectId id;
  EXPECT_TRUE(id.isNull() && !id && id.isErased() && !id.isValid() && !id.objectLeftOnDisk());
  EXPECT_EQ(id, KvDbObjectId::kNull);
  EXPECT_EQ(id, nullptr);
  EXPECT_EQ(id.database(), nullptr);
  EXPECT_EQ(id.originalDatabase(), nullptr);
  EXPECT_TRUE(id.getHandle().isNull() && id.getNonForwardedHandle().isNull());
  // A null id sorts before an id that has a stub.
  EXPECT_LT(id, newId(a, 1));
}

TEST_F(TwoDatabases, aForwardedIdEqualsItsTargetOnlyInAnotherDatabase) {
  const KvDbObjectId local = newId(a, 0x10), sibling = newId(a, 0x11), foreign = newId(b, 0x20);
  forward(local, foreign);
  // Equality must hold from either side, and the order must agree with it: neither id is less than
  // the other.
  EXPECT_TRUE(local == foreign && foreign == local && !(local != foreign));
  EXPECT_TRUE(local <= foreign && local >= foreign && !(local < foreign) && !(local > foreign));
  EXPECT_EQ(KvDbHardPointerId(local), static_cast<KvDbStub*>(foreign));
  // The handle and the database are those of the target, 0x20 in b. The non-forwarded and original
  // variants answer for the stub itself, 0x10 in a.
  EXPECT_EQ(local.getHandle(), 0x20u);
  EXPECT_EQ(local.getNonForwardedHandle(), 0x10u);
  EXPECT_EQ(local.database(), foreign.database());
  EXPECT_NE(local.originalDatabase(), foreign.originalDatabase());
  KvDbSoftOwnershipId converted = local;
  // Replaces the stub that this id holds with the target's. The copy changes, and local goes on
  // being a forwarded id.
  converted.convertToRedirectedId();
  EXPECT_EQ(static_cast<KvDbStub*>(converted), static_cast<KvDbStub*>(foreign));

  // Here both ids are of the same database, and forwarding does not make them equal.
  forward(sibling, local);
  EXPECT_NE(sibling, local);
  // Takes the target away but leaves the flag set, which gives a forwarded id that leads nowhere.
  local->getData(kRedirectionData, true);
  EXPECT_TRUE(local.getHandle().isNull()) << "a forwarded id without a target stands for nothing";
}

TEST_F(TwoDatabases, erasureCountsForAllThatIsOwned) {
  const KvDbObjectId table = newId(a, 1), record = newId(a, 2), entity = newId(a, 3);
  entity->setOwnerId(record);
  record->setOwnerId(table);
  EXPECT_TRUE(entity.isErased()) << "nothing is bound yet";
  for (KvDbObjectId id : {table, record, entity}) id->setObject(newThing());
  EXPECT_FALSE(entity.isErased() || entity->isObjectEffectivelyErased());
  // Only the outermost owner is marked. The effective check climbs from entity to record to table
  // and finds it, while isErased() looks at the entity alone.
  table->setFlags(kErased, kErased);
  EXPECT_TRUE(entity->isObjectEffectivelyErased());
  EXPECT_FALSE(entity.isErased());
  table->setFlags(0, kErased);
  // Table and record now own each other. The climb has no end to reach, so it must notice the ring
  // and stop.
  table->setOwnerId(record); // a ring, as a damaged file can make it
  EXPECT_FALSE(entity->isObjectEffectivelyErased());
}

TEST(StubFactory, releasesTheObjectOfAFreedStub) {
  KvDbStubExtFactory factory;
  KvSmartPtr<Thing> thing = newThing();
  KvDbStub* stub = factory.createStub(nullptr, 1);
  static_cast<KvDbStubExt*>(stub)->setObject(thing);
  factory.freeStub(stub);
  // The one reference left is the test's own, so the stub has given up its reference.
  EXPECT_EQ(thing->numRefs(), 1);
  factory.freeStub(nullptr);
}

TEST_F(TwoDatabases, aSubentityPathHoldsIdsAndComparesTheStubsThemselves) {
  const KvDbObjectId insert = newId(a, 1), local = newId(a, 2), foreign = newId(b, 3);
  forward(local, foreign);
  KvDbFullSubentPath path(local, KvDb::kEdgeSubentType, 7);
  // As ids, local and foreign are equal, but paths do not follow the forwarding, so the two
  // differ.
  EXPECT_NE(path, KvDbFullSubentPath(foreign, KvDb::kEdgeSubentType, 7));
  EXPECT_NE(path, KvDbFullSubentPath(local, KvDb::kEdgeSubentType, 8));

  path.objectIds().insertAt(0, insert);
  const KvDbFullSubentPath same(KvDbObjectIdArray{insert, local}, path.subentId());
  EXPECT_EQ(path, same);
  // The base class shows the same path as plain stubs. The length is asserted because the next
  // line reads index 1.
  ASSERT_EQ(same.KvDbBaseFullSubentPath::objectIds().length(), 2u);
  EXPECT_EQ(same.KvDbBaseFullSubentPath::objectIds()[1], static_cast<KvDbStub*>(local));

  KvDbSubentId id(KvDb::kClassSubentType, 1);
  id.setTypeClass(L"AcDbVertex");
  EXPECT_EQ(id.typeClass(), L"AcDbVertex");
  // A type other than kClassSubentType drops the class name, so the result equals an id that never
  // had one.
  id.setType(KvDb::kFaceSubentType);
  EXPECT_EQ(id, KvDbSubentId(KvDb::kFaceSubentType, 1));
}
