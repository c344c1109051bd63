/*
 * Does the work that plain and paged DWG files have in common, and chooses between the two by
 * version: AC1015 is plain, the other supported versions are paged. When a file is opened, its
 * first bytes are kept, a lost head is replaced if the file is being recovered, and the function
 * for that kind creates the container. Later reads are checked against the size of the section and
 * then passed to the derived class, while fromFile reads the stream under a mutex that copied
 * readers share. Before damage is reported, the kept bytes are compared with the file on disk, so
 * that a file saved in the meantime counts as changed. Writing turns the contents into pieces in
 * the order of the file.
 */
#include "DwgContainerKinds.h"

#include "DbVersions.h"
#include "Files/VersionToSave.h"
#include "KvMemoryStream.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "VersionName.h"

namespace {

constexpr KvUInt32 kVersionTextSize = 6;
// One byte for the kind, then four each for the position and the size.
constexpr KvUInt32 kImageEntrySize = 9;

[[noreturn]] void refuseVersion(const KvString& name) {
  throw KvError(L"DWG files of version " + name + L" are not supported; save the drawing as another version");
}

bool isSupported(KvDb::DwgVersion version) {
  return std::ranges::find(kvdbDwgVersions, version) != std::end(kvdbDwgVersions);
}

KvDb::DwgVersion versionOf(KvStreamBuf* stream) {
  if (stream->length() < kVersionTextSize) throw KvError_DwgDamaged(L"head of the file");
  // The additional byte stays zero and ends the text.
  char text[kVersionTextSize + 1] = {};
  stream->rewind();
  stream->getBytes(text, kVersionTextSize);
  const KvDb::DwgVersion version = KvDb::DwgVersionFromStr(text);
  // This is a plain KvError, not KvError_DwgDamaged, so open passes it on without comparing the
  // file.
  if (!isSupported(version)) refuseVersion(KvString(text, kCpAscii));
  return version;
}

[[noreturn]] void refuseChanged(const KvStreamBuf& stream) {
  throw KvError(stream.fileName() + L": the file has been changed since the drawing was opened");
}

KvDwgBytes firstBytesOf(KvStreamBuf& stream) {
  constexpr KvUInt64 kChangedByEachSave = 0x100;
  KvDwgBytes bytes(std::min(stream.length(), kChangedByEachSave));
  stream.rewind();
  stream.getBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  return bytes;
}

// What looks like damage may come from a save in place at the same moment. The stream can still have the old first
// bytes in its buffer, and the time of the file is not exact enough.
void requireUnchanged(const KvStreamBuf& stream, const KvDwgBytes& firstBytes) {
  // an application's stream may unpack the file that it names
  const KvUInt64 before = stream.stamp();
  // If the stamps differ although that of the stream is stable, the stream does not show the bytes
  // of the named file, and comparing them would report a change that never happened. The stream is
  // asked twice because a save between the calls could also make the stamps differ.
  if (kvSystemServices()->fileStamp(stream.fileName()) != before && stream.stamp() == before) return;
  // Stays true if the file cannot be opened or read; the caller then reports the damage as it is.
  bool isSame = true;
  try {
    isSame = firstBytes == firstBytesOf(*kvSystemServices()->openFile(stream.fileName(), Kvg::kFileRead,
                                                                      Kvg::kShareDenyNo, Kvg::kOpenExisting));
  } catch (const KvError&) { // a stream without a file
  }
  if (!isSame) refuseChanged(stream);
}

} // namespace

const char* kvDwgSectionName(KvDwgSection section) {
  switch (section) {
  case KvDwgSection::kPreview: return "AcDb:Preview";
  case KvDwgSection::kSummaryInfo: return "AcDb:SummaryInfo";
  case KvDwgSection::kAppInfo: return "AcDb:AppInfo";
  case KvDwgSection::kFileDepList: return "AcDb:FileDepList";
  case KvDwgSection::kHeader: return "AcDb:Header";
  case KvDwgSection::kClasses: return "AcDb:Classes";
  case KvDwgSection::kTemplate: return "AcDb:Template";
  case KvDwgSection::kObjects: return "AcDb:AcDbObjects";
  case KvDwgSection::kHandles: return "AcDb:Handles";
  case KvDwgSection::kBulkData: return "AcDb:AcDsPrototype_1b";
  case KvDwgSection::kVbaProject: return "AcDb:VBAProject";
  case KvDwgSection::kObjFreeSpace: return "AcDb:ObjFreeSpace";
  case KvDwgSection::kAuxHeader: return "AcDb:AuxHeader";
  case KvDwgSection::kAppInfoHistory: return "AcDb:AppInfoHistory";
  case KvDwgSection::kRevHistory: return "AcDb:RevHistory";
  }
  // Reached only by a value that is not an enumerator, since each of them has a case.
  throw KvError(eInvalidInput);
}

