// Modules as applications use them: found by name, started once, stopped with the root layer.
#include "Gearbox.h"

#include "KvArray.h"
#include "KvRxDictionary.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include <gtest/gtest.h>
#include <thread>

namespace {

// Both modules append a line when they start and stop, so the order of the entries is the order of
// the starts and stops.
std::vector<std::string> g_events;

// Returns the caught error as a copy, so the caller can look into it after the operation has
// ended. If nothing is thrown, the logic_error arises outside the try block and fails the test;
// errors of other types pass through untouched.
template<class Error, class Operation> Error errorOf(Operation operation) {
  try {
    operation();
  } catch (const Error& e) {
    return e;
  }
  throw std::logic_error("nothing was thrown");
}

// Engine and Wheels load each other and hold references to each other.
class EngineModule : public KvRxModule {
  // Loading Wheels starts it inside this call, and Wheels asks for Engine while Engine is still
  // starting. That inner request has to hand back this module rather than start it again. The two
  // checks around the load show that the nested start puts the loading module back to this one.
  void initModule() override {
    EXPECT_EQ(kvrxLoadingModule(), this);
    m_wheels = kvrxDynamicLinker()->loadModule(L"Wheels", false);
    EXPECT_EQ(kvrxLoadingModule(), this);
    g_events.push_back("engine on");
  }
  void uninitModule() override {
    g_events.push_back("engine off");
    // The two modules count references to each other, a cycle that counting alone would not end,
    // so each lets go of the other when it stops.
    m_wheels.release();
  }
  KvSmartPtr<KvRxModule> m_wheels;
};
class WheelsModule : public KvRxModule {
  void initModule() override {
    m_engine = kvrxDynamicLinker()->loadModule(L"Engine", false);
    g_events.push_back("wheels on");
  }
  void uninitModule() override {
    g_events.push_back("wheels off");
    m_engine.release();
  }
  KvSmartPtr<KvRxModule> m_engine;
};
class BrokenModule : public KvRxModule {
  // The start ends in an error, so the matching stop must not be called; uninitModule turns such a
  // call into a failure.
  void initModule() override { throw KvError(eNoModeler); }
  void uninitModule() override { ADD_FAILURE() << "was never started"; }
};
KV_REGISTER_STATIC_MODULE("Engine", EngineModule);
KV_REGISTER_STATIC_MODULE("Wheels", WheelsModule);
KV_REGISTER_STATIC_MODULE("Broken", BrokenModule);

class Modules : public testing::Test {
protected:
  void SetUp() override { EXPECT_EQ(kvrxInitialize(nullptr), eOk); }
  void TearDown() override { kvrxUninitialize(); }
  // Bound while the fixture is constructed, thus before SetUp starts the root layer. The linker
  // has to exist by then and stay the same object across a stop and a new start.
  KvRxDynamicLinker& linker = *kvrxDynamicLinker();
};

} // namespace

TEST_F(Modules, everySpellingOfANameIsOneModuleUntilItIsUnloaded) {
  KvSmartPtr<KvRxModule> gearbox = linker.loadModule(L"Gearbox.dll", false);
  for (const KvChar* spelling : {L"Gearbox", L"libGearbox.so", L"GEARBOX.TX"})
    EXPECT_EQ(linker.loadModule(spelling).get(), gearbox.get());
  EXPECT_EQ(kvrxLoadModuleInternal(L"Gearbox", nullptr), gearbox.get());
  // The repeated loads above gave their references back, and the linker's own hold on the module
  // is not counted here.
  EXPECT_EQ(gearbox->numRefs(), 1);
  EXPECT_EQ(gearbox->moduleFileName().right(14), L"/libGearbox.so");
  EXPECT_EQ(gearbox->moduleFileName().getAt(0), L'/');

  // Unloading is refused while somebody outside still holds the module. Letting go does not unload
  // it either: Gear can be created until unloadModule succeeds, and a second unload finds nothing
  // and returns false.
  EXPECT_FALSE(linker.unloadModule(L"Gearbox"));
  gearbox.release();
  EXPECT_FALSE(kvrxCreateObject(L"Gear").isNull());
  EXPECT_TRUE(linker.unloadModule(L"libGearbox.so"));
  EXPECT_TRUE(kvrxCreateObject(L"Gear").isNull());
  EXPECT_FALSE(linker.unloadModule(L"Gearbox"));
  EXPECT_FALSE(linker.loadModule(L"Gearbox").isNull());
}

