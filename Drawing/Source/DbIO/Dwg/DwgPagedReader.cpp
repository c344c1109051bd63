// The check sums of pages are not verified, since writers compute them differently. File records and sections have
// CRCs.
#include "DwgPages.h"

#include "DwgFileStream.h"
#include "DwgPacking.h"
#include "DwgSums.h"
#include <limits>
#include <optional>
#include <string_view>
#include <utility>

namespace {

using namespace KvDwgPages;
using enum KvDwgSection;

constexpr KvUInt32 kSecurityAt = 0x18, kDataEncrypted = 1, kPropertiesEncrypted = 2;
constexpr KvUInt32 kPageMapPlaceAt = 0x54, kSectionMapNumberAt = 0x5C; // positions in the masked block
constexpr size_t kSectionCount = size_t(kRevHistory) + 1;
// Pages that contain only zeros may be missing, so a few bytes could claim gigabytes. This is the maximum size that a
// section may have without pages. Solids that were deleted can leave more than 10 MB in AcDb:AcDsPrototype_1b.
constexpr KvUInt64 kMostZeros = 64 << 20;
// Packed pages can grow 255-fold, which real sections do only in parts, such as blank images. Larger sections than this
// must not be more than kMostGrowth times as large as their pages.
constexpr KvUInt64 kMostUnusual = 256 << 20, kMostGrowth = 16;
// A page may claim any size. No more than this is unpacked of it, unless the section needs more.
constexpr KvUInt32 kLongPage = 16 << 20;

constexpr std::pair<KvDwgSection, KvUInt32> kPlacesInHead[] = {
    {kPreview, kDwgPreviewPlaceAt}, {kSummaryInfo, 0x20}, {kVbaProject, 0x24}, {kAppInfo, 0x2C}};
constexpr KvUInt8 kBulkDataLead[] = {'j', 'a', 'r', 'd'};

struct Page {
  KvUInt32 placeInFile, storedSize, placeInSection;
  std::optional<KvDwgBytes> content{}; // empty until it is needed; the rest of the page is zero
  KvInt64 unread = 0; // the page size minus the number of bytes read from this page since it was unpacked
};

struct Section {
  KvUInt32 size = 0, pageSize = kPageSize;
  bool isPacked = true;
  std::vector<Page> pages; // by position
  bool hasDamagedList = false;

  KvUInt32 neededOf(const Page& page) const {
    return std::min(pageSize, std::max(kLongPage, size - page.placeInSection));
  }
  bool isPlausible() const {
    KvUInt64 covered = 0, stored = 0;
    for (const Page& page : pages) {
      covered += std::min<KvUInt64>(pageSize, isPacked ? kvDwgMostUnpacked(page.storedSize) : page.storedSize);
      stored += page.storedSize;
    }
    return size <= covered + kMostZeros && size <= kMostUnusual + kMostGrowth * stored;
  }
};

struct DataHead {
  KvUInt32 kind, section, storedSize, placeInSection;
};

DataHead dataHeadOf(const KvUInt8* masked, KvUInt32 placeInFile) {
  KvUInt8 head[kDataHeadSize];
  std::copy_n(masked, kDataHeadSize, head);
  maskDataHead(head, placeInFile);
  const auto at = [&](int place) { return kvDwgNumberAt<KvUInt32>(head + place); };
  return {at(0), at(4), at(8), at(0x10)};
}

std::optional<KvDwgSection> sectionNamed(const std::string& name) {
  for (size_t i = 0; i < kSectionCount; ++i)
    if (name == kvDwgSectionName(KvDwgSection(i))) return KvDwgSection(i);
  return {};
}

// A drawing is complete without these sections.
bool isDispensable(KvDwgSection section) {
  switch (section) {
  case kHeader:
  case kClasses:
  case kObjects:
  case kHandles:
  case kBulkData:
  case kVbaProject: return false;
  default: return true;
  }
}

class PagedReader : public KvDwgContainer {
public:
  PagedReader(KvStreamBuf* stream, DamageReport report) : KvDwgContainer(stream, std::move(report)) {
    // If the block behind them is damaged, the flags may be so, too.
    const KvUInt32 security = soundBlockAt(kBlockPlace).empty()
                                  ? 0
                                  : kvDwgNumberAt<KvUInt32>(&fromFile(0, kFirstPage, L"head of the file")[kSecurityAt]);
    if (security & kDataEncrypted) throw KvError_DwgEncrypted();
    try {
      readMaps();
    } catch (const KvError_DwgDamaged& damage) {
      damaged(damage);
      findSectionsWithoutMaps();
    }
    m_hasEncryptedSummary |= (security & kPropertiesEncrypted) != 0;
    if (m_hasEncryptedSummary) sectionOf(kSummaryInfo) = {};
  }

