#include "DwgPages.h"

#include "DwgPacking.h"
#include "DwgSums.h"
#include <cstring>

namespace {

using namespace KvDwgPages;
using enum KvDwgSection;

size_t roundedUp(size_t size, size_t unit) { return (size + unit - 1) / unit * unit; }

struct PageForm {
  size_t size;
  KvUInt32 packing, encryption = kNotEncrypted;
};

// Other programs read unpacked sections at the positions in the head of the file, without the maps. So each has only
// one page.
PageForm formOf(KvDwgSection section, size_t size) {
  switch (section) {
  case kPreview: return {roundedUp(size, 0x400), kPlain};
  case kSummaryInfo: return {roundedUp(size, 0x100), kPlain};
  case kAppInfo:
  case kVbaProject: return {roundedUp(size, 0x80), kPlain};
  case kFileDepList: return {roundedUp(size, 0x80), kPlain, kUnknownEncryption};
  default: return {kPageSize, kPacked};
  }
}

KvDwgBytes storedPage(KvDwgByteSpan piece, PageForm form) {
  KvDwgBytes filled, packed;
  if (piece.size() < form.size) {
    KvDwgByteWriter(filled).bytes(piece).zeros(form.size - piece.size());
    piece = filled;
  }
  if (form.packing == kPacked) {
    kvDwgPack(piece, packed);
    piece = packed;
  }
  return KvDwgBytes(piece.begin(), piece.end()); // a copy without unused capacity
}

KvDwgBytes systemPage(KvUInt32 kind, KvDwgByteSpan content) {
  KvDwgBytes packed, page;
  kvDwgPack(content, packed);
  KvDwgByteWriter(page).u32(kind, content.size(), packed.size(), kPacked, 0);
  kvDwgStore<KvUInt32>(&page[kSystemHeadSize - 4], kvDwgPageSum(packed, kvDwgPageSum(page)));
  KvDwgByteWriter(page).bytes(packed);
  return page;
}

class PagedWriter {
public:
  KvDwgPieces compose(KvDwgContents& contents) {
    auto& sections = contents.sections;
    sections[kPreview] = kvDwgPreviewSection(contents.preview, kFirstPage + kDataHeadSize);
    sections[kHandles] = contents.objectMap.bytes(0);
    std::erase_if(sections, [](const auto& section) { return section.second.empty() && section.first != kObjects; });

    std::map<KvDwgSection, KvUInt32> ids;
    KvUInt32 id = 0;
    for (const KvDwgSection& section : kSectionsById)
      if (id < kNumFixedIds || sections.contains(section)) ids[section] = ++id;
    addSection("", 0, {}, {}, {kPageSize, kPacked});
    for (const auto& [section, bytes] : sections) {
      m_places[section] = m_size + kDataHeadSize;
      KvDwgPieces pages = section == kObjects ? std::move(contents.packedObjects) : KvDwgPieces();
      addSection(kvDwgSectionName(section), ids[section], std::move(pages), bytes, formOf(section, bytes.size()));
    }
    addPage({}, systemPage(kSectionMapPage, sectionMap(id)));
    const size_t pageMapPlace = m_size;
    addPageMap();

    m_file.push_back(maskedBlock(pageMapPlace));
    m_file.front() = fileHead(contents.head, m_file.back());
    return std::move(m_file);
  }

private:
  // Adds a section that consists of the given packed pages and the rest of its bytes.
  void addSection(const char* name, KvUInt32 id, KvDwgPieces pages, KvDwgByteSpan rest, PageForm form) {
    const KvUInt64 size = KvUInt64(pages.size()) * form.size + rest.size();
    if (size > kDwgLargestFile) throw KvError(eOutOfRange);
    for (size_t place = 0; place < rest.size(); place += form.size)
      pages.push_back(storedPage(rest.subspan(place, std::min(form.size, rest.size() - place)), form));
    KvDwgByteWriter map(m_sections[id]);
    map.u64(size).u32(pages.size(), form.size, 1, form.packing, id, form.encryption);
    const size_t nameSize = std::strlen(name);
    map.bytes({reinterpret_cast<const KvUInt8*>(name), nameSize}).zeros(kNameSize - nameSize);
    for (size_t i = 0; i < pages.size(); ++i) {
      map.u32(m_numPages + 1, pages[i].size()).u64(i * form.size);
      addDataPage(id, i * form.size, std::move(pages[i]));
    }
  }

