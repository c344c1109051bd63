// The container of a DWG file: named sections of bytes, which lie in a row (AC1015) or are cut into packed pages
// (AC1018, AC1024 and later). It knows nothing of what the sections say.
#pragma once

#include "DbTypes.h"
#include "DwgObjectMap.h"
#include "KvCodePage.h"
#include "KvStreamBuf.h"
#include <array>
#include <functional>
#include <map>
#include <memory>

// In the order in which pages are written: a file that is cut off loses the least important sections first.
enum class KvDwgSection {
  kPreview,
  kSummaryInfo,
  kAppInfo,
  kFileDepList,
  kHeader,
  kClasses,
  kTemplate,
  kObjects,
  kHandles,
  kBulkData,
  kVbaProject,
  kObjFreeSpace,
  kAuxHeader,
  kAppInfoHistory, // only read
  kRevHistory
};

// Header variables, classes and preview stand between such a mark and the same bytes inverted.
using KvDwgMark = std::array<KvUInt8, 16>;
inline constexpr KvDwgMark kDwgHeaderMark = {0xCF, 0x7B, 0x1F, 0x23, 0xFD, 0xDE, 0x38, 0xA9,
                                             0x5F, 0x7C, 0x68, 0xB8, 0x4E, 0x6D, 0x33, 0x5F};
inline constexpr KvDwgMark kDwgClassesMark = {0x8D, 0xA1, 0xC4, 0xB8, 0xC4, 0xA9, 0xF8, 0xC5,
                                              0xC0, 0xDC, 0xF4, 0x5F, 0xE7, 0xCF, 0xB6, 0x8A};
inline constexpr KvDwgMark kDwgPreviewMark = {0x1F, 0x25, 0x6D, 0x07, 0xD4, 0x36, 0x28, 0x28,
                                              0x9D, 0x57, 0xCA, 0x3F, 0x9D, 0x44, 0x10, 0x2B};
KvDwgMark kvDwgEndMark(KvDwgMark start);

// What kObjects begins with in a paged file; the first record follows.
inline constexpr KvUInt8 kDwgObjectsLead[] = {0xCA, 0x0D, 0, 0};

struct KvDwgFileHead {
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer maintenance = KvDb::kMReleaseCurrent;
  KvCodePageId codePage = kCpAnsi1252;
  KvUInt8 writerVersion = 0, writerMaintenance = 0; // of the program; only read
};

enum class KvDwgImageKind : KvUInt8 { kHeader = 1, kBmp = 2, kWmf = 3, kPng = 6 };
using KvDwgPreview = std::map<KvDwgImageKind, KvDwgBytes>;

bool kvDwgIsFileStart(const std::string& bytes);  // of a DWG file of any version
void kvDwgCheckVersion(KvDb::DwgVersion version); // throws, naming it, for one that is neither read nor written

// --- writing

struct KvDwgContents {
  KvDwgFileHead head;
  KvDwgPreview preview;
  KvDwgObjectMapWriter objectMap; // places within the bytes of kObjects
  // All but kPreview and kHandles, which are made of the above. kObjects begins with kDwgObjectsLead in every version.
  // An AC1015 file gets only kHeader, kClasses, kObjects, kTemplate and kAuxHeader.
  std::map<KvDwgSection, KvDwgBytes> sections;
  // For AC1015, whose files repeat them at their end: HANDSEED, the tables in the order of the header, and the
  // dictionaries of named objects, multiline styles and groups.
  std::vector<KvUInt64> standardHandles{};
  std::vector<KvDwgBytes> packedObjects{}; // pages that kvDwgPackFullPages has taken off the start of kObjects
};

// For who appends to kObjects of a paged file, so that a large drawing never lies in memory unpacked. Answers how many
// bytes it has taken.
size_t kvDwgPackFullPages(KvDwgContents& contents);

using KvDwgPieces = std::vector<KvDwgBytes>;          // in a row they are the file
KvDwgPieces kvDwgComposeFile(KvDwgContents contents); // eOutOfRange from 4 GB on

// --- reading

class KvError_DwgEncrypted : public KvError {
public:
  KvError_DwgEncrypted() : KvError(L"The DWG file is encrypted") {}
};

class KvDwgContainer {
public:
  // Given, the file is recovered: it hears once of each damage that the container can get past.
  using DamageReport = std::function<void(const KvError_DwgDamaged&)>;
  // Holds the stream, and reads from it only what is asked for.
  static std::unique_ptr<KvDwgContainer> open(KvStreamBuf* stream, DamageReport report = {});
  virtual ~KvDwgContainer() = default;

  const KvDwgFileHead& head() const { return m_head; }
  bool has(KvDwgSection section) const { return size(section) != 0; }
  // Places in kObjects are those of the object map: in AC1015 that section is the whole file.
  virtual KvUInt32 size(KvDwgSection section) const = 0;
  // The bytes stay where they are until the next call. KvError_DwgDamaged for what lies outside the section.
  KvDwgByteSpan read(KvDwgSection section, KvUInt32 place, KvUInt32 n);
  KvDwgBytes whole(KvDwgSection section); // empty for one that the file lacks

  KvDwgObjectMap objectMap() { return kvDwgReadObjectMap(whole(KvDwgSection::kHandles), size(KvDwgSection::kObjects)); }
  KvDwgPreview preview();

protected:
  KvDwgContainer(KvStreamBuf* stream, DamageReport report);
  virtual KvDwgByteSpan readWithin(KvDwgSection section, KvUInt32 place, KvUInt32 n) = 0;

  KvUInt32 fileSize() const { return m_fileSize; }
  KvUInt32 previewPlace() const { return m_previewPlace; }
  KvDwgBytes fromFile(KvUInt64 place, KvUInt64 n, const KvChar* part);
  void damaged(const KvError_DwgDamaged& damage) const; // throws unless the file is recovered

private:
  KvSmartPtr<KvStreamBuf> m_pStream;
  DamageReport m_report;
  KvUInt32 m_fileSize;
  KvUInt64 m_stamp;
  KvUInt32 m_previewPlace;
  KvDwgFileHead m_head;
};
