// The container of AC1015 files. The sections follow each other, and the head of the file has a locator (number,
// position, size) for each. The objects have no locator: the object map contains their positions in the file.
#include "DwgContainerKinds.h"

#include "DwgStream.h"
#include "DwgSums.h"
#include <optional>

namespace {

using enum KvDwgSection;

// The index of a section here is the number written in its locator, so the order is part of the
// format. The first three are the ones a file must have.
constexpr KvDwgSection kLocated[] = {kHeader, kClasses, kHandles, kObjFreeSpace, kTemplate, kAuxHeader}; // by number
// A locator takes 9 bytes: 1 for the number, 4 for the position and 4 for the size.
constexpr KvUInt32 kNeededLocators = 3, kLocatorSize = 9;
constexpr KvDwgMark kHeadEnd = {0x95, 0xA0, 0x4E, 0x28, 0x99, 0x82, 0x1A, 0xE5,
                                0x5E, 0x41, 0xE0, 0x5F, 0x9D, 0x3A, 0x4D, 0x00};
// Known before the head is composed, because the places of all other pieces start from it. It must
// equal what kvDwgComposePlain writes: the common head, then 4 + 6 * 9 + 2 + 16 = 76 bytes.
constexpr size_t kHeadSize = kDwgCommonHeadSize + 4 + std::size(kLocated) * kLocatorSize + 2 + sizeof kHeadEnd;
constexpr KvDwgMark kSecondHeadMark = {0xD4, 0x7B, 0x21, 0xCE, 0x28, 0x93, 0x9F, 0xBF,
                                       0x53, 0x24, 0x40, 0x09, 0x12, 0x3C, 0xAA, 0x01};
constexpr KvUInt32 kBlockSize = 0x10000, kTemplateSize = 4;

struct Extent {
  KvUInt32 place = 0, size = 0;
};

class PlainContainer : public KvDwgContainer {
public:
  PlainContainer(KvStreamBuf* stream, DamageReport report) : KvDwgContainer(stream, std::move(report)) {
    try {
      readLocators();
    } catch (const KvError_DwgDamaged& damage) {
      damaged(damage);
      findMarkedSections();
    }
    // Positions in the object map count from the start of the file, so the objects extend over all
    // of it, from place 0.
    m_extents[kObjects] = {0, fileSize()};
    if (const auto preview = markedSectionAt(previewPlace(), kDwgPreviewMark, 0)) m_extents[kPreview] = *preview;
  }

  // The blocks that have been read are not copied: a new reader starts with an empty cache of its
  // own.
  PlainContainer(const PlainContainer& other) : KvDwgContainer(other), m_extents(other.m_extents) {}
  std::unique_ptr<KvDwgContainer> newReader() const override { return std::make_unique<PlainContainer>(*this); }

  KvUInt32 size(KvDwgSection section) const override {
    const auto found = m_extents.find(section);
    return found == m_extents.end() ? 0 : found->second.size;
  }

private:
  void readLocators() {
    constexpr KvChar kPart[] = L"head of the file";
    const KvUInt32 count = kvDwgNumberAt<KvUInt32>(fromFile(kDwgCommonHeadSize, 4, kPart).data());
    // Computed in 64 bits, since a damaged count times 9 could wrap around to a small size.
    const KvUInt64 summed = kDwgCommonHeadSize + 4 + KvUInt64(count) * kLocatorSize;
    const KvDwgBytes head = fromFile(0, summed + 2, kPart);
    KvDwgByteReader in(head, kPart);
    // The CRC covers everything from the first byte to the last locator. The check comes before
    // any extent is stored, so a failure leaves none behind for the search by marks.
    in.require(count >= kNeededLocators && kvDwgNumberAt<KvUInt16>(&head[summed]) == kvDwgCrc16({head.data(), summed}));
    in.take(kDwgCommonHeadSize + 4);
    for (KvUInt32 i = 0; i < count; ++i) {
      const KvUInt32 number = in.u8();
      const Extent extent{in.u32(), in.u32()};
      if (number >= std::size(kLocated)) continue;
      // An extent that goes past the end of the file is dropped, and the section then has size 0.
      // This is reported only for the needed sections.
      if (KvUInt64(extent.place) + extent.size <= fileSize())
        m_extents[kLocated[number]] = extent;
      else if (number < kNeededLocators)
        damaged(KvError_DwgDamaged(kvDwgSectionText(kLocated[number]) + L" is cut off"));
    }
  }

