// Composes a paged file: a new one, or the pages that change an old one. An old file keeps the pages whose content
// stays the same. New pages go into its gaps or behind its end, never over anything to which its head leads. The page
// map always goes to the end, so that the copy of the masked block that follows it does not overwrite the old copy.
#include "DwgPages.h"

#include "DwgSums.h"
#include <set>

namespace {

using namespace KvDwgPages;
using enum KvDwgSection;

class PagedWriter {
public:
  PagedWriter() = default; // for a new file
  explicit PagedWriter(KvDwgContainer& old) : m_pOld(&old), m_pages(old.maps()->pages) { takeOver(*old.maps()); }

  KvDwgUpdate compose(KvDwgContents& contents) {
    auto& sections = contents.sections;
    sections[kPreview] = kvDwgPreviewSection(contents.preview, 0);
    sections[kHandles] = contents.objectMap.bytes(0);
    std::erase_if(sections, [](const auto& section) { return section.second.empty() && section.first != kObjects; });
    std::erase_if(m_sections, [&](const auto& section) { return !sections.contains(section.first); });
    for (size_t i = 0; i < std::size(kSectionsById); ++i)
      if (const KvDwgSection name = kSectionsById[i]; sections.contains(name) && !m_sections.contains(name))
        m_sections[name] = {.name = kvDwgSectionName(name), .id = i < kNumFixedIds ? KvUInt32(i + 1) : ++m_highestId};

    for (const auto& [section, bytes] : sections) {
      if (section == kPreview)
        addPreview(contents.preview, bytes.size());
      else if (section == kObjects)
        addSection(section, contents.keptObjects, std::move(contents.packedObjects), bytes);
      else if (!hasContent(section, bytes))
        addSection(section, 0, {}, bytes);
      if (!m_sections[section].pages.empty()) m_places[section] = firstByteOf(m_sections[section]);
    }
    addMaps();
    m_update.head = fileHead(contents.head, m_places, m_update.pieces.back().bytes);
    m_update.length = m_end + kBlockSize;
    m_update.gaps = m_gaps.totalSize();
    m_update.canBeUpdated = m_gaps.size() <= kMostGaps;
    return std::move(m_update);
  }

private:
  // --- the old file

  void takeOver(const KvDwgMaps& old) {
    for (const SectionEntry& section : old.sections) {
      m_highestId = std::max(m_highestId, section.id);
      for (const KvDwgSection name : kSectionsById)
        if (section.name == kvDwgSectionName(name)) m_sections[name] = section;
    }
    for (auto page = m_pages.begin(); page != m_pages.end(); ++page) {
      m_end = page->place + page->size;
      m_highestPage = std::max(m_highestPage, page->number);
      m_placesOfPages[page->number] = page->place;
      // Not where the copy of the masked block may be. It is at the end, which need not be the end of a page.
      if (page->isGap() && page->size % kAlignment == 0 && m_end + kAlignment + kBlockSize <= old.fileSize)
        m_gaps.insert(page->size, page);
    }
    if (const size_t start = roundedUp(std::max(m_end, old.fileSize), kAlignment); start > m_end) {
      m_pages.push_back({-1, static_cast<KvUInt32>(start - m_end), m_end}); // contains the copy of the block
      m_end = start;
    }
  }

  bool hasContent(KvDwgSection section, KvDwgByteSpan bytes) {
    return m_pOld && m_pOld->size(section) == bytes.size() && std::ranges::equal(m_pOld->whole(section), bytes);
  }

  size_t firstByteOf(const SectionEntry& section) const {
    return m_placesOfPages.at(static_cast<KvInt32>(section.pages.front().number)) + kDataHeadSize;
  }

  // --- sections

  // The images contain their positions in the file.
  void addPreview(const KvDwgPreview& preview, size_t size) {
    const SectionEntry& old = m_sections[kPreview];
    if (!old.pages.empty() && hasContent(kPreview, kvDwgPreviewSection(preview, firstByteOf(old)))) return;
    const size_t place = placeFor(roundedUp(kDataHeadSize + formOf(kPreview, size).size, kAlignment));
    addSection(kPreview, 0, {}, kvDwgPreviewSection(preview, place + kDataHeadSize));
  }

  // The section gets its first `kept` bytes from the old file, then these packed pages and the rest of its bytes.
  void addSection(KvDwgSection name, size_t kept, KvDwgPieces pages, KvDwgByteSpan rest) {
    SectionEntry& section = m_sections[name];
    const PageForm form = formOf(name, rest.size());
    const KvUInt64 size = kept + KvUInt64(pages.size()) * form.size + rest.size();
    if (size > kDwgLargestFile) throw KvError(eOutOfRange);
    for (size_t place = 0; place < rest.size(); place += form.size)
      pages.push_back(storedPage(rest.subspan(place, std::min(form.size, rest.size() - place)), form));
    section.size = size;
    section.pageSize = static_cast<KvUInt32>(form.size);
    section.packing = form.packing;
    section.encryption = form.encryption;
    std::erase_if(section.pages, [kept](const SectionPage& page) { return page.place >= kept; });
    for (KvDwgBytes& page : pages) {
      const PagesMapEntry& room = take(roundedUp(kDataHeadSize + page.size(), kAlignment));
      section.pages.push_back({KvUInt32(room.number), static_cast<KvUInt32>(page.size()), kept});
      KvDwgBytes head = dataHead(section.id, kept, page, room.place);
      addPieces(room, std::move(head), std::move(page));
      kept += form.size;
    }
  }

  // --- pages

