/*
 * Writes and reads the small sections of a DWG file that describe the drawing rather than hold its
 * objects: template, auxiliary header, summary, application, list of files and preview images.
 * kvDwgAddInfoSections fills contents.sections through one writer function per section, and
 * kvDwgReadInfoSections passes each section found to its reader. Fields have no names or tags in
 * the bytes, so a reader must follow its writer field by field. The class Texts hides how strings
 * differ between versions. Sections that are not interpreted are kept as bytes and added again
 * when the version stays the same.
 */
#include "DwgInfoSections.h"

#include "DbAppInfo.h"
#include "DwgContainerKinds.h"
#include "Files/DbDrawingSummary.h"
#include "Files/DbFileFacts.h"
#include "Files/FileDependencyList.h"
#include "KvMemoryStream.h"
#include "Variables/DbDrawingSettings.h"
#include <algorithm>
#include <cwchar>

namespace {
namespace info {

using enum KvDwgSection;

// Two 32-bit numbers, so a time takes 8 bytes; readSummary relies on this when it skips three of
// them.
void putTime(KvDwgByteWriter& out, const KvTimeStamp& time) { out.u32(time.julianDay(), time.msecsPastMidnight()); }

// --- texts: the number of their units with the ending zero, then the units: bytes in AC1018, UTF-16 later

class Texts {
public:
  // Chooses UTF-16 whatever the version of the file is.
  enum Wide { kWide };
  explicit Texts(Wide) : m_isWide(true), m_page(kCpUtf16) {}
  explicit Texts(const KvDwgFileHead& head)
      : m_isWide(head.version > KvDb::vAC18), m_page(kvCodePageForFiles(head.codePage)) {}

  void put(KvDwgByteWriter& out, const KvString& text) const {
    const KvDwgBytes bytes = encode(text);
    const size_t unit = m_isWide ? 2 : 1, units = bytes.size() / unit;
    // The stored number includes the ending zero and has 16 bits, so 0xFFFE units are the longest
    // text. "ABC" is stored as 4 and then 4 bytes in AC1018, or 8 bytes later.
    if (units >= 0xFFFF)
      throw KvError(L"The text \"" + text.left(20) + L"...\" is too long for the summary of a DWG file");
    out.u16(units + 1).bytes(bytes).zeros(unit);
  }

  // The number counts units, not bytes, so it is doubled for UTF-16. Zero is possible and takes no
  // bytes.
  KvString take(KvDwgByteReader& in) const { return decode(in.take(in.u16() * (m_isWide ? 2u : 1u))); }

  // In the list of files, texts begin with the number of bytes and have no terminating zero.
  void putSized(KvDwgByteWriter& out, const KvString& text) const {
    const KvDwgBytes bytes = encode(text);
    out.u32(bytes.size()).bytes(bytes);
  }
  KvString takeSized(KvDwgByteReader& in) const { return decode(in.take(in.u32())); }

private:
  // Gives the units without an ending zero; put adds it, and putSized does without. A character
  // outside the basic plane counts as two units in UTF-16.
  KvDwgBytes encode(const KvString& text) const {
    KvDwgBytes bytes;
    KvDwgByteWriter out(bytes);
    if (m_isWide) {
      for (const char16_t unit : text.toUtf16()) out.u16(unit);
    } else {
      const KvAnsiString narrow(text, m_page);
      out.bytes({reinterpret_cast<const KvUInt8*>(narrow.c_str()), static_cast<size_t>(narrow.getLength())});
    }
    return bytes;
  }
  KvString decode(KvDwgByteSpan bytes) const {
    const KvString text(reinterpret_cast<const char*>(bytes.data()), static_cast<int>(bytes.size()),
                        m_isWide ? kCpUtf16 : m_page);
    // Only 8-bit texts can hold coded characters that need this conversion.
    return m_isWide ? text : KvCharMapper::convertCIFcoding(text);
  }