KvString kvDwgSectionText(KvDwgSection section) { return KvString(kvDwgSectionName(section), kCpAscii); }

// Works on its own copy, so the constant marks stay as they are. The first byte of
// kDwgPreviewMark, 0x1F, becomes 0xE0.
KvDwgMark kvDwgEndMark(KvDwgMark start) {
  for (KvUInt8& byte : start) byte ^= 0xFF;
  return start;
}

bool kvDwgBeginsWith(KvDwgByteSpan bytes, KvDwgByteSpan start) {
  return bytes.size() >= start.size() && std::ranges::equal(bytes.first(start.size()), start);
}

// Text that begins with AC is accepted even if its version is unknown. The lookup is for version
// texts that begin differently.
bool kvDwgIsFileStart(const std::string& bytes) {
  return bytes.starts_with("AC") ||
         KvDb::DwgVersionFromStr(bytes.substr(0, kVersionTextSize).c_str()) != KvDb::kDHL_Unknown;
}

// Leaves the contents of the given stream alone and changes a copy in memory. The new head
// replaces as many bytes as it has itself; nothing is shifted, so the positions stored in the file
// still fit.
KvSmartPtr<KvStreamBuf> kvDwgWithNewHead(KvStreamBuf* stream) {
  if (stream->length() > kDwgLargestFile) return {};
  KvDwgBytes file(stream->length());
  stream->rewind();
  stream->getBytes(file.data(), static_cast<KvUInt32>(file.size()));
  KvDwgBytes head = kvDwgNewHeadOfPaged(file);
  if (head.empty()) head = kvDwgNewHeadOfPlain(file);
  if (head.empty() || head.size() > file.size()) return {};
  std::ranges::copy(head, file.begin());
  const KvSmartPtr<KvMemoryStream> copy = KvMemoryStream::createNew();
  copy->putBytes(file.data(), static_cast<KvUInt32>(file.size()));
  return copy.get();
}

void kvDwgCheckVersion(KvDb::DwgVersion version) {
  if (!isSupported(version)) refuseVersion(kvVersionName(version));
}

// --- writing

KvDwgBytes kvDwgCommonHead(const KvDwgFileHead& head, KvUInt32 previewPlace) {
  const char* const text = KvDb::DwgVersionToStr(head.version);
  KvDwgBytes bytes(text, text + kVersionTextSize);
  const int maintenance = kvDwgMaintenanceByte(head);
  KvDwgByteWriter(bytes)
      .zeros(5)
      .u8(maintenance, head.version == KvDb::vAC15 ? 1 : 3)
      .u32(previewPlace)
      .u8(head.version, maintenance) // the version of the writing program
      .u16(head.codePage);
  return bytes;
}

// The list holds positions in the file, not in the section, so the section must be written exactly
// at placeInFile.
KvDwgBytes kvDwgPreviewSection(const KvDwgPreview& preview, size_t placeInFile) {
  KvDwgBytes bytes;
  KvDwgByteWriter out(bytes);
  out.bytes(kDwgPreviewMark).u32(0).u8(preview.size());
  // The mark, the size and the count take 16 + 4 + 1 = 21 bytes, and the list follows. With two
  // images and placeInFile 448, the first image is at 448 + 21 + 18 = 487.
  size_t place = placeInFile + bytes.size() + kImageEntrySize * preview.size();
  for (const auto& [kind, image] : preview) {
    out.u8(kind).u32(place, image.size());
    place += image.size();
  }
  for (const auto& [kind, image] : preview) out.bytes(image);
  // Replaces the zero written above, now that the size is known. It counts what follows the size
  // field, without the end mark, which must therefore be appended afterwards.
  kvDwgStore<KvUInt32>(&bytes[sizeof(KvDwgMark)], static_cast<KvUInt32>(bytes.size() - sizeof(KvDwgMark) - 4));
  out.bytes(kvDwgEndMark(kDwgPreviewMark));
  return bytes;
}

KvDwgPieces kvDwgComposeFile(KvDwgContents contents) {
  kvDwgCheckVersion(contents.head.version);
  // Once full pages have been packed, the lead has left kObjects with the first of them, so it can
  // be checked only if there are none. A missing kObjects is refused too.
  if (contents.packedObjects.empty() && !kvDwgBeginsWith(contents.sections[KvDwgSection::kObjects], kDwgObjectsLead))
    throw KvError(eInvalidInput);
  KvDwgPieces file = contents.head.version == KvDb::vAC15 ? kvDwgComposePlain(contents) : kvDwgComposePaged(contents);
  KvUInt64 size = 0;
  for (const KvDwgBytes& piece : file) size += piece.size();
  if (size > kDwgLargestFile) throw KvError(eOutOfRange);
  return file;
}

