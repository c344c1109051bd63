// The class section of DWG files, in the formats of all versions.
#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DwgTestFiler.h"
#include "Loader.h"
#include "ProxyClass.h"
#include "TestObject.h"
#include <random>

namespace {

// The versions lie on both sides of the differences that the tests look at: vAC13 keeps the
// highest flag bit, and versions after vAC15 store a leading number and five more values per
// class.
constexpr KvDb::DwgVersion kVersions[] = {KvDb::vAC13, KvDb::vAC14, KvDb::vAC15, KvDb::vAC18,
                                          KvDb::vAC21, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};

// The stream lives only as long as the call. The database may be null where a test reads or writes
// plain values itself.
template<class Use> void withStream(KvDbDatabase* database, KvDb::DwgVersion version, Use use) {
  DwgTestFiler stream(database, KvDbFiler::kFileFiler, version);
  use(stream);
}

KvBinaryData sectionOf(KvDbDatabase* database, KvDb::DwgVersion version) {
  KvBinaryData bytes;
  withStream(database, version, [&](KvDwgStream& stream) {
    stream.openW(&bytes);
    dwgOutClassesData(&stream);
    stream.close();
  });
  return bytes;
}

// Errors of the loader pass through to the caller, which is how the tests below get their codes.
void load(KvDbDatabase* database, KvDb::DwgVersion version, const KvBinaryData& bytes) {
  withStream(database, version, [&](KvDwgStream& stream) {
    stream.openR(&bytes);
    Loader(database).loadClasses(stream, stream.length());
  });
}

// Returns all values of each class, on one line per number. Older formats have no class versions and object counts.
std::wstring contentOf(KvDbDatabase* database, KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
  std::wstring all;
  for (const auto it = kvDbGetDrawingClasses(*database); !it->done(); it->next()) {
    const KvSmartPtr<KvProxyClass> cls = it->object();
    KvDb::MaintReleaseVer release;
    const int classVersion = cls->getClassVersion(&release);
    // The iterator's id is an index from zero, so 500 is added to get the number of the class.
    all += std::to_wstring(500 + it->id()) + L" " + cls->name().c_str() + L"," + cls->dxfName().c_str() + L"," +
           cls->appName().c_str() + L" " + std::to_wstring(cls->proxyFlags()) + L" " +
           std::to_wstring(cls->getItemClassId());
    if (version > KvDb::vAC15)
      all += L" " + std::to_wstring(classVersion) + L"." + std::to_wstring(release) + L" " +
             std::to_wstring(cls->numObjects());
    all += cls->wasAProxy() ? L" proxy\n" : L"\n";
  }
  return all;
}

struct ClassSection : Drawing {
  KvDbDatabasePtr other = KvDbDatabase::createObject();
  ~ClassSection() override { other.release(); }
  // Each value depends on the variety, so that mixed up classes or fields show in a comparison.
  // Variety 3, for example, has the flags 0x484, the item class 499, 3000 objects and the version
  // 28.3.
  static KvSmartPtr<KvProxyClass> described(const KvChar* name, int variety) {
    KvSmartPtr<KvProxyClass> cls = KvProxyClass::createObject();
    cls->setName(name);
    cls->setDxfName(KvString(name) + L"_DXF");
    cls->setAppName(L"An application|of somebody");
    cls->setProxyFlags(0x481 + variety);
    cls->setItemClassId(static_cast<KvUInt16>(498 + variety % 2));
    cls->setNumObjects(variety * 1000u);
    cls->setClassVersion(25 + variety, variety);
    return cls;
  }
  // The numbers leave gaps at 501 and from 504 to 803, which reading must preserve. They have to
  // be given in ascending order, as a number below the highest one is refused.
  static void fill(KvDbDatabase* drawing) {
    kvDbAppendClass(drawing, 500, described(L"First", 0));
    kvDbAppendClass(drawing, 502, described(L"Second", 1));
    kvDbAppendClass(drawing, 503, described(L"Third", 2));
    kvDbAppendClass(drawing, 804, described(L"Fourth", 3));
  }
};

} // namespace