  bool m_isWide;
  KvCodePageId m_page;
};

// --- the summary

void writeSummary(KvDbDatabase* database, const Texts& texts, KvDwgByteWriter out) {
  // The order is fixed: the texts of the summary, three times, the number of custom properties
  // with their pairs, and two zeros. The reader stops before the zeros.
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
  for (const KvString& text : summary->texts()) texts.put(out, text);
  const KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  for (const KvDbDate& time : {settings.getTDINDWG(), settings.getTDUCREATE(), settings.getTDUUPDATE()})
    putTime(out, time);
  // The number is stored in 16 bits; a larger one would be cut and the pairs after it misread.
  if (summary->numCustomProperties() > 0xFFFF) throw KvError(eOutOfRange);
  out.u16(summary->numCustomProperties());
  for (int i = 0; i < summary->numCustomProperties(); ++i) {
    KvString key, value;
    summary->getCustomPropertyAt(i, key, value);
    texts.put(out, key);
    texts.put(out, value);
  }
  out.u32(0, 0);
}

void readSummary(KvDwgByteSpan bytes, const Texts& texts, KvDbDatabase* database) {
  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(database);
  KvDwgByteReader in(bytes, L"summary");
  for (KvString& text : summary->texts()) text = texts.take(in);
  in.take(3 * 8); // the times are read from the header
  for (unsigned count = in.u16(); count; --count) {
    // The key is read in a statement of its own, because C++ does not fix the order in which the
    // arguments of one call are evaluated.
    const KvString key = texts.take(in);
    summary->addCustomProperty(key, texts.take(in));
  }
  // Reached only when the whole section could be read; an exception above skips it.
  kvdbPutSummaryInfo(summary);
}

// --- the programs that wrote the file

// Its texts are in UTF-16, also in AC1018.
void writeAppInfo(const KvDbDatabase* database, KvDwgByteWriter out) {
  const KvDbAppInfo app(database->appServices());
  const Texts texts(Texts::kWide);
  // Each call returns the writer, so the number or GUID is in place before put adds the text that
  // belongs to it.
  texts.put(out.u32(app.value), app.name);
  out.u32(app.numRecords);
  texts.put(out.bytes(app.versionGuid.bytes()), app.version);
  texts.put(out.bytes(app.commentGuid.bytes()), app.comment);
  texts.put(out.bytes(app.productGuid.bytes()), app.productXml);
}

template<class Block>
void readAppBlock(KvDwgContainer& file, KvDwgSection section, std::shared_ptr<const Block>& block) {
  // Without the section, `block` keeps its present value.
  if (!file.has(section)) return;
  try {
    const KvDwgBytes bytes = file.whole(section);
    const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
    stream->putBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
    // The stream stands at its end after the bytes are put in, so it must go back before the block
    // reads from it.
    stream->rewind();
    const auto read = std::make_shared<Block>();
    read->read(stream);
    // Assigned only after a complete read, so a failure leaves the former block and not half of a
    // new one.
    block = read;
  } catch (const KvError&) { // this information is not needed
  }
}

// --- the files that the drawing needs

constexpr KvUInt32 kSecondsTo1980 = 315532800;

void writeFileList(const KvDbDatabase* database, const KvDwgFileHead& head, KvDwgByteWriter out) {
  const std::vector<KvFileDependencyInfoPtr> files = KvDbDrawingFileList::of(database).fileList().ownEntries();
  if (files.empty() && head.version >= KvDb::vAC32) return; // other programs do not write this section in AC1032
  const Texts texts(head);
  // Comparing with the last feature is enough to avoid duplicates, as equal ones are neighbours.
  // Files with the features A, A, B give the list A, B and the indexes 0, 0, 1.
  std::vector<KvString> features; // sorted, since the files are sorted by feature
  for (const KvFileDependencyInfoPtr& file : files)
    if (features.empty() || features.back() != file->feature) features.push_back(file->feature);
  out.u32(features.size());
  for (const KvString& feature : features) texts.putSized(out, feature);
  out.u32(files.size());
  for (const KvFileDependencyInfoPtr& file : files) {
    for (const KvString& text : {file->fullFileName, file->foundPath, file->fingerprintGuid, file->versionGuid})
      texts.putSized(out, text);
    // The binary search needs the sorted list; it finds the feature exactly, since the loop above
    // has added it.
    out.u32(std::lower_bound(features.begin(), features.end(), file->feature) - features.begin());
    // Times before 1980, and the 0 of an unknown time, become 0 instead of wrapping around.
    // 315532900 is stored as 100.
    out.u32(std::max(file->timeStamp, kSecondsTo1980) - kSecondsTo1980, file->fileSize);
    out.u16(file->affectsGraphics).u32(file->referenceCount.load());
  }
}

void readFileList(KvDwgByteSpan bytes, const Texts& texts, const KvDbDatabase* database) {
  KvDwgByteReader in(bytes, L"list of files");
  std::vector<KvString> features;
  for (KvUInt32 count = in.u32(); count; --count) {
    // Limits the list, whatever number the file gives.
    in.require(features.size() < 0x10000);
    features.push_back(texts.takeSized(in));
  }
  for (KvUInt32 count = in.u32(); count; --count) {
    KvFileDependencyFields file;
    file.fullFileName = texts.takeSized(in);
    // Not used, but it must be taken so that the next text begins at the right place.
    texts.takeSized(in); // the path on the computer of the writer
    file.fingerprintGuid = texts.takeSized(in);
    file.versionGuid = texts.takeSized(in);
    const KvUInt32 feature = in.u32(), time = in.u32();
    // The index comes from the file and must be checked before it is used.
    in.require(feature < features.size());
    file.feature = features[feature];
    // 0 stays 0 and does not become the first second of 1980.
    file.timeStamp = time ? time + kSecondsTo1980 : 0;
    file.isModified = time == 0; // the file has not been examined yet
    file.fileSize = in.u32();
    file.affectsGraphics = in.u16() != 0;
    KvDbDrawingFileList::of(database).fileList().addStoredEntry(file, static_cast<KvInt32>(in.u32()));
  }
}

// --- the template: a description, and MEASUREMENT

void writeTemplate(const KvDbDatabase* database, const KvDwgFileHead& head, KvDwgByteWriter out) {
  // An empty description. Up to AC1018 it is just the number 0; later it is the number 1 and the
  // ending zero. Texts::take can read both.
  head.version <= KvDb::vAC18 ? out.u16(0) : out.u16(1, 0);
  out.u16(database->getMEASUREMENT());
}

void readTemplate(KvDwgByteSpan bytes, const Texts& texts, KvDbDatabase* database) {
  KvDwgByteReader in(bytes, L"template");
  // The description is passed over; its length decides where MEASUREMENT stands.
  texts.take(in);
  KvDbDrawingSettings::of(database).setMEASUREMENT(in.u16() ? KvDb::kMetric : KvDb::kEnglish);
}

// --- what other programs expect to be there

void writeFreeSpace(const KvDbDatabase* database, const KvDwgFileHead& head, size_t numObjects, KvDwgByteWriter out) {
  constexpr KvUInt32 kUnknown = 0xFFFF0000;
  const bool isWide = head.version > KvDb::vAC18;
  // The numbers have 64 bits after AC1018 and 32 bits before, and only the wide form stores the
  // number of objects.
  isWide ? out.u64(0, numObjects) : out.u32(kUnknown, kUnknown);
  putTime(out, KvDbDrawingSettings::of(database).getTDUUPDATE());
  if (!isWide) out.u32(0);
  out.u8(4);
  for (const KvUInt32 number : {0x32u, 0u, 0x64u, 0u, 0x200u, 0u, 0xFFFFFFFFu, 0u})
    isWide ? out.u64(number) : out.u32(number);
}

void writeAuxHeader(const KvDbDatabase* database, const KvDwgFileHead& head, KvDwgByteWriter out) {
  const KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  // The saves are stored as a total and also in two parts, the first of which ends at 0x7FFF. For
  // 40000 saves these are 32767 and 7233.
  const KvInt32 saves = database->numberOfSaves(), early = std::min(saves, 0x7FFF), late = saves - early;
  const KvUInt64 seed = database->handseed();
  const auto putVersion = [&] {
    out.u16(head.version);
    // The maintenance number takes two bytes before AC1032 and four from then on, which shifts
    // everything after it. readAuxHeader makes the same distinction.
    head.version < KvDb::vAC32 ? out.u16(head.maintenance) : out.u32(head.maintenance);
  };
  out.u8(0xFF, 0x77, 0x01);
  putVersion();
  out.u32(saves, 0xFFFFFFFF).u16(early, late).u32(0);
  putVersion();
  putVersion();
  out.u16(5, 0x893, 5, 0x893, 0, 1).u32(0, 0, 0, 0, 0);
  putTime(out, settings.getTDUCREATE());
  putTime(out, settings.getTDUUPDATE());
  // A seed that does not fit is replaced by 0xFFFFFFFF.
  out.u32(seed < 0x7FFFFFFF ? seed : 0xFFFFFFFF, 0).u16(0, early - late).u32(0, 0, 0, saves, 0, 0, 0, 0);
}

void readAuxHeader(KvDwgByteSpan bytes, const KvDwgFileHead& head, const KvDbDatabase* database) {
  // Three leading bytes, two for the version, up to four for the maintenance number and four for
  // the number of saves. Nothing after these is read.
  constexpr size_t kLead = 3, kNeeded = 13;
  if (bytes.size() < kNeeded) return; // this information is not needed
  KvDwgByteReader in(bytes.subspan(kLead), L"auxiliary header");
  KvDbFileFacts::Saves saves;
  saves.lastVersion = KvDb::DwgVersion(in.u16());
  saves.lastMaintRelease = KvDb::MaintReleaseVer(head.version < KvDb::vAC32 ? in.u16() : in.u32());
  // Limited, since a larger number would become negative in the signed count.
  saves.count = KvInt32(std::min<KvUInt32>(in.u32(), INT32_MAX));
  KvDbFileFacts::of(database).restoreSaves(saves);
}

// The application can have any name, but the identification and the version are always those of the library.
void recognizeOwnFile(const KvDbDatabase* database) {
  const KvSharedPtr<KvDbAppInfoRecordSet> records = database->getAppInfo();
  // The database may have no records; then there is no iterator and the loop does not start.
  const KvSharedPtr<KvDbAppInfoRecordIterator> it = records.get() ? records->newIterator() : nullptr;
  for (; it.get() && !it->done(); it->next()) {
    const KvSharedPtr<KvDbAppInfoRecord> record = it->record();
    KvString id, first, last;
    int version[4];
    // The two parts must together give four numbers: "24.1" and "2.0" give 24, 1, 2, 0. A record
    // with fewer is passed over. If several records match, the last one counts.
    if (record->installIdString(id) && id == L"KVG" && record->registryVersion(first) && record->buildVersion(last) &&
        std::swscanf((first + L"." + last).c_str(), L"%3d.%3d.%3d.%3d", version, version + 1, version + 2,
                     version + 3) == 4) {
      KvDwgWatermark::Product product;
      std::copy(std::begin(version), std::end(version), product.version);
      KvDbFileFacts::of(database).setDwgFileWasSavedByKvgSoftware(product);
    }
  }
}

// These sections are carried from file to file as bytes. Both functions at the end go through this
// list, so a new entry is kept and written without further changes.
constexpr KvDwgSection kUnread[] = {kBulkData, kVbaProject};

// Connects each kind of image in the file with its member in KvThumbnailImage. It serves both
// directions, so they cannot differ.
constexpr std::pair<KvDwgImageKind, KvBinaryData KvThumbnailImage::*> kImages[] = {
    {KvDwgImageKind::kHeader, &KvThumbnailImage::header},
    {KvDwgImageKind::kBmp, &KvThumbnailImage::bmp},
    {KvDwgImageKind::kWmf, &KvThumbnailImage::wmf},
    {KvDwgImageKind::kPng, &KvThumbnailImage::png}};

} // namespace info
} // namespace

