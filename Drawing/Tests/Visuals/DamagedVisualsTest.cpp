// The readers must end or throw KvError for any input, and the resulting objects can be written again.
#include "Damage.h"
#include "DbXrecDxfFiler.h"
#include "TestVisuals.h"
#include <random>

namespace {

class DamagedVisuals : public TestVisuals {
protected:
  // The generator below has a fixed seed and each test gets its own fixture, so a failing round
  // fails again with the same choices.
  static int rounds() { return damageRounds(40); }
  size_t below(size_t limit) { return m_random() % limit; }
  KvDb::DwgVersion anyVersion() { return kFileVersions[3 + below(std::size(kFileVersions) - 3)]; }
  KvDbObjectPtr oddObject(int round) {
    return round % 2 ? KvDbObjectPtr(addOddStyle()) : KvDbObjectPtr(addOddMaterial());
  }

  // An error from the reader is accepted and dropped here. What counts is that the object, perhaps
  // half read, can still be cloned without a throw.
  template<class Read> void survives(KvDbObject* object, Read read) {
    (void)errorCodeOf(read);
    EXPECT_NO_THROW(object->clone());
    asserted("");
  }

  // Removes, duplicates, moves or renumbers items, and may cut off the end.
  void damage(KvDbXrecord* record) {
    std::vector<KvResBufPtr> items;
    for (KvDbXrecordIterator& item : *record) items.push_back(item.getCurResbuf());
    for (size_t n = 1 + below(4); n > 0 && !items.empty(); --n) {
      // Chosen anew on each pass, because an insert or erase makes older iterators invalid.
      const auto place = items.begin() + static_cast<long>(below(items.size()));
      const KvResBufPtr other = items[below(items.size())];
      switch (below(5)) {
      case 0: items.erase(place); break;
      case 1: items.insert(place, below(8) ? 1 : 100, other); break;
      case 2: *place = other; break;
      case 3: items.erase(place, items.end()); break;
      default:
        // Gives -3 to 66: when below(70) is 0, the subtraction wraps around and becomes -3 as
        // KvInt16. The items are shared pointers, so a buffer that stands in the list more than
        // once changes at each of its places.
        if (KvDxfCode::_getType(other->restype()) == KvDxfCode::Integer16) other->setInt16(KvInt16(below(70) - 3));
      }
    }
    // Empties the record first, so that it ends up with just the damaged items.
    EXPECT_EQ(record->setFromRbChain(nullptr), eOk);
    KvDbXrecDxfFiler filer(record, database);
    for (const KvResBufPtr& item : items) filer.writeRb(item);
  }

private:
  std::mt19937 m_random{21};
};

// Poses as a filer of the given type and version, so that an xrecord can carry the groups an
// object writes for a file or a copy.
struct GroupsInRecord : KvDbXrecDxfFiler {
  GroupsInRecord(KvDbXrecord* record, FilerType type, KvDb::DwgVersion version)
      : KvDbXrecDxfFiler(record, nullptr), m_type(type), m_version(version) {}
  FilerType filerType() const override { return m_type; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer*) const override { return m_version; }
  // The name is ignored, so a damaged or misplaced marker passes as long as a group 100 comes
  // next.
  bool atSubclassData(const KvString&) override { return nextIs(100); }
  FilerType m_type;
  KvDb::DwgVersion m_version;
};

} // namespace

TEST_F(DamagedVisuals, Bits) {
  const KvDbObjectPtr sound[] = {oddObject(0)->clone(), oddObject(1)->clone()};
  for (int round = 0; round < 5 * rounds(); ++round) {
    const KvDbFiler::FilerType type = below(2) ? KvDbFiler::kFileFiler : KvDbFiler::kCopyFiler;
    struct : DwgTestFiler {
      using DwgTestFiler::DwgTestFiler;
      // Handles are read and dropped, and written as 0, so reader and writer stay in step while no
      // id is resolved.
      KvDbObjectId rdId(KvDb::ReferenceType) override { return rdDbHandle(), KvDbObjectId(); }
      void wrId(KvDb::ReferenceType, const KvDbObjectId&) override { wrDbHandle(0); }
    } filer(database, type, anyVersion());
    filer.write(sound[round % 2]);
    for (size_t n = 1 + below(4); n > 0; --n) {
      const auto place = KvUInt32(below(filer.bytes.size()));
      // Flips one bit of one byte. Two passes may hit the same bit and cancel out.
      filer.bytes[place] ^= KvUInt8(1 << below(8));
    }
    const KvDbObjectPtr read = sound[round % 2]->isA()->create();
    survives(read, [&] { (void)filer.read(read); });
  }
}

TEST_F(DamagedVisuals, Groups) {
  const KvDbObjectPtr sound[] = {oddObject(0)->clone(), oddObject(1)->clone()};
  for (int round = 0; round < 2 * rounds(); ++round) {
    const KvDbFiler::FilerType type = below(2) ? KvDbFiler::kFileFiler : KvDbFiler::kCopyFiler;
    const KvDb::DwgVersion version = anyVersion();
    const KvDbXrecordPtr record = KvDbXrecord::createObject();
    GroupsInRecord writer(record, type, version);
    sound[round % 2]->dxfOutFields(&writer);
    EXPECT_EQ(writer.push(), eOk);
    damage(record);
    GroupsInRecord reader(record, type, version);
    const KvDbObjectPtr read = sound[round % 2]->isA()->create();
    // A reader that returns must return eOk, as its failures are expected to be thrown.
    survives(read, [&] { EXPECT_EQ(read->dxfInFields(&reader), eOk); });
  }
}

TEST_F(DamagedVisuals, Records) {
  for (int round = 0; round < rounds(); ++round) {
    const KvDbObjectPtr object = oddObject(round);
    const Way way{Via::kDwg, KvDb::vAC18};
    ways::convert({object->objectId()}, way);
    const KvDbDictionaryPtr records = openAs<KvDbDictionary>(object->extensionDictionary());
    // convert() has put data into xrecords of the extension dictionary. Each is damaged in place,
    // and compose() must then cope with them without a throw, unlike the readers above.
    for (KvDbDictionaryIterator& entry : *records) damage(KvDbXrecordPtr(entry.getObject(KvDb::kForWrite)));
    survives(object, [&] { EXPECT_NO_THROW(ways::compose({object->objectId()}, way)); });
  }
}
