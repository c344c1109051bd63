// Changes good DWG files of every version at random. Most changes get the right CRC, so that they reach the readers of
// the objects.
#include "ByThreads.h"
#include "DrawingWithEverything.h"
#include "DwgFiles.h"
#include "Fuzzing.h"

namespace {

// All choices come from one generator, so a seed and the same parts give the same damage again. An
// added or dropped call of below() changes everything that a seed does after it.
class Vandal {
public:
  explicit Vandal(unsigned seed) : m_random(seed) {}

  // The parts come by value, so the caller's sound file can serve for the next seed. One in eight
  // files is damaged as plain bytes, the others get one to three changes to their parts.
  std::string damaged(FileParts parts) {
    if (below(8) == 0) return damagedBytes(parts.file());
    for (size_t n = 1 + below(3); n; --n) damage(parts);
    return parts.file();
  }

private:
  // Gives 0 to n - 1; n must not be 0.
  size_t below(size_t n) { return m_random() % n; }
  // Picks a type first and then one of its records: with 1000 records of one type and one of
  // another, the single one is still taken half the time. Records without a readable head are
  // never picked.
  KvDwgBytes& anyRecord(FileParts& parts) { // every type as often, however many it has
    std::map<KvUInt8, std::vector<KvDwgBytes*>> byType;
    for (auto& [handle, record] : parts.records)
      if (const auto head = KvDwgRecordHead::of(record, KvUInt32(record.size()), parts.head.version))
        byType[KvUInt8(head->type)].push_back(&record);
    const std::vector<KvDwgBytes*>& records = std::next(byType.begin(), below(byType.size()))->second;
    return *records[below(records.size())];
  }

  // A record comes to stand under the handle of another, so that references lead to an object of the wrong class.
  void impersonate(FileParts& parts) {
    const KvUInt64 handle = parts.headOf(anyRecord(parts)).handle;
    parts.putCopy(anyRecord(parts), handle);
  }

  // A reference comes to lead to an object of another class.
  void redirect(FileParts& parts) {
    KvDwgBytes& record = anyRecord(parts);
    const std::vector<FileParts::Reference> references = parts.referencesOf(record);
    if (references.empty()) return;
    FileParts::redirect(record, references[below(references.size())], parts.headOf(anyRecord(parts)).handle);
  }

  // A number that takes ten bits is mostly a count, a type or a flag. Two whole bytes may be the group code of a value
  // in an xrecord or in extended data.
  void miscount(FileParts& parts, bool isCode) {
    constexpr KvUInt16 kCodes[] = {0, 1, 10, 40, 70, 90, 102, 290, 310, 330, 340, 360, 1000, 1005, 1070, 0xFFFF};
    KvDwgBytes& record = anyRecord(parts);
    // A number of ten bits is 01 and then eight bits of value. The six of them in the low byte
    // must be under 16, so the value is under 64: 0x41 stands for 4 to 7. A code has its low byte
    // first, 1000 being E8 03.
    const auto isNumber = [&](size_t bit) {
      const KvUInt8 low = FileParts::byteAt(record, bit), high = FileParts::byteAt(record, bit + 8);
      return isCode ? std::ranges::find(kCodes, low | high << 8) != std::end(kCodes) : low >> 6 == 1 && low % 64 < 16;
    };
    const KvDwgRecordHead head = parts.headOf(record);
    // The two bytes read from the last bit before this end still stop short of the CRC in the last
    // two bytes.
    const size_t end = 8 * (record.size() - 4);
    // The search starts at a random bit behind the head and goes bit by bit, as fields need not
    // start at a byte.
    size_t bit = 8 * head.lead + head.endOfHead;
    if (bit < end) bit += below(end - bit);
    while (bit < end && !isNumber(bit)) ++bit;
    // Nothing suitable up to the end: the record stays as it was.
    if (bit >= end) return;
    const KvUInt16 code = kCodes[below(std::size(kCodes))];
    // The 01 in front of a number is kept, so its length stays the same and the fields behind it
    // do not shift.
    FileParts::setByteAt(record, isCode ? bit : bit + 2, static_cast<KvUInt8>(isCode ? code : m_random()));
    if (isCode) FileParts::setByteAt(record, bit + 8, static_cast<KvUInt8>(code >> 8));
    FileParts::seal(record);
  }

  // As a bad sector does: some records in a row lose their CRCs.
  void spoilNeighbours(FileParts& parts) {
    auto record = std::next(parts.records.begin(), below(parts.records.size()));
    // Only the CRC is touched and the record is not sealed again. The run is shorter than drawn if
    // the records end first.
    for (size_t n = 1 + below(40); n && record != parts.records.end(); --n, ++record) record->second.back() ^= 1;
  }

