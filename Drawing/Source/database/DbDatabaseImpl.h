// KvDbDatabaseImpl: the data of a drawing and the state that everything else consults while objects are opened,
// changed, undone, loaded and saved.
#pragma once

#include "DbDatabase.h"
#include "DbFilerController.h"
#include "DbMutexPool.h"
#include "Styles/DimensionInfo.h"
#include "Objects/DbObjectImpl.h"
#include "Undo/DbUndoFilerImpl.h"
#include "Variables/HeaderVariables.h"
#include <atomic>
#include <deque>
#include <exception>
#include <memory>
#include <set>

class KvDbAuditInfo;
class KvHandleTree;
class KvRxClassesDictionaryImpl;
class TransChangesFlusher;

struct KvDwgWatermark { // what a program leaves in the files that it saves
  struct Product {
    KvUInt8 version[4] = {}; // the first is 0 when there is none
    KvAnsiString text;
  };
};

class KvDbDatabaseImpl : public KvDbObjectImpl, public KvDimensionInfo, public KvHeaderVariables {
public:
  KvDbDatabaseImpl();
  ~KvDbDatabaseImpl() override;
  static KvDbDatabaseImpl* getImpl(const KvDbDatabase* database) {
    return database ? database->m_pDatabaseImpl : nullptr;
  }

  // --- state flags
  enum DatabaseFlags : KvUInt32 {
    kPerformingUndo = 0x001,
    kUndoFilerEnabled = 0x002,
    kUndoOutputForced = 0x004,
    kUndoBlockStarted = 0x008,
    kRetainThumbnail = 0x010,
    kUndoToMark = 0x020,
    kDwgCheckPassed = 0x040,
    kUndoingBlock = 0x080,
    kAssocNotificationOff = 0x100,
    kIsXref = 0x200
  };
#define KV_DATABASE_FLAG(getter, setter, bit)                                                                          \
  bool getter() const { return (m_databaseFlags & bit) != 0; }                                                         \
  void setter(bool on) { m_databaseFlags = on ? m_databaseFlags | bit : m_databaseFlags & ~KvUInt32(bit); }
  KV_DATABASE_FLAG(isPerformingDbUndo, setPerformingDbUndo, kPerformingUndo)
  KV_DATABASE_FLAG(isUndoFilerEnabled, setUndoFilerEnabled, kUndoFilerEnabled)
  KV_DATABASE_FLAG(isUndoOutputForced, forceUndoOutput, kUndoOutputForced)
  KV_DATABASE_FLAG(isUndoBlockStarted, setUndoBlockStarted, kUndoBlockStarted)
  KV_DATABASE_FLAG(retainOriginalThumbnailBitmap, setRetainOriginalThumbnailBitmap, kRetainThumbnail)
  KV_DATABASE_FLAG(undoToMark, setUndoToMark, kUndoToMark)
  KV_DATABASE_FLAG(dwgCheckPassed, setDwgCheckPassed, kDwgCheckPassed)
  KV_DATABASE_FLAG(isUndoingBlock, setUndoingBlock, kUndoingBlock)
  KV_DATABASE_FLAG(assocDependencyNotificationDisabled, setAssocDependencyNotificationDisabled, kAssocNotificationOff)
  KV_DATABASE_FLAG(isXref, setIsXref, kIsXref)
#undef KV_DATABASE_FLAG

  // --- loading, saving, end of life
  bool isDatabaseLoading() const { return m_isLoading; }
  void setDatabaseLoading(bool loading) { m_isLoading = loading; }
  bool isDatabaseDestroying() const { return m_isDestroying; }
  bool isUndoingConversion() const { return m_isUndoingConversion; }
  KvDbFilerController* filerController() const { return m_pFilerController; }
  void setFilerController(KvDbFilerController* controller) { m_pFilerController = controller; }
  bool isPerObjectConverting() const { return !m_pFilerController.isNull(); }
  KvDbAuditInfo* recoverInfo() const { return m_pRecoverInfo; } // of a recovering load, else null
  void setRecoverInfo(KvDbAuditInfo* info) { m_pRecoverInfo = info; }
  bool isExclusiveReadingEnabled() const { return m_isExclusiveReadingEnabled; }
  void setExclusiveReadingEnabled(bool enable) { m_isExclusiveReadingEnabled = enable; }
  KvDwgWatermark::Product getDwgFileWasSavedByKvgSoftware() const { return m_watermark; }
  void setDwgFileWasSavedByKvgSoftware(const KvDwgWatermark::Product& product) { m_watermark = product; }
  // Annotative objects that are put together again after loading
  const std::set<KvDbObjectId>& recomposeSet() const { return m_recomposeSet; }
  bool isRecomposed(const KvDbObjectId& id) const { return m_recomposeSet.contains(id); }
  void addToRecompose(const KvDbObjectId& id) { m_recomposeSet.insert(id); }
  void clearRecomposeSet() { m_recomposeSet.clear(); }
  // The block of check values in the header of a DWG file. It says nothing, but has its place.
  static void dwgOutChecksum(KvDbDwgFiler* filer);
  static void dwgInChecksum(KvDbDwgFiler* filer); // also when the file ends within it

