// KvDbDatabaseState: the state of a database that all folders ask for: is it loading, undoing, being destroyed, used by
// several threads? Data that only one subject needs belongs in a part of its own; see DrawingPart.h.
#pragma once

#include "DbDatabase.h"
#include "DbFilerController.h"
#include "KvFirstException.h"
#include "KvThreads.h"
#include "Objects/DbObjectImpl.h"
#include <atomic>
#include <memory>
#include <utility>

class KvDbAuditInfo;
class KvDbConversion;
class KvMutexPool;

class KvDbDatabaseState : public KvDbObjectImpl {
public:
  static KvDbDatabaseState* getImpl(const KvDbDatabase* database) { // null if `database` is null
    return database ? static_cast<KvDbDatabaseState*>(KvDbSystemInternals::getImpl(database)) : nullptr;
  }

  // --- state flags
  enum DatabaseFlags : KvUInt32 {
    kPerformingUndo = 0x001,
    kUndoFilerEnabled = 0x002,
    kUndoBlockStarted = 0x008,
    kRetainThumbnail = 0x010,
    kUndoToMark = 0x020,
    kDwgCheckPassed = 0x040,
    kUndoingBlock = 0x080,
    kAssocNotificationOff = 0x100,
    kIsXref = 0x200,
    kSavingInPlace = 0x400
  };
#define KV_DATABASE_FLAG(getter, setter, bit)                                                                          \
  bool getter() const { return (m_databaseFlags & bit) != 0; }                                                         \
  void setter(bool on) {                                                                                               \
    if (on != getter()) m_databaseFlags ^= bit; /* a needless store would delay the next change */                     \
  }
  KV_DATABASE_FLAG(isPerformingDbUndo, setPerformingDbUndo, kPerformingUndo)
  KV_DATABASE_FLAG(isUndoFilerEnabled, setUndoFilerEnabled, kUndoFilerEnabled)
  KV_DATABASE_FLAG(isUndoBlockStarted, setUndoBlockStarted, kUndoBlockStarted)
  KV_DATABASE_FLAG(retainOriginalThumbnailBitmap, setRetainOriginalThumbnailBitmap, kRetainThumbnail)
  KV_DATABASE_FLAG(undoToMark, setUndoToMark, kUndoToMark)
  KV_DATABASE_FLAG(dwgCheckPassed, setDwgCheckPassed, kDwgCheckPassed)
  KV_DATABASE_FLAG(isUndoingBlock, setUndoingBlock, kUndoingBlock)
  KV_DATABASE_FLAG(assocDependencyNotificationDisabled, setAssocDependencyNotificationDisabled, kAssocNotificationOff)
  KV_DATABASE_FLAG(isXref, setIsXref, kIsXref)
  KV_DATABASE_FLAG(isSavingInPlace, setSavingInPlace, kSavingInPlace) // only the changes are added to the old file
#undef KV_DATABASE_FLAG

  // --- loading, saving, end of life
  bool isHidden() const { return m_isHidden; } // see KvDbHiddenDrawings
  bool isDatabaseLoading() const { return m_isLoading; }
  void setDatabaseLoading(bool loading) { m_isLoading = loading; }
  bool isDatabaseDestroying() const { return m_isDestroying; }
  // Whether a save converts the objects, or takes the conversion back.
  bool isDatabaseConverting() const { return m_pConversion != nullptr || m_isUndoingConversion; }
  bool canBeSaved() const { return !isDatabaseLoading() && !isDatabaseConverting() && !isRestoring(); }
  const KvDbConversion* conversion() const { return m_pConversion; }
  void setConversion(const KvDbConversion* pass) { m_pConversion = pass; }
  KvDbFilerController* filerController() const { return m_pFilerController.get(); }
  void setFilerController(KvDbFilerController* controller) { m_pFilerController = controller; }
  bool isPerObjectConverting() const { return !m_pFilerController.isNull(); }
  KvDbAuditInfo* recoverInfo() const { return m_pRecoverInfo; } // of a recovering load, else null
  void setRecoverInfo(KvDbAuditInfo* info) { m_pRecoverInfo = info; }
  bool isExclusiveReadingEnabled() const { return m_isExclusiveReadingEnabled; }
  void setExclusiveReadingEnabled(bool enable) { m_isExclusiveReadingEnabled = enable; }

  // --- whether an object has changed since the list of needed files was last updated
  void noteFilesMayDiffer() {
    if (!m_filesMayDiffer.load(std::memory_order_relaxed)) m_filesMayDiffer.store(true, std::memory_order_relaxed);
  }
  bool takeFilesMayDiffer() { return m_filesMayDiffer.exchange(false, std::memory_order_relaxed); }

