/*
 * Checks whether an operation on an xref may run, and wraps it in notifications and in a
 * transaction of the host drawing. The work passed to the sub-command frame is expected to open
 * the transaction itself. Exceptions that arrive once the changes are complete go into one
 * collector, which the frame hands to the work and rethrows after the last notification.
 */
#include "XrefFrame.h"

#include "DbDrawingXrefs.h"
#include "Host/HostReports.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Undo/DbTransactImpl.h"

KvResult kvdbCheckXrefPreconditions(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands) {
  if (demands & kNeedsXref && !block->isFromExternalReference()) return eNotXref;
  if (demands & kNeedsDatabase && (!host || (block && !block->isDBRO()))) return eNoDatabase;
  // Without a host drawing the remaining demands have nothing to be checked against, so they count
  // as met.
  if (!host) return eOk;
  if (demands & kNeedsNoTrace && host->getTRACEMODE() == 2) return eTraceMode;
  const bool isBusy = demands & kNeedsNoLongTransaction && KvDbDrawingXrefs::of(host).longTransactionId.isValid();
  return isBusy ? eLongTransactionActive : eOk;
}

void kvdbDemandForXref(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands) {
  kvThrowIfFailed(kvdbCheckXrefPreconditions(host, block, demands));
}

KvResult kvdbRunXrefSubCommand(const KvDbBlockTableRecord* block, KvXrefSubCommand command,
                               const std::function<KvResult(KvLateNotices&)>& work) {
  const KvDbDatabasePtr host(block->database());
  const KvString found = kvdbHostOf(host).findFile(block->pathName(), host, KvDbBaseHostAppServices::kXRefDrawing);
  // These values are taken before the work runs, so the end or abort notification reports the same
  // block, name and path as the start, even if the work changes them.
  const KvDbObjectIdArray ids{block->objectId()};
  const KvArray<KvString> names{block->getName()}, paths{found.isEmpty() ? block->pathName() : found};
  const auto aborted = [&](KvRxEventImpl& events) {
    events.fire_xrefSubCommandAborted(host, command, ids, names, paths);
  };
  bool veto = false;
  kvdbTell([&](KvRxEventImpl& events) { events.fire_xrefSubCommandStart(host, command, ids, names, paths, veto); });
  KvLateNotices late;
  KvResult result;
  try {
    // Thrown inside the try block, so that reactors that have seen the start also see the abort.
    if (veto) throw KvError(eVetoed);
    result = work(late);
  } catch (...) {
    kvdbTellQuietly(aborted);
    throw;
  }
  if (result == eOk)
    late.tell([&](KvRxEventImpl& events) { events.fire_xrefSubCommandEnd(host, command, ids, names, paths); });
  else
    late.tell(aborted);
  late.rethrow();
  return result;
}

namespace {

// Enables undo recording. Otherwise a failed operation could not be reverted, and undoing an older step would restore
// ids of a deleted drawing.
class RecordingOn {
public:
  explicit RecordingOn(KvDbDatabase* host) : m_pHost(host) {
    KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(host);
    // Must be read before the caller starts its own transaction, which would otherwise count as
    // history.
    m_hasHistory =
        impl->numActiveTransactions() > 0 || (impl->existingUndoFiler() && impl->existingUndoFiler()->hasData());
    // Recording can be disabled several times over. If it takes two calls to enable it, the
    // destructor disables it twice again.
    for (; impl->isUndoRecordingDisabled(); ++m_timesOff) host->disableUndoRecording(false);
  }
  ~RecordingOn() {
    for (; m_timesOff > 0; --m_timesOff) m_pHost->disableUndoRecording(true);
  }
  RecordingOn(const RecordingOn&) = delete;
  RecordingOn& operator=(const RecordingOn&) = delete;
  bool hasHistory() const { return m_hasHistory; }

private:
  KvDbDatabasePtr m_pHost;
  int m_timesOff = 0;
  bool m_hasHistory;
};

} // namespace

void kvdbXrefTransaction(KvDbDatabase* host, KvLateNotices& late, const std::function<void()>& work) {
  const RecordingOn recording(host);
  KvDbCopyTransaction transaction(host);
  transaction.attempt(work, [] {});
  // Tells a failed commit from an exception that comes after it. The first goes to the caller at
  // once. The second must not look like a failure of the changes, so it is kept for later.
  bool isDone = false;
  try {
    transaction.end([&] { isDone = true; }, [] {});
  } catch (...) {
    if (!isDone) throw;
    late.keepThrown();
  }
  if (!recording.hasHistory()) host->clearUndo();
  KvDbDrawingXrefs::of(host).handOnRendering();
}

void kvdbXrefTransaction(KvDbDatabase* host, const std::function<void()>& work) {
  KvLateNotices late;
  kvdbXrefTransaction(host, late, work);
  late.rethrow();
}
