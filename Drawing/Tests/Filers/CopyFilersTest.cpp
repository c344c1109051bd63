// Filers that store values as bytes: copy filers, page filers, the flat format, and lists of ids.
#include "DbStubFactory.h"
#include "Filers/IdFiler.h"
#include "FlatFiler.h"
#include "KvTestHost.h"
#include <cmath>
#include <functional>
#include <limits>

namespace {

using PageInMemory = KvStaticRxObject<
    KvDbPageFiler<KvCopyFilerBase<KvDbDwgFiler, KvStaticRxObject<KvMemoryStreamImpl<KvMemoryStream>>>>>;
using PageInStream = KvStaticRxObject<KvDbPageFiler<KvDbDwgFilerWithStreamBuf>>;

KvSmartPtr<KvStreamBuf> newStream() {
  return KvRxObjectImpl<KvMemoryStreamImpl<KvStreamBuf>, KvStreamBuf>::createObject();
}

// All types of values that these filers support, including ids.
void roundTrip(KvDbDwgFiler& filer) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The length exceeds 65535, so a count of 16 bits could not hold it.
  const KvString longText(L'\x3A9', 70000);
  // A made-up pointer: the filers are expected to store and return its bits without looking at
  // what it points to.
  const KvDbObjectId id(reinterpret_cast<KvDbStub*>(0x1122334455667788));
  filer.wrBool(true);
  filer.wrInt8(-3);
  filer.wrInt16(-300);
  filer.wrInt32(-70000);
  filer.wrInt64(KvInt64(1) << 40);
  filer.wrDouble(nan);
  filer.wrDbHandle(KvDbHandle(0xABCDEF0123456789));
  // Written as an owning id and read back as a soft pointer below: these filers store both kinds
  // alike.
  filer.wrHardOwnershipId(id);
  filer.wrAddress(&filer);
  filer.wrPoint3d({1, 2, 3});
  filer.wrScale3d({1, 2, 3});
  filer.wrString(longText);
  filer.wrString(L"");
  filer.wrString(L"a\x1F600");
  filer.wrThickness(4);
  filer.wrExtrusion({0, 0, 9});
  // The values are read in exactly the order in which they were written, as nothing in the data
  // tells their types.
  filer.seek(0, KvDb::kSeekFromStart);
  EXPECT_TRUE(filer.rdBool());
  EXPECT_EQ(filer.rdInt8(), -3);
  EXPECT_EQ(filer.rdInt16(), -300);
  EXPECT_EQ(filer.rdInt32(), -70000);
  EXPECT_EQ(filer.rdInt64(), KvInt64(1) << 40);
  EXPECT_TRUE(std::isnan(filer.rdDouble()));
  EXPECT_EQ(filer.rdDbHandle(), 0xABCDEF0123456789);
  EXPECT_EQ(filer.rdSoftPointerId(), id);
  EXPECT_EQ(filer.rdAddress(), &filer);
  EXPECT_EQ(filer.rdPoint3d(), KvGePoint3d(1, 2, 3));
  EXPECT_EQ(filer.rdScale3d(), KvGeScale3d(1, 2, 3));
  EXPECT_EQ(filer.rdString(), longText);
  EXPECT_EQ(filer.rdString(), L"");
  EXPECT_EQ(filer.rdString(), L"a\x1F600");
  EXPECT_EQ(filer.rdThickness(), 4);
  EXPECT_EQ(filer.rdExtrusion().z, 9);
  // All values are used up, so one more read must fail and not give a made-up value.
  EXPECT_EQ(errorCodeOf([&] { filer.rdBool(); }), eEndOfData);
}

struct Thing : KvRxObject {};

// Simulates a file filer, which stores ids apart from other values, so that the count is read first.
struct FileFiler : KvStaticRxObject<KvDbMemoryCopyFiler> {
  // The functions for lists of ids drop entries for this type of filer but not for a copy filer.
  FilerType filerType() const override { return kFileFiler; }
  KvDbObjectId rdSoftPointerId() override { return references.at(next++); }
  void wrSoftPointerId(const KvDbObjectId& id) override { references.push_back(id); }
  std::vector<KvDbObjectId> references;
  // Position in references. rewind() does not reset it, so a test that reads again has to do so
  // itself.
  size_t next = 0;
};