// The image is passed by value, so converting and clearing change only the copy. Forms without
// bytes get no entry in the result.
KvDwgPreview kvDwgPreviewOf(KvThumbnailImage image, KvDb::DwgVersion version) {
  if (version < KvDb::vAC27 && image.hasPng()) { // programs of these versions do not support PNG
    // A BMP that is already there is kept; the PNG is converted only if there would be no bitmap
    // otherwise.
    if (!image.hasBmp()) image.convPngToBmp();
    image.png.clear();
  }
  KvDwgPreview preview;
  for (const auto& [kind, form] : info::kImages)
    if (const KvBinaryData& bytes = image.*form; !bytes.isEmpty()) preview[kind].assign(bytes.begin(), bytes.end());
  return preview;
}

// Forms that the preview does not have remain as they are in `image`, and kinds that are not in
// kImages are ignored.
void kvDwgTakePreview(const KvDwgPreview& preview, KvThumbnailImage& image) {
  for (const auto& [kind, form] : info::kImages)
    if (const auto found = preview.find(kind); found != preview.end())
      (image.*form).assign(found->second.data(), found->second.data() + found->second.size());
}

void kvDwgAddInfoSections(KvDbDatabase* database, KvDwgContents& contents) {
  using namespace info;
  // Creates the section if it does not exist yet. The writer refers to the bytes in `contents`, so
  // passing it on by value still fills them.
  const auto into = [&](KvDwgSection section) { return KvDwgByteWriter(contents.sections[section]); };
  writeTemplate(database, contents.head, into(kTemplate));
  writeAuxHeader(database, contents.head, into(kAuxHeader));
  // AC1015 gets only the two sections above.
  if (contents.head.version == KvDb::vAC15) return;
  // The object map must be complete before this call, since its size is stored here.
  writeFreeSpace(database, contents.head, contents.objectMap.size(), into(kObjFreeSpace));
  writeSummary(database, Texts(contents.head), into(kSummaryInfo));
  writeAppInfo(database, into(kAppInfo));
  writeFileList(database, contents.head, into(kFileDepList));
  into(kRevHistory).u32(0, 0, 1, 0);
}

