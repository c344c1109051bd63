// Declaring, registering, creating and converting runtime classes as applications do.
#include "ErrorCode.h"
#include "KvArray.h"
#include "KvRxDefs.h"
#include "KvRxDictionary.h"
#include "KvRxInit.h"
#include "KvRxValue.h"
#include <gtest/gtest.h>
#include <thread>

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
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  Wheel::rxInit();
  SpareWheel::rxInit();
  Polish::rxInit();
  KvRxObjectPtr polish = Polish::createObject();
  // From here on, asking a Wheel for a Polish yields this one object.
  Wheel::desc()->addX(Polish::desc(), polish);

  KvRxObjectPtr spare = kvrxCreateObject(L"SpareWheel");
  EXPECT_EQ(spare->numRefs(), 1);
  EXPECT_TRUE(spare->isKindOf(Wheel::desc()));
  // SpareWheel has no extension of its own and isn't derived from Polish, so the lookup has to go
  // on to its parent Wheel.
  EXPECT_EQ(Polish::cast(spare).get(), polish.get());
  // A cast to an unrelated class gives null, while constructing or assigning a typed pointer
  // throws.
  EXPECT_TRUE(SpareWheel::cast(polish).isNull());
  EXPECT_THROW(KvSmartPtr<SpareWheel>{polish}, KvError_NotThatKindOfClass);
  KvSmartPtr<SpareWheel> held(spare);
  // Assigning the object that is already held must leave the count at 2, one for spare and one for
  // held.
  held = spare;
  EXPECT_EQ(spare->numRefs(), 2);
  EXPECT_THROW(held = polish, KvError_NotThatKindOfClass);
  // The failed assignment has already let go of the old object, so held is null rather than
  // unchanged.
  EXPECT_TRUE(held.isNull());

  // Moving a pointer: passes on the reference, still finds an extension, and still throws for an unrelated class.
  held = KvSmartPtr<Wheel>(spare);
  EXPECT_EQ(spare->numRefs(), 2);
  EXPECT_EQ(KvSmartPtr<Polish>(KvSmartPtr<Wheel>(spare)).get(), polish.get());
  EXPECT_THROW(held = KvSmartPtr<Polish>(polish), KvError_NotThatKindOfClass);
  // held has released spare here as well, although the move threw.
  EXPECT_EQ(spare->numRefs(), 1);

  // The parent goes while SpareWheel is still registered. The extension disappears with it, so the
  // cast now finds nothing, yet the existing object stays usable.
  Wheel::rxUninit();
  EXPECT_TRUE(Polish::cast(spare).isNull());
  SpareWheel::rxUninit();
  Polish::rxUninit();
  // Released by hand because the variables themselves live on until after kvrxUninitialize().
  spare.release();
  polish.release();
  kvrxUninitialize();
}

TEST(Classes, registeringTwiceOrNotAtAllIsReportedAndThrown) {
  // Static because the hook is a plain function pointer, so its lambda can't capture anything.
  static std::string reported;
  const KvAssertFunc previous = kvSetAssertFunc([](const char* text, const char* file, int line, const char*) {
    // Only a colon stands for a positive line number, so the expected texts don't depend on where
    // the macros are placed.
    reported = text + std::string(file) + (line > 0 ? ":" : "");
  });
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  EXPECT_EQ(errorCodeOf([] { Wheel::createObject(); }), eNotInitialized);
  const KvAppNameCallback callback = [](const KvRxClass*, KvString&, int) {};
  Wheel::rxInit(callback);
  KvRxClass* const wheel = Wheel::desc();
  EXPECT_EQ(wheel->appNameCallbackPtr(), callback);
  // The second registration must fail without replacing the first: desc() still returns the same
  // pointer below.
  EXPECT_EQ(errorCodeOf([] { Wheel::rxInit(); }), eAlreadyRegistered);
  EXPECT_EQ(reported, "(\"Class [\"\"Wheel\"\"] is already initialized.\",0)" __FILE__ ":");
  EXPECT_EQ(Wheel::desc(), wheel);
  Wheel::rxUninit();
  EXPECT_EQ(errorCodeOf([] { Wheel::rxUninit(); }), eNotInitialized);
  EXPECT_EQ(reported, "(\"Class [\"\"Wheel\"\"] is not initialized yet.\",0)" __FILE__ ":");

  EXPECT_TRUE(KvRxDictionary::createObject().isNull()); // abstract
  EXPECT_TRUE(KvRxDictionary::pseudoConstructor().isNull());
  kvrxUninitialize();
  kvSetAssertFunc(previous);
}

