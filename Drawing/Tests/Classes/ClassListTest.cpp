// The list of classes in a drawing, and their numbers.
#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "Classes/DbDrawingClasses.h"
#include "DbDwgClassMap.h"
#include "DwgProxyFiler.h"
#include "Classes/RxClassesDictionaryImpl.h"
#include "ProxyClass.h"
#include "TestObject.h"

KV_CONS_DEFINE_MEMBERS(Part, KvDbObject, KvDbNewObject<Part>);

namespace {

class Gear : public KvDbObject { // has its own class, unlike Part
public:
  KV_DECLARE_MEMBERS(Gear);
};
KV_CONS_DEFINE_MEMBERS(Gear, KvDbObject, KvDbNewObject<Gear>);

// Its isA() is the one inherited from KvDbObject, so a list entry for it could only name the bare
// base class. That is why adding it has to fail.
class Plain : public KvDbObject {}; // has no class object of its own

class BuiltIn : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(BuiltIn);
};
KvRxObjectPtr BuiltIn::pseudoConstructor() { return KvDbNewObject<BuiltIn>::createObject(); }
// The fixed type 81 is what keeps this class out of the list. Lamp in DwgClassMapTest.cpp uses the
// same type, so neither may stay registered after its test if both run in one program.
KV_DWG_DEFINE_MEMBERS(BuiltIn, KvDbObject, 81, 22, 42, 0, L"AcDbBuiltIn", L"BUILTIN", 0);

// The stuff is a member, so the pointer that getProxyStuff() returns is valid as long as the
// object is.
class ProxyImpl : public KvDbObjectImpl {
public:
  KvProxyStuff* getProxyStuff() override { return &stuff; }
  KvProxyStuff stuff;
};
class Proxy : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(Proxy);
  Proxy() : KvDbObject(new ProxyImpl) {}
  KvProxyStuff& stuff() { return static_cast<ProxyImpl*>(m_pImpl)->stuff; }
};
KvRxObjectPtr Proxy::pseudoConstructor() { return KvDbNewObject<Proxy>::createObject(); }
// Registered under the type of proxies, this is the class that KvProxyClass::create() falls back
// to for a name that is not registered.
KV_DWG_DEFINE_MEMBERS(Proxy, KvDbObject, kProxyObjectClass, 22, 42, 0, L"AcDbProxyObject", L"", 0);

struct ClassList : Drawing {
  const KvDbDrawingClasses& record = KvDbDrawingClasses::of(database);
  ClassList() { Gear::rxInit(), BuiltIn::rxInit(), Proxy::rxInit(); }
  // The objects of the drawing need their classes until they are gone, so the database is released
  // before the classes. The reference in record must not be used after that.
  ~ClassList() override {
    database.release();
    Proxy::rxUninit(), BuiltIn::rxUninit(), Gear::rxUninit();
  }
  static KvSmartPtr<KvProxyClass> named(const KvChar* name) {
    KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
    cls->setName(name);
    return cls;
  }
  // Returns the names by number, for example "A - B" if the second number has no class.
  std::wstring text() const {
    std::wstring all;
    // The count covers the places up to the highest number, gaps included. With the numbers 503,
    // 505 and 506 it is 7, and the text is "- - - A - B A".
    for (KvUInt32 i = 0; i < record.classCount(); ++i) {
      const KvRxClass* cls = record.classAt(static_cast<int>(500 + i));
      all += (i ? L" " : L"") + std::wstring(cls ? cls->name().c_str() : L"-");
    }
    return all;
  }
  void append(std::initializer_list<const KvChar*> names) {
    for (const KvChar* name : names) kvDbAppendClass(database, named(name), false);
  }
};

} // namespace

TEST_F(ClassList, listsTheClassesOfItsObjectsOnce) {
  const KvDbObjectId part = add();
  add();
  database->addKvDbObject(BuiltIn::createObject());
  EXPECT_EQ(text(), L"Part");
  // The entry is a description of Part, not Part's own class object. The lookups by name below
  // ignore case.
  EXPECT_EQ(record.classAt(500)->isA(), KvProxyClass::desc());
  EXPECT_EQ(record.classId(L"PART"), 500);
  EXPECT_EQ(kvDbGetClassAt(database, L"part").get(), record.classAt(500));
  EXPECT_EQ(record.classId(L"Gear"), 0);
  EXPECT_TRUE(kvDbGetClassAt(database, L"Gear").isNull());

  // The new object takes over the id and brings its class into the list, while the entry of Part
  // stays where it is.
  open(part, KvDb::kForWrite)->handOverTo(Gear::createObject());
  EXPECT_EQ(text(), L"Part Gear");
}

// Part objects are still in the drawing when the list is emptied, so adding another one has to
// look at the list itself. A remembered "already listed" would fail here.
TEST_F(ClassList, listsAClassAgainThatWasTakenOff) {
  add();
  kvDbRemoveAllClasses(database);
  add();
  EXPECT_EQ(text(), L"Part");
  record.classes().remove(L"Part");
  add();
  EXPECT_EQ(text(), L"Part");
}

