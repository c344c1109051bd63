/*
 * Turns the maps, pages and head of a paged file into bytes and reads the two maps back. Bytes of
 * a section pass through formOf, which picks page size and packing, then storedPage, which pads
 * and packs them, then dataHead, which needs the stored bytes and their final position. The maps
 * go through systemPage instead. maskedBlock can be built only when both maps have their page
 * numbers, and fileHead comes last because it contains that block. The functions share no state,
 * so the caller keeps this order.
 */
#include "DwgPages.h"

#include "DwgPacking.h"
#include "DwgSums.h"
#include <algorithm>

namespace KvDwgPages {

using enum KvDwgSection;

// XOR with the same position also removes the mask. A page that moves in the file needs its head
// masked anew.
void maskDataHead(KvUInt8* head, size_t placeInFile) {
  const KvUInt32 mask = 0x4164536B ^ static_cast<KvUInt32>(placeInFile);
  for (KvUInt8* at = head; at != head + kDataHeadSize; at += 4)
    kvDwgStore<KvUInt32>(at, kvDwgNumberAt<KvUInt32>(at) ^ mask);
}

// --- the two maps

PagesMap readPagesMap(KvDwgByteSpan bytes, KvUInt64 fileSize) {
  PagesMap pages;
  // The map stores no positions. Each follows from the sizes of all entries before it, so gaps
  // must be listed too and the order must be that of the file.
  KvUInt64 place = kFirstPage;
  for (KvDwgByteReader in(bytes, L"page map"); in.left();) {
    const auto number = static_cast<KvInt32>(in.u32());
    const KvUInt32 size = in.u32();
    // Only the start of an entry is checked against the file size, not its end.
    in.require(place <= fileSize && size >= kSystemHeadSize);
    if (number < 0) in.take(16); // the position of the gap in the tree
    pages.push_back({number, size, place});
    place += size;
  }
  return pages;
}

KvDwgBytes pagesMapBytes(const PagesMap& pages, const GapsTree& gaps) {
  std::map<const PagesMapEntry*, const GapsTree::Node*> nodes;
  // Nodes are found by the address of their entry, so the tree must point into this very list, not
  // a copy, and must hold every gap, or at() throws.
  for (const auto& node : gaps.nodes()) nodes[&*node->entry] = node.get();
  KvDwgBytes map;
  for (const PagesMapEntry& entry : pages)
    if (entry.isGap())
      GapsTree::write(*nodes.at(&entry), map);
    else
      KvDwgByteWriter(map).u32(entry.number, entry.size);
  return map;
}

std::vector<SectionEntry> readSectionMap(KvDwgByteSpan bytes) {
  KvDwgByteReader in(bytes, L"section map");
  std::vector<SectionEntry> sections;
  KvUInt32 count = in.u32();
  for (in.take(16); count; --count) {
    SectionEntry& section = sections.emplace_back();
    section.size = in.u64();
    const KvUInt32 numPages = in.u32();
    section.pageSize = in.u32();
    in.u32();
    section.packing = in.u32();
    section.id = in.u32();
    section.encryption = in.u32();
    const KvDwgByteSpan name = in.take(kNameSize);
    // A name that fills its whole field has no zero at the end.
    section.name.assign(name.begin(), std::ranges::find(name, 0));
    // The product needs 64 bits: 0x10000000 pages times 16 would wrap to 0 in 32 bits and pass as
    // an empty list.
    for (KvDwgByteReader list(in.take(KvUInt64(numPages) * 16), L"section map"); list.left();) {
      const KvUInt32 number = list.u32(), storedSize = list.u32();
      section.pages.push_back({number, storedSize, list.u64()});
    }
  }
  return sections;
}

// The empty section comes first, then the others by descending id.
KvDwgBytes sectionMapBytes(const std::vector<SectionEntry>& sections) {
  std::vector<const SectionEntry*> sorted;
  for (const SectionEntry& section : sections) sorted.push_back(&section);
  // Ids 3, 0, 7 become 0, 7, 3. Testing b first keeps two zero ids equal, as a strict order
  // requires.
  std::ranges::sort(sorted, [](auto* a, auto* b) { return b->id != 0 && (a->id == 0 || a->id > b->id); });
  KvDwgBytes map;
  KvDwgByteWriter out(map);
  // The last number is one above the highest id, which stands second after sorting: 8 for ids 0,
  // 7, 3.
  out.u32(sorted.size(), kPacked, kPageSize, 0, sorted.size() > 1 ? sorted[1]->id + 1 : 1);
  for (const SectionEntry* section : sorted) {
    const auto* name = reinterpret_cast<const KvUInt8*>(section->name.data());
    out.u64(section->size).u32(section->pages.size(), section->pageSize, 1, section->packing, section->id);
    out.u32(section->encryption).bytes({name, section->name.size()}).zeros(kNameSize - section->name.size());
    for (const SectionPage& page : section->pages) out.u32(page.number, page.storedSize).u64(page.place);
  }
  return map;
}

// --- pages

// Other programs read unpacked sections at the positions in the head of the file, without the maps. So each has only
// one page.
PageForm formOf(KvDwgSection section, size_t size) {
  // Rounding the whole size up makes one page suffice: a preview of 0x450 bytes gets a page of
  // 0x800, a summary of that size 0x500.
  switch (section) {
  case kPreview: return {roundedUp(size, 0x400), kPlain};
  case kSummaryInfo: return {roundedUp(size, 0x100), kPlain};
  case kAppInfo:
  case kVbaProject: return {roundedUp(size, 0x80), kPlain};
  case kFileDepList: return {roundedUp(size, 0x80), kPlain, kUnknownEncryption};
  default: return {kPageSize, kPacked};
  }
}

KvDwgBytes storedPage(KvDwgByteSpan piece, const PageForm& form) {
  KvDwgBytes filled, packed;
  // A short piece is filled with zeros before packing, so each page unpacks to the full page size.
  // Only the size of the section tells where its content ends.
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

KvDwgBytes dataHead(KvUInt32 section, size_t placeInSection, KvDwgByteSpan stored, size_t placeInFile) {
  const KvUInt32 sum = kvDwgPageSum(stored);
  KvDwgBytes head;
  KvDwgByteWriter(head)
      .u32(kDataPage, section, stored.size(), roundedUp(kDataHeadSize + stored.size(), kAlignment))
      .u64(placeInSection)
      .u32(0, sum);
  // The sum of the stored bytes seeds that of the head, whose own field at 0x18 is still zero.
  // Masking must follow, as it changes the summed bytes.
  kvDwgStore<KvUInt32>(&head[0x18], kvDwgPageSum(head, sum));
  maskDataHead(head.data(), placeInFile);
  return head;
}

KvDwgBytes systemPage(KvUInt32 kind, KvDwgByteSpan content) {
  KvDwgBytes packed, page;
  kvDwgPack(content, packed);
  KvDwgByteWriter(page).u32(kind, content.size(), packed.size(), kPacked, 0);
  // Here the head is summed first and seeds the sum of the content, the reverse of dataHead. The
  // content is appended afterwards, so that the inner sum covers the head alone.
  kvDwgStore<KvUInt32>(&page[kSystemHeadSize - 4], kvDwgPageSum(packed, kvDwgPageSum(page)));
  KvDwgByteWriter(page).bytes(packed);
  return page;
}

// --- the head of the file

KvDwgBytes maskedBlock(const BlockFacts& facts, const GapsTree& gaps) {
  constexpr KvUInt8 kSignature[] = "AcFssFcAJMB";
  KvDwgBytes block;
  KvDwgByteWriter out(block);
  out.bytes(kSignature).u32(0, kBlockSize, 4);
  out.u32(gaps.numberOfRoot(), gaps.numberOfLargest(), gaps.numberOfSmallest(), 1);
  out.u32(facts.pageMap).u64(facts.end - kFirstPage, facts.end).u32(gaps.size(), facts.numPages);
  out.u32(0x20, 0x80, 0x40, facts.pageMap).u64(facts.pageMapPlace - kFirstPage).u32(facts.sectionMap);
  out.u32(facts.pageMap, gaps.size(), 0); // gaps are numbered from -1 on
  // The sum covers the unmasked block, so every other field must be written before it and the mask
  // applied after it.
  kvDwgStore<KvUInt32>(&block[kBlockCrcAt], kvDwgCrc32(block));
  kvDwgMask(block);
  return block;
}

KvDwgBytes fileHead(const KvDwgFileHead& facts, const Places& places, KvDwgByteSpan block) {
  const auto placeOf = [&](KvDwgSection section) {
    const auto found = places.find(section);
    // A section that the file lacks gets position 0.
    return static_cast<KvUInt32>(found == places.end() ? 0 : found->second);
  };
  KvDwgBytes mask(kFirstPage), head = kvDwgCommonHead(facts, placeOf(kPreview));
  kvDwgMask(mask);
  KvDwgByteWriter out(head);
  const bool isNewest = facts.version >= KvDb::vAC32;
  out.u8(0, isNewest ? 0 : facts.version, kvDwgMaintenanceByte(facts));
  out.u32(0, 0, placeOf(kSummaryInfo), placeOf(kVbaProject), kBlockPlace, placeOf(kAppInfo), 0, 0, 0);
  if (isNewest) out.u32(facts.maintenance, facts.maintenance);
  // The zeros absorb the different lengths of the head, which is 8 bytes longer for the newest
  // version, so the block always starts at kBlockPlace.
  out.zeros(kBlockPlace - head.size()).bytes(block).bytes(KvDwgByteSpan(mask).subspan(kBlockPlace + kBlockSize));
  return head;
}

} // namespace KvDwgPages

// Counts also the gaps that PagedWriter does not reuse, such as unaligned ones.
KvUInt64 KvDwgMaps::gaps() const {
  KvUInt64 sum = 0;
  for (const KvDwgPages::PagesMapEntry& page : pages) sum += page.isGap() ? page.size : 0;
  return sum;
}