  PagedReader(const PagedReader& other) : KvDwgContainer(other) { // without the contents of pages
    for (size_t i = 0; i < kSectionCount; ++i) {
      const Section& section = other.m_sections[i];
      m_sections[i] = {section.size, section.pageSize, section.isPacked, {}};
      for (const Page& page : section.pages)
        m_sections[i].pages.push_back({page.placeInFile, page.storedSize, page.placeInSection});
    }
  }
  std::unique_ptr<KvDwgContainer> newReader() const override { return std::make_unique<PagedReader>(*this); }

  KvUInt32 size(KvDwgSection section) const override { return m_sections[size_t(section)].size; }

  const KvDwgMaps* maps() const override { return m_canBeUpdated && !m_hasEncryptedSummary ? &m_maps : nullptr; }

private:
  using PagesByNumber = std::map<KvUInt32, PagesMapEntry>;

  Section& sectionOf(KvDwgSection section) { return m_sections[size_t(section)]; }

  // --- the maps

  void readMaps() {
    const KvDwgBytes block = soundBlock();
    const KvUInt64 place = kvDwgNumberAt<KvUInt64>(&block[kPageMapPlaceAt]) + kFirstPage;
    KvDwgMaps maps{readPagesMap(systemPage(place, kPageMapPage, L"page map"), fileSize()),
                   {},
                   fileSize(),
                   fromFile(0, kFirstPage, L"head of the file")};
    PagesByNumber pages;
    for (const PagesMapEntry& page : maps.pages)
      if (!page.isGap() && !pages.emplace(page.number, page).second) throw KvError_DwgDamaged(L"page map");
    const auto found = pages.find(kvDwgNumberAt<KvUInt32>(&block[kSectionMapNumberAt]));
    if (found == pages.end()) throw KvError_DwgDamaged(L"section map");
    maps.sections = readSectionMap(systemPage(found->second.place, kSectionMapPage, L"section map"));
    for (const bool isOptional : {false, true})
      for (const SectionEntry& entry : maps.sections)
        if (const auto name = sectionNamed(entry.name); name && isDispensable(*name) == isOptional)
          takeSection(*name, entry, pages);
        else if (!name && !isOptional && entry.encryption == kEncrypted)
          throw KvError_DwgEncrypted();
    m_canBeUpdated = canBeUpdated(maps);
    m_maps = std::move(maps);
  }

  // Only files of a usual form are updated. All others are written anew.
  bool canBeUpdated(const KvDwgMaps& maps) const {
    constexpr KvUInt32 kMostPages = 1 << 30; // leaves numbers for new ones
    constexpr KvUInt64 kLongestOverhang = 0x10000;
    const Section& objects = m_sections[size_t(kObjects)];
    const auto isGap = [](const PagesMapEntry& page) { return page.isGap(); };
    const auto isLow = [](const PagesMapEntry& page) { return page.number < KvInt32(kMostPages); };
    const auto hasLowId = [](const SectionEntry& section) { return section.id < kMostPages; };
    const auto isDamaged = [](const Section& section) { return section.hasDamagedList; };
    return objects.isPacked && objects.pageSize == kPageSize && !maps.pages.empty() &&
           maps.pages.back().place + maps.pages.back().size <= fileSize() + kLongestOverhang &&
           size_t(std::ranges::count_if(maps.pages, isGap)) <= kMostGaps && std::ranges::all_of(maps.pages, isLow) &&
           std::ranges::all_of(maps.sections, hasLowId) && std::ranges::none_of(m_sections, isDamaged);
  }

  KvDwgBytes soundBlock() {
    // There may be padding after the copy at the end of the file.
    for (const KvUInt32 place : {kBlockPlace, fileSize() - kBlockSize, fileSize() - 0x80})
      if (KvDwgBytes block = soundBlockAt(place); !block.empty()) return block;
    throw KvError_DwgDamaged(L"head of the file");
  }

