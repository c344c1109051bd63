// Starting and stopping the library: nested calls, failures during start-up, and cleaning up completely.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "Editor.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvTestHost.h"
#include "ResBuf.h"
#include <dlfcn.h>

namespace {

// Starts without services of a host. Each successful call needs its own kvUninitializeDbCore().
void start() { kvInitializeDbCore(nullptr); }

} // namespace

TEST(StartAndStop, nest) {
  start();
  KvRxModule* const module = kvrxLoadModuleInternal(L"QX_DbCore", nullptr);
  // Loading a module that is already there does not add a reference, so the count equals the
  // number of starts: 1 here, 2 after the next.
  EXPECT_EQ(module->numRefs(), 1);
  EXPECT_NE(module->moduleFileName().find(L"libQX_DbCore.so"), -1);
  start();
  EXPECT_EQ(module->numRefs(), 2);
  // The first stop only undoes the second start, and the library goes on working. The second stop
  // ends it, and a third is an error.
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eOk);
  EXPECT_FALSE(KvResBuf::createObject().isNull());
  EXPECT_FALSE(kvrxEvent().isNull());
  EXPECT_EQ(kvrxEvent().get(), kvedEditor().get());
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eOk);
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eNotInitialized);
  EXPECT_EQ(kvSystemServices(), nullptr);
}

TEST(StartAndStop, nothingIsCreatedWhileTheLibraryIsStopped) {
  EXPECT_EQ(errorCodeOf([] { KvResBuf::createObject(); }), eNotInitialized);
  try {
    KvDbLayerTable::createObject();
    ADD_FAILURE() << "a layer table came to be";
  } catch (const KvError& e) {
    EXPECT_EQ(e.description(), L"KvDbLayerTable is not loaded");
  }
}

// Its rxInit() is never called, so creating an object fails with the message for classes that are
// not registered.
struct Unregistered : KvDbObject {
  KV_DECLARE_MEMBERS(Unregistered);
};
KV_DB_DEFINE_CLASS(Unregistered, KvDbObject, "UNREGISTERED", "Tests");

class Beam : public KvDbLine {
public:
  KV_DECLARE_MEMBERS(Beam);
};
KV_DB_DEFINE_CLASS(Beam, KvDbLine, "BEAM", "Tests");

TEST(FirstSteps, errorsTellWhatIsMissing) {
  start();
  {
    // The block ends the drawing and the services before the library is stopped.
    KvStaticRxObject<KvDbHostAppServices> services;
    const auto failure = [](const auto& act) {
      try {
        act();
      } catch (const KvError& error) {
        return error.description();
      }
      return KvString();
    };
    EXPECT_EQ(failure([] { Unregistered::createObject(); }),
              L"Not initialised - Unregistered::rxInit has not been called");
    // This and the attempt with Beam have to come before createDatabase(), which loads the module
    // that registers KvDbLine.
    EXPECT_EQ(failure([] { KvDbLine::createObject(); }),
              L"KvDbLine is not loaded: create a drawing first, which loads the module QX_DbEntities");
    EXPECT_EQ(failure([] { Beam::rxInit(); }), L"Beam is registered before its parent");
    const KvDbDatabasePtr drawing = services.createDatabase();
    const KvDbSymbolTablePtr layers = drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite);
    const auto addWalls = [&] {
      const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::createObject();
      layer->setName(L"Walls");
      layers->add(layer);
    };
    addWalls();
    // The second layer of the same name is refused, and the message names the class and the
    // record.
    EXPECT_NE(failure(addWalls).find(L"AcDbLayerTableRecord \"Walls\""), -1);
  }
  kvUninitializeDbCore();
}

TEST(StartAndStop, aStopWithoutStartLeavesTheHostsRootLayerRunning) {
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  // The root layer was started by the host, so a stop that fails must not release it. It runs
  // until the host ends it itself.
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eNotInitialized);
  EXPECT_NE(kvSystemServices(), nullptr);
  kvrxUninitialize();
}

TEST(StartAndStop, leaveNothingBehindHoweverOften) {
  for (int i = 0; i < 1000; ++i) {
    start();
    // The smart pointers keep the three dictionaries alive after the stop, so that their entries
    // can still be counted.
    const KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary(), registry = kvrxSysRegistry(),
                                     services = kvrxServiceDictionary();
    kvUninitializeDbCore();
    ASSERT_EQ(classes->numEntries() + registry->numEntries() + services->numEntries(), 0u) << "after stop " << i + 1;
  }
}

TEST(StartAndStop, aMissingModuleLeavesEverythingStopped) {
  // A creator that returns no module takes the place of the real one, so the start fails after the
  // root layer has begun and has to end it again.
  kvrxRegisterStaticModule("QX_DbCore", [](void**) -> KvRxModule* { return nullptr; });
  EXPECT_THROW(start(), KvError_FileNotFound);
  EXPECT_EQ(kvSystemServices(), nullptr);
  void* const core = dlopen("libQX_DbCore.so", RTLD_NOW); // every module has a function with this name
  // Asks the core library itself for the function, because a search by name alone could find that
  // of another module.
  kvrxRegisterStaticModule("QX_DbCore", reinterpret_cast<KvRxModuleCreator>(dlsym(core, "kvrxCreateModuleObject")));
  dlclose(core);
  EXPECT_EQ(errorCodeOf(start), eOk);
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eOk);
}

TEST(StartAndStop, aStartThatFailsHalfwayCanBeRepeated) {
  // Starting the root layer here makes the class dictionary available before the library starts,
  // so that a name can be occupied.
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  kvrxClassDictionary()->putAt(L"KvResBuf", KvRxObject::desc()); // the name is already in use
  EXPECT_EQ(errorCodeOf(start), eAlreadyRegistered);
  // The failed start leaves the foreign entry in place. It has to go before the next attempt,
  // which shows that the first one removed its own registrations.
  kvrxClassDictionary()->remove(L"KvResBuf");
  EXPECT_EQ(errorCodeOf(start), eOk);
  EXPECT_EQ(errorCodeOf(kvUninitializeDbCore), eOk);
  kvrxUninitialize();
}

TEST(StartAndStop, anUndefinedCodePageIsReportedOnce) {
  // The counter is static because the handler is a plain function pointer, which allows no
  // captures.
  static int reports;
  const KvAssertFunc previous = kvSetAssertFunc([](const char*, const char*, int, const char*) { ++reports; });
  KvRxStdServices services;
  services.setSystemCodePage(kCpUndefined);
  for (int i = 0; i < 2; ++i) {
    kvInitializeDbCore(&services);
    kvUninitializeDbCore();
  }
  // The former handler is put back, since it applies to the whole process and later tests rely on
  // it.
  kvSetAssertFunc(previous);
  EXPECT_EQ(reports, 1);
}
