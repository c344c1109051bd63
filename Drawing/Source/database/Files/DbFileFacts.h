// KvDbFileFacts: what a drawing knows of the file that it came from, and of the format that it has now.
#pragma once

#include "DbDatabase.h"
#include "DbSecurity.h"
#include "Database/DrawingPart.h"
#include "KvThumbnailImage.h"
#include <map>
#include <set>
#include <vector>

struct KvDwgWatermark { // what a program leaves in the files that it saves
  struct Product {
    KvUInt8 version[4] = {}; // the first is 0 when there is none
    KvAnsiString text;
  };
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
  void restoreSaves(const Saves& saves) { m_saves = saves; } // as a file tells them, or after a save that failed
  // Annotative objects that are put together again after loading
  const std::set<KvDbObjectId>& recomposeSet() const { return m_recomposeSet; }
  bool isRecomposed(const KvDbObjectId& id) const { return m_recomposeSet.contains(id); }
  void addToRecompose(const KvDbObjectId& id) { m_recomposeSet.insert(id); }
  void clearRecomposeSet() { m_recomposeSet.clear(); }
  // The block of check values in the header of a DWG file. It says nothing, but has its place.
  static void dwgOutChecksum(KvDbDwgFiler* filer);
  static void dwgInChecksum(KvDbDwgFiler* filer); // also when the file ends within it

  KvThumbnailImage thumbnail;
  // Sections of its DWG file that nobody here understands, by name. Only a file of the same version can have them.
  std::map<KvString, std::vector<KvUInt8>> unreadSections;
  KvUInt64 lastHandleOfFile = 0; // the bulk data among them know no object beyond it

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

  friend class KvDbDatabase;
  friend void kvDbSetCurrentVersion(KvDbDatabase*, KvDb::DwgVersion, KvDb::MaintReleaseVer);
};