TEST_F(Modules, librariesShareClassesTheEmptyArrayAndErrors) {
  KvSmartPtr<KvRxModule> module = linker.loadModule(L"Gearbox", false);
  Gearbox* gearbox = static_cast<Gearbox*>(module.get());
  KvRxObjectPtr gear = kvrxCreateObject(L"Gear");
  ASSERT_FALSE(gear.isNull());
  EXPECT_EQ(gear->isA()->module(), module.get());
  EXPECT_EQ(gear->isA()->myParent(), KvRxObject::desc());
  EXPECT_EQ(gearbox->emptyArrayBlock(), &KvArrayBuffer::g_empty_array_buffer);
  // The error is thrown inside the library and caught here by its type, which works if both sides
  // agree on that type. The next check goes the other way: thrown here, turned into a code over
  // there.
  EXPECT_EQ(errorOf<KvError_FileNotFound>([&] { gearbox->fail(L"a.dwg"); }).fileName(), L"a.dwg");
  EXPECT_EQ(gearbox->resultOf([] { throw KvError_NotThatKindOfClass(nullptr, KvRxObject::desc()); }),
            eNotThatKindOfClass);
}

TEST_F(Modules, aNameFromADrawingLoadsOnlyModulesBesideTheLibrary) {
  // The temporary module pointer ends with this statement. Kept any longer, it would make the
  // unload on the next line return false. The text is the full file name of the module, which is
  // refused below although the file exists.
  const KvString folder = linker.loadModule(L"Gearbox", false)->moduleFileName();
  ASSERT_TRUE(linker.unloadModule(L"Gearbox"));
  // Among these are paths, a text of 65 letters, system libraries, a good name with a line break
  // after it, and names made of nothing but the prefix or ending that other spellings may carry.
  const KvString refused[] = {L"../lib/Gearbox",
                              L"/x/y",
                              folder,
                              KvString(L'a', 65),
                              L"libc",
                              L"c",
                              L"Stranger",
                              L"QX_Root",
                              L"ObjectDBX Classes",
                              L"Gearbox\n",
                              L"..",
                              L".so",
                              L"lib",
                              L""};
  for (const KvString& name : refused) EXPECT_TRUE(linker.loadApp(name, false, true).isNull()) << name.toUtf8();
  // A null result alone would not prove that no library had run, so two traces are checked as
  // well: the environment variable and the class Gear. The plain name then loads, which shows that
  // the refusals were due to the names.
  EXPECT_EQ(getenv("KV_TEST_STRANGER"), nullptr);
  EXPECT_TRUE(kvrxCreateObject(L"Gear").isNull());
  EXPECT_FALSE(linker.loadApp(L"Gearbox", false, true).isNull());

  EXPECT_TRUE(linker.loadModule(L"../lib/Gearbox").isNull());
  // With false as second argument a missing module raises an error instead of giving null, and the
  // error carries the name as it was passed, ending included.
  EXPECT_EQ(errorOf<KvError_FileNotFound>([&] { linker.loadModule(L"Missing.dll", false); }).fileName(),
            L"Missing.dll");
}

TEST_F(Modules, modulesMayLoadEachOtherAndStopInReverseOrder) {
  g_events.clear();
  // SetUp has started the layer already, so this is the second start and the first of the two
  // stops below merely balances it.
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  linker.loadModule(L"Engine", false);
  kvrxUninitialize();
  EXPECT_EQ(g_events, (std::vector<std::string>{"wheels on", "engine on"})); // a nested stop unloads nothing
  kvrxUninitialize();
  // Wheels finished starting first, inside Engine's start, and is therefore stopped last.
  EXPECT_EQ(g_events, (std::vector<std::string>{"wheels on", "engine on", "engine off", "wheels off"}));
  // TearDown stops the layer once more and needs a start to match, since a stop without one raises
  // eNotInitialized.
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
}

