// The container of a DWG file: named sections of bytes, which follow each other (AC1015) or are divided into packed
// pages (AC1018, AC1024 and later). The container does not interpret their contents.
#pragma once

#include "DbTypes.h"
#include "DwgRecordHead.h"
#include "KvCodePage.h"
#include "KvStreamBuf.h"
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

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
  kAppInfoHistory, // never written
  kRevHistory
};

// Header variables, classes and preview begin with such a mark, and end with the same bytes inverted.
using KvDwgMark = std::array<KvUInt8, 16>;
constexpr KvDwgMark kDwgHeaderMark = {0xCF, 0x7B, 0x1F, 0x23, 0xFD, 0xDE, 0x38, 0xA9,
                                      0x5F, 0x7C, 0x68, 0xB8, 0x4E, 0x6D, 0x33, 0x5F};
constexpr KvDwgMark kDwgClassesMark = {0x8D, 0xA1, 0xC4, 0xB8, 0xC4, 0xA9, 0xF8, 0xC5,
                                       0xC0, 0xDC, 0xF4, 0x5F, 0xE7, 0xCF, 0xB6, 0x8A};
constexpr KvDwgMark kDwgPreviewMark = {0x1F, 0x25, 0x6D, 0x07, 0xD4, 0x36, 0x28, 0x28,
                                       0x9D, 0x57, 0xCA, 0x3F, 0x9D, 0x44, 0x10, 0x2B};
KvDwgMark kvDwgEndMark(KvDwgMark start);

// The first bytes of kObjects in a paged file. The first object follows.
constexpr KvUInt8 kDwgObjectsLead[] = {0xCA, 0x0D, 0, 0};

struct KvDwgFileHead {
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer maintenance = KvDb::kMReleaseCurrent;
  KvCodePageId codePage = kCpAnsi1252;
  KvUInt8 writerVersion = 0, writerMaintenance = 0; // of the program that wrote the file; ignored when writing
};

enum class KvDwgImageKind : KvUInt8 { kHeader = 1, kBmp = 2, kWmf = 3, kPng = 6 };
using KvDwgPreview = std::map<KvDwgImageKind, KvDwgBytes>;

bool kvDwgIsFileStart(const std::string& bytes); // true for DWG files of all versions
// For a recovery: a copy of a DWG file that has lost its first bytes, with new ones. Null for other files.
KvSmartPtr<KvStreamBuf> kvDwgWithNewHead(KvStreamBuf* stream);
// Throws an error that names the version if it is not supported.
void kvDwgCheckVersion(KvDb::DwgVersion version);

// --- writing

struct KvDwgContents {
  KvDwgFileHead head;
  KvDwgPreview preview;
  KvDwgObjectMapWriter objectMap; // positions in kObjects
  // All sections except for kPreview and kHandles, which are created from the members above. kObjects begins with
  // kDwgObjectsLead in every version. An AC1015 file gets only kHeader, kClasses, kObjects, kTemplate and kAuxHeader.
  std::map<KvDwgSection, KvDwgBytes> sections;
  // For AC1015 files, which repeat them at the end: HANDSEED, the tables in the order of the header, and the
  // dictionaries of named objects, multiline styles and groups.
  std::vector<KvUInt64> standardHandles{};
  // For kvDwgComposeUpdate: this many bytes at the beginning of kObjects stay as they are in the old file. A whole
  // number of pages.
  KvUInt32 keptObjects = 0;
  // The packed pages that kvDwgPackFullPages has removed from the beginning of kObjects. They follow keptObjects.
  std::vector<KvDwgBytes> packedObjects{};
};

// Packs and removes the full pages at the beginning of kObjects, and returns the number of bytes removed. Call it while
// appending objects to a paged file, so that a large drawing is never in memory unpacked.
size_t kvDwgPackFullPages(KvDwgContents& contents);

using KvDwgPieces = std::vector<KvDwgBytes>;          // the bytes of the file, in this order
KvDwgPieces kvDwgComposeFile(KvDwgContents contents); // throws eOutOfRange if the file would have 4 GB or more