  // --- paging: whether closed objects may leave memory
  bool isPaging() const { return m_isPaging; }
  void setPaging(bool on) { m_isPaging = on; }
  void startPaging(); // if the application wants it
  void queueClosed(const KvDbObjectId& id);

  // --- handles
  KvDbHandle getNextAvailableHandle() const; // never one that is in use
  // Ignores a lower seed, and one above 2^63, which only damaged files have.
  void raiseHandseed(KvDbHandle seed) { m_HANDSEED = seed >> 63 || seed < m_HANDSEED ? m_HANDSEED : seed; }
  void skipHandle(KvUInt64 handle) { // leaves this handle unused if it is the next one, as other programs do
    if (getNextAvailableHandle() == KvDbHandle(handle)) m_HANDSEED = handle + 1;
  }
  KvHandleTree& handleTree() const { return m_pIds->tree(); }

  // --- threads
  KvDb::MultiThreadedMode multiThreadedMode() const { return m_threadMode.load(std::memory_order_relaxed); }
  bool isMTLoading() const { return m_isMTLoading.load(std::memory_order_acquire); }
  void setMTLoading(bool loading); // set it while several threads read objects from the file
  KvMutexPool& mutexPool() { return *m_pMutexPool; }
  void unpinObjects(); // closes objects that reading threads have left open

  // --- restoring an earlier state
  // While one lives, exceptions of application code are kept instead of passed on, so that they cannot stop an abort
  // half-way. get() returns the first.
  class ExceptionKeeper : public KvFirstException {
  public:
    explicit ExceptionKeeper(KvDbDatabaseState* impl)
        : m_pImpl(impl), m_pOuter(std::exchange(impl->m_pExceptionKeeper, this)) {
      countSpecialStates(1);
    }
    ~ExceptionKeeper() {
      m_pImpl->m_pExceptionKeeper = m_pOuter;
      countSpecialStates(-1);
    }
    ExceptionKeeper(const ExceptionKeeper&) = delete;
    ExceptionKeeper& operator=(const ExceptionKeeper&) = delete;

  private:
    KvDbDatabaseState* m_pImpl;
    ExceptionKeeper* m_pOuter;
  };
  // Whether an abort or a failed undo is restoring objects. Application code cannot refuse their changes then.
  bool isRollingBack() const { return m_isRollingBack; }
  bool isRestoring() const { return isPerformingDbUndo() || isRollingBack(); }
  // Calls application code: a reactor, an overrule, or an overridden member of an object's class.
  template<class Call> static void callApplication(const KvDbDatabaseState* impl, Call call) {
    if (!impl || !impl->m_pExceptionKeeper) [[likely]]
      return call();
    impl->m_pExceptionKeeper->attempt(call);
  }

protected:
  KvDbDatabaseState();
  ~KvDbDatabaseState() override;
  bool m_isRollingBack = false;
  bool m_isUndoingConversion = false;

private:
  KvDb::MultiThreadedMode exchangeThreadMode(KvDb::MultiThreadedMode mode); // returns the previous mode

  KvUInt32 m_databaseFlags = kUndoFilerEnabled;
  KvMutex m_threadModeMutex; // held while the mode is being changed
  std::atomic<KvDb::MultiThreadedMode> m_threadMode{KvDb::kSTMode};
  ExceptionKeeper* m_pExceptionKeeper = nullptr;
  KvDbHostAppServices* m_pAppServices = nullptr; // not owned
  KvDbHandle m_HANDSEED;
  KvSmartPtr<KvDbFilerController> m_pFilerController;
  KvDbAuditInfo* m_pRecoverInfo = nullptr; // not owned

  std::atomic<bool> m_isMTLoading{false};
  KvRefCounter m_nRefsMTRendering{0};
  std::unique_ptr<KvMutexPool> m_pMutexPool;

  std::atomic<bool> m_filesMayDiffer{true};
  bool m_isHidden = false;
  bool m_isLoading = false;
  bool m_isDestroying = false;
  bool m_isPaging = false;
  const KvDbConversion* m_pConversion = nullptr;
  bool m_isExclusiveReadingEnabled = true;

  friend class KvDbDatabase;
  friend class KvDbDatabaseImpl;
  friend class KvDbHostAppServices;
  friend class KvDbHiddenDrawings;
};

// Whether a class may add the parts that the changed object needs, such as the markers of a block. Applications also
// create objects during a save or an undo, and these must be complete, too.
bool kvdbMayComplete(const KvDbObject* closing);
// Whether the user or the application has changed the object, as opposed to undo, loading or saving. Only then a class
// updates what depends on the object.
bool kvdbIsOrdinaryChange(const KvDbObject* closing);