TEST_F(Modules, aModuleThatFailsToStartIsNotLoaded) {
  // The second attempt shows that the first left no half-started module behind: initModule runs
  // again and gives the same error. The error comes through although loadModule is called without
  // false, the form that gives null for a refused path.
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_EQ(errorOf<KvError>([&] { linker.loadModule(L"Broken"); }).code(), eNoModeler);
  EXPECT_EQ(kvrxLoadingModule(), nullptr);
}

TEST(RootLayer, isEmptyAfterTheLastStopHoweverOftenItStarts) {
  class Engine : public KvRxObject {};
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(kvrxInitialize(nullptr), eOk);
    // From the second round on, this shows that the previous stop removed the entry put in below.
    ASSERT_EQ(kvrxSysRegistry()->numEntries(), 0u);
    kvrxSysRegistry()->putAt(L"engine", KvRxObjectImpl<Engine>::createObject());
    kvrxServiceDictionary()->putAt(L"engine", KvRxObjectImpl<Engine>::createObject());
    kvrxDynamicLinker()->loadModule(L"Gearbox", false);
    kvrxDynamicLinker()->loadModule(L"ThreadPool", false);
    kvrxUninitialize();
  }
  EXPECT_TRUE(kvrxSysRegistry().isNull());
  EXPECT_TRUE(kvrxServiceDictionary().isNull());
  EXPECT_TRUE(kvrxClassDictionary().isNull());
  EXPECT_EQ(KvRxObject::desc(), nullptr);
  EXPECT_EQ(errorOf<KvError>([] { kvrxUninitialize(); }).code(), eNotInitialized);
  // The linker itself can still be reached after the last stop; it is the load that is refused.
  EXPECT_EQ(errorOf<KvError>([] { kvrxDynamicLinker()->loadModule(L"Gearbox"); }).code(), eNotInitialized);
}

TEST(RootLayer, outlivesTheServicesOfAPlugInThatEnds) {
  auto first = std::make_unique<KvRxStdServices>();
  // Kept for comparing addresses, as the object is deleted before the check.
  const KvRxSystemServices* const gone = first.get();
  KvRxStdServices third;
  EXPECT_EQ(kvrxInitialize(first.get()), eOk);
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  // Two starts less one stop leave the layer running, yet it must no longer use the services of
  // the first caller, which are deleted next. With the third start the count is two again, hence
  // two stops at the end.
  kvrxUninitialize();
  first.reset();
  EXPECT_NE(kvrxSystemServices(), gone);
  ASSERT_NE(kvrxSystemServices(), nullptr);
  EXPECT_EQ(kvrxInitialize(&third), eOk);
  EXPECT_EQ(kvrxSystemServices(), &third);
  for (int i = 0; i < 2; ++i) kvrxUninitialize();
  EXPECT_EQ(kvrxSystemServices(), nullptr);
}

TEST(RootLayer, startsAndStopsFromSeveralThreads) {
  // Each thread pairs its own starts and stops, so the layer may go down in one thread just as the
  // other brings it up. Between its start and its stop, a thread must find both module and class.
  const auto work = [] {
    for (int i = 0; i < 100; ++i) {
      EXPECT_EQ(kvrxInitialize(nullptr), eOk);
      EXPECT_FALSE(kvrxDynamicLinker()->loadModule(L"Gearbox").isNull());
      EXPECT_FALSE(kvrxCreateObject(L"Gear").isNull());
      kvrxUninitialize();
    }
  };
  std::thread other(work);
  work();
  other.join();
  EXPECT_TRUE(kvrxClassDictionary().isNull());
}