  void scribble(std::span<KvUInt8> bytes) {
    if (bytes.empty()) return;
    // Half of the changes fall into the last 16 bytes: of 100 bytes, into 84 to 99.
    const size_t at = below(2) ? below(bytes.size()) : bytes.size() - 1 - below(std::min<size_t>(bytes.size(), 16));
    const std::span<KvUInt8> few = bytes.subspan(at, std::min(bytes.size() - at, 1 + below(8)));
    switch (below(5)) {
    // The comma with void() drops the iterator that fill returns, so that a function without a
    // result can return the expression.
    case 0: return std::ranges::fill(few, 0xFF), void();
    case 1: return std::ranges::fill(few, 0), void();
    case 2: few[0] = static_cast<KvUInt8>(m_random()); return;
    default: few[0] ^= static_cast<KvUInt8>(1 << below(8));
    }
  }

  void damage(FileParts& parts) {
    // The number of cases is the weight: 6 in 28 redirect a reference, and the 8 from 20 to 27
    // fall to the default, a scribble in a record.
    switch (below(28)) {
    case 0: parts.records.erase(std::next(parts.records.begin(), below(parts.records.size()))); return;
    case 1: return scribble(std::next(parts.sections.begin(), below(parts.sections.size()))->second);
    case 2: {
      KvDwgBytes& section = parts.sections[below(2) ? KvDwgSection::kHeader : KvDwgSection::kClasses];
      // Spares the marks at both ends and the two bytes of CRC before the last mark, which seal()
      // then renews.
      scribble(std::span(section).subspan(sizeof(KvDwgMark), section.size() - 2 * sizeof(KvDwgMark) - 2));
      return FileParts::seal(section, sizeof(KvDwgMark));
    }
    case 3:
    case 4:
    case 5: return impersonate(parts);
    case 6:
    case 7: return spoilNeighbours(parts);
    case 8:
    case 9:
    case 10:
    case 11:
    case 12:
    case 13: return redirect(parts);
    case 14:
    case 15:
    case 16:
    case 17: return miscount(parts, false);
    case 18:
    case 19: return miscount(parts, true);
    default:
      KvDwgBytes& record = anyRecord(parts);
      scribble(std::span(record).first(record.size() - 2));
      return FileParts::seal(record);
    }
  }

  std::string damagedBytes(std::string file) {
    // At least one byte is left. Nothing here renews a CRC, and one in six of these files stays
    // whole, neither cut nor scribbled on.
    if (below(3) == 0) file.resize(1 + below(file.size()));
    for (size_t n = below(4); n; --n) scribble({reinterpret_cast<KvUInt8*>(file.data()), file.size()});
    return file;
  }

  std::mt19937 m_random;
};

TEST_F(Fuzzing, changedDwgFilesLoadOrAreRefused) {
  std::vector<FileParts> sound;
  for (const KvDb::DwgVersion version : kDwgVersions)
    sound.emplace_back(fileOf(drawingWithEverything(services), {KvDb::kDwg, version}));
  for (const std::string& file : smallRealFiles(".dwg")) sound.emplace_back(file);
  // Seeds go round the files in turn, so a file more or less in the list changes what a seed
  // stands for.
  run(60, [&](unsigned seed) { return Vandal(seed).damaged(sound[seed % sound.size()]); });
}

TEST_F(Fuzzing, aReferenceInADwgFileIsNotBelieved) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const MisledReference& each : misledReferencesIn(drawing)) {
      // Taken afresh for each reference, so that only one is wrong at a time.
      FileParts parts(fileOf(drawing, {KvDb::kDwg, version}));
      // If the reference were not found, the file would stay sound and the tries below would prove
      // nothing.
      EXPECT_TRUE(parts.redirect(each.object, each.from, each.to)) << each.name;
      tryInEveryWay(each.name, parts.file(), 2);
    }
  tryDamagedFiles(".dwg");
}

TEST_F(Fuzzing, threadsMakeNoDifferenceForChangedDwgFiles) {
  std::vector<FileParts> sound;
  for (const KvDb::DwgVersion version : kDwgVersions)
    sound.emplace_back(fileOf(drawingWithEverything(services), {KvDb::kDwg, version}));
  for (const std::string& file : smallRealFiles(".dwg")) sound.emplace_back(file);
  // By default the seeds 0 to 29 run. KV_FUZZ_FIRST at 17 and KV_FUZZ_COUNT at 1 repeat seed 17
  // alone.
  const unsigned first = setting("KV_FUZZ_FIRST", 0), count = setting("KV_FUZZ_COUNT", 30);
  for (unsigned seed = first; seed < first + count; ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    EXPECT_TRUE(loadsAlikeByThreads(services, Vandal(seed).damaged(sound[seed % sound.size()])));
    asserted("");
  }
}

} // namespace