// --- reading

std::unique_ptr<KvDwgContainer> KvDwgContainer::open(KvStreamBuf* stream, DamageReport report) {
  if (stream->length() > kDwgLargestFile) throw KvError(L"DWG files of 4 GB and more are not supported");
  // Taken before anything else is read, so that a save during the opening can be noticed.
  const KvDwgBytes firstBytes = firstBytesOf(*stream);
  // From here on, `report` first makes sure that the file is unchanged, and throws instead of
  // reporting if it is not. It also keeps the stream alive.
  if (report)
    report = [firstBytes, kept = KvSmartPtr<KvStreamBuf>(stream),
              tell = std::move(report)](const KvError_DwgDamaged& damage) {
      requireUnchanged(*kept, firstBytes);
      tell(damage);
    };
  const std::string start(firstBytes.begin(),
                          firstBytes.begin() + std::min<size_t>(firstBytes.size(), kVersionTextSize));
  if (report && KvDb::DwgVersionFromStr(start.c_str()) == KvDb::kDHL_Unknown)
    if (const KvSmartPtr<KvStreamBuf> mended = kvDwgWithNewHead(stream); !mended.isNull()) {
      report(KvError_DwgDamaged(L"head of the file"));
      // The nested call wraps `report` again: later damage is checked for the copy first, and then
      // for the original stream.
      return open(mended, std::move(report));
    }
  try {
    auto container = (versionOf(stream) == KvDb::vAC15 ? kvDwgOpenPlain : kvDwgOpenPaged)(stream, std::move(report));
    container->m_firstBytes = firstBytes;
    return container;
  } catch (const KvError_DwgDamaged&) {
    requireUnchanged(*stream, firstBytes);
    throw;
  }
}

KvDwgContainer::KvDwgContainer(KvStreamBuf* stream, DamageReport report)
    : m_pStream(stream), m_report(std::move(report)), m_fileSize(static_cast<KvUInt32>(stream->length())),
      m_stamp(stream->stamp()) {
  const KvDwgBytes head = fromFile(0, kDwgCommonHeadSize, L"head of the file");
  // fromFile has made sure that all bytes of the common head exist, so these places need no
  // further check.
  m_head = {versionOf(stream), static_cast<KvDb::MaintReleaseVer>(head[0x0B]),
            static_cast<KvCodePageId>(kvDwgNumberAt<KvUInt16>(&head[kDwgCodePagePlace])), head[kDwgWriterPlace],
            head[kDwgWriterPlace + 1]};
  // From this version on, kvDwgMaintenanceByte stores 0 in the byte read above; the real number
  // has 32 bits and its own place.
  if (m_head.version >= KvDb::vAC32)
    m_head.maintenance = static_cast<KvDb::MaintReleaseVer>(
        kvDwgNumberAt<KvUInt32>(fromFile(kDwgMaintenancePlace, 4, L"head of the file").data()));
  m_previewPlace = kvDwgNumberAt<KvUInt32>(&head[kDwgPreviewPlaceAt]);
}

// The mutex is shared because the stream and its position are. The report is not copied, so
// damaged() throws in the new reader.
KvDwgContainer::KvDwgContainer(const KvDwgContainer& other)
    : m_hasEncryptedSummary(other.m_hasEncryptedSummary), m_pStream(other.m_pStream),
      m_pStreamMutex(other.m_pStreamMutex), m_fileSize(other.m_fileSize), m_stamp(other.m_stamp),
      m_previewPlace(other.m_previewPlace), m_head(other.m_head), m_firstBytes(other.m_firstBytes) {}

std::unique_ptr<KvDwgContainer> KvDwgContainer::copyInMemory() {
  constexpr KvUInt32 kPart = 0x10000;
  const KvSmartPtr<KvMemoryStream> copy = KvMemoryStream::createNew(kPart);
  // `left` counts down, so m_fileSize - left is the next position: a file of 0x18000 bytes is
  // copied as 0x10000 bytes from 0 and 0x8000 from 0x10000.
  for (KvUInt32 left = m_fileSize, n; left; left -= n) {
    n = std::min(left, kPart);
    copy->putBytes(fromFile(m_fileSize - left, n, L"file").data(), n);
  }
  return open(copy);
}

