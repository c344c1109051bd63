/*
 * Checks the map between the type numbers of DWG objects and classes, in both directions. Each
 * test starts with Lamp registered under a spare type, then looks entries up, adds one by hand, or
 * misuses the calls to see which errors they give. The map, the class dictionary and the overrules
 * belong to the whole program, so whatever a test registers has to be taken off again before it
 * ends.
 */
#include "DbDwgClassMap.h"

#include "DbLayerTable.h"
#include "KvRxDictionary.h"
#include "KvRxOverrule.h"
#include "KvTestHost.h"
#include "ResBuf.h"

namespace {

class Lamp : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Lamp);
};
KvRxObjectPtr Lamp::pseudoConstructor() { return KvRxObjectImpl<Lamp>::createObject(); }
constexpr KvUInt16 kLampType = 81; // not used by any class of the library
KV_DWG_DEFINE_MEMBERS(Lamp, KvRxObject, kLampType, 22, 42, 0x8000, L"AcDbLamp", L"LAMP", 0x183);

class Dimmer : public KvRxOverrule {
public:
  bool isApplicable(const KvRxObject*) const override { return true; }
};

struct DwgClassMap : KvTestHost {
  KvDbDwgClassMap& map = kvDbDwgClassMap();
  DwgClassMap() { Lamp::rxInit(); }
  ~DwgClassMap() override {
    // A test may have unregistered Lamp already. Its descriptor is null then, and a second
    // rxUninit() would throw, which must not happen in a destructor.
    if (Lamp::desc()) Lamp::rxUninit();
  }
};

} // namespace

TEST_F(DwgClassMap, findsTheClassOfATypeAndTheTypeOfAClass) {
  EXPECT_EQ(map.getClass(kLampType), Lamp::desc());
  EXPECT_EQ(kvdbDwgClassMapDesc(kLampType), Lamp::desc());
  EXPECT_EQ(map.dwgType(Lamp::desc()), kLampType);
  EXPECT_TRUE(map.has(Lamp::desc()));
  EXPECT_EQ(map.dwgType(KvRxObject::desc()), 0);
  EXPECT_FALSE(map.has(KvRxObject::desc()) || map.has(nullptr));

  const KvRxObjectPtr lamp = kvrxCreateObject(L"AcDbLamp");
  ASSERT_FALSE(lamp.isNull());
  EXPECT_EQ(lamp->isA(), Lamp::desc());
  EXPECT_EQ(Lamp::desc()->appName(), L"ObjectDBX Classes");
}

TEST_F(DwgClassMap, aProxyClassHasAPlaceButNoTypeOfItsOwn) {
  map.initEntry(84, Lamp::desc(), nullptr, L"LampProxy", L"", 19, 0, 0, 0);
  EXPECT_EQ(map.getDesc(84), g_kvDbRegistredDwgClasses[84]);
  EXPECT_TRUE(map.getDesc(84)->isDerivedFrom(Lamp::desc()));
  // The entry works in one direction: type 84 leads to the class, but the class answers with type
  // 0.
  EXPECT_EQ(map.dwgType(map.getDesc(84)), 0);
  EXPECT_FALSE(map.has(map.getDesc(84)));
  // The fixture removes only Lamp, so this entry has to be taken out here.
  map.uninitEntry(84);
  EXPECT_EQ(map.getDesc(84), nullptr);
}

TEST_F(DwgClassMap, refusesWhatDoesNotFit) {
  KvRxClass* const lamp = Lamp::desc();
  EXPECT_EQ(errorCodeOf([] { Lamp::rxInit(); }), eDuplicateKey);
  // The refused second registration must leave the first descriptor in place.
  EXPECT_EQ(Lamp::desc(), lamp);
  EXPECT_EQ(errorCodeOf([&] { map.uninitEntry(87); }), eInvalidIndex);
  EXPECT_EQ(errorCodeOf([&] { map.getClass(83); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { map.getDesc(87); }), eInvalidInput);
  Lamp::rxUninit();
  EXPECT_EQ(Lamp::desc(), nullptr);
  EXPECT_FALSE(kvrxClassDictionary()->has(L"AcDbLamp"));
  EXPECT_EQ(errorCodeOf([] { Lamp::rxUninit(); }), eNotInitialized);
  EXPECT_EQ(errorCodeOf([] { KvDbLayerTable::rxInit(); }), eDuplicateKey);
  EXPECT_EQ(errorCodeOf([] { KvResBuf::rxInit(); }), eAlreadyRegistered);
  EXPECT_EQ(asserted("Class [\"\"KvDbLayerTable\"\"] is already initialized."), 1);
  EXPECT_EQ(asserted("Class [\"\"KvResBuf\"\"] is already initialized."), 1);
}

TEST_F(DwgClassMap, aClassTakesOverTheOverrulesOfItsParent) {
  // Lamp has to be registered after the overrule is added, since the test is about what rxInit()
  // takes over from the parent.
  Lamp::rxUninit();
  const KvSmartPtr<Dimmer> dimmer = KvRxObjectImpl<Dimmer>::createObject();
  KvRxOverrule::addOverrule(KvRxObject::desc(), dimmer, KvRx::kObjectOverrule);
  Lamp::rxInit();
  KvRxOverrule::s_bIsOverruling = true;
  EXPECT_EQ(KvRxOverrule::first<KvRxOverrule>(Lamp::createObject(), KvRx::kObjectOverrule).get(), dimmer.get());
  // Overruling is a global switch, so it is turned off and the overrule removed before other tests
  // run.
  KvRxOverrule::s_bIsOverruling = false;
  KvRxOverrule::removeOverrule(KvRxObject::desc(), dimmer, KvRx::kObjectOverrule);
}