  KvDwgBytes soundBlockAt(KvUInt32 place) { // empty if its CRC is wrong
    KvDwgBytes block = fromFile(place, kBlockSize, L"head of the file");
    kvDwgMask(block);
    const KvUInt32 crc = kvDwgNumberAt<KvUInt32>(&block[kBlockCrcAt]);
    kvDwgStore<KvUInt32>(&block[kBlockCrcAt], 0);
    return crc == kvDwgCrc32(block) ? block : KvDwgBytes();
  }

  KvDwgBytes systemPage(KvUInt64 place, KvUInt32 kind, const KvChar* part) {
    const KvDwgBytes head = fromFile(place, kSystemHeadSize, part);
    KvDwgByteReader in(head, part);
    in.require(in.u32() == kind);
    const KvUInt32 size = in.u32(), packedSize = in.u32();
    in.require(size <= fileSize()); // each page takes more room in the file than in the maps
    KvDwgBytes content;
    in.require(kvDwgUnpack(fromFile(place + kSystemHeadSize, packedSize, part), size, content));
    return content;
  }

  void takeSection(KvDwgSection name, const SectionEntry& entry, PagesByNumber& unusedPages) {
    const bool isEncrypted = entry.encryption == kEncrypted;
    if (isEncrypted && name != kSummaryInfo) throw KvError_DwgEncrypted();
    m_hasEncryptedSummary |= isEncrypted;
    if (isEncrypted) return;
    Section& section = sectionOf(name);
    try {
      section = sectionFrom(entry, unusedPages);
    } catch (const KvError_DwgDamaged&) {
      if (!isDispensable(name)) throw;
      section = {1, kPageSize, true, {}, true}; // reading it throws
    }
  }

  Section sectionFrom(const SectionEntry& entry, PagesByNumber& unusedPages) const {
    const auto require = [](bool isSound) {
      if (!isSound) throw KvError_DwgDamaged(L"section map");
    };
    require(entry.size <= std::numeric_limits<KvUInt32>::max() && entry.pageSize != 0);
    Section section{static_cast<KvUInt32>(entry.size), entry.pageSize, entry.packing == kPacked, {}};
    KvUInt64 free = 0;
    for (const auto& [number, storedSize, place] : entry.pages) {
      const auto page = unusedPages.extract(number);
      require(page && place >= free && place <= entry.size);
      const KvUInt64 placeInFile = page.mapped().place, room = page.mapped().size;
      require(KvUInt64(storedSize) + kDataHeadSize <= std::min(room, fileSize() - placeInFile));
      section.pages.push_back({static_cast<KvUInt32>(placeInFile), storedSize, static_cast<KvUInt32>(place)});
      free = place + entry.pageSize;
    }
    require(section.isPlausible());
    return section;
  }

  // --- without the maps, which are at the end: a truncated file has none. Each page has the id of its section and
  // its place in it. The first sections have fixed ids, and the head of the file has the places of the plain ones.
  // Pages lie in any order. Some programs leave old pages in the file, and put new ones into earlier gaps.

  using Rivals =
      std::map<KvUInt32, std::vector<Page>>; // several pages for one place in a section, as the file has them
  struct FoundSection {
    Section section; // of rivals, it has the last one
    Rivals rivals;
  };

  void findSectionsWithoutMaps() {
    m_sections = {};
    m_mayBeOld = true;
    const KvDwgBytes file = fromFile(0, fileSize(), L"file");
    Rivals rivals[kSectionCount];
    for (auto& [id, found] : findDataPages(file)) {
      Section& section = found.section;
      const std::optional<KvDwgSection> name = id - 1 < kNumFixedIds ? kSectionsById[id - 1]
                                               : section.isPacked
                                                   ? bulkData(section)
                                                   : plainSectionAt(file, section.pages.front().placeInFile);
      if ((name == kBulkData || name == kVbaProject) && !isWhole(section)) continue; // they cannot be repaired
      if (!name || !section.isPlausible() || section.size <= size(*name)) continue;
      sectionOf(*name) = std::move(section);
      rivals[size_t(*name)] = std::move(found.rivals);
    }
    for (const auto& [name, mark] : {std::pair(kHeader, kDwgHeaderMark), {kClasses, kDwgClassesMark}})
      chooseMarkedPage(name, mark, rivals[size_t(name)]);
    chooseMapPages(rivals[size_t(kHandles)]);
    chooseObjectPages(rivals[size_t(kObjects)]);
  }