TEST_F(ClassSection, readsBackEqualInEveryVersion) {
  fill(database);
  for (const KvDb::DwgVersion version : kVersions) {
    load(other, version, sectionOf(database, version));
    EXPECT_EQ(contentOf(other, version), contentOf(database, version)) << version;
    // The next load needs an empty list, since the numbers in the section would otherwise be in
    // use already.
    kvDbRemoveAllClasses(other);

    load(other, version, sectionOf(other, version)); // into an empty list
    EXPECT_EQ(contentOf(other), L"");
  }
}

TEST_F(ClassSection, hasTheFieldsOfItsVersionInTheirOrder) {
  add();
  // Part was listed first by add() and has 500, so this class gets 501. It has values where Part
  // has empty ones, which makes the fields distinguishable.
  kvDbAppendClass(database, described(L"Gone", 0), false);
  KvProxyClass::cast(kvDbGetClassAt(database, L"Part"))->setNumObjects(7);
  KvProxyClass::cast(kvDbGetClassAt(database, L"Gone"))->setProxyFlags(0x8001);
  for (const KvDb::DwgVersion version : kVersions)
    withStream(nullptr, version, [&](KvDwgStream& stream) {
      const KvBinaryData bytes = sectionOf(database, version);
      stream.openR(&bytes);
      if (version > KvDb::vAC15) {
        // Newer versions begin with the highest number in use, not with the count of classes,
        // which would be 2 here.
        EXPECT_EQ(stream.rdInt32(), 501);
        EXPECT_TRUE(stream.rdBool());
      }
      for (const bool gone : {false, true}) {
        EXPECT_EQ(stream.rdInt16(), gone ? 501 : 500);
        // The flags 0x8001 survive whole only in vAC13. Other versions drop the bit 0x8000, so 1
        // is left. The cast undoes the sign that 0x8001 has as a 16-bit integer.
        EXPECT_EQ(static_cast<KvUInt16>(stream.rdInt16()), gone ? (version == KvDb::vAC13 ? 0x8001 : 1) : 0);
        EXPECT_EQ(stream.rdString(), gone ? L"An application|of somebody" : L"");
        EXPECT_EQ(stream.rdString(), gone ? L"Gone" : L"Part");
        EXPECT_EQ(stream.rdString(), gone ? L"Gone_DXF" : L"");
        EXPECT_EQ(stream.rdBool(), gone);
        EXPECT_EQ(stream.rdInt16(), gone ? 498 : 499);
        if (version <= KvDb::vAC15) continue;
        // The number of objects comes first and the class version second. The remaining three
        // values are zero for both classes.
        for (const int value : {gone ? 0 : 7, gone ? 25 : 0, 0, 0, 0}) EXPECT_EQ(stream.rdInt32(), value);
      }
      EXPECT_LT(stream.length() - stream.tell(), 8u);
    });
}

TEST_F(ClassSection, namesAnApplicationAsItIsCalledInThatVersion) {
  // The callback replaces the name that the class was created with. It has to be asked with the
  // version being written, so the same class yields two different names.
  const auto callback = [](const KvRxClass* cls, KvString& name, int version) {
    name = cls->name() + (version > KvDb::vAC15 ? L" new" : L" old");
  };
  KvRxClass* cls = newKvRxClass(L"Renamed", KvDbObject::desc(), nullptr, 0, 0, 0, L"RENAMED", L"An application",
                                callback, 0, nullptr, nullptr);
  kvDbAppendClass(database, cls, false);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32}) {
    load(other, version, sectionOf(database, version));
    EXPECT_EQ(kvDbGetClassAt(other, L"Renamed")->appName(), version > KvDb::vAC15 ? L"Renamed new" : L"Renamed old");
    kvDbRemoveAllClasses(other);
  }
  deleteKvRxClass(cls);
}

TEST_F(ClassSection, leavesTheListAloneWhenItIsCutOff) {
  fill(database);
  for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC32}) {
    const KvBinaryData whole = sectionOf(database, version);
    // Tries each length from nothing up to one byte less than the whole. As a cut near the end
    // must also leave no class behind, the loader cannot let the list keep classes from a section
    // that fails later.
    for (KvUInt32 size = 0; size < whole.size(); ++size) {
      KvBinaryData part = whole;
      part.resize(size);
      EXPECT_EQ(errorCodeOf([&] { load(other, version, part); }), eDwgObjectImproperlyRead) << size;
      EXPECT_EQ(contentOf(other), L"");
    }
  }
}

