// KvDbFileFacts: properties of the file from which a drawing was read, and the drawing's current file version.
#pragma once

#include "DbDatabase.h"
#include "DbIOModule.h"
#include "DbSecurity.h"
#include "Database/DrawingPart.h"
#include "KvThumbnailImage.h"
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

struct KvDwgWatermark { // the mark that a program leaves in the files that it saves
  struct Product {
    KvUInt8 version[4] = {}; // the first number is 0 if there is no mark
    KvAnsiString text;
  };
};

// What a load or save of a DWG file in the newest version leaves for the next save, which can then add only the changes
// to that file.
struct KvDbSavedFile {
  std::vector<KvUInt8> head; // the first bytes of the file, which change with every save
  KvUInt64 length = 0;
  KvUInt64 gaps = 0;                // bytes in the file that are not used
  KvUInt64 records = 0, unused = 0; // size of the section with the objects, and its bytes that belong to no object
  KvUInt64 firstNewHandle = 0;      // objects below this handle that are not in the file were erased
  bool hasLostReferences = false;   // file records refer to objects that loading has dropped
  std::map<KvDbObjectId, KvDbObjectId> standIns; // the erased records to which objects refer, see kvdbStandInsInFile
};

KvDbSaveMark kvdbSaveMarkOf(
    const KvDbDatabase* drawing); // of its last save, or that of the file from which it was read
std::optional<KvDbSaveMark> kvdbSaveMarkOf(KvStreamBuf* dwgFile); // none if the file cannot be read

// The files that a drawing was read from or written to, with the mark that each had then, in this order.
class KvDbOwnFiles {
public:
  // The name is empty for a stream of the application, which may be any file, and before a file is written: if that
  // fails, it has the old mark or this one. There is no mark if the file is damaged.
  void note(const KvString& fileName, const std::optional<KvDbSaveMark>& mark);
  // Returns true if this mark has been noted since the drawing last read or wrote this path, or then: any of these
  // files may have been copied or moved there. An older one is refused: somebody has restored an old state.
  bool has(const KvString& fileName, const std::optional<KvDbSaveMark>& mark) const;

private:
  std::vector<std::pair<std::string, std::optional<KvDbSaveMark>>> m_marks; // with the path
};

class KvDbFileFacts : public KvDrawingPart<KvDbFileFacts> {
public:
  KvDwgWatermark::Product getDwgFileWasSavedByKvgSoftware() const { return m_watermark; }
  void setDwgFileWasSavedByKvgSoftware(const KvDwgWatermark::Product& product) { m_watermark = product; }
  void noteLoad(const KvString& fileName, KvDb::SaveType type, KvDb::DwgVersion version,
                KvDb::MaintReleaseVer maintRelease);
  KvDb::DwgVersion savedByVersion{};
  KvDb::MaintReleaseVer savedByMaintRelease{};
  KvUInt32 educationalStamp = 0;
  struct Saves {
    KvInt32 count = 0;
    KvDb::DwgVersion lastVersion{};
    KvDb::MaintReleaseVer lastMaintRelease{};
  };
  void noteSave(KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease) {
    m_saves = {m_saves.count + (m_saves.count < INT32_MAX), version, maintRelease};
  }
  const Saves& saves() const { return m_saves; }
  void restoreSaves(const Saves& saves) { m_saves = saves; } // when reading a file, or after a failed save
  // Objects that an older program has made out of annotative ones; see Annotation/OldAnnotations.h.
  const std::set<KvDbObjectId>& recomposeSet() const { return m_recomposeSet; }
  void addToRecompose(const KvDbObjectId& id) { m_recomposeSet.insert(id); }
  void noteRecomposed(const KvDbObjectId& id) {
    m_recomposeSet.erase(id);
    m_recomposed.push_back(id);
  }
  std::vector<KvDbObjectId> takeRecomposed() { return std::exchange(m_recomposed, {}); }
  // The check values in the header of a DWG file. They are not evaluated, but have a fixed position.
  static void dwgOutChecksum(KvDbDwgFiler* filer);
  static void dwgInChecksum(KvDbDwgFiler* filer); // does not throw if the file ends within it

  KvThumbnailImage thumbnail;
  KvString contextDataMarker; // with which the DXF file marks the data of annotation scales; empty for the usual one
  // Unknown sections of the DWG file, by name. They can only be written to a file of the same version.
  std::map<KvString, std::vector<KvUInt8>> unreadSections;
  KvUInt64 lastHandleOfFile = 0; // the unknown sections do not refer to newer objects
  std::optional<KvDbSavedFile> savedFile;
  KvDbOwnFiles ownFiles;

private:
  KvDb::DwgVersion m_version = KvDb::kDHL_CURRENT, m_originalVersion = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer m_maintRelease = KvDb::kMReleaseCurrent, m_originalMaintRelease = KvDb::kMReleaseCurrent;
  KvDb::SaveType m_originalFileType = KvDb::kUnknown;
  Saves m_saves;
  KvInt32 m_indexingMode = 0;
  KvSecurityParams m_securityParams;
  KvString m_fileName, m_originalFileName;
  KvDwgWatermark::Product m_watermark;
  std::set<KvDbObjectId> m_recomposeSet;
  std::vector<KvDbObjectId> m_recomposed; // since the last takeRecomposed()

  friend class KvDbDatabase;
  friend void kvDbSetCurrentVersion(KvDbDatabase*, KvDb::DwgVersion, KvDb::MaintReleaseVer);
};