struct CollectingFiler : KvIdFiler {
  void wrId(KvDb::ReferenceType, const KvDbObjectId& id) override { seen.push_back(id); }
  std::vector<KvDbObjectId> seen;
};

} // namespace

TEST(CopyFilers, giveBackAllValuesFromAnyStream) {
  const KvSmartPtr<KvDbDwgFiler> copy = kvdbCreateCopyFiler(reinterpret_cast<KvDbDatabase*>(0x1230), 7);
  EXPECT_EQ(copy->numRefs(), 1);
  EXPECT_EQ(copy->database(), reinterpret_cast<KvDbDatabase*>(0x1230));
  EXPECT_EQ(copy->filerType(), KvDbFiler::kCopyFiler);
  KvDb::MaintReleaseVer release = KvDb::kMRelease0;
  EXPECT_EQ(copy->dwgVersion(&release), KvDb::vAC32);
  EXPECT_EQ(release, 55);
  roundTrip(*copy);

  PageInMemory inMemory;
  EXPECT_EQ(inMemory.filerType(), KvDbFiler::kPageFiler);
  { const KvSmartPtr<KvDbDwgFiler> holder(&inMemory); }
  // The smart pointer above has released the filer, but a static object is not counted and must
  // not be deleted, so the count is still 1.
  EXPECT_EQ(inMemory.numRefs(), 1);
  roundTrip(inMemory);

  PageInStream outside;
  EXPECT_EQ(errorCodeOf([&] { outside.wrBool(true); }), eNullPointer);
  const KvSmartPtr<KvStreamBuf> stream = newStream();
  outside.setStreamBuf(stream);
  // The filer shares ownership of its stream: one reference is held here and one by the filer,
  // until it is given null.
  EXPECT_EQ(stream->numRefs(), 2);
  roundTrip(outside);
  outside.setStreamBuf(nullptr);
  EXPECT_EQ(stream->numRefs(), 1);
}

TEST(CopyFilers, refuseADamagedTextLength) {
  KvStaticRxObject<KvDbMemoryCopyFiler> filer;
  filer.wrInt32(-1);
  // Provides bytes after the bad length, so the failure comes from the length of -1 and not from
  // data that ends there.
  filer.wrInt32(0);
  filer.rewind();
  EXPECT_EQ(errorCodeOf([&] { filer.rdString(); }), eEndOfData);
}

TEST(CopyFilers, leaveOwnedObjectsToTheSourceOfACopy) {
  const KvDbObjectId id(reinterpret_cast<KvDbStub*>(0x10));
  KvStaticRxObject<KvDbDwgCopyFilerForClone> filer;
  filer.wrSoftOwnershipId(id);
  filer.wrHardOwnershipId(id);
  filer.wrHardPointerId(id);
  filer.rewind();
  // Owned ids read back as null, because a clone must not claim the objects of its source. Plain
  // pointers keep their targets.
  EXPECT_TRUE(filer.rdSoftOwnershipId().isNull());
  EXPECT_TRUE(filer.rdHardOwnershipId().isNull());
  EXPECT_EQ(filer.rdHardPointerId(), id);
}

