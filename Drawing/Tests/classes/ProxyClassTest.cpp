// Descriptions of classes that nobody here has registered.
#include "ProxyClass.h"

#include "DbClassList.h"
#include "objects/TestObject.h"

namespace {

// Checks a newly created KvProxyClass: what it answers before anything is set, how its permission
// setters map to bits of the proxy flags, and when it leads to a registered class. Each test gets
// a fixture of its own, so changes to cls do not reach the next one.
struct ProxyClass : Drawing {
  KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
};

} // namespace

TEST_F(ProxyClass, describesAnObjectUntilToldOtherwise) {
  EXPECT_EQ(cls->numObjects(), 1u);
  EXPECT_TRUE(cls->wasAProxy());
  EXPECT_EQ(cls->getItemClassId(), 499);
  // With 498 the class counts as an entity; a later 500 is not kept but reads back as 499, the
  // value it began with.
  cls->setItemClassId(498);
  EXPECT_TRUE(cls->isAnEntity());
  cls->setItemClassId(500);
  EXPECT_EQ(cls->getItemClassId(), 499);
  EXPECT_TRUE(cls->isDerivedFrom(KvDbObject::desc()));
  EXPECT_FALSE(cls->isDerivedFrom(Part::desc()));
}

TEST_F(ProxyClass, keepsEachPermissionInItsBit) {
  // The two combined setters cover the sums of the single ones: 127 is 1 + 2 + 4 + 8 + 16 + 32 +
  // 64, and 255 adds 128 for cloning.
  const std::pair<void (KvProxyClass::*)(bool), KvUInt32> cases[] = {
      {&KvProxyClass::setEraseAllowed, 1},
      {&KvProxyClass::setTransformAllowed, 2},
      {&KvProxyClass::setColorChangeAllowed, 4},
      {&KvProxyClass::setLayerChangeAllowed, 8},
      {&KvProxyClass::setLinetypeChangeAllowed, 16},
      {&KvProxyClass::setLinetypeScaleChangeAllowed, 32},
      {&KvProxyClass::setVisibilityChangeAllowed, 64},
      {&KvProxyClass::setCloningAllowed, 128},
      {&KvProxyClass::setAllOperationsExceptCloningAllowed, 127},
      {&KvProxyClass::setAllOperationsAllowed, 255},
      {&KvProxyClass::setR13FormatProxy, 32768},
  };
  for (const auto& [set, bits] : cases) {
    cls->setProxyFlags(0);
    (cls->*set)(true);
    EXPECT_EQ(cls->proxyFlags(), bits);
    // This has one bit more than the flags keep, so the expected rest is counted from 0xFFFF:
    // clearing 128 leaves 65407.
    cls->setProxyFlags(0x1FFFF);
    (cls->*set)(false);
    EXPECT_EQ(cls->proxyFlags(), 0xFFFF - bits);
  }
  // 254 lacks only bit 1, which is enough to deny both combined permissions.
  cls->setProxyFlags(254);
  EXPECT_FALSE(cls->allOperationsAllowed() || cls->allOperationsExceptCloningAllowed());
  cls->setProxyFlags(127);
  EXPECT_TRUE(cls->allOperationsExceptCloningAllowed() && !cls->allOperationsAllowed());
}

TEST_F(ProxyClass, createsTheClassItselfOnceItIsThere) {
  cls->setName(L"Part");
  EXPECT_EQ(cls->create()->isA(), Part::desc());
  // The refusal also raises an assertion, which the next line counts.
  EXPECT_EQ(errorCodeOf([&] { cls->copyFrom(database); }), eNotThatKindOfClass);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

TEST_F(ProxyClass, findsClassesThatAreRegistered) {
  EXPECT_EQ(kvdbClassByName(L"Part"), Part::desc());
  EXPECT_EQ(kvdbClassByName(L"AcDbOfAnAbsentModule"), nullptr);
}
