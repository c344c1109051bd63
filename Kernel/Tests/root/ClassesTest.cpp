// Declaring, registering, creating and converting runtime classes as a host does.
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include <gtest/gtest.h>

namespace {
class Wheel : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Wheel);
};
class SpareWheel : public Wheel {
public:
  KV_DECLARE_MEMBERS(SpareWheel);
};
class Polish : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Polish);
};
KV_CONS_DEFINE_MEMBERS(Wheel, KvRxObject, KvRxObjectImpl<Wheel>);
KV_CONS_DEFINE_MEMBERS(SpareWheel, Wheel, KvRxObjectImpl<SpareWheel>);
KV_CONS_DEFINE_MEMBERS(Polish, KvRxObject, KvRxObjectImpl<Polish>);
} // namespace

TEST(Classes, anExtensionOfABaseServesDerivedObjectsAndParentsMayGoFirst) {
  kvrxInitialize(nullptr);
  Wheel::rxInit();
  SpareWheel::rxInit();
  Polish::rxInit();
  KvRxObjectPtr polish = Polish::createObject().get();
  Wheel::desc()->addX(Polish::desc(), polish);

  KvRxObjectPtr spare = kvrxCreateObject(L"SpareWheel");
  EXPECT_EQ(spare->numRefs(), 1);
  EXPECT_TRUE(spare->isKindOf(Wheel::desc()));
  EXPECT_EQ(Polish::cast(spare).get(), polish.get());
  EXPECT_TRUE(SpareWheel::cast(polish).isNull());
  EXPECT_THROW(KvSmartPtr<SpareWheel>{polish}, KvError_NotThatKindOfClass);

  Wheel::rxUninit();
  EXPECT_TRUE(Polish::cast(spare).isNull());
  SpareWheel::rxUninit();
  Polish::rxUninit();
  spare.release();
  polish.release();
  kvrxUninitialize();
}