  static std::map<KvUInt32, FoundSection> findDataPages(const KvDwgBytes& file) {
    std::map<KvUInt32, FoundSection> sections;
    for (KvUInt64 place = kFirstPage; place + kDataHeadSize < file.size(); place += kAlignment) {
      const DataHead head = dataHeadOf(&file[place], static_cast<KvUInt32>(place));
      if (head.kind != kDataPage) continue;
      const auto stored =
          static_cast<KvUInt32>(std::min<KvUInt64>(head.storedSize, file.size() - place - kDataHeadSize));
      auto& [section, pages] = sections[head.section];
      if (stored && plainSectionAt(file, place)) section = {0, stored, false, {}}, pages.clear();
      if (head.placeInSection % section.pageSize || head.placeInSection > ~section.pageSize) continue;
      if (!section.isPacked && !plainSectionAt(file, place)) continue;
      pages[head.placeInSection].push_back({static_cast<KvUInt32>(place), stored, head.placeInSection});
      if (stored <= 2 * kPageSize) place += stored / kAlignment * kAlignment;
    }
    std::erase_if(sections, [](const auto& each) { return each.second.rivals.empty(); });
    for (auto& [id, found] : sections) {
      for (const auto& [place, pages] : found.rivals) found.section.pages.push_back(pages.back());
      found.section.size = found.section.pages.back().placeInSection + found.section.pageSize;
      std::erase_if(found.rivals, [](const auto& each) { return each.second.size() == 1; });
    }
    return sections;
  }

  // In a made-up file, many small pages could claim one place, and unpacking all of them would take too long.
  static bool canBeUnpacked(const Section& section, const Rivals& rivals) {
    Section all = {0, section.pageSize, section.isPacked, section.pages};
    for (const auto& [place, pages] : rivals) all.pages.insert(all.pages.end(), pages.begin(), pages.end());
    const KvUInt64 size = KvUInt64(all.pages.size()) * all.pageSize;
    all.size = static_cast<KvUInt32>(std::min<KvUInt64>(size, ~KvUInt32(0)));
    return all.isPlausible();
  }

  // Uses the last undamaged state. Programs that leave old pages in the file also leave records there, so the numbers
  // of their classes remain the same.
  void chooseMarkedPage(KvDwgSection name, const KvDwgMark& mark, const Rivals& rivals) {
    Section& section = sectionOf(name);
    if (rivals.empty() || section.pages.size() != 1 || !canBeUnpacked(section, rivals)) return;
    KvDwgBytes content;
    for (const Page& rival : rivals.begin()->second) {
      (void)load(section, rival, content);
      const std::optional<KvDwgMarkedSection> marked = KvDwgMarkedSection::of(content, mark);
      if (marked && marked->hasRightCrc) section.pages[0] = rival;
    }
  }

  void chooseMapPages(const Rivals& rivals) {
    Section& section = sectionOf(kHandles);
    if (rivals.empty() || !canBeUnpacked(section, rivals)) return;
    std::vector<std::vector<KvDwgBytes>> states;
    const auto statesOf = [&](const Page& page) {
      const auto found = rivals.find(page.placeInSection);
      return found == rivals.end() ? std::vector{page} : found->second;
    };
    bool isSound = true;
    for (const Page& page : section.pages) {
      states.emplace_back();
      for (const Page& state : statesOf(page)) isSound &= load(section, state, states.back().emplace_back());
    }
    for (const KvDwgBytes& start : states.front()) isSound &= kvDwgIsStartOfMap(start, mostObjects());
    if (!isSound) damaged(KvError_DwgDamaged(L"an object map. The drawing may be in an earlier state"));
    const std::vector<size_t> chosen = kvDwgChooseMapPages(states, mostObjects());
    for (size_t i = 0; i < chosen.size(); ++i) section.pages[i] = statesOf(section.pages[i])[chosen[i]];
  }

