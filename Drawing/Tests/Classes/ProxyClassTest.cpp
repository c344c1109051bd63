// Descriptions of classes that are not registered.
#include "ProxyClass.h"

#include "DbClassList.h"
#include "DbRegAppTable.h"
#include "KvGuid.h"
#include "TestObject.h"

namespace {

struct ProxyClass : Drawing {
  KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
};

} // namespace

TEST_F(ProxyClass, describesAnObjectUntilToldOtherwise) {
  EXPECT_EQ(cls->numObjects(), 1u);
  EXPECT_TRUE(cls->wasAProxy());
  // 499 stands for an object and 498 for an entity. Another value such as 500 is taken as 499.
  EXPECT_EQ(cls->getItemClassId(), 499);
  cls->setItemClassId(498);
  EXPECT_TRUE(cls->isAnEntity());
  cls->setItemClassId(500);
  EXPECT_EQ(cls->getItemClassId(), 499);
  EXPECT_TRUE(cls->isDerivedFrom(KvDbObject::desc()));
  EXPECT_FALSE(cls->isDerivedFrom(Part::desc()));
}

TEST_F(ProxyClass, keepsEachPermissionInItsBit) {
  // The two combined setters cover the single bits: 127 is the sum of 1 to 64, and 255 adds the
  // 128 of cloning.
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
    // The flags have 16 bits, so the 17th is dropped. Clearing the bit 4, for example, must leave
    // 0xFFFB, with no neighbour touched.
    cls->setProxyFlags(0x1FFFF);
    (cls->*set)(false);
    EXPECT_EQ(cls->proxyFlags(), 0xFFFF - bits);
  }
  // 254 lacks just the bit 1, so both questions must test for all their bits and not for any of
  // them.
  cls->setProxyFlags(254);
  EXPECT_FALSE(cls->allOperationsAllowed() || cls->allOperationsExceptCloningAllowed());
  cls->setProxyFlags(127);
  EXPECT_TRUE(cls->allOperationsExceptCloningAllowed() && !cls->allOperationsAllowed());
}

TEST_F(ProxyClass, describesEntitiesAsEntities) {
  const auto newClass = [](const KvChar* name, KvRxClass* parent) {
    return newKvRxClass(name, parent, nullptr, 25, 3, 0x481, L"DXF", L"An application", nullptr, 0, nullptr, nullptr);
  };
  // The class of entities may not be registered in this program. A substitute is made then, and it
  // must exist before line, which needs it as its parent.
  KvRxClass* const base = kvdbEntityClass() ? nullptr : newClass(L"AcDbEntity", KvDbObject::desc());
  KvRxClass* const line = newClass(L"Line", kvdbEntityClass());
  cls->copyFrom(line);
  EXPECT_TRUE(cls->name() == L"Line" && cls->dxfName() == L"DXF" && cls->appName() == L"An application");
  EXPECT_EQ(cls->proxyFlags(), 0x481u);
  KvDb::MaintReleaseVer release;
  EXPECT_EQ(cls->getClassVersion(&release), 25);
  EXPECT_EQ(release, 3);
  // For a class that is no description, the item class follows from its parents. The description
  // must come to the same result after copying.
  EXPECT_EQ(classItemClassId(line), 498);
  EXPECT_EQ(classItemClassId(cls), 498);
  EXPECT_TRUE(cls->isDerivedFrom(kvdbEntityClass()) && cls->isDerivedFrom(KvDbObject::desc()));
  cls->setAnEntity(false);
  EXPECT_FALSE(cls->isDerivedFrom(kvdbEntityClass()));
  // The derived class goes before its parent.
  deleteKvRxClass(line);
  deleteKvRxClass(base);
}

TEST_F(ProxyClass, createsTheClassItselfOnceItIsThere) {
  cls->setName(L"Part");
  // A class called Part is registered, so create() makes a real Part and not a proxy.
  EXPECT_EQ(cls->create()->isA(), Part::desc());
  // A database is not a class, so the copy is refused with an error and one assertion.
  EXPECT_EQ(errorCodeOf([&] { cls->copyFrom(database); }), eNotThatKindOfClass);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
}

TEST_F(ProxyClass, anObjectTellsItsKindByTheGuidOfItsNearestKnownBase) {
  const auto idOf = [](const KvDbObject* object) {
    KvUInt8 bytes[16];
    EXPECT_EQ(object->getClassID(bytes), eOk);
    return KvGUID(bytes);
  };
  EXPECT_EQ(idOf(database), KvGUID(L"8C7C54F3-F5D3-4574-A10A-71D7D4C02E97"));
  EXPECT_EQ(idOf(KvDbRegAppTableRecord::createObject()), KvGUID(L"B568A571-8D2C-4F84-8F72-6BCD7EDC3A44"));
  // Part has no GUID of its own, so the search goes on to its base class.
  EXPECT_EQ(idOf(Part::createObject()),
            KvGUID({0x03, 0xB5, 0x14, 0xF3, 0x3F, 0x29, 0x1F, 0x49, 0x8E, 0x38, 0x0F, 0x95, 0xBD, 0xEA, 0xC1, 0x8B}));
}

TEST_F(ProxyClass, findsClassesThatAreRegistered) {
  EXPECT_EQ(kvdbClassByName(L"Part"), Part::desc());
  // An unknown name gives null and not an error, so callers have to check the result.
  EXPECT_EQ(kvdbClassByName(L"AcDbOfAnAbsentModule"), nullptr);
}
