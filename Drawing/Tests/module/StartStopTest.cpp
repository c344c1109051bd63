// Starting and stopping the library: nesting, failures on the way, and nothing left behind.
#include "Editor.h"
#include "KvError.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvTestHost.h"
#include "ResBuf.h"

// Checks that starts and stops of the library are counted in pairs, that a failed start undoes
// itself, and that stopping empties the global dictionaries. The state is global to the process,
// so a test must leave the library stopped and put back what it replaced: a module's factory, a
// class name or the assert function. codeOfStart and codeOfStop turn a KvError into its code, so
// that refusals can be compared like results.
extern "C" KvRxModule* kvrxCreateModuleObject(void** handle);

namespace {

int codeOfStart() {
  try {
    kvInitializeDbCore(nullptr);
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  }
}

int codeOfStop() {
  try {
    kvUninitializeDbCore();
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  }
}

} // namespace

TEST(StartAndStop, nest) {
  kvInitializeDbCore(nullptr);
  // Fetches the module that the start has already loaded and adds no reference, hence the count of
  // 1 below.
  KvRxModule* const module = kvrxLoadModuleInternal(L"QX_DbCore", nullptr);
  EXPECT_EQ(module->numRefs(), 1);
  EXPECT_NE(module->moduleFileName().find(L"libQX_DbCore.so"), -1);
  kvInitializeDbCore(nullptr);
  EXPECT_EQ(module->numRefs(), 2);
  EXPECT_EQ(codeOfStop(), eOk);
  // One start is still open after the first stop, so classes, events and the editor must keep
  // working.
  EXPECT_FALSE(KvResBuf::createObject().isNull());
  EXPECT_FALSE(kvrxEvent().isNull());
  EXPECT_EQ(kvrxEvent().get(), kvedEditor().get());
  EXPECT_EQ(codeOfStop(), eOk);
  // Both starts are used up, so a third stop is refused.
  EXPECT_EQ(codeOfStop(), eNotInitialized);
  EXPECT_EQ(kvSystemServices(), nullptr);
}

TEST(StartAndStop, aStopWithoutStartLeavesTheHostsRootLayerRunning) {
  kvrxInitialize(nullptr);
  // The refused stop must not take down the root layer, which the host started itself and ends
  // below.
  EXPECT_EQ(codeOfStop(), eNotInitialized);
  EXPECT_NE(kvSystemServices(), nullptr);
  kvrxUninitialize();
}

TEST(StartAndStop, leaveNothingBehindHoweverOften) {
  for (int i = 0; i < 1000; ++i) {
    kvInitializeDbCore(nullptr);
    // These pointers keep the dictionaries alive beyond the stop, so that their entries can be
    // counted afterwards.
    const KvSmartPtr<KvRxDictionary> classes = kvrxClassDictionary(), registry = kvrxSysRegistry(),
                                     services = kvrxServiceDictionary();
    kvUninitializeDbCore();
    ASSERT_EQ(classes->numEntries() + registry->numEntries() + services->numEntries(), 0u) << "after stop " << i + 1;
  }
}

TEST(StartAndStop, aMissingModuleLeavesEverythingStopped) {
  // A factory that returns null stands for a module that cannot be loaded.
  kvrxRegisterStaticModule("QX_DbCore", [](void**) -> KvRxModule* { return nullptr; });
  EXPECT_THROW(kvInitializeDbCore(nullptr), KvError_FileNotFound);
  EXPECT_EQ(kvSystemServices(), nullptr);
  // The real factory has to be back before the next start, here and in later tests.
  kvrxRegisterStaticModule("QX_DbCore", kvrxCreateModuleObject);
  EXPECT_EQ(codeOfStart(), eOk);
  EXPECT_EQ(codeOfStop(), eOk);
}

TEST(StartAndStop, aStartThatFailsHalfwayCanBeRepeated) {
  // The root layer must run first, as the class dictionary is filled before the core starts.
  kvrxInitialize(nullptr);
  kvrxClassDictionary()->putAt(L"KvResBuf", KvRxObject::desc()); // the name is taken
  EXPECT_EQ(codeOfStart(), eAlreadyRegistered);
  kvrxClassDictionary()->remove(L"KvResBuf");
  // Succeeds only if the failed start took back its own registrations; otherwise their names would
  // be taken as well.
  EXPECT_EQ(codeOfStart(), eOk);
  EXPECT_EQ(codeOfStop(), eOk);
  kvrxUninitialize();
}

TEST(StartAndStop, anUndefinedCodePageIsReportedOnce) {
  // Static, because a lambda must capture nothing to serve as a plain function pointer.
  static int reports;
  const KvAssertFunc previous = kvSetAssertFunc([](const char*, const char*, int, const char*) { ++reports; });
  KvRxStdServices services;
  services.setSystemCodePage(kCpUndefined);
  // The second round shows that the report is not repeated after a full stop and start.
  for (int i = 0; i < 2; ++i) {
    kvInitializeDbCore(&services);
    kvUninitializeDbCore();
  }
  kvSetAssertFunc(previous);
  EXPECT_EQ(reports, 1);
}