TEST_F(ClassSection, refusesNumbersThatCannotBe) {
  // Numbers must ascend strictly from 500 to 32767. In newer versions the stored last number must
  // also equal the last one that follows: 32767 before 500 and 501 is refused although both would
  // fit below it. The largest integer without any class checks that the stored number is not
  // trusted as a limit for reading. For vAC15 the value of last is not written.
  const struct {
    KvDb::DwgVersion version;
    int last; // stored at the beginning in newer versions
    std::vector<int> numbers;
    bool good;
  } cases[] = {
      {KvDb::vAC15, 0, {500, 501, 32767}, true},
      {KvDb::vAC15, 0, {501, 500}, false},
      {KvDb::vAC15, 0, {500, 500}, false},
      {KvDb::vAC15, 0, {499}, false},
      {KvDb::vAC15, 0, {-1}, false},
      {KvDb::vAC18, 501, {500, 501}, true},
      {KvDb::vAC18, 500, {501}, false},
      {KvDb::vAC18, 32768, {500}, false},
      {KvDb::vAC18, 32767, {500, 501}, false},
      {KvDb::vAC18, -1, {500}, false},
      {KvDb::vAC18, 0x7FFFFFFF, {}, false},
  };
  // This class occupies 500, which the good cases contain as well, so loading into this drawing
  // has to fail for every case and must keep the class as it was.
  kvDbAppendClass(other, 500, described(L"Before", 0));
  const std::wstring before = contentOf(other);
  for (const auto& test : cases) {
    // The section is written by hand, field by field, because a list of classes would not accept
    // most of these numbers in the first place.
    KvBinaryData bytes;
    withStream(nullptr, test.version, [&](KvDwgStream& stream) {
      stream.openW(&bytes);
      if (test.version > KvDb::vAC15) stream.wrInt32(test.last), stream.wrBool(true);
      for (const int number : test.numbers) {
        stream.wrInt16(static_cast<KvInt16>(number)), stream.wrInt16(0);
        stream.wrString(L""), stream.wrString(KvString().format(L"C%d", number)), stream.wrString(L"");
        stream.wrBool(false), stream.wrInt16(499);
        if (test.version > KvDb::vAC15)
          for (int i = 0; i < 5; ++i) stream.wrInt32(0);
      }
      stream.close();
    });
    EXPECT_EQ(errorCodeOf([&] { load(database, test.version, bytes); }), test.good ? eOk : eDwgObjectImproperlyRead);
    EXPECT_EQ(contentOf(database).empty(), !test.good);
    kvDbRemoveAllClasses(database);

    EXPECT_NE(errorCodeOf([&] { load(other, test.version, bytes); }), eOk); // number 500 is in use
    EXPECT_EQ(contentOf(other), before);
  }
}

TEST_F(ClassSection, readsAnyBytesOrLeavesTheListAlone) {
  fill(database);
  std::vector<KvBinaryData> sections;
  for (const KvDb::DwgVersion version : kVersions) sections.push_back(sectionOf(database, version));
  // The seed is fixed, so a failing round can be repeated.
  std::mt19937 random(4711);
  for (int round = 0; round < 20000; ++round) {
    const KvDb::DwgVersion version = kVersions[random() % std::size(kVersions)];
    KvBinaryData bytes = sections[random() % sections.size()]; // possibly from another version
    // Up to three bytes are overwritten, and with none the section may load normally. The sections
    // are never empty here, which the remainder by their size relies on.
    for (KvUInt32 damages = random() % 4; damages > 0; --damages)
      bytes[random() % bytes.size()] = static_cast<KvUInt8>(random());
    if (random() % 8 == 0)
      for (KvUInt32 i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<KvUInt8>(random());
    // Damaged bytes may still form a valid section, so success is accepted with any content. After
    // a failure the list has to be empty, as it was before the round.
    if (errorCodeOf([&] { load(other, version, bytes); }) != eOk) {
      ASSERT_EQ(contentOf(other), L"");
    }
    kvDbRemoveAllClasses(other);
  }
}