  GapsTree::Node* gapFor(size_t size) const {
    GapsTree::Node* const exact = m_gaps.find(static_cast<KvUInt32>(size));
    return exact ? exact : m_gaps.findOnRightSpine(static_cast<KvUInt32>(size));
  }
  KvUInt64 placeFor(size_t size) const { // where take() would put a page
    const GapsTree::Node* const gap = gapFor(size);
    return gap ? gap->entry->place : m_end;
  }

  PagesMapEntry take(size_t size) {
    GapsTree::Node* const gap = gapFor(size);
    const PagesMapEntry page{++m_highestPage, static_cast<KvUInt32>(size), placeFor(size)};
    m_placesOfPages[page.number] = page.place;
    if (!gap) {
      m_pages.push_back(page);
      m_end += size;
      return page;
    }
    const PagesMap::iterator rest = gap->entry;
    m_gaps.erase(gap);
    m_pages.insert(rest, page);
    rest->place += page.size;
    rest->size -= page.size;
    if (rest->size)
      m_gaps.insert(rest->size, rest);
    else
      m_pages.erase(rest);
    return page;
  }

  void addPieces(const PagesMapEntry& room, KvDwgBytes head, KvDwgBytes body) {
    const size_t used = head.size() + body.size(), headSize = head.size();
    if (headSize) m_update.pieces.push_back({room.place, std::move(head)});
    m_update.pieces.push_back({room.place + headSize, std::move(body)});
    if (used == room.size) return;
    KvDwgBytes filler(room.size - used);
    kvDwgMask(filler);
    m_update.pieces.push_back({room.place + used, std::move(filler)});
  }

  // --- the maps

  void addMaps() {
    std::vector<SectionEntry> sections(1); // the empty one
    for (const auto& [name, section] : m_sections) sections.push_back(section);
    KvDwgBytes page = systemPage(kSectionMapPage, sectionMapBytes(sections));
    const PagesMapEntry sectionMap = take(roundedUp(page.size(), kAlignment));
    addPieces(sectionMap, {}, std::move(page));

    std::set<KvInt32> used{sectionMap.number};
    for (const SectionEntry& section : sections)
      for (const SectionPage& each : section.pages) used.insert(static_cast<KvInt32>(each.number));
    giveUpPagesExcept(used);
    const PagesMapEntry pageMap = addPageMap();
    const BlockFacts facts{.numPages = static_cast<KvUInt32>(m_pages.size() - m_gaps.size()),
                           .end = m_end,
                           .pageMap = static_cast<KvUInt32>(pageMap.number),
                           .sectionMap = static_cast<KvUInt32>(sectionMap.number),
                           .pageMapPlace = pageMap.place};
    m_update.pieces.push_back({m_end, maskedBlock(facts, m_gaps)});
  }

  // Adjacent gaps are joined.
  void giveUpPagesExcept(const std::set<KvInt32>& used) {
    m_gaps.clear();
    for (auto page = m_pages.begin(); page != m_pages.end();) {
      if (!page->isGap() && !used.contains(page->number)) {
        m_update.givenUp.push_back(page->place);
        page->number = -1;
      }
      const auto next = std::next(page);
      if (page->isGap() && page != m_pages.begin() && std::prev(page)->isGap()) {
        std::prev(page)->size += page->size;
        m_pages.erase(page);
      }
      page = next;
    }
    KvInt32 number = 0;
    for (auto page = m_pages.begin(); page != m_pages.end(); ++page) {
      if (!page->isGap()) continue;
      page->number = --number;
      m_gaps.insert(page->size, page);
    }
  }

  // The page map contains its own size, which depends on how well it can be packed.
  PagesMapEntry addPageMap() {
    m_pages.push_back({++m_highestPage, 0, m_end});
    for (PagesMapEntry& entry = m_pages.back();;) {
      KvDwgBytes page = systemPage(kPageMapPage, pagesMapBytes(m_pages, m_gaps));
      if (page.size() <= entry.size) {
        addPieces(entry, {}, std::move(page));
        m_end += entry.size;
        return entry;
      }
      entry.size = static_cast<KvUInt32>(roundedUp(page.size(), kAlignment));
    }
  }

  KvDwgContainer* m_pOld = nullptr; // null for a new file
  std::map<KvDwgSection, SectionEntry> m_sections;
  KvUInt32 m_highestId = kNumFixedIds;

  PagesMap m_pages;
  GapsTree m_gaps; // while adding pages: only those that may be overwritten
  std::map<KvInt32, KvUInt64> m_placesOfPages;
  KvUInt64 m_end = kFirstPage; // of the pages
  KvInt32 m_highestPage = 0;

  Places m_places;
  KvDwgUpdate m_update;
};

} // namespace

size_t kvDwgPackFullPages(KvDwgContents& contents) {
  KvDwgBytes& records = contents.sections[kObjects];
  const size_t taken = records.size() / kPageSize * kPageSize;
  for (size_t place = 0; place < taken; place += kPageSize)
    contents.packedObjects.push_back(storedPage({&records[place], kPageSize}, {kPageSize, kPacked}));
  records.erase(records.begin(), records.begin() + static_cast<std::ptrdiff_t>(taken));
  return taken;
}

KvDwgPieces kvDwgComposePaged(KvDwgContents& contents) {
  KvDwgUpdate file = PagedWriter().compose(contents);
  KvDwgPieces pieces{std::move(file.head)};
  for (KvDwgUpdate::Piece& piece : file.pieces) pieces.push_back(std::move(piece.bytes));
  return pieces;
}

KvDwgUpdate kvDwgComposeUpdate(KvDwgContainer& old, KvDwgContents contents) {
  KvDwgUpdate update = PagedWriter(old).compose(contents);
  if (update.length > kDwgLargestFile) throw KvError(eOutOfRange);
  return update;
}