  static void sayGoodbye(KvDbDatabase* database);

  // --- settings of the drawing: the accessors of the two bases store without a word; KvDbDatabase's check, record and
  // announce
  void setDefaultVar(KvDb::MeasurementValue measurement) {
    KvDimensionInfo::setDefaultVar(measurement);
    KvHeaderVariables::setDefaultVar(measurement);
  }

  // --- symbol tables
#define KV_SYMBOL_TABLE(Class, getter, id)                                                                             \
  KvDbHardOwnershipId& id() { return m_##id; }
#include "SymbolTables.def"
  void createTables();                  // those of a new drawing
  bool addRegApp(const KvString& name); // as newRegApp, but whatever characters the name has: files bring such
  KvUInt32 nextRepairNumber() { return ++m_numSymbolRepairs; } // for the names that KvDbSymUtil repairs

  // --- dictionaries
  enum StandardDictionaries : int {
#define KV_STANDARD_DICTIONARY(Name, ...) k##Name##Dictionary,
#include "StandardDictionaries.def"
    kNumStandardDictionaries
  };
  void createNamedObjectsDictionary(); // that of a new drawing
  KvDbHardOwnershipId& namedObjectsDictionaryId() { return m_namedObjectsDictionaryId; }
  KvDbObjectId findStandardDictionary(StandardDictionaries which, bool createIfNotFound);

  KvString& userText(int number) { // USERS1 to USERS5
    if (number < 1 || number > 5) throw KvError(eInvalidIndex);
    return m_userTexts[number - 1];
  }
  KvInt16& bindType() { return m_bindType; }

  // --- handles
  KvDbHandle getNextAvailableHandle() const; // never one that is in use
  KvHandleTree& handleTree() { return *m_pHandleTree; }

  // --- classes whose objects have no fixed type in DWG files, by number (500 and up) or name; see DbClassList.h
  KvRxClassesDictionaryImpl& classes() const;
  KvRxClass* classAt(int number) const;           // null for a number without a class
  KvRxClass* classAt(const KvString& name) const; // null when it is not listed
  KvUInt32 classCount() const;                    // with the numbers that have no class (any more)
  KvUInt16 classId(const KvString& name) const;   // the number; 0 when it is not listed

  // --- threads
  KvDb::MultiThreadedMode multiThreadedMode() const { return m_threadMode.load(std::memory_order_relaxed); }
  bool isMTLoading() const { return m_isMTLoading.load(std::memory_order_acquire); }
  void setMTLoading(bool loading); // around the time in which several threads read objects from the file
  KvMutexPool& mutexPool() { return m_mutexPool; }
  void unpinObjects(); // objects that readers of several threads left open

  // --- undo and transactions
  int numActiveTransactions() const { return static_cast<int>(m_levels.size()); }
  void noteChange(KvDbObject* object, bool isRecorded); // within a transaction, which the object joins
  void abortAll(int remaining);                         // levels above these
  // null while the database records nothing
  static KvDbUndoFilerImpl* getDbUndoFiler(KvDbDatabase* database, bool create);
  KvDbUndoFilerImpl* existingUndoFiler() const { return m_pUndoFiler.get(); } // also while recording is off
  KvDbUndoFilerImpl* recordingUndoFiler() const { return isUndoRecordingDisabled() ? nullptr : m_pUndoFiler.get(); }
  void keepDiffBases(KvDbObject* object, bool isRecorded); // for difference undo, before a change
  void forgetSavedImages() { ++m_undoStep; }               // of the step before: objects that stay open need new ones
  KvInt32 undoStep() const { return m_undoStep; }

  enum UndoCode : KvInt16 { // partial records of the database that are not changes of variables
    kUndoBlockReopened = -5,
    kUndoMarkPassed = -4,
    kUndoMark = -3,
    kUndoBlockBegin = -2,
    kUndoBlockEnd = -1
  };
  KvDbUndoFilerImpl* writeUndoHead(KvInt16 code); // the class's data follow; null when no record is due
  void writeUndoMark();
  void writeUndoBlock(bool begin);

  // While one lives the drawing goes back to an earlier state and nothing may stop it: refusals do not count, and what
  // the host's code throws is kept for the end.
  class WayBack {
  public:
    explicit WayBack(KvDbDatabaseImpl* impl) : m_pImpl(impl), m_pOuter(std::exchange(impl->m_pWayBack, this)) {}
    ~WayBack() { m_pImpl->m_pWayBack = m_pOuter; }
    WayBack(const WayBack&) = delete;
    WayBack& operator=(const WayBack&) = delete;
    void keep(std::exception_ptr thrown) {
      if (!m_thrown) m_thrown = std::move(thrown);
    }
    const std::exception_ptr& thrown() const { return m_thrown; } // the first

  private:
    KvDbDatabaseImpl* m_pImpl;
    WayBack* m_pOuter;
    std::exception_ptr m_thrown;
  };
  bool isOnWayBack() const { return m_pWayBack != nullptr; }
  // Runs code of the host: a reactor, an overrule, a hook of an object's class.
  template<class Call> static void callHost(const KvDbDatabaseImpl* impl, Call call) {
    if (!impl || !impl->m_pWayBack) [[likely]]
      return call();
    try {
      call();
    } catch (...) {
      impl->m_pWayBack->keep(std::current_exception());
    }
  }

  // --- notifications
  static void fire_objectAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectUnAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectReAppended(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectOpenedForModify(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectModified(const KvDbDatabase* database, const KvDbObject* object);
  static void fire_objectErased(const KvDbDatabase* database, const KvDbObject* object, bool erased);
  bool hasReactors() const {
    const auto lock = lockReactors();
    return !m_reactors.isEmpty();
  }
  static void fire_headerSysVarWillChange(const KvDbDatabase* database, const KvString& name);
  static void fire_headerSysVarChanged(const KvDbDatabase* database, const KvString& name);
#define KV_HDR(N, T, Mode, ...)                                                                                        \
  KV_IF_SETTABLE(Mode, static void fire_headerSysVar_##N##_WillChange(const KvDbDatabase* database);                   \
                 static void fire_headerSysVar_##N##_Changed(const KvDbDatabase* database);)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, ...)                                                                                                 \
  static void fire_headerSysVar_dim##N##_WillChange(const KvDbDatabase* database);                                     \
  static void fire_headerSysVar_dim##N##_Changed(const KvDbDatabase* database);
#include "Variables/DimensionVariables.def"
  static void fire_proxyResurrectionCompleted(const KvDbDatabase* database, const KvString& appName,
                                              KvDbObjectIdArray& ids);
  static void fire_undoStarted(const KvDbDatabase* database, bool redo);
  static void fire_undoEnded(const KvDbDatabase* database, bool redo);
  static void fire_undoAborted(const KvDbDatabase* database, bool redo);
  static void fire_goodbye(const KvDbDatabase* database);
  static void fire_transactionAboutToStart(KvDbDatabase* database);
  static void fire_transactionStarted(KvDbDatabase* database);
  static void fire_transactionAboutToEnd(KvDbDatabase* database);
  static void fire_transactionEnded(KvDbDatabase* database);
  static void fire_transactionAboutToAbort(KvDbDatabase* database);
  static void fire_transactionAborted(KvDbDatabase* database);
  static void fire_endCalledOnOutermostTransaction(KvDbDatabase* database);
  static void fire_objectIdSwapped(const KvDbObject* a, const KvDbObject* b, KvDbDatabase* database);

private:
  void attachTo(KvDbDatabase* database); // gives the database its own stub
  // Calls `callback` on each reactor of the list that is still registered when its turn comes.
  template<class Reactor, class Callback>
  void notify(KvArray<Reactor*, KvMemoryAllocator<Reactor*>>& live, Callback callback) {
    const auto locked = [&](auto look) {
      const auto lock = lockReactors();
      return look();
    };
    const auto snapshot = locked([&] { return live; });
    for (Reactor* reactor : snapshot)
      if (locked([&] { return live.contains(reactor); })) callHost(this, [&] { callback(reactor); });
  }
  std::unique_lock<KvMutex> lockReactors() const { // the lists of reactors, in the modes of several threads
    return multiThreadedMode() == KvDb::kSTMode ? std::unique_lock<KvMutex>()
                                                : std::unique_lock<KvMutex>(m_reactorLock);
  }

  static void fireVariable(const KvDbDatabase* database, void (KvDbDatabaseReactor::*callback)(const KvDbDatabase*));

  KvUInt32 m_databaseFlags = kUndoFilerEnabled;
  KvDbHostAppServices* m_pAppServices = nullptr; // not owned
  KvSmartPtr<KvDbUndoFilerImpl> m_pUndoFiler;
  KvDbUndoFilerImpl* m_pReplayedFiler = nullptr; // by undo or redo, while m_pUndoFiler records
  KvInt32 m_undoStep = 0;
  bool m_hasHostSteps = false; // else each outermost transaction is a step: one that nobody ends would grow for ever
  WayBack* m_pWayBack = nullptr;
  mutable KvArray<KvDbDatabaseReactor*, KvMemoryAllocator<KvDbDatabaseReactor*>> m_reactors;
  KvArray<KvDbTransactionReactor*, KvMemoryAllocator<KvDbTransactionReactor*>> m_transactionReactors;
  mutable KvMutex m_reactorLock;
  std::unique_ptr<KvHandleTree> m_pHandleTree;
  KvSmartPtr<KvDbFilerController> m_pFilerController;
  KvDbAuditInfo* m_pRecoverInfo = nullptr; // not owned
  KvDbHandle m_HANDSEED;
  KvSmartPtr<KvRxClassesDictionaryImpl> m_pClasses;

#define KV_SYMBOL_TABLE(Class, getter, id) KvDbHardOwnershipId m_##id;
#include "SymbolTables.def"
  // An object that has a fixed name: looked up when it is asked for, and again when it is erased. Threads may ask at
  // once.
  class NamedId {
  public:
    template<class Find> KvDbObjectId get(Find find) {
      KvDbObjectId id = m_pStub.load(std::memory_order_acquire);
      if (id.isErased()) m_pStub.store(id = find(), std::memory_order_release);
      return id;
    }

  private:
    std::atomic<KvDbStub*> m_pStub{nullptr};
  };
  NamedId m_layerZeroId, m_linetypeContinuousId, m_regAppAcadId;
  KvUInt32 m_numSymbolRepairs = 0;

  KvDbHardOwnershipId m_namedObjectsDictionaryId;
  NamedId m_standardDictionaryIds[kNumStandardDictionaries];

  // transactions: the objects they hold open, each once, and what changed at each level
  struct Change {
    KvDbObject* object; // held by m_transactedObjects, or the database itself
    int levelBefore;    // at which the object had been changed before
  };
  struct Level {
    std::vector<Change> changes;
    KvInt64 undoStart;         // where its undo records begin
    bool isUnrecorded = false; // something has changed while recording was off
    bool isClosing = false;    // reactors can no longer end or abort it
  };
  class Replay;
  template<class Work> std::exception_ptr recordStep(Work work);
  void endUndo(bool redo, const std::exception_ptr& thrown); // tells reactors; throws when the step was aborted
  void mergeIntoOuterLevel();
  void lowerLevel(KvDbObject* object, int outer);
  void releaseTransacted(KvDbObject* object);
  std::exception_ptr releaseAllTransacted();
  std::exception_ptr rollBack(KvInt64 from); // all that was recorded from there on; the first failure
  std::vector<Level> m_levels;
  std::deque<KvDbObjectPtr> m_transactedObjects; // newest first; the database itself never joins
  std::unique_ptr<TransChangesFlusher> m_pChangesFlusher;
  bool m_isGraphicsFlushEnabled = true;
  bool m_isNotificationSuppressed = false;

  // threads
  std::atomic<KvDb::MultiThreadedMode> m_threadMode{KvDb::kSTMode};
  std::atomic<bool> m_isMTLoading{false};
  KvRefCounter m_nRefsMTRendering{0};
  KvMutexPool m_mutexPool;

  // life
  bool m_isLoading = false;
  bool m_isDestroying = false;
  bool m_isUndoingConversion = false;
  bool m_isExclusiveReadingEnabled = true;

  // file
  KvDb::DwgVersion m_version = KvDb::kDHL_CURRENT, m_originalVersion = KvDb::kDHL_CURRENT;
  KvDb::MaintReleaseVer m_maintRelease = KvDb::kMReleaseCurrent, m_originalMaintRelease = KvDb::kMReleaseCurrent;
  KvDb::SaveType m_originalFileType = KvDb::kUnknown;
  KvString m_fileName, m_originalFileName;
  KvDwgWatermark::Product m_watermark;
  std::set<KvDbObjectId> m_recomposeSet;

  // settings that are reached by name only
  KvString m_userTexts[5];
  KvInt16 m_bindType = 0;

  friend class KvDbDatabase;
  friend class KvDbHostAppServices;
  friend class TransChangesFlusher;
  friend bool kvdbSetDbNotificationSuppression(KvDbDatabase*, bool);
  friend void kvDbSetCurrentVersion(KvDbDatabase*, KvDb::DwgVersion, KvDb::MaintReleaseVer);
};
