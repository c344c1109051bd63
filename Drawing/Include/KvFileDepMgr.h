// The outside files that a drawing needs: where each is on this machine, and whether it has changed.
//
//   KvFileDependencyManagerPtr files = drawing->fileDependencyManager();
//   files->startIteration(L"", false, false, true);
//   while (KvUInt32 index = files->nextIndex())
//     if (KvFileDependencyInfoPtr file; files->entryByIndex(index, file) == eOk) pack(file->actualFileName());
//
// An entry counts its holders and goes with the last. The drawing's external references ("Acad:XRef"), text styles
// ("Acad:Text") and page setups ("Acad:PlotConfig", "Acad:PlotStyle") are counted as they are at the moment of asking;
// everything else adds and releases its files, by hand or through KvDb::FileDependency. An entry whose file the host
// cannot find is dropped by whatever looks for it, until a further holder comes.
#pragma once

#include "KvRxDefs.h"
#include "KvString.h"
#include <atomic>

class KvDbDatabase;
class KvRxDictionary;

struct KvFileDependencyFields {
  KvString fullFileName;                 // as its holders name it
  KvString fileName;                     // without folder; empty until it has been looked for
  KvString foundPath;                    // the folder, with its backslash; empty when it lies at fullFileName
  KvString fingerprintGuid, versionGuid; // of a drawing, as last read
  KvString feature;                      // what it is needed for
  bool isModified = false;               // new, or seen to have changed, since it was last refreshed
  bool affectsGraphics = false;
  KvInt32 index = 0;      // above 0x10000: it comes from the list of a referenced drawing
  KvUInt32 timeStamp = 0; // as last read, like the size
  KvUInt32 fileSize = 0;
};

class KvFileDependencyInfo : public KvRxObject, public KvFileDependencyFields {
public:
  KV_DECLARE_MEMBERS(KvFileDependencyInfo);
  KvString actualFileName() const { return foundPath.isEmpty() ? fullFileName : foundPath + fileName; }
  void copyFrom(const KvRxObject* source) override;

  std::atomic<KvInt32> referenceCount{0};

protected:
  KvFileDependencyInfo() = default;
};

using KvFileDependencyInfoPtr = KvSmartPtr<KvFileDependencyInfo>;

// What takes an index answers eInvalidIndex when there is no such entry, what takes a name eKeyNotFound; both answer
// eKeyNotFound when they look for the file in vain. Any thread may ask, but only one at a time walks.
class KvFileDependencyManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvFileDependencyManager);

  // The entry's index, which its name keeps for good; 0 when the list has seen 0x10000 names already.
  virtual KvUInt32 addEntry(const KvString& feature, const KvString& fullFileName, bool affectsGraphics = false,
                            bool noIncrement = false) = 0;
  // Unless useCachedInfo they look at the file, and set isModified when it has changed.
  virtual KvResult entryByIndex(KvUInt32 index, KvFileDependencyInfoPtr& info, bool useCachedInfo = false) = 0;
  virtual KvResult entryByName(const KvString& feature, const KvString& fullFileName, KvFileDependencyInfoPtr& info,
                               bool useCachedInfo = false) = 0;
  virtual KvResult refreshByIndex(KvUInt32 index) = 0; // takes the file as it is now for unmodified
  virtual KvResult refreshByName(const KvString& feature, const KvString& fullFileName) = 0;
  virtual KvResult releaseByIndex(KvUInt32 index, bool forceRemove = false) = 0;
  virtual KvResult releaseByName(const KvString& feature, const KvString& fullFileName, bool forceRemove = false) = 0;
  virtual KvUInt32 liveEntryCount() = 0; // of files that can be found

  // --- walking over the files that can be found; an empty feature stands for all. With walkXrefTree each referenced
  // drawing is read, and is followed by those of its entries that this list lacks: copies, which stay until
  // dropNestedEntries. nextIndex answers 0 at the end, and throws what reading a drawing throws; the walk may go on.
  virtual void startIteration(const KvString& featureFilter = KvString(), bool modifiedOnly = false,
                              bool affectsGraphicsOnly = false, bool walkXrefTree = false) = 0;
  virtual KvUInt32 nextIndex() = 0;
  virtual void collectFeatures(KvSmartPtr<KvRxDictionary>& features) = 0; // as keys
  virtual void dropNestedEntries() = 0;
  virtual void endIteration() = 0;
};

using KvFileDependencyManagerPtr = KvSmartPtr<KvFileDependencyManager>;

namespace KvDb {

// One file of an object of a host's class, counted once in the list of its drawing. The object calls it from its
// setter, its readers, subClose and subErase; and subErase(true) when it hands its id over.
class FileDependency {
public:
  explicit FileDependency(const KvString& feature) : m_feature(feature) {}
  // A count is not copied: the name is, and is counted when its new object closes.
  FileDependency(const FileDependency& other) : m_fileName(other.m_fileName), m_feature(other.m_feature) {}
  FileDependency& operator=(const FileDependency& other);

  operator KvString() const { return m_fileName; }
  bool isDependencyCreated() const { return !m_countedName.isEmpty(); }
  // Without updateList or a drawing, the list follows when the object closes.
  void setFileName(const KvString& name, KvDbDatabase* database, bool updateList);
  void subClose(KvDbDatabase* database);
  void subErase(bool erasing, KvDbDatabase* database);

private:
  KvString m_fileName, m_feature;
  KvString m_countedName, m_countedFeature;
  bool m_isErased = false;
};

} // namespace KvDb