KvDwgBytes KvDwgContainer::fromFile(KvUInt64 place, KvUInt64 n, const KvChar* part) {
  // Written as a subtraction because place + n could overflow; the first test keeps the difference
  // from wrapping.
  if (place > m_fileSize || n > m_fileSize - place) throw KvError_DwgDamaged(KvString(part) + L" is cut off");
  KvDwgBytes bytes(n);
  if (n == 0) return bytes;
  const std::lock_guard lock(*m_pStreamMutex);
  const KvUInt64 position = m_pStream->tell(); // of the application, which may be about to write
  m_pStream->seek(static_cast<KvInt64>(place), KvDb::kSeekFromStart);
  m_pStream->getBytes(bytes.data(), static_cast<KvUInt32>(n));
  m_pStream->seek(static_cast<KvInt64>(position), KvDb::kSeekFromStart);
  // Checked after reading, so that a change during the read is noticed as well and the bytes are
  // discarded.
  if (m_pStream->stamp() != m_stamp) refuseChanged(*m_pStream);
  return bytes;
}

// Returns in a recovery, so the caller must be able to continue without the damaged part.
void KvDwgContainer::damaged(const KvError_DwgDamaged& damage) const {
  if (!m_report) throw damage;
  m_report(damage);
}

KvDwgByteSpan KvDwgContainer::read(KvDwgSection section, KvUInt32 place, KvUInt32 n) {
  // The sum needs 64 bits: in 32, 0xFFFFFFF0 + 0x20 would wrap to 0x10 and pass.
  if (KvUInt64(place) + n > size(section)) throw KvError_DwgDamaged(kvDwgSectionText(section) + L" is cut off");
  try {
    return n ? readWithin(section, place, n) : KvDwgByteSpan();
  } catch (const KvError_DwgDamaged&) {
    requireUnchanged(*m_pStream, m_firstBytes);
    throw;
  }
}

KvDwgBytes KvDwgContainer::whole(KvDwgSection section) {
  // Copied below because the next read may invalidate the span.
  const KvDwgByteSpan bytes = read(section, 0, size(section));
  return KvDwgBytes(bytes.begin(), bytes.end());
}

std::optional<KvDwgRecordHead> KvDwgContainer::recordHeadAt(KvUInt32 place, KvDb::DwgVersion version) {
  if (place >= size(KvDwgSection::kObjects)) return {};
  const KvUInt32 room = size(KvDwgSection::kObjects) - place;
  // Near the end of the section, fewer bytes than kLongest are read instead of failing. `room`
  // tells how many bytes the record itself could have.
  const KvDwgByteSpan start = read(KvDwgSection::kObjects, place, std::min(room, KvDwgRecordHead::kLongest));
  return KvDwgRecordHead::of(start, room, version);
}

KvDwgPreview KvDwgContainer::preview() {
  if (!has(KvDwgSection::kPreview)) return {};
  const KvDwgBytes bytes = whole(KvDwgSection::kPreview);
  KvDwgByteReader in(bytes, L"preview");
  in.require(kvDwgBeginsWith(in.take(sizeof(KvDwgMark) + 4), kDwgPreviewMark));
  const KvUInt32 count = in.u8();
  KvDwgByteReader list(in.take(count * kImageEntrySize), L"preview");
  // The offset of the first byte after the list, 21 + 9 * count: 39 for two images.
  const size_t firstImage = bytes.size() - in.left();
  KvDwgPreview preview;
  KvUInt64 unclaimed = bytes.size() - firstImage; // images do not overlap; hundreds of large ones would take too long
  for (size_t next = firstImage; list.left();) {
    const auto kind = static_cast<KvDwgImageKind>(list.u8());
    // Turns the position in the file into an offset in the section: 487 - 448 = 39. A position
    // before the section wraps to a number near 2^32, so the test below sees it as outside.
    const KvUInt64 named = list.u32() - m_previewPlace, size = list.u32();
    // Some programs move the section without updating these positions. The images are then stored in the order of the
    // list.
    const KvUInt64 place = named >= firstImage && named + size <= bytes.size() ? named : next;
    // The fallback position has not been tested yet. Since each size is taken off `unclaimed`, the
    // copied images together are never larger than the section, even if many entries name the same
    // bytes.
    in.require(place + size <= bytes.size() && size <= unclaimed);
    unclaimed -= size;
    next = place + size;
    // Empty images and kinds above kPng are skipped, but still move `next`. If a kind occurs
    // twice, the last image is kept.
    if (size && kind <= KvDwgImageKind::kPng) preview[kind].assign(bytes.data() + place, bytes.data() + next);
  }
  return preview;
}