  // The stored size counts only the content, while the extent includes the marks, the size field
  // and the CRC. With 100 bytes of content and a CRC of 2, it is 100 + 20 + 2 + 16 = 138 bytes, or
  // less if the file ends earlier.
  std::optional<Extent> markedSectionAt(KvUInt64 place, const KvDwgMark& mark, KvUInt32 crcSize) {
    constexpr KvUInt32 kLeadSize = sizeof mark + 4;
    if (place + kLeadSize > fileSize()) return {};
    const KvDwgBytes lead = fromFile(place, kLeadSize, L"section");
    if (!kvDwgBeginsWith(lead, mark)) return {};
    const KvUInt64 size = KvUInt64(kvDwgNumberAt<KvUInt32>(&lead[sizeof mark])) + kLeadSize + crcSize + sizeof mark;
    return Extent{static_cast<KvUInt32>(place), static_cast<KvUInt32>(std::min(size, fileSize() - place))};
  }

  // Finds the sections without the locators. The object map is not needed to find objects.
  void findMarkedSections() {
    const KvDwgBytes file = fromFile(0, fileSize(), L"file");
    for (const auto& [section, mark] : {std::pair(kHeader, kDwgHeaderMark), {kClasses, kDwgClassesMark}}) {
      // If the mark is not found, this is the size of the file, for which markedSectionAt returns
      // none.
      const auto place =
          static_cast<KvUInt64>(std::search(file.begin(), file.end(), mark.begin(), mark.end()) - file.begin());
      if (const auto extent = markedSectionAt(place, mark, 2)) m_extents[section] = *extent;
    }
    const KvDwgMark last = kvDwgEndMark(kSecondHeadMark); // the template is stored after it
    // The last occurrence counts. Without any, the place lies 16 bytes after the end of the file,
    // and the next check fails.
    const auto place = std::find_end(file.begin(), file.end(), last.begin(), last.end()) - file.begin() + sizeof last;
    if (place + kTemplateSize <= file.size()) m_extents[kTemplate] = {static_cast<KvUInt32>(place), kTemplateSize};
  }

  // The range must lie within the section. A range inside one block is returned from the cache;
  // one that crosses into the next block is read separately, and its bytes remain only until the
  // next such read. For example, 0x20 bytes at 0x1FFF0 cross, as only 0x10 are left in that block.
  KvDwgByteSpan readWithin(KvDwgSection section, KvUInt32 place, KvUInt32 n) override {
    place += m_extents[section].place;
    const KvUInt32 inBlock = place % kBlockSize, start = place - inBlock;
    if (n > kBlockSize - inBlock) return m_joined = fromFile(place, n, L"section");
    KvDwgBytes& block = m_blocks[place / kBlockSize];
    if (block.empty()) block = fromFile(start, std::min(kBlockSize, fileSize() - start), L"section");
    return {block.data() + inBlock, n};
  }

  std::map<KvDwgSection, Extent> m_extents;
  // The additional one is for the incomplete block at the end: 0x18000 bytes need 2. The number
  // never changes, so spans into blocks that have been read stay valid.
  std::vector<KvDwgBytes> m_blocks{fileSize() / kBlockSize + 1}; // blocks of the file that have been read
  KvDwgBytes m_joined;
};

} // namespace

std::unique_ptr<KvDwgContainer> kvDwgOpenPlain(KvStreamBuf* stream, KvDwgContainer::DamageReport report) {
  return std::make_unique<PlainContainer>(stream, std::move(report));
}

// Returns nothing if the mark of the classes occurs nowhere in the file. The new head has 0 as the
// place of the preview.
KvDwgBytes kvDwgNewHeadOfPlain(KvDwgByteSpan file) {
  if (std::ranges::search(file, kDwgClassesMark).empty()) return {};
  return kvDwgCommonHead({.version = KvDb::vAC15}, 0);
}

// --- writing

