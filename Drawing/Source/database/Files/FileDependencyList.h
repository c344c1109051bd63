// KvFileDependencyManagerImpl: the list of a drawing's files. The drawing's own classes never tell it anything: it
// counts them when it is asked and the drawing has changed, so that undo, copies and hand-overs cannot put it out of
// step.
#pragma once

#include "Database/DrawingPart.h"
#include "KvFileDepMgr.h"
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

using KvNeededFile = std::pair<KvString, KvString>; // feature and name
using KvNeededFiles = std::map<KvNeededFile, KvInt32>;

inline constexpr const KvChar *kXrefFeature = L"Acad:XRef", *kFontFeature = L"Acad:Text",
                              *kImageFeature = L"Acad:Image", *kPlotConfigFeature = L"Acad:PlotConfig",
                              *kPlotStyleFeature = L"Acad:PlotStyle";

KvNeededFiles kvdbCountNeededFiles(KvDbDatabase* database); // by its blocks, text styles and page setups

class KvFileDependencyManagerImpl : public KvFileDependencyManager {
public:
  explicit KvFileDependencyManagerImpl(KvDbDatabase* database) : m_pDatabase(database) {}
  void leaveDrawing(); // a host may hold the list longer; it finds no more files then

  // --- for drawing files; neither looks for a file
  std::vector<KvFileDependencyInfoPtr> ownEntries();
  // What the file says of its holders stands only for features that the drawing cannot count, and until the first of
  // them adds itself.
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
  void endIteration() override { m_walk = Walk(); }

private:
  using Lock = std::unique_lock<std::recursive_mutex>;
  struct Slot {
    KvFileDependencyInfoPtr entry;   // null: dropped
    KvFileDependencyInfoPtr missing; // dropped because its file is not here; its holders are, and files tell of it
    KvInt32 objects = 0;             // of the drawing that name the file, when they were last counted
    bool isStored = false;           // its holders are those of which a file has told
  };
  struct ReadDrawing {
    KvSmartPtr<KvDbDatabase> drawing;
    KvUInt64 fileStamp = 0;
  };
  struct Walk {
    KvString feature;
    bool modifiedOnly = false, affectsGraphicsOnly = false, entersDrawings = false;
    KvUInt32 nextId = 0;                          // 0: there is no walk
    std::vector<KvSmartPtr<KvDbDatabase>> nested; // whose lists are being walked; the innermost last
    std::set<KvString> entered;                   // paths
    std::set<KvUInt32> copied;                    // ids
  };

  Lock lockUpToDate();
  void takeCounts(const KvNeededFiles& counts);
  KvUInt32 idOf(const KvNeededFile& file) const; // 0: the list has never seen it
  KvUInt32 makeId(const KvNeededFile& file);     // 0: the list is full
  KvFileDependencyInfo* hold(KvUInt32 id, const KvNeededFile& file, KvInt32 holders);
  void letGo(Slot& slot, KvInt32 holders);
  bool resolveEntry(Slot& slot);
  bool refreshFileInfo(KvFileDependencyInfo& entry) const;
  KvFileDependencyInfoPtr nextOwnEntry();
  KvFileDependencyInfoPtr nextNestedEntry();
  void enterDrawing(const KvFileDependencyInfo& entry);

  KvDbDatabase* m_pDatabase;
  std::recursive_mutex m_mutex;
  std::deque<Slot> m_slots{1}; // by id, which is never 0
  std::map<KvNeededFile, KvUInt32> m_ids;
  std::map<KvString, ReadDrawing> m_loadedDrawings; // by path
  Walk m_walk;
};

class KvDbDrawingFileList : public KvDrawingPart<KvDbDrawingFileList> {
public:
  ~KvDbDrawingFileList();
  KvFileDependencyManagerImpl& fileList(); // made when it is first asked for

private:
  std::once_flag m_fileListMade;
  KvSmartPtr<KvFileDependencyManagerImpl> m_pFileList;
};