// What turns an old file into a new one. Until the head is written, the old file stays valid.
struct KvDwgUpdate {
  struct Piece {
    KvUInt64 place; // in the file
    KvDwgBytes bytes;
  };
  std::vector<Piece> pieces;       // must reach the disk before the head is written
  KvDwgBytes head;                 // the first bytes of the file
  std::vector<KvUInt64> givenUp{}; // the positions of the pages that are no longer used
  KvUInt64 length = 0;             // of the new file
  KvUInt64 gaps = 0;               // how many of its bytes are not used
  bool canBeUpdated = true;        // false if the new file has too many gaps
};
class KvDwgContainer;
// `old` must have maps(). Throws eOutOfRange if the file would have 4 GB or more.
KvDwgUpdate kvDwgComposeUpdate(KvDwgContainer& old, KvDwgContents contents);

// --- reading

struct KvDwgMaps; // see DwgPages.h

class KvError_DwgEncrypted : public KvError {
public:
  KvError_DwgEncrypted() : KvError(L"The DWG file is encrypted") {}
};

class KvDwgContainer {
public:
  // If given, the file is being recovered: `report` is called for each damage that does not prevent reading the rest.
  using DamageReport = std::function<void(const KvError_DwgDamaged&)>;
  // Keeps the stream open, and reads only the parts that are needed.
  static std::unique_ptr<KvDwgContainer> open(KvStreamBuf* stream, DamageReport report = {});
  virtual ~KvDwgContainer() = default;

  // Returns another reader of the same file, for use in another thread. It has no DamageReport.
  virtual std::unique_ptr<KvDwgContainer> newReader() const = 0;
  // Returns a reader that has the file in memory, and does not need the stream.
  std::unique_ptr<KvDwgContainer> copyInMemory();

  const KvDwgFileHead& head() const { return m_head; }
  bool has(KvDwgSection section) const { return size(section) != 0; }
  // Returns true if the file has a summary that cannot be read. has() then returns false for it.
  bool hasEncryptedSummary() const { return m_hasEncryptedSummary; }
  // Positions in kObjects are those of the object map. In AC1015, this section is the whole file.
  virtual KvUInt32 size(KvDwgSection section) const = 0;
  // The bytes remain valid until the next call. Throws KvError_DwgDamaged if they are not within the section.
  KvDwgByteSpan read(KvDwgSection section, KvUInt32 place, KvUInt32 n);
  KvDwgBytes whole(KvDwgSection section); // empty if the file does not have the section
  // The head of the file record at this position of kObjects; empty if there is no valid one.
  std::optional<KvDwgRecordHead> recordHeadAt(KvUInt32 place, KvDb::DwgVersion version);

  KvDwgObjectMap objectMap() {
    return kvDwgReadObjectMap(whole(KvDwgSection::kHandles), size(KvDwgSection::kObjects), mostObjects());
  }
  KvDwgMapRemains remainsOfMap() { return kvDwgReadMapRemains(whole(KvDwgSection::kHandles), mostObjects()); }
  KvDwgPreview preview();
  // Null if the file cannot be updated: if it has no pages, is damaged, or has a form that this library does not write.
  virtual const KvDwgMaps* maps() const { return nullptr; }
  // In a recovery, pages may have to be found without their map. They can then be those of an older save.
  bool mayBeOld() const { return m_mayBeOld; }

protected:
  KvDwgContainer(KvStreamBuf* stream, DamageReport report);
  KvDwgContainer(const KvDwgContainer& other);
  virtual KvDwgByteSpan readWithin(KvDwgSection section, KvUInt32 place, KvUInt32 n) = 0;

  KvUInt32 fileSize() const { return m_fileSize; }
  KvUInt32 mostObjects() const {
    constexpr KvUInt32 kLeastPackedRecord = 2; // its CRC
    return m_fileSize / kLeastPackedRecord;
  }
  KvUInt32 previewPlace() const { return m_previewPlace; }
  KvDwgBytes fromFile(KvUInt64 place, KvUInt64 n, const KvChar* part);
  void damaged(const KvError_DwgDamaged& damage) const; // throws the error if the file is not being recovered

  bool m_hasEncryptedSummary = false, m_mayBeOld = false;

private:
  KvSmartPtr<KvStreamBuf> m_pStream;
  std::shared_ptr<std::mutex> m_pStreamMutex = std::make_shared<std::mutex>();
  DamageReport m_report;
  KvUInt32 m_fileSize;
  KvUInt64 m_stamp;
  KvUInt32 m_previewPlace;
  KvDwgFileHead m_head;
  KvDwgBytes m_firstBytes; // of the file, to find out whether it has been changed
};
