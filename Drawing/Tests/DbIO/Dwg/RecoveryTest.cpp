// Real DWG files that have lost a part. KV_DAMAGE_ROUNDS sets how often each of them does.
#include "Damage.h"
#include "DbDwgClassMap.h"
#include "DbIO/Dwg/DwgPacking.h"
#include "DbIO/Dwg/DwgPages.h"
#include "DbLayout.h"
#include "DbViewport.h"
#include "DwgFiles.h"
#include "LostParts.h"
#include "RealDrawings.h"

namespace {

// Where the file records of a sound drawing are in its file.
class RecordPlaces {
public:
  // Needs a sound file, as it follows the object map. In versions after vAC15 the places in the
  // map count within the unpacked section of objects, so the pages that hold them are looked up in
  // the file first.
  explicit RecordPlaces(const std::string& file) {
    const auto container = KvDwgContainer::open(streamOf(file).get());
    const KvDb::DwgVersion version = container->head().version;
    if (version > KvDb::vAC15) findPages(file, container->whole(KvDwgSection::kObjects));
    for (const auto& [handle, place] : container->objectMap()) {
      const Range record{place, place + container->recordHeadAt(place, version)->length()};
      std::vector<Range>& inFile = m_records[handle];
      if (m_pages.empty()) inFile.push_back(record);
      // A packed page cannot be read in part, so the whole page counts as the place of the record.
      // A record that crosses the border of two pages gets both, and the loss of either one
      // touches it.
      for (const auto& [inSection, page] : m_pages)
        if (record.meets(inSection)) inFile.push_back(page);
    }
  }
  // A handle without a record gives false, so nothing is demanded of objects that the file did not
  // contain.
  bool isOutside(KvUInt64 handle, const Range& lost) const {
    const auto found = m_records.find(handle);
    return found != m_records.end() &&
           std::ranges::none_of(found->second, [&](const Range& range) { return range.meets(lost); });
  }

private:
  // There may be old pages with other contents.
  void findPages(const std::string& file, const KvDwgBytes& objects) {
    using namespace KvDwgPages;
    constexpr KvUInt32 kObjectsId = 7;
    const KvDwgByteSpan bytes(reinterpret_cast<const KvUInt8*>(file.data()), file.size());
    // The pages are found by trying each aligned place, not by the page map.
    for (size_t place = kFirstPage; place + kDataHeadSize < bytes.size(); place += kAlignment) {
      // The head is copied because unmasking changes it, and the mask depends on the place of the
      // page.
      KvDwgBytes head(&bytes[place], &bytes[place] + kDataHeadSize), content;
      maskDataHead(head.data(), place);
      const auto at = [&](int i) { return size_t(kvDwgNumberAt<KvUInt32>(&head[i])); };
      if (at(0) != kDataPage || at(4) != kObjectsId || at(0x10) >= objects.size()) continue;
      // The last page is filled up to the full size when it is unpacked, so only the part within
      // the section is compared.
      const Range inSection{at(0x10), std::min(at(0x10) + kPageSize, objects.size())};
      // A page left from an earlier save can have a valid head and the same position in the
      // section. Only one whose content equals the section is in use.
      if (kvDwgUnpack(bytes.subspan(place + kDataHeadSize, at(8)), kPageSize, content) &&
          std::equal(&objects[inSection.begin], objects.data() + inSection.end, content.begin()))
        m_pages.push_back({inSection, {place, place + kDataHeadSize + at(8)}});
    }
  }

  std::vector<std::pair<Range, Range>> m_pages; // in the section, in the file
  std::map<KvUInt64, std::vector<Range>> m_records;
};

bool isEntityOfBlock(const KvDbObjectId& id) { // of a class that the file need not describe
  return kvDbDwgClassMap().has(id.objectClass()) && id.objectClass()->isDerivedFrom(KvDbEntity::desc()) &&
         id->ownerId().objectClass() == KvDbBlockTableRecord::desc();
}

// A viewport without a number shows nothing.
TEST_F(RealDrawings, keepTheViewportsOfTheirSheetsWhenTheirEndIsLost) {
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const std::string file = drawing.bytes();
    // Cuts off the last tenth: of 1000 bytes, 900 remain.
    const KvDbDatabasePtr recovered =
        services.recoverFile(streamOf(file.substr(0, file.size() - file.size() / 10)).get());
    const KvDbDictionaryPtr layouts = recovered->getLayoutDictionaryId(false).safeOpenObject();
    for (const auto it = layouts->newIterator(); !it->done(); it->next()) {
      const KvDbObjectId sheet = KvDbLayoutPtr(it->getObject())->getBlockTableRecordId();
      const KvDbBlockTableRecordPtr block = sheet.safeOpenObject();
      for (const KvDbEntityPtr entity : block->entities()) {
        const KvDbViewportPtr viewport = KvDbViewport::cast(entity);
        EXPECT_TRUE(viewport.isNull() || viewport->number() > 0) << kvDbGetObjectName(entity).toUtf8();
      }
    }
    services.warnings.clear();
  }
}

TEST_F(RealDrawings, keepWhatIsIntactWhenAPartIsLost) {
  // Three rounds try each of the three kinds of damage once, as the kind is the round modulo 3.
  // The round is also passed on to DamagedFile, so a failure can be repeated.
  const int rounds = damageRounds(3);
  for (const RealDrawing& drawing : all(".dwg")) {
    const std::string file = drawing.bytes();
    KvDbDatabasePtr sound = services.readFile(streamOf(file).get());
    const KvDbWriteOptions sameVersion{KvDb::kDwg, sound->originalFileVersion()};
    // What a save leaves out is missing in the recovered drawing too, because that one also goes
    // through a file. Without this step such objects would count as lost by the recovery.
    sound = throughFile(sound, sameVersion);
    const RecordPlaces places(file);
    for (int round = 0; round < rounds; ++round) {
      const DamagedFile damaged(file, DamagedFile::Kind(round % 3), round);
      SCOPED_TRACE(testing::Message() << drawing.name << ", round " << round);
      KvDbAuditInfo audit;
      // If the recovery refuses the file, this empty drawing is compared instead.
      KvDbDatabasePtr recovered = services.createDatabase(false);
      const std::string refusal =
          failureOf([&] { recovered = services.recoverFile(streamOf(damaged.bytes).get(), &audit); });
      if (refusal.empty()) recovered = throughFile(recovered, sameVersion);
      // After a refusal only entities of blocks are demanded. So refusing is accepted if no such
      // entity lies outside the damage, and otherwise the entities are reported as lost.
      const auto isIntact = [&](KvUInt64 handle) { // a file without any entity may be refused
        return places.isOutside(handle, damaged.lost) &&
               (refusal.empty() || isEntityOfBlock(sound->getKvDbObjectId(handle)));
      };
      EXPECT_EQ(lostBy(recovered, sound, audit, isIntact, isEntityOfBlock), "") << refusal;
      services.warnings.clear();
    }
  }
}

} // namespace
