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
  KvUInt32 packing;
};

// Other programs read the plain ones from their place in the head of the file, without the maps: each is one page.
PageForm formOf(KvDwgSection section, size_t size) {
  switch (section) {
  case kPreview: return {roundedUp(size, 0x400), kPlain};
  case kSummaryInfo: return {roundedUp(size, 0x100), kPlain};
  case kAppInfo:
  case kVbaProject: return {roundedUp(size, 0x80), kPlain};
  case kFileDepList: return {0x80, kPlain};
  default: return {kPageSize, kPacked};
  }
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
  KvDwgBytes compose(KvDwgContents& contents) {
    auto& sections = contents.sections;
    sections[kPreview] = kvDwgPreviewSection(contents.preview, kFirstPage + kDataHeadSize);
    sections[kHandles] = kvDwgWriteObjectMap(contents.objectMap, 0);
    std::erase_if(sections, [](const auto& section) { return section.second.empty(); });

    size_t plainSize = 0;
    for (const auto& [section, bytes] : sections) plainSize += bytes.size();
    m_file.reserve(plainSize); // what is not used is never touched

    auto id = static_cast<KvUInt32>(sections.size());
    KvDwgByteWriter(m_sectionMap).u32(id + 1, kPacked, kPageSize, 0, id + 1);
    addSection("", 0, {}, {kPageSize, kPacked});
    for (auto& [section, bytes] : sections) {
      m_places[section] = m_file.size() + kDataHeadSize;
      addSection(kvDwgSectionName(section), id--, bytes, formOf(section, bytes.size()));
      bytes = KvDwgBytes();
    }
    addPage(systemPage(kSectionMapPage, m_sectionMap));
    const size_t pageMapPlace = m_file.size();
    addPageMap();

    const KvDwgBytes block = maskedBlock(pageMapPlace);
    KvDwgByteWriter(m_file).bytes(block);
    std::ranges::copy(fileHead(contents.head, block), m_file.begin());
    return std::move(m_file);
  }

private:
  void addSection(const char* name, KvUInt32 id, KvDwgByteSpan bytes, PageForm form) {
    KvDwgByteWriter map(m_sectionMap);
    map.u64(bytes.size()).u32(roundedUp(bytes.size(), form.size) / form.size, form.size, 1, form.packing, id, 0);
    const size_t nameSize = std::strlen(name);
    map.bytes({reinterpret_cast<const KvUInt8*>(name), nameSize}).zeros(kNameSize - nameSize);
    KvDwgBytes last;
    for (size_t place = 0; place < bytes.size(); place += form.size) {
      KvDwgByteSpan piece = bytes.subspan(place, std::min(form.size, bytes.size() - place));
      if (piece.size() < form.size) {
        KvDwgByteWriter(last).bytes(piece).zeros(form.size - piece.size());
        piece = last;
      }
      const size_t stored = addDataPage(id, place, piece, form.packing);
      map.u32(m_numPages, stored).u64(place);
    }
  }

  size_t addDataPage(KvUInt32 section, size_t place, KvDwgByteSpan piece, KvUInt32 packing) { // answers the stored size
    KvDwgBytes packed, page;
    if (packing == kPacked) kvDwgPack(piece, packed);
    const KvDwgByteSpan stored = packing == kPacked ? packed : piece;
    const KvUInt32 sum = kvDwgPageSum(stored);
    KvDwgByteWriter(page).u32(kDataPage, section, stored.size(), piece.size()).u64(place).u32(0, sum);
    kvDwgStore<KvUInt32>(&page[0x18], kvDwgPageSum(page, sum));
    maskDataHead(page.data(), m_file.size());
    KvDwgByteWriter(page).bytes(stored);
    addPage(page);
    return stored.size();
  }

  void addPage(KvDwgByteSpan page, size_t leastSize = 0) {
    const size_t size = std::max(roundedUp(page.size(), kAlignment), leastSize), filler = size - page.size();
    KvDwgByteWriter(m_file).bytes(page).zeros(filler);
    kvDwgMask(std::span(m_file).last(filler));
    KvDwgByteWriter(m_pageMap).u32(++m_numPages, size);
  }

  // It names its own size, and how well it packs depends on that.
  void addPageMap() {
    for (size_t size = 0;;) {
      KvDwgBytes map = m_pageMap;
      KvDwgByteWriter(map).u32(m_numPages + 1, size);
      const KvDwgBytes page = systemPage(kPageMapPage, map);
      if (page.size() <= size) return addPage(page, size);
      size = roundedUp(page.size(), kAlignment);
    }
  }

  KvDwgBytes maskedBlock(size_t pageMapPlace) const {
    constexpr KvUInt8 kSignature[] = "AcFssFcAJMB";
    KvDwgBytes block;
    KvDwgByteWriter out(block);
    out.bytes(kSignature).u32(0, kBlockSize, 4).u32(0, 0, 0, 1); // no gaps
    out.u32(m_numPages).u64(m_file.size() - kFirstPage, m_file.size()).u32(0, m_numPages).u32(0x20, 0x80, 0x40);
    out.u32(m_numPages).u64(pageMapPlace - kFirstPage).u32(m_numPages - 1).u32(m_numPages, 0).u32(0);
    kvDwgStore<KvUInt32>(&block[kBlockCrcAt], kvDwgCrc32(block));
    kvDwgMask(block);
    return block;
  }

  KvDwgBytes fileHead(const KvDwgFileHead& facts, KvDwgByteSpan block) {
    KvDwgBytes mask(kFirstPage), head = kvDwgCommonHead(facts, static_cast<KvUInt32>(m_places[kPreview]));
    kvDwgMask(mask);
    KvDwgByteWriter out(head);
    out.zeros(3).u32(0, 0, m_places[kSummaryInfo], m_places[kVbaProject], kBlockPlace);
    out.u32(facts.version == KvDb::vAC18 ? 0 : m_places[kAppInfo]);
    out.zeros(kBlockPlace - head.size()).bytes(block).bytes(KvDwgByteSpan(mask).subspan(kBlockPlace + kBlockSize));
    return head;
  }

  KvDwgBytes m_file = KvDwgBytes(kFirstPage);
  KvDwgBytes m_sectionMap, m_pageMap;
  KvUInt32 m_numPages = 0;
  std::map<KvDwgSection, size_t> m_places; // of the first byte in the file
};

} // namespace

KvDwgBytes kvDwgComposePaged(KvDwgContents& contents) { return PagedWriter().compose(contents); }