TEST_F(ClassList, aProxyListsTheClassItStandsFor) {
  // This proxy was made directly and names no class in its stuff, so there is nothing to list and
  // it must stay outside the drawing. The one made by create() below carries the name Foreign.
  const KvSmartPtr<Proxy> proxy = Proxy::createObject();
  EXPECT_EQ(errorCodeOf([&] { database->addKvDbObject(proxy); }), eBareBaseClass);
  EXPECT_FALSE(proxy->isDBRO());
  const KvDbObjectPtr created = named(L"Foreign")->create();
  ASSERT_EQ(created->isA(), Proxy::desc());
  database->addKvDbObject(created);
  EXPECT_EQ(text(), L"Foreign");
}

TEST_F(ClassList, refusesObjectsWithoutAClassOfTheirOwn) {
  const KvDbObjectPtr plain = KvDbNewObject<Plain>::createObject();
  const KvDbObjectId part = add();
  EXPECT_EQ(errorCodeOf([&] { database->addKvDbObject(plain); }), eBareBaseClass);
  EXPECT_EQ(errorCodeOf([&] { open(part, KvDb::kForWrite)->handOverTo(plain); }), eBareBaseClass);
  EXPECT_FALSE(plain->isDBRO());
  // Both refusals must come before anything is changed: the first part is still found under its
  // id, and no second object was counted.
  EXPECT_EQ(numberOf(part), 0);
  EXPECT_EQ(database->approxNumObjects(), 1);
  EXPECT_EQ(text(), L"Part");
}

TEST_F(ClassList, aForcedClassGetsAnotherNumberAndItsNameFindsTheNewest) {
  append({L"A", L"B", L"C"});
  const KvRxClass* const b = record.classAt(501);
  kvDbAppendClass(database, named(L"b"), false);
  EXPECT_EQ(text(), L"A B C");
  // Forcing adds the place 503 for the class that is already there, not for the new description,
  // hence the capital B and the same pointer as at 501.
  kvDbAppendClass(database, named(L"b"), true);
  EXPECT_EQ(text(), L"A B C B");
  EXPECT_EQ(record.classAt(503), b);
  EXPECT_EQ(record.classId(L"B"), 503);

  std::wstring walked;
  for (const auto it = kvDbGetDrawingClasses(*database); !it->done(); it->next()) walked += it->currentKey().c_str();
  EXPECT_EQ(walked, L"ABCB");
}

TEST_F(ClassList, keepsTheNumbersThatAFileGives) {
  kvDbAppendClass(database, 503, named(L"A"));
  kvDbAppendClass(database, 505, named(L"B"));
  kvDbAppendClass(database, 506, named(L"a"));
  EXPECT_EQ(text(), L"- - - A - B A");
  EXPECT_EQ(record.classId(L"A"), 506);
  // The number 0x10000 + 507 would become the free 507 if it were cut to 16 bits before the check.
  // 504 is free too, but lies below the highest number in use and is refused like a duplicate. The
  // capture with an initialiser is there because lambdas cannot capture structured bindings before
  // C++20.
  for (const auto& [number, code] : {std::pair(0x10000u + 507, eOutOfRange),
                                     {32768, eOutOfRange},
                                     {499, eOutOfRange},
                                     {504, eDuplicateKey},
                                     {506, eDuplicateKey}})
    EXPECT_EQ(errorCodeOf([&, &place = number] { kvDbAppendClass(database, place, named(L"C")); }), code) << number;
  EXPECT_EQ(text(), L"- - - A - B A");
  // With the highest possible number taken, an append without a number would need 32768, so it
  // fails and lists nothing.
  kvDbAppendClass(database, 32767, named(L"Last"));
  EXPECT_EQ(errorCodeOf([&] { append({L"C"}); }), eOutOfRange);
  EXPECT_EQ(record.classId(L"C"), 0);
}

TEST_F(ClassList, removingLeavesTheOtherNumbersAlone) {
  append({L"A", L"B", L"C"});
  KvRxClassesDictionaryImpl& classes = record.classes();
  const KvRxObjectPtr b = classes.getAt(1);
  // The index counts from zero, so 1 means number 501. Removing an empty place returns null
  // instead of failing.
  EXPECT_EQ(classes.remove(1).get(), b.get());
  EXPECT_TRUE(classes.remove(1).isNull() && classes.remove(L"B").isNull());
  EXPECT_EQ(text(), L"A - C");
  // The new B gets 503, not the gap at 501, because objects may still refer to the old number.
  append({L"B"});
  EXPECT_EQ(text(), L"A - C B");
  EXPECT_FALSE(classes.remove(L"b").isNull());
  EXPECT_EQ(text(), L"A - C");
  // Taking off the last class shortened the list to three places, so index 3 is now outside of it,
  // unlike the gap at index 1.
  EXPECT_EQ(errorCodeOf([&] { classes.remove(3); }), eInvalidIndex);

  kvDbAppendClass(database, named(L"A"), true); // the class now has the numbers 500 and 503
  // The suffix in 0u selects the overload for an index, since a plain 0 could also be a null
  // pointer for the one that takes a name.
  EXPECT_FALSE(classes.remove(0u).isNull());
  EXPECT_EQ(record.classId(L"A"), 503);
  kvDbAppendClass(database, named(L"A"), true);
  kvDbRemoveAllClasses(database);
  EXPECT_EQ(text(), L"");
  append({L"D"});
  EXPECT_EQ(record.classId(L"D"), 500);
}
