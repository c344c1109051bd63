/*
 * Gives operations on xrefs a common frame: a check whether they may start, notifications around
 * them, and a transaction of the host drawing. The frame hands its KvFirstException to the work,
 * which can pass it on to kvdbXrefTransaction. Exceptions collected there are thrown last, when
 * they cannot stop the operation any more.
 */
#include "XrefSubCommand.h"

#include "DbDrawingXrefs.h"
#include "Host/HostReports.h"
#include "DbRoot/KvDbBaseHostAppServices.h"

KvResult kvdbCheckXrefPreconditions(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands) {
  if (demands & kNeedsXref && !block->isFromExternalReference()) return eNotXref;
  if (demands & kNeedsDatabase && (!host || (block && !block->isDBRO()))) return eNoDatabase;
  // Without a host, this is only reached if kNeedsDatabase is not set. The demands below ask the
  // host, so they count as met.
  if (!host) return eOk;
  if (demands & kNeedsNoTrace && host->getTRACEMODE() == 2) return eTraceMode;
  const bool isBusy = demands & kNeedsNoLongTransaction && KvDbDrawingXrefs::of(host).longTransactionId.isValid();
  return isBusy ? eLongTransactionActive : eOk;
}

void kvdbRequireForXref(const KvDbDatabase* host, const KvDbBlockTableRecord* block, int demands) {
  kvThrowIfFailed(kvdbCheckXrefPreconditions(host, block, demands));
}

KvResult kvdbRunXrefSubCommand(const KvDbBlockTableRecord* block, KvXrefSubCommand command,
                               const std::function<KvResult(KvFirstException&)>& work) {
  const KvDbDatabasePtr host(block->database());
  const KvString found = kvdbHostOf(host).findFile(block->pathName(), host, KvDbBaseHostAppServices::kXRefDrawing);
  const KvDbObjectIdArray ids{block->objectId()};
  // Taken before the work starts, so that all notifications report the same name and path, even if
  // the work renames the block.
  const KvArray<KvString> names{block->getName()}, paths{found.isEmpty() ? block->pathName() : found};
  const auto aborted = [&](KvRxEventImpl& events) {
    events.fire_xrefSubCommandAborted(host, command, ids, names, paths);
  };
  bool veto = false;
  kvdbNotifyReactors(
      [&](KvRxEventImpl& events) { events.fire_xrefSubCommandStart(host, command, ids, names, paths, veto); });
  KvFirstException late;
  KvResult result;
  try {
    // Thrown inside the try block, so that a veto is also reported as an abort.
    if (veto) throw KvError(eVetoed);
    result = work(late);
  } catch (...) {
    kvdbNotifyReactorsNoThrow(aborted);
    throw;
  }
  if (result == eOk)
    kvdbNotifyReactors(late,
                       [&](KvRxEventImpl& events) { events.fire_xrefSubCommandEnd(host, command, ids, names, paths); });
  else
    kvdbNotifyReactors(late, aborted);
  late.rethrow();
  return result;
}

void kvdbXrefTransaction(KvDbDatabase* host, KvFirstException& late, const KvDbWork& work) {
  kvdbAllOrNothing(host, work, &late);
  KvDbDrawingXrefs::of(host).propagateRenderingMode();
}

void kvdbXrefTransaction(KvDbDatabase* host, const KvDbWork& work) {
  KvFirstException late;
  kvdbXrefTransaction(host, late, work);
  late.rethrow();
}
