// KvFileDependencyManagerImpl: the list of files on which a drawing depends. Objects of the drawing do not register
// their files. Instead, the list counts them when it is queried after a change, so it remains correct after undo,
// copying and replacing objects.
#pragma once

#include "Database/DrawingPart.h"
#include "KvFileDepMgr.h"
#include "KvThreads.h"
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

using KvNeededFile = std::pair<KvString, KvString>; // feature and name
using KvNeededFiles = std::map<KvNeededFile, KvInt32>;

constexpr const KvChar *kXrefFeature = L"Acad:XRef", *kFontFeature = L"Acad:Text", *kImageFeature = L"Acad:Image",
                       *kPlotConfigFeature = L"Acad:PlotConfig", *kPlotStyleFeature = L"Acad:PlotStyle";

KvNeededFiles kvdbCountNeededFiles(KvDbDatabase* database); // used by blocks, text styles and page setups

class KvFileDependencyManagerImpl : public KvFileDependencyManager {
public:
  explicit KvFileDependencyManagerImpl(KvDbDatabase* database) : m_pDatabase(database) {}
  // The application may keep the list after the drawing has been destroyed; it then finds no more files.
  void detachFromDatabase();

  // --- for reading and writing drawing files; these functions do not search for the files
  std::vector<KvFileDependencyInfoPtr> ownEntries();
  // The stored number of references applies only to features that the drawing cannot count, and only until the first
  // reference is added.
  void addStoredEntry(const KvFileDependencyFields& stored, KvInt32 holders);

  KvUInt32 addEntry(const KvString& feature, const KvString& fullFileName, bool affectsGraphics,
                    bool noIncrement) override;
  KvResult entryByIndex(KvUInt32 index, KvFileDependencyInfoPtr& info, bool useCachedInfo) override;
  KvResult entryByName(const KvString& feature, const KvString& fullFileName, KvFileDependencyInfoPtr& info,
                       bool useCachedInfo) override;
  KvResult refreshByIndex(KvUInt32 index) override;
  KvResult refreshByName(const KvString& feature, const KvString& fullFileName) override;
  KvResult releaseByIndex(KvUInt32 index, bool forceRemove) override;
  KvResult releaseByName(const KvString& feature, const KvString& fullFileName, bool forceRemove) override;
  KvUInt32 liveEntryCount() override;
  void startIteration(const KvString& featureFilter, bool modifiedOnly, bool affectsGraphicsOnly,
                      bool walkXrefTree) override;
  KvUInt32 nextIndex() override;
  void collectFeatures(KvSmartPtr<KvRxDictionary>& features) override;
  void dropNestedEntries() override;
  void endIteration() override;

private:
  using Lock = std::unique_lock<std::recursive_mutex>;
  struct Slot {
    KvFileDependencyInfoPtr entry; // null if it has been removed
    // An entry that was removed because its file was not found; it is still in use and saved.
    KvFileDependencyInfoPtr missing;
    KvInt32 objects = 0;   // number of objects in the drawing that used the file when they were last counted
    bool isStored = false; // the reference count was read from a file
  };
  struct ReadDrawing {
    KvSmartPtr<KvDbDatabase> drawing;
    KvUInt64 fileStamp = 0;
  };
  struct Walk {
    KvString feature;
    bool modifiedOnly = false, affectsGraphicsOnly = false, entersDrawings = false;
    KvUInt32 nextId = 0;                          // 0 if there is no iteration
    std::vector<KvSmartPtr<KvDbDatabase>> nested; // drawings whose lists are being iterated, innermost last
    std::set<KvString> entered;                   // paths of visited drawings
    std::set<KvUInt32> copied;                    // ids of entries copied from nested drawings
  };

  Walk& walk() { return m_walks[kvGetCurrentThreadId()]; }
  Lock lockUpToDate();
  void takeCounts(const KvNeededFiles& counts);
  KvUInt32 idOf(const KvNeededFile& file) const; // 0 if the list does not contain the file
  KvUInt32 makeId(const KvNeededFile& file);     // 0 if the list is full
  KvFileDependencyInfo* hold(KvUInt32 id, const KvNeededFile& file, KvInt32 holders);
  void releaseReferences(Slot& slot, KvInt32 holders);
  bool resolveEntry(Slot& slot);
  bool refreshFileInfo(KvFileDependencyInfo& entry) const;
  KvFileDependencyInfoPtr nextOwnEntry();
  KvFileDependencyInfoPtr nextNestedEntry();
  void enterDrawing(const KvFileDependencyInfo& entry);

  KvDbDatabase* m_pDatabase;
  std::recursive_mutex m_mutex;
  std::deque<Slot> m_slots{1}; // by id; id 0 is not used
  std::map<KvNeededFile, KvUInt32> m_ids;
  std::map<KvString, ReadDrawing> m_loadedDrawings; // by path
  std::map<KvUInt32, Walk> m_walks;                 // by thread
};

class KvDbDrawingFileList : public KvDrawingPart<KvDbDrawingFileList> {
public:
  ~KvDbDrawingFileList();
  KvFileDependencyManagerImpl& fileList(); // created when it is first needed

private:
  std::once_flag m_fileListMade;
  KvSmartPtr<KvFileDependencyManagerImpl> m_pFileList;
};
