// The list of external files that a drawing needs, such as xrefs and fonts, with their locations on this machine and
// whether they have changed.
//
//   KvFileDependencyManagerPtr files = drawing->fileDependencyManager();
//   files->startIteration(L"", false, false, true);
//   while (KvUInt32 index = files->nextIndex())
//     if (KvFileDependencyInfoPtr file; files->entryByIndex(index, file) == eOk) pack(file->actualFileName());
//
// An entry counts its users, and is removed with the last one. Files of xrefs ("Acad:XRef"), text styles ("Acad:Text")
// and page setups ("Acad:PlotConfig", "Acad:PlotStyle") are counted automatically whenever the list is used. All other
// users must add and release their files, either directly or with KvDb::FileDependency. If a function searches for a
// file and the application's findFile does not find it, the entry is removed from the list until the file gets another
// user.
#pragma once

#include "KvRxDefs.h"
#include "KvString.h"
#include <atomic>

class KvDbDatabase;
class KvRxDictionary;

struct KvFileDependencyFields {
  KvString fullFileName;                 // the name as stored in the drawing
  KvString fileName;                     // the name without folder; empty until the file has been searched for
  KvString foundPath;                    // the folder with a final backslash; empty if the file is at fullFileName
  KvString fingerprintGuid, versionGuid; // only for xrefs; as last read from the file
  KvString feature;                      // the purpose of the file, such as "Acad:XRef"
  bool isModified = false;               // the entry is new, or the file has changed since the last refresh
  bool affectsGraphics = false;
  KvInt32 index = 0;      // above 0x10000 if the entry was copied from the list of an xref
  KvUInt32 timeStamp = 0; // as last read from the file, like the size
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

// If there is no such entry, functions that take an index return eInvalidIndex, and functions that take a name return
// eKeyNotFound. Both return eKeyNotFound if they search for the file and do not find it. The functions may be called
// from several threads.
class KvFileDependencyManager : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvFileDependencyManager);

  // Adds a user of the file, and an entry if there is none. With noIncrement, an existing entry is not changed. Returns
  // the index of the entry. The index of a file never changes, even if its entry is removed and added again. Returns 0
  // if the list has already contained 0x10000 different files.
  virtual KvUInt32 addEntry(const KvString& feature, const KvString& fullFileName, bool affectsGraphics = false,
                            bool noIncrement = false) = 0;
  // Unless useCachedInfo is true, these search for the file, and set isModified if it has changed.
  virtual KvResult entryByIndex(KvUInt32 index, KvFileDependencyInfoPtr& info, bool useCachedInfo = false) = 0;
  virtual KvResult entryByName(const KvString& feature, const KvString& fullFileName, KvFileDependencyInfoPtr& info,
                               bool useCachedInfo = false) = 0;
  // Update the information about the file and set isModified to false.
  virtual KvResult refreshByIndex(KvUInt32 index) = 0;
  virtual KvResult refreshByName(const KvString& feature, const KvString& fullFileName) = 0;
  // Remove a user of the file, and the entry with the last user or if forceRemove is true.
  virtual KvResult releaseByIndex(KvUInt32 index, bool forceRemove = false) = 0;
  virtual KvResult releaseByName(const KvString& feature, const KvString& fullFileName, bool forceRemove = false) = 0;
  virtual KvUInt32 liveEntryCount() = 0; // searches for all files and returns how many have been found

  // --- iteration over the files that can be found; each thread has its own. An empty featureFilter selects all
  // features. With walkXrefTree, the drawing of each xref is read, and its files that this list does not contain follow
  // that of the xref; their entries are copied into this list and stay there until dropNestedEntries. nextIndex returns
  // 0 at the end. It throws if a drawing cannot be read; the iteration can be continued after that.
  virtual void startIteration(const KvString& featureFilter = KvString(), bool modifiedOnly = false,
                              bool affectsGraphicsOnly = false, bool walkXrefTree = false) = 0;
  virtual KvUInt32 nextIndex() = 0;
  virtual void collectFeatures(KvSmartPtr<KvRxDictionary>& features) = 0; // returns a new dictionary with them as keys
  virtual void dropNestedEntries() = 0;
  virtual void endIteration() = 0;
};

using KvFileDependencyManagerPtr = KvSmartPtr<KvFileDependencyManager>;

namespace KvDb {

// The name of a file that an object of an application's own class needs, and its registration in the file list of the
// drawing. The object must call setFileName when the name is set or read from a file, and subClose and subErase from
// its own functions of the same names. It must also call subErase(true) when another object takes over its id.
class FileDependency {
public:
  explicit FileDependency(const KvString& feature) : m_feature(feature) {}
  // Copies the name, but not the registration: the copy is registered when its object is closed.
  FileDependency(const FileDependency& other) : m_fileName(other.m_fileName), m_feature(other.m_feature) {}
  FileDependency& operator=(const FileDependency& other);

  operator KvString() const { return m_fileName; }
  bool isDependencyCreated() const { return !m_countedName.isEmpty(); }
  // Updates the file list immediately if updateList is true and `database` is not null, and otherwise when the object
  // is closed.
  void setFileName(const KvString& name, KvDbDatabase* database, bool updateList);
  void subClose(KvDbDatabase* database);
  void subErase(bool erasing, KvDbDatabase* database);

private:
  KvString m_fileName, m_feature;
  KvString m_countedName, m_countedFeature;
  bool m_isErased = false;
};

} // namespace KvDb