namespace {

// A second head for programs that repair files. It repeats data of the first one, and the handles of the standard
// objects.
KvDwgBytes secondHead(const KvDwgBytes& head, const std::map<KvDwgSection, Extent>& extents, KvUInt32 place,
                      const std::vector<KvUInt64>& standardHandles) {
  constexpr KvUInt32 kSizeAndCrc = 6, kUnknownBytes = 8, kRepeatedBytes = 13;
  KvBinaryData data;
  KvStaticRxObject<KvDwgStream> bits;
  bits.openW(&data);
  bits.wrInt32(static_cast<KvInt32>(place));
  bits.wrBytes(head.data(), kRepeatedBytes);
  bits.wrInt16(static_cast<KvInt16>(kvDwgNumberAt<KvUInt16>(&head[kDwgWriterPlace])));
  bits.wrRawUInt16(kvDwgNumberAt<KvUInt16>(&head[kDwgCodePagePlace]));
  bits.wrInt16(std::size(kLocated));
  for (const KvDwgSection& section : kLocated) {
    // at() throws if a section is absent, so all located sections except the template must have an
    // extent before this is called.
    const Extent extent = section == kTemplate ? Extent() : extents.at(section); // the template follows
    bits.wrUInt8(static_cast<KvUInt8>(&section - kLocated));
    bits.wrInt32(static_cast<KvInt32>(extent.place));
    bits.wrInt32(static_cast<KvInt32>(extent.size));
  }
  bits.wrInt16(static_cast<KvInt16>(standardHandles.size()));
  for (const KvUInt64& handle : standardHandles) {
    // The fewest bytes that hold the handle: 0xFF has 56 leading zeros, which gives 15 / 8 = 1,
    // and 0x100 has 55, which gives 2. They are written from the highest to the lowest.
    const int numBytes = (71 - std::countl_zero(handle)) / 8;
    bits.wrUInt8(static_cast<KvUInt8>(numBytes));
    bits.wrUInt8(static_cast<KvUInt8>(&handle - standardHandles.data()));
    for (int i = numBytes; i-- > 0;) bits.wrUInt8(static_cast<KvUInt8>(handle >> 8 * i));
  }
  bits.close();

  KvDwgBytes bytes;
  KvDwgByteWriter out(bytes);
  // The size counts itself, the data, the CRC and the unknown bytes, but neither mark: 200 bytes
  // of data give 214.
  out.bytes(kSecondHeadMark).u32(data.size() + kSizeAndCrc + kUnknownBytes).bytes({data.getPtr(), data.size()});
  // The CRC leaves out the mark, and the unknown bytes are not yet written at this point.
  out.u16(kvDwgCrc16(KvDwgByteSpan(bytes).subspan(sizeof kSecondHeadMark)));
  out.zeros(kUnknownBytes).bytes(kvDwgEndMark(kSecondHeadMark));
  return bytes;
}

} // namespace

// Takes the sections out of `contents`, which cannot be composed a second time. Each piece is
// placed directly after the previous one, so the order of the calls to `add` is the order in the
// file.
KvDwgPieces kvDwgComposePlain(KvDwgContents& contents) {
  auto& sections = contents.sections;
  KvDwgPieces file(1); // the first piece is the head of the file
  size_t size = kHeadSize;
  std::map<KvDwgSection, Extent> extents{{kObjFreeSpace, {}}}; // there is no such section
  const auto add = [&](KvDwgSection section, KvDwgBytes bytes) {
    extents[section] = {static_cast<KvUInt32>(size), static_cast<KvUInt32>(bytes.size())};
    size += file.emplace_back(std::move(bytes)).size();
  };
  add(kAuxHeader, std::move(sections[kAuxHeader]));
  add(kPreview, kvDwgPreviewSection(contents.preview, size));
  for (const KvDwgSection section : {kHeader, kClasses, kObjects}) add(section, std::move(sections[section]));
  // The object map stores positions in the file, so the place of the objects must be settled
  // first.
  add(kHandles, contents.objectMap.bytes(extents[kObjects].place));
  const auto secondHeadPlace = static_cast<KvUInt32>(size);
  // Only the common part of the head is written here. It needs the place of the preview, and the
  // second head repeats bytes of it.
  KvDwgBytes& head = file.front() = kvDwgCommonHead(contents.head, extents[kPreview].place);
  size += file.emplace_back(secondHead(head, extents, secondHeadPlace, contents.standardHandles)).size();
  add(kTemplate, std::move(sections[kTemplate]));

  // The locators can only be written now that the template has its place. The head is taken from
  // `file` again because pieces were added after `head` was bound.
  KvDwgByteWriter out(file.front());
  out.u32(std::size(kLocated));
  for (const KvDwgSection& section : kLocated)
    out.u8(&section - kLocated).u32(extents[section].place, extents[section].size);
  // The CRC is computed before it is appended, over the same bytes that readLocators checks.
  out.u16(kvDwgCrc16(file.front())).bytes(kHeadEnd);
  return file;
}
