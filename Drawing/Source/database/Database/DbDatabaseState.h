// KvDbDatabaseState: the questions that every room asks of a drawing: is it loading, undoing, ending, used by threads?
// What only one subject needs belongs in a part of its own; see DrawingPart.h.
#pragma once

#include "DbDatabase.h"
#include "DbFilerController.h"
#include "Objects/DbObjectImpl.h"
#include <atomic>
#include <exception>
#include <memory>
#include <utility>

class KvDbAuditInfo;
class KvDbConversion;
class KvMutexPool;

class KvDbDatabaseState : public KvDbObjectImpl {
public:
  static KvDbDatabaseState* getImpl(const KvDbDatabase* database) { // null for null
    return database ? static_cast<KvDbDatabaseState*>(KvDbSystemInternals::getImpl(database)) : nullptr;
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
  bool isDatabaseConverting() const { return m_pConversion != nullptr; }
  const KvDbConversion* conversion() const { return m_pConversion; }
  void setConversion(const KvDbConversion* pass) { m_pConversion = pass; }
  bool isUndoingConversion() const { return m_isUndoingConversion; }
  KvDbFilerController* filerController() const { return m_pFilerController.get(); }
  void setFilerController(KvDbFilerController* controller) { m_pFilerController = controller; }
  bool isPerObjectConverting() const { return !m_pFilerController.isNull(); }
  KvDbAuditInfo* recoverInfo() const { return m_pRecoverInfo; } // of a recovering load, else null
  void setRecoverInfo(KvDbAuditInfo* info) { m_pRecoverInfo = info; }
  bool isExclusiveReadingEnabled() const { return m_isExclusiveReadingEnabled; }
  void setExclusiveReadingEnabled(bool enable) { m_isExclusiveReadingEnabled = enable; }

  // --- an object has changed since the list of needed files counted them
  void noteFilesMayDiffer() {
    if (!m_filesMayDiffer.load(std::memory_order_relaxed)) m_filesMayDiffer.store(true, std::memory_order_relaxed);
  }
  bool takeFilesMayDiffer() { return m_filesMayDiffer.exchange(false, std::memory_order_relaxed); }

  // --- handles
  KvDbHandle getNextAvailableHandle() const; // never one that is in use
  // not by a damaged one
  void raiseHandseed(KvDbHandle seed) { m_HANDSEED = seed >> 63 || seed < m_HANDSEED ? m_HANDSEED : seed; }
  void skipHandle(KvUInt64 handle) { // if it is the next: drawings of others have no object there either
    if (getNextAvailableHandle() == KvDbHandle(handle)) m_HANDSEED = handle + 1;
  }
  KvHandleTree& handleTree() const { return m_pIds->tree(); }

  // --- threads
  KvDb::MultiThreadedMode multiThreadedMode() const { return m_threadMode.load(std::memory_order_relaxed); }
  bool isMTLoading() const { return m_isMTLoading.load(std::memory_order_acquire); }
  void setMTLoading(bool loading); // around the time in which several threads read objects from the file
  KvMutexPool& mutexPool() { return *m_pMutexPool; }
  void unpinObjects(); // objects that readers of several threads left open

  // --- going back
  // While one lives the drawing goes back to an earlier state and nothing may stop it: what the host's code throws is
  // kept for the end.
  class WayBack {
  public:
    explicit WayBack(KvDbDatabaseState* impl) : m_pImpl(impl), m_pOuter(std::exchange(impl->m_pWayBack, this)) {
      countUnusual(1);
    }
    ~WayBack() {
      m_pImpl->m_pWayBack = m_pOuter;
      countUnusual(-1);
    }
    WayBack(const WayBack&) = delete;
    WayBack& operator=(const WayBack&) = delete;
    void keep(std::exception_ptr thrown) {
      if (!m_thrown) m_thrown = std::move(thrown);
    }
    const std::exception_ptr& thrown() const { return m_thrown; } // the first

  private:
    KvDbDatabaseState* m_pImpl;
    WayBack* m_pOuter;
    std::exception_ptr m_thrown;
  };
  bool isOnWayBack() const { return m_isOnWayBack; } // its records are being replayed: refusals do not count
  // Runs code of the host: a reactor, an overrule, a hook of an object's class.
  template<class Call> static void callHost(const KvDbDatabaseState* impl, Call call) {
    if (!impl || !impl->m_pWayBack) [[likely]]
      return call();
    try {
      call();
    } catch (...) {
      impl->m_pWayBack->keep(std::current_exception());
    }
  }

protected:
  KvDbDatabaseState();
  ~KvDbDatabaseState() override;
  bool m_isOnWayBack = false;
  bool m_isUndoingConversion = false;

private:
  KvDb::MultiThreadedMode exchangeThreadMode(KvDb::MultiThreadedMode mode); // answers the one before

  KvUInt32 m_databaseFlags = kUndoFilerEnabled;
  std::atomic<KvDb::MultiThreadedMode> m_threadMode{KvDb::kSTMode};
  WayBack* m_pWayBack = nullptr;
  KvDbHostAppServices* m_pAppServices = nullptr; // not owned
  KvDbHandle m_HANDSEED;
  KvSmartPtr<KvDbFilerController> m_pFilerController;
  KvDbAuditInfo* m_pRecoverInfo = nullptr; // not owned

  std::atomic<bool> m_isMTLoading{false};
  KvRefCounter m_nRefsMTRendering{0};
  std::unique_ptr<KvMutexPool> m_pMutexPool;

  std::atomic<bool> m_filesMayDiffer{true};
  bool m_isLoading = false;
  bool m_isDestroying = false;
  const KvDbConversion* m_pConversion = nullptr;
  bool m_isExclusiveReadingEnabled = true;

  friend class KvDbDatabase;
  friend class KvDbDatabaseImpl;
  friend class KvDbHostAppServices;
};
