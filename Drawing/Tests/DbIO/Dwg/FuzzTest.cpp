// Changes good DWG files of every version at random. Most changes get the right CRC, so that they reach the readers of
// the objects.
#include "ByThreads.h"
#include "DrawingWithEverything.h"
#include "DwgFiles.h"
#include "Fuzzing.h"

namespace {

class Vandal {
public:
  explicit Vandal(unsigned seed) : m_random(seed) {}

  std::string damaged(FileParts parts) {
    if (below(8) == 0) return damagedBytes(parts.file());
    for (size_t n = 1 + below(3); n; --n) damage(parts);
    return parts.file();
  }

private:
  size_t below(size_t n) { return m_random() % n; }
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

  // As a bad sector does: some records in a row lose their CRCs.
  void spoilNeighbours(FileParts& parts) {
    auto record = std::next(parts.records.begin(), below(parts.records.size()));
    for (size_t n = 1 + below(40); n && record != parts.records.end(); --n, ++record) record->second.back() ^= 1;
  }

  void scribble(std::span<KvUInt8> bytes) {
    if (bytes.empty()) return;
    const size_t at = below(2) ? below(bytes.size()) : bytes.size() - 1 - below(std::min<size_t>(bytes.size(), 16));
    const std::span<KvUInt8> few = bytes.subspan(at, std::min(bytes.size() - at, 1 + below(8)));
    switch (below(5)) {
    case 0: return std::ranges::fill(few, 0xFF), void();
    case 1: return std::ranges::fill(few, 0), void();
    case 2: few[0] = static_cast<KvUInt8>(m_random()); return;
    default: few[0] ^= static_cast<KvUInt8>(1 << below(8));
    }
  }

  void damage(FileParts& parts) {
    switch (below(20)) {
    case 0: parts.records.erase(std::next(parts.records.begin(), below(parts.records.size()))); return;
    case 1: return scribble(std::next(parts.sections.begin(), below(parts.sections.size()))->second);
    case 2: {
      KvDwgBytes& section = parts.sections[below(2) ? KvDwgSection::kHeader : KvDwgSection::kClasses];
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
    default:
      KvDwgBytes& record = anyRecord(parts);
      scribble(std::span(record).first(record.size() - 2));
      return FileParts::seal(record);
    }
  }

  std::string damagedBytes(std::string file) {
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
  run(60, [&](unsigned seed) { return Vandal(seed).damaged(sound[seed % sound.size()]); });
}

// Each file is sound but for one reference, which leads to an object of another class.
TEST_F(Fuzzing, aReferenceIsNotBelieved) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  const auto find = [&](const KvDbObjectId& owner, const KvChar* key) {
    return KvDbDictionaryPtr(owner.safeOpenObject())->getAt(key);
  };
  KvDbObjectId wall;
  for (const KvDbEntityPtr entity : KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject())->entities())
    if (const KvDbObjectId own = entity->extensionDictionary(); !own.isNull() && !find(own, L"Measured").isNull())
      wall = entity->objectId();
  const KvDbObjectId root = drawing->getNamedObjectsDictionaryId(), layers = drawing->getLayerTableId(),
                     blocks = drawing->getBlockTableId(), model = drawing->getModelSpaceId(),
                     textStyle = drawing->getTEXTSTYLE(), dimStyle = drawing->getDIMSTYLE(),
                     extension = KvDbObjectPtr(wall.safeOpenObject())->extensionDictionary(),
                     measured = find(extension, L"Measured"), layer = drawing->getCLAYER();
  const struct {
    const char* name;
    KvDbObjectId object, from, to;
  } kCases[] = {
      {"the layer of a line is its block", wall, layer, model},
      {"the layers include a linetype", layers, layer, drawing->getLinetypeContinuousId()},
      {"the dimension styles include a text style", drawing->getDimStyleTableId(), dimStyle, textStyle},
      {"an extension dictionary is a layer", wall, extension, layer},
      {"an extension dictionary has the block table", extension, measured, blocks},
      {"the scale list is the layer table", root, drawing->getScaleListDictionaryId(false), layers},
      {"the multiline styles are the blocks", root, drawing->getMLStyleDictionaryId(false), blocks},
      {"the linetypes include the model space", drawing->getLinetypeTableId(), drawing->getLinetypeByLayerId(), model}};
  for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC32})
    for (const auto& each : kCases) {
      FileParts parts(fileOf(drawing, {KvDb::kDwg, version}));
      EXPECT_TRUE(parts.redirect(each.object, each.from, each.to)) << each.name;
      tryInEveryWay(each.name, parts.file(), 2);
    }
}

TEST_F(Fuzzing, damagedDwgFilesLoadOrAreRefused) { tryDamagedFiles(".dwg"); }

TEST_F(Fuzzing, threadsMakeNoDifferenceForChangedDwgFiles) {
  std::vector<FileParts> sound;
  for (const KvDb::DwgVersion version : kDwgVersions)
    sound.emplace_back(fileOf(drawingWithEverything(services), {KvDb::kDwg, version}));
  for (const std::string& file : smallRealFiles(".dwg")) sound.emplace_back(file);
  const unsigned first = setting("KV_FUZZ_FIRST", 0), count = setting("KV_FUZZ_COUNT", 30);
  for (unsigned seed = first; seed < first + count; ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    EXPECT_TRUE(loadsAlikeByThreads(services, Vandal(seed).damaged(sound[seed % sound.size()])));
    asserted("");
  }
}

} // namespace