TEST(FlatFiler, writesPlainBytesAndNoIds) {
  const double infinity = std::numeric_limits<double>::infinity();
  KvStaticRxObject<KvFlatFiler> filer;
  const KvSmartPtr<KvStreamBuf> stream = newStream();
  filer.setStreamBuf(stream);
  filer.wrString(L"abc");
  filer.wrPoint3d({1.5, infinity, -0.0});
  // The text takes a length of 2 bytes and 3 characters, the point 3 doubles of 8 bytes. There is
  // no padding or type in between.
  EXPECT_EQ(stream->length(), 5u + 24);
  filer.seek(0, KvDb::kSeekFromStart);
  KvUInt8 bytes[5];
  filer.rdBytes(bytes, 5);
  EXPECT_EQ(std::string(bytes, bytes + 5), std::string("\3\0abc", 5));
  const KvGePoint3d point = filer.rdPoint3d();
  // Infinity and negative zero both come back as plain zero; signbit is needed because -0.0 == 0
  // is true.
  EXPECT_TRUE(point.x == 1.5 && point.y == 0 && point.z == 0 && !std::signbit(point.z));

  const KvUInt64 end = stream->length();
  // The length is a signed 16-bit number, so 32767 characters are the limit. A longer text is
  // refused before anything is written, which the unchanged stream length shows.
  EXPECT_EQ(errorCodeOf([&] { filer.wrString(KvString(L'x', 32768)); }), eInvalidInput);
  EXPECT_EQ(stream->length(), end);
  filer.wrString(KvString(L'x', 32767));
  // Takes the place of a text length. Read as such, the negative value is reported as damage.
  filer.wrInt16(-1);
  filer.seek(static_cast<KvInt64>(end), KvDb::kSeekFromStart);
  EXPECT_EQ(filer.rdString().getLength(), 32767);
  EXPECT_EQ(errorCodeOf([&] { filer.rdString(); }), eDwgObjectImproperlyRead);

  const std::function<void()> refused[] = {[&] { filer.wrSoftPointerId(KvDbObjectId()); },
                                           [&] { filer.rdHardOwnershipId(); }, [&] { filer.dwgVersion(); },
                                           [&] { filer.database(); }};
  for (const auto& action : refused) EXPECT_EQ(errorCodeOf(action), eNotImplemented);
}

TEST(SoftPointerLists, loseErasedAndRepeatedIdsOnlyInFiles) {
  KvDbStubExtFactory factory;
  const KvSmartPtr<Thing> thing = KvRxObjectImpl<Thing>::createObject();
  std::vector<KvDbStub*> stubs;
  for (KvUInt64 handle = 1; handle <= 100; ++handle) {
    stubs.push_back(factory.createStub(nullptr, handle));
    static_cast<KvDbStubExt*>(stubs.back())->setObject(thing);
  }
  stubs[1]->setFlags(kErased, kErased);
  // The list has 104 entries: a null id, the first stub twice, the erased second one, and then all
  // 100 stubs once more.
  KvDbObjectIdArray ids{KvDbObjectId(), stubs[0], stubs[1], stubs[0]}, back;
  for (KvDbStub* stub : stubs) ids.push_back(stub);

  KvStaticRxObject<KvDbMemoryCopyFiler> copy;
  kvdbDwgOutSoftPointerIds(&copy, ids);
  copy.rewind();
  kvdbDwgInSoftPointerIds(&copy, back, true);
  // A copy filer returns the list unchanged, even though unique ids were asked for.
  EXPECT_EQ(back, ids);

  FileFiler file;
  kvdbDwgOutSoftPointerIds(&file, ids);
  // Writing to a file leaves out the erased stub, which occurs twice: 104 - 2 = 102. The null id
  // is still written.
  EXPECT_EQ(file.references.size(), 102u);
  for (bool unique : {false, true}) {
    file.rewind();
    file.next = 0;
    kvdbDwgInSoftPointerIds(&file, back, unique);
    // Reading drops the null id, which leaves 101. The first stub occurs three times, so asking
    // for unique ids removes two more and leaves 99.
    EXPECT_EQ(back.length(), unique ? 99u : 101u);
    EXPECT_EQ(back.last(), stubs.back());
  }

  KvStaticRxObject<CollectingFiler> collecting;
  kvdbDwgOutSoftPointerIds(&collecting, ids);
  // A filer that collects ids sees the whole list, including null, erased and repeated entries.
  EXPECT_EQ(collecting.seen.size(), ids.length());
  EXPECT_EQ(collecting.rdAddress(), nullptr);
  for (KvDbStub* stub : stubs) factory.freeStub(stub);
}
