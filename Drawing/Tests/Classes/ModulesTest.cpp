// Modules that are loaded when a drawing needs them.
#include "DbClassList.h"
#include "DbDatabase.h"
#include "KvRxDynamicLinker.h"
#include "Loader.h"
#include "ProxyClass.h"
#include "SceneModules.h"
#include "HostServices.h"

namespace {

class Wheel : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(Wheel);
};
KV_CONS_DEFINE_MEMBERS(Wheel, KvRxObject, KvRxObjectImpl<Wheel>);
// Wheel is registered only while this module is loaded, so finding the class by name tells whether
// the loader has loaded the application.
class WheelsModule : public KvRxModule {
  void initModule() override { Wheel::rxInit(); }
  void uninitModule() override { Wheel::rxUninit(); }
};
KV_REGISTER_STATIC_MODULE("Wheels", WheelsModule);

struct DimensionsModule : KvRxModule {
  void initModule() override { isLoaded = true; }
  void uninitModule() override { isLoaded = false; }
  // Static, because the linker creates the module and the tests have no instance to ask.
  static inline bool isLoaded = false;
};
KV_REGISTER_STATIC_MODULE("RecomputeDimBlock", DimensionsModule);

struct SceneModule : KvAveModule {
  void initModule() override {}
  void uninitModule() override {}
  void collectObjects(KvDbDatabase*, KvArray<KvRxObjectPtr>&) override {}
};
KV_REGISTER_STATIC_MODULE("QX_Ave", SceneModule);

struct UnlicensedModule : KvRxModule {
  // Stands in for an application that is found but fails while starting.
  void initModule() override { throw KvError(L"No licence"); }
  void uninitModule() override {}
};
KV_REGISTER_STATIC_MODULE("Unlicensed", UnlicensedModule);

KvSmartPtr<KvProxyClass> addClass(Loader& loader, const KvChar* name, const KvChar* application) {
  const KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setName(name);
  cls->setAppName(application);
  // Without an object the loader would not load the application, whatever DEMANDLOAD says.
  cls->setNumObjects(1);
  loader.addClass(cls, -1);
  return cls;
}

} // namespace

TEST_F(Host, loadsTheApplicationOfClassesThatHaveObjects) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  const KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
  cls->setName(L"Wheel");
  // The module is called Wheels, so the quotes, the space and the text from the bar on must be
  // dropped before it is looked up.
  cls->setAppName(L"\"Wheels |round ones\"");
  const auto isLoadedWith = [&](KvInt16 demandLoad, KvUInt32 numObjects) {
    services.setDEMANDLOAD(demandLoad);
    cls->setNumObjects(numObjects);
    Loader(drawing).addClass(cls, -1);
    return kvdbClassByName(L"Wheel") != nullptr;
  };
  // The order matters: nothing here unloads the module, so the cases that must not load it come
  // before the one that does. The value 2 is not enough even with an object, and 3 is not enough
  // without one.
  EXPECT_FALSE(isLoadedWith(2, 1));
  EXPECT_FALSE(isLoadedWith(3, 0));
  EXPECT_TRUE(isLoadedWith(3, 1));
  EXPECT_EQ(kvdbClassByName(L"Wheel"), Wheel::desc());
}

TEST_F(Host, spellsClassesAsTheApplicationThatItLoadsForThem) {
  services.setDEMANDLOAD(3);
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  Loader loader(drawing);
  // No module is called Tyres, so TYRE keeps its spelling. Loading Wheels registers Wheel, and the
  // description takes over that spelling from the class.
  for (const auto& [name, app, spelled] : {std::tuple(L"TYRE", L"Tyres", L"TYRE"), {L"WHEEL", L"Wheels", L"Wheel"}})
    EXPECT_EQ(addClass(loader, name, app)->name(), spelled);
}

TEST_F(Host, warnsOnceOfAnApplicationThatCannotStart) {
  services.setDEMANDLOAD(3);
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  Loader loader(drawing);
  // Both classes name the same application. Its failure is reported once, and yet both are added
  // to the loader.
  for (const KvChar* name : {L"Pedal", L"Chain"}) {
    const KvSmartPtr<KvProxyClass> cls = addClass(loader, name, L"Unlicensed");
    EXPECT_EQ(loader.getClass(name), cls.get());
  }
  ASSERT_EQ(services.warnings.size(), 1u);
  EXPECT_EQ(services.warnings[0].second, L"Application Unlicensed: No licence");
}

TEST_F(Host, loadsTheModuleForDimensionsWithNewDrawingsIfItIsRequired) {
  // The case without the module has to come first, because isLoaded returns to false only when the
  // module is uninitialised.
  for (const bool isRequired : {false, true}) {
    services.setRecomputeDimBlocksRequired(isRequired);
    services.createDatabase();
    EXPECT_EQ(DimensionsModule::isLoaded, isRequired);
  }
}

TEST_F(Host, findsTheInterfaceOfAModule) {
  // The interface itself cannot be created, so an instance is available only through a module that
  // implements it.
  EXPECT_TRUE(KvAveModule::createObject().isNull());
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_Ave");
  EXPECT_EQ(KvAveModule::cast(module).get(), module.get());
  // This module derives from KvRxModule directly, so the cast gives null instead of an error.
  EXPECT_TRUE(KvAveModule::cast(kvrxDynamicLinker()->loadModule(L"RecomputeDimBlock")).isNull());
}