  KvDwgBytes sectionMap(KvUInt32 highestId) const { // the empty section first, then the others by descending id
    KvDwgBytes map;
    KvDwgByteWriter out(map);
    out.u32(m_sections.size(), kPacked, kPageSize, 0, highestId + 1).bytes(m_sections.at(0));
    for (auto section = m_sections.rbegin(); section->first != 0; ++section) out.bytes(section->second);
    return map;
  }

  void addDataPage(KvUInt32 section, size_t place, KvDwgBytes stored) {
    const KvUInt32 sum = kvDwgPageSum(stored);
    KvDwgBytes head;
    KvDwgByteWriter(head)
        .u32(kDataPage, section, stored.size(), roundedUp(kDataHeadSize + stored.size(), kAlignment))
        .u64(place)
        .u32(0, sum);
    kvDwgStore<KvUInt32>(&head[0x18], kvDwgPageSum(head, sum));
    maskDataHead(head.data(), m_size);
    addPage(std::move(head), std::move(stored));
  }

  void addPage(KvDwgBytes head, KvDwgBytes body, size_t leastSize = 0) {
    const size_t used = head.size() + body.size(), size = std::max(roundedUp(used, kAlignment), leastSize);
    m_file.push_back(std::move(head));
    m_file.push_back(std::move(body));
    kvDwgMask(m_file.emplace_back(size - used));
    m_size += size;
    KvDwgByteWriter(m_pageMap).u32(++m_numPages, size);
  }

  // The page map contains its own size, which depends on how well it can be packed.
  void addPageMap() {
    for (size_t size = 0;;) {
      KvDwgBytes map = m_pageMap;
      KvDwgByteWriter(map).u32(m_numPages + 1, size);
      const KvDwgBytes page = systemPage(kPageMapPage, map);
      if (page.size() <= size) return addPage({}, page, size);
      size = roundedUp(page.size(), kAlignment);
    }
  }

  KvDwgBytes maskedBlock(size_t pageMapPlace) const {
    constexpr KvUInt8 kSignature[] = "AcFssFcAJMB";
    KvDwgBytes block;
    KvDwgByteWriter out(block);
    out.bytes(kSignature).u32(0, kBlockSize, 4).u32(0, 0, 0, 1); // no gaps
    out.u32(m_numPages).u64(m_size - kFirstPage, m_size).u32(0, m_numPages).u32(0x20, 0x80, 0x40);
    out.u32(m_numPages).u64(pageMapPlace - kFirstPage).u32(m_numPages - 1).u32(m_numPages, 0).u32(0);
    kvDwgStore<KvUInt32>(&block[kBlockCrcAt], kvDwgCrc32(block));
    kvDwgMask(block);
    return block;
  }

  KvDwgBytes fileHead(const KvDwgFileHead& facts, KvDwgByteSpan block) {
    KvDwgBytes mask(kFirstPage), head = kvDwgCommonHead(facts, static_cast<KvUInt32>(m_places[kPreview]));
    kvDwgMask(mask);
    KvDwgByteWriter out(head);
    const bool isNewest = facts.version >= KvDb::vAC32;
    out.u8(0, isNewest ? 0 : facts.version, kvDwgMaintenanceByte(facts));
    out.u32(0, 0, m_places[kSummaryInfo], m_places[kVbaProject], kBlockPlace, m_places[kAppInfo], 0, 0, 0);
    if (isNewest) out.u32(facts.maintenance, facts.maintenance);
    out.zeros(kBlockPlace - head.size()).bytes(block).bytes(KvDwgByteSpan(mask).subspan(kBlockPlace + kBlockSize));
    return head;
  }

  KvDwgPieces m_file = KvDwgPieces(1); // the first piece is the head of the file, which is written last
  size_t m_size = kFirstPage;
  std::map<KvUInt32, KvDwgBytes> m_sections; // entries of the section map, by id
  KvDwgBytes m_pageMap;
  KvUInt32 m_numPages = 0;
  std::map<KvDwgSection, size_t> m_places; // the position of the first byte of each section in the file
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

KvDwgPieces kvDwgComposePaged(KvDwgContents& contents) { return PagedWriter().compose(contents); }