void kvDwgReadInfoSections(KvDwgContainer& file, KvDbDatabase* database,
                           const std::function<void(const KvError&)>& report) {
  using namespace info;
  // A missing section is passed over. Damage is reported and ends only the reading of that
  // section; other errors leave the function. What was read before the damage may already be in
  // the database.
  const auto read = [&](KvDwgSection section, auto reader) {
    try {
      if (file.has(section)) reader(file.whole(section));
    } catch (const KvError_DwgDamaged& damage) {
      report(damage);
    }
  };
  read(kTemplate, [&](KvDwgByteSpan bytes) { readTemplate(bytes, Texts(file.head()), database); });
  if (file.hasEncryptedSummary()) report(KvError(kvDwgSectionText(kSummaryInfo) + L" is encrypted and cannot be read"));
  read(kSummaryInfo, [&](KvDwgByteSpan bytes) { readSummary(bytes, Texts(file.head()), database); });
  read(kFileDepList, [&](KvDwgByteSpan bytes) { readFileList(bytes, Texts(file.head()), database); });
  read(kAuxHeader, [&](KvDwgByteSpan bytes) { readAuxHeader(bytes, file.head(), database); });
  // Errors in the two application blocks are not reported, unlike those of the sections above.
  readAppBlock(file, kAppInfo, KvDbDrawingSummary::of(database).appInfo);
  recognizeOwnFile(database);
  readAppBlock(file, kAppInfoHistory, KvDbDrawingSummary::of(database).appInfoHistory);
}

void kvDwgKeepUnreadSections(KvDwgContainer& file, KvDbDatabase* database) {
  for (const KvDwgSection section : info::kUnread)
    if (file.has(section)) KvDbFileFacts::of(database).unreadSections[kvDwgSectionText(section)] = file.whole(section);
}

void kvDwgAddUnreadSections(const KvDbDatabase* database, KvDwgContents& contents) {
  // The bytes are not interpreted and so cannot be converted; they are added only if the drawing
  // is saved in the version from which it was read.
  if (database->originalFileVersion() != contents.head.version) return;
  const auto& kept = KvDbFileFacts::of(database).unreadSections;
  for (const KvDwgSection section : info::kUnread)
    if (const auto found = kept.find(kvDwgSectionText(section)); found != kept.end())
      contents.sections[section] = found->second;
}