  // Uses the page in which most entries of the object map lead to an undamaged record with their handle.
  void chooseObjectPages(const Rivals& rivals) {
    Section& section = sectionOf(kObjects);
    if (rivals.empty() || !canBeUnpacked(section, rivals)) return;
    KvDwgObjectMap map = remainsOfMap().entries;
    std::erase_if(map, [&](const KvDwgObjectPlace& entry) { return entry.place >= section.size; });
    std::ranges::sort(map, {}, &KvDwgObjectPlace::place);
    KvUInt64 budget = 1u << 30; // bytes of records to check, since made-up ones could overlap
    for (Page& page : section.pages) {
      const auto found = rivals.find(page.placeInSection);
      if (found == rivals.end()) continue;
      const Page* best = nullptr;
      size_t most = 0;
      for (const Page& rival : found->second) {
        page = rival;
        (void)load(section, rival, page.content.emplace());
        const size_t numSound = numSoundRecords(map, page.placeInSection, budget);
        if (best && numSound < most) continue;
        best = &rival;
        most = numSound;
      }
      page = *best; // its content is unpacked again when it is needed, which reports damage
    }
  }

  // `map` is sorted by position.
  size_t numSoundRecords(const KvDwgObjectMap& map, KvUInt32 page, KvUInt64& budget) {
    const auto isSound = [&](const KvDwgObjectPlace& entry) {
      const std::optional<KvDwgRecordHead> record = recordHeadAt(entry.place, head().version);
      if (!record || record->handle != entry.handle || record->length() > budget) return false;
      budget -= record->length();
      return kvDwgEndsWithCrc(read(kObjects, entry.place, record->length()));
    };
    auto first = std::ranges::lower_bound(map, page, {}, &KvDwgObjectPlace::place);
    if (first != map.begin()) --first; // may extend into this page
    const auto last =
        std::ranges::lower_bound(first, map.end(), page + sectionOf(kObjects).pageSize, {}, &KvDwgObjectPlace::place);
    return static_cast<size_t>(std::count_if(first, last, isSound));
  }

  static std::optional<KvDwgSection> plainSectionAt(const KvDwgBytes& file, KvUInt64 page) {
    for (const auto& [section, at] : kPlacesInHead)
      if (kvDwgNumberAt<KvUInt32>(&file[at]) == page + kDataHeadSize) return section;
    return {};
  }

  std::optional<KvDwgSection> bulkData(const Section& section) {
    KvDwgBytes start;
    load(section, section.pages.front(), start);
    return kvDwgBeginsWith(start, kBulkDataLead) ? std::optional(kBulkData) : std::nullopt;
  }

  bool isWhole(const Section& section) {
    const auto isAtEnd = [this](const Page& page) { // the file may have been truncated after it
      return KvUInt64(page.placeInFile) + page.storedSize + 3 * kAlignment >= fileSize();
    };
    if (std::ranges::any_of(section.pages, isAtEnd)) return false;
    KvDwgBytes content;
    return std::ranges::all_of(section.pages, [&](const Page& page) { return load(section, page, content); });
  }

  // --- the pages

  // Returns false if the page is damaged; `content` then contains the bytes before the damage.
  bool load(const Section& section, const Page& page, KvDwgBytes& content) {
    const KvUInt32 needed = section.neededOf(page);
    const KvUInt32 size = std::min<KvUInt64>(page.storedSize, 2 * KvUInt64(needed) + kAlignment);
    const KvDwgBytes bytes = fromFile(page.placeInFile, KvUInt64(kDataHeadSize) + size, L"page");
    const KvDwgByteSpan stored = KvDwgByteSpan(bytes).subspan(kDataHeadSize);
    if (section.isPacked)
      return kvDwgUnpack(stored, needed, content) ||
             (needed < section.pageSize && content.size() >= section.size - page.placeInSection); // the rest is unused
    content.assign(stored.begin(), stored.begin() + std::min(size, needed));
    return true;
  }

  // Unpacking a page discards the last but one, if as many bytes have been read from that as a page contains. So two
  // pages are in memory if a section is read in order, and in any other order unpacking never takes longer than
  // reading.
  const KvDwgBytes& contentOf(KvDwgSection name, Page& page) {
    if (page.content) return *page.content;
    if (m_pLastButOne && m_pLastButOne->unread <= 0) m_pLastButOne->content.reset();
    KvDwgBytes content;
    const bool isSound = load(sectionOf(name), page, content);
    if (!isSound) damaged(KvError_DwgDamaged(L"a page of " + kvDwgSectionText(name)));
    m_pLastButOne = std::exchange(m_pLast, isSound ? &page : nullptr); // so that damage is reported only once
    page.unread = sectionOf(name).pageSize;
    return page.content.emplace(std::move(content));
  }