// Three threads keep casting a Wheel to Polish while this one replaces and removes the extension.
// A reader may find an extension or none, but never one that is already deleted.
TEST(Classes, extensionsAreReadWhileOthersAttachAndDetach) {
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  Wheel::rxInit();
  Polish::rxInit();
  std::atomic<bool> over = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i)
    readers.emplace_back([&] {
      KvSmartPtr<Wheel> wheel = Wheel::createObject();
      while (!over) {
        // The pointer holds its own reference, so the object survives being detached while it is
        // in use.
        KvSmartPtr<Polish> polish = Polish::cast(wheel);
        EXPECT_TRUE(polish.isNull() || polish->isKindOf(Polish::desc()));
      }
    });
  for (int i = 0; i < 2000; ++i) {
    Wheel::desc()->addX(Polish::desc(), Polish::createObject()); // each is deleted with its last reader
    // After an even step the extension stays, so the next addX() replaces it; after an odd one the
    // next addX() finds none. The last step, 1999, is odd and leaves nothing attached.
    if (i % 2) {
      EXPECT_FALSE(Wheel::desc()->delX(Polish::desc()).isNull());
    }
  }
  over = true;
  // The readers use both class descriptions, so they must have ended before the classes are
  // unregistered.
  for (std::thread& reader : readers) reader.join();
  Polish::rxUninit();
  Wheel::rxUninit();
  kvrxUninitialize();
}

namespace {
struct Label { // too large to be stored in the KvRxValue itself
  static const KvChar* valueTypeName() { return L"Label"; }
  KvString toString() const { return text; }
  bool operator==(const Label&) const = default;
  KvString text;
  double place[3] = {};
};
struct Mark {
  static const KvChar* valueTypeName() { return L"Mark"; }
  bool operator==(const Mark&) const = default;
  KvString text;
};
} // namespace

TEST(Values, keepCopiesAndKnowTheirType) {
  EXPECT_EQ(kvrxInitialize(nullptr), eOk);
  {
    KvRxValue label(Label{L"north", {1, 2, 3}}), mark(Mark{L"x"}), other(label);
    EXPECT_EQ(rxvalue_cast<Label>(&other)->text, L"north");
    EXPECT_EQ(other.type()->toString(other.data()), L"north");
    // Asking for another type gives a null pointer; nothing is converted.
    EXPECT_EQ(rxvalue_cast<Mark>(&other), nullptr);
    EXPECT_TRUE(other == label);
    // Assigning in both directions makes each value change its type, and with it the way its
    // content is stored.
    other = mark;
    EXPECT_EQ(rxvalue_cast<Mark>(&other)->text, L"x");
    EXPECT_FALSE(other == label);
    mark = label;
    EXPECT_EQ(rxvalue_cast<Label>(&mark)->place[2], 3);
    // No line here registers Label; using it in a KvRxValue has entered its type in the class
    // dictionary.
    EXPECT_TRUE(kvrxClassDictionary()->has(L"Label"));
    KvRxValueType::Desc<Label>::del();
    KvRxValueType::Desc<Mark>::del();
    EXPECT_FALSE(kvrxClassDictionary()->has(L"Label"));
  } // the values are destroyed after their types are unregistered
  kvrxUninitialize();
}