  KvDwgByteSpan readWithin(KvDwgSection name, KvUInt32 place, KvUInt32 n) override {
    Section& section = sectionOf(name);
    if (section.hasDamagedList) throw KvError_DwgDamaged(L"page list of " + kvDwgSectionText(name));
    const size_t likely = place / section.pageSize; // correct unless pages are missing
    if (likely >= section.pages.size()) return gather(name, place, n);
    Page& page = section.pages[likely];
    if (!page.content || place < page.placeInSection ||
        KvUInt64(place - page.placeInSection) + n > page.content->size())
      return gather(name, place, n);
    page.unread -= n;
    return {page.content->data() + (place - page.placeInSection), n};
  }

  KvDwgByteSpan gather(KvDwgSection name, KvUInt32 place, KvUInt32 n) {
    Section& section = sectionOf(name);
    const KvUInt64 end = KvUInt64(place) + n;
    auto page = std::ranges::partition_point(
        section.pages, [&](const Page& each) { return KvUInt64(each.placeInSection) + section.pageSize <= place; });
    m_joined.assign(n, 0);
    for (; page != section.pages.end() && page->placeInSection < end; ++page) {
      const KvDwgBytes& content = contentOf(name, *page);
      const KvUInt64 start = page->placeInSection, from = std::max<KvUInt64>(start, place);
      const KvUInt64 to = std::min<KvUInt64>(start + content.size(), end);
      if (from >= to) continue;
      std::copy_n(&content[from - start], to - from, &m_joined[from - place]);
      page->unread -= static_cast<KvInt64>(to - from);
    }
    return m_joined;
  }

  KvDwgMaps m_maps; // empty if the file is damaged
  bool m_canBeUpdated = false;
  std::array<Section, kSectionCount> m_sections;
  Page *m_pLast = nullptr, *m_pLastButOne = nullptr; // the last pages that were unpacked
  KvDwgBytes m_joined;
};

} // namespace

std::unique_ptr<KvDwgContainer> kvDwgOpenPaged(KvStreamBuf* stream, KvDwgContainer::DamageReport report) {
  return std::make_unique<PagedReader>(stream, std::move(report));
}

// The auxiliary header has the version of the program that wrote the file. Only AC1018 is also written by later ones;
// its file records have another form.
KvDwgBytes kvDwgNewHeadOfPaged(KvDwgByteSpan file) {
  constexpr KvUInt32 kAuxHeaderId = 2, kObjectsId = 7, kVersionAt = 3;
  constexpr int kMostSearched = 16; // pages with objects; searching a made-up one can take long
  constexpr KvDb::DwgVersion kVersions[] = {KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};
  KvDwgFileHead facts;
  std::map<KvDb::DwgVersion, size_t> numRecords; // one page may not decide, such as that of a long block table
  int numSearched = 0;
  for (size_t place = kFirstPage; place + kDataHeadSize < file.size(); place += kAlignment) {
    const DataHead head = dataHeadOf(&file[place], static_cast<KvUInt32>(place));
    if (head.kind != kDataPage || (head.section != kAuxHeaderId && head.section != kObjectsId)) continue;
    const size_t start = place + kDataHeadSize;
    KvDwgBytes content;
    (void)kvDwgUnpack(file.subspan(start, std::min<size_t>(head.storedSize, file.size() - start)), kPageSize, content);
    if (head.section == kObjectsId) {
      if (numRecords[KvDb::vAC18] != numRecords[KvDb::vAC24] || ++numSearched > kMostSearched) continue;
      for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC24})
        numRecords[version] = kvDwgFindRecords(content, version).size();
    } else if (head.section == kAuxHeaderId && content.size() >= kVersionAt + 4) {
      const auto version = KvDb::DwgVersion(kvDwgNumberAt<KvUInt16>(&content[kVersionAt]));
      if (std::ranges::count(kVersions, version) == 0) continue;
      facts.version = version;
      facts.maintenance = KvDb::MaintReleaseVer(kvDwgNumberAt<KvUInt16>(&content[kVersionAt + 2]));
    }
  }
  if (numRecords.empty()) return {};
  if (numRecords[KvDb::vAC18] > numRecords[KvDb::vAC24]) facts.version = KvDb::vAC18;
  return fileHead(facts, {}, KvDwgBytes(kBlockSize));
}
