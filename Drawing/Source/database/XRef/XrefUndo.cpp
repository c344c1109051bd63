// The undo records of xrefs. All are in the undo history of the host drawing.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbDrawingXrefs.h"
#include "DbDwgFiler.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Host/HostReports.h"
#include "KvFirstException.h"
#include "KvScopedValue.h"
#include "LongTransactions/DbLongTransactionImpl.h"
#include "Undo/DatabaseRecords.h"
#include "Undo/DbTransactImpl.h"
#include <atomic>

// --- id mapping

namespace {
enum PairFlags : KvUInt8 { kPairCloned = 1, kPairOwnerXlated = 2, kPairPrimary = 4 };
}

// Writes context, rule and block, then key, value and flags of each pair, and a null id as the end
// mark instead of a count. readIdMappingFromUndoFiler reads in the same order, so change both
// together.
void writeIdMappingToUndoFiler(KvDbIdMapping& idMap, KvDbDwgFiler* filer) {
  filer->wrInt32(idMap.deepCloneContext());
  filer->wrInt32(idMap.duplicateRecordCloning());
  filer->wrSoftPointerId(idMap.insertingXrefBlockId());
  kvdbForEachPair(idMap, [filer](const KvDbIdPair& pair) {
    // A null key would be taken for the end mark, and the pairs after it for other data.
    if (pair.key().isNull()) return;
    filer->wrSoftPointerId(pair.key());
    filer->wrSoftPointerId(pair.value());
    // For example, a cloned primary pair whose owner is not translated gives 1 | 4 = 5.
    filer->wrUInt8(static_cast<KvUInt8>((pair.isCloned() ? kPairCloned : 0) | (pair.isPrimary() ? kPairPrimary : 0) |
                                        (pair.isOwnerXlated() ? kPairOwnerXlated : 0)));
  });
  filer->wrSoftPointerId(KvDbObjectId());
}

KvDbIdMappingPtr readIdMappingFromUndoFiler(KvDbDwgFiler* filer, KvDbDatabase* destination, KvDbDatabase* origin) {
  const auto context = static_cast<KvDb::DeepCloneType>(filer->rdInt32());
  const auto rule = static_cast<KvDb::DuplicateRecordCloning>(filer->rdInt32());
  const KvDbIdMappingImplPtr idMap =
      KvDbIdMappingImpl::createObject(origin ? origin : destination, destination, context, rule);
  idMap->m_insertingXrefBlockId = filer->rdSoftPointerId();
  for (KvDbObjectId key; !(key = filer->rdSoftPointerId()).isNull();) {
    const KvDbObjectId value = filer->rdSoftPointerId();
    const KvUInt8 flags = filer->rdUInt8();
    idMap->assign(
        {key, value, (flags & kPairCloned) != 0, (flags & kPairOwnerXlated) != 0, (flags & kPairPrimary) != 0});
  }
  return idMap;
}

// --- block

namespace {
constexpr KvUInt16 kLoadStates[] = {KvDbBlockTableRecordImpl::kXrefLoadFailed,
                                    KvDbBlockTableRecordImpl::kXrefFileNotFound};
}

// Takes the undo image first, so that it does not mark a block without a drawing as resolved.
void kvdbWriteXrefBlockUndo(KvDbBlockTableRecord* block) {
  const KvDbBlockTableRecordImpl* impl = writing<KvDbBlockTableRecordImpl>(block);
  const KvPartialRecord undo = kvdbBeginUndoRecord(block->database(), kUndoXrefBlock);
  if (!undo) return;
  undo->wrSoftPointerId(block->objectId());
  undo->wrAddress(impl->m_pXrefDatabase.get());
  for (const KvUInt16 state : kLoadStates) undo->wrBool(impl->hasState(state));
}

// Serves undo and redo alike: it records the present state before overwriting it, so that the next
// replay leads back. The block is opened even if it is erased.
void kvdbReplayXrefBlock(KvDbDatabase*, int, KvDbDwgFiler* filer) {
  const KvDbBlockTableRecordPtr block = filer->rdSoftPointerId().safeOpenObject(KvDb::kForWrite, true);
  kvdbWriteXrefBlockUndo(block);
  KvDbBlockTableRecordImpl* impl = implOf<KvDbBlockTableRecordImpl>(block);
  impl->m_pXrefDatabase = static_cast<KvDbDatabase*>(filer->rdAddress());
  // This state is not in the record, since it follows from whether there is a drawing.
  impl->setXrefResolved(!impl->m_pXrefDatabase.isNull());
  for (const KvUInt16 state : kLoadStates) impl->setState(state, filer->rdBool());
}

// --- link

namespace {

void writePlace(KvDbDwgFiler* filer, const KvXrefLink::Place& place) {
  filer->wrSoftPointerId(place.table);
  filer->wrString(place.name);
  filer->wrString(place.baseName);
}

KvXrefLink::Place readPlace(KvDbDwgFiler* filer) { // elements in braces are evaluated in order
  return {filer->rdSoftPointerId(), filer->rdString(), filer->rdString()};
}

// Reads what kvdbWriteXrefLinkUndo writes after the address of the drawing, and must keep its
// order.
KvXrefLink readLink(KvDbDwgFiler* filer, KvDbDatabase* host, KvDbDatabase* reference) {
  KvXrefLink link;
  link.blockId = filer->rdSoftPointerId();
  if (filer->rdBool()) link.mapping = readIdMappingFromUndoFiler(filer, host, reference);
  for (KvInt32 n = filer->rdInt32(); n > 0; --n)
    link.loans.push_back({filer->rdSoftPointerId(), readPlace(filer), readPlace(filer)});
  for (KvInt32 n = filer->rdInt32(); n > 0; --n)
    link.bound.push_back({filer->rdSoftPointerId(), filer->rdSoftPointerId()});
  return link;
}

} // namespace

void kvdbWriteXrefLinkUndo(KvDbDatabase* host, KvDbDatabase* reference, int code) {
  KvDbDrawingXrefs::of(host).noteLoadedIds();
  const KvPartialRecord undo = kvdbBeginUndoRecord(host, code);
  if (!undo) return;
  const KvXrefLink& link = KvDbDrawingXrefs::of(reference).link();
  undo->wrAddress(reference);
  undo->wrSoftPointerId(link.blockId);
  undo->wrBool(!link.mapping.isNull());
  if (!link.mapping.isNull()) writeIdMappingToUndoFiler(*link.mapping, undo);
  undo->wrInt32(static_cast<KvInt32>(link.loans.size()));
  for (const KvXrefLink::MovedRecord& loan : link.loans) {
    undo->wrSoftPointerId(loan.id);
    writePlace(undo, loan.home);
    writePlace(undo, loan.abroad);
  }
  undo->wrInt32(static_cast<KvInt32>(link.bound.size()));
  for (const KvXrefLink::Bound& bound : link.bound) {
    undo->wrSoftPointerId(bound.id);
    undo->wrSoftPointerId(bound.hostId);
  }
}

// Exchanges the link of the loaded drawing for the recorded one. The present link must be written
// before setLink, because kvdbWriteXrefLinkUndo takes it from the loaded drawing and would
// otherwise record the new one.
void kvdbReplayXrefLink(KvDbDatabase* host, int code, KvDbDwgFiler* filer) {
  KvDbDatabase* reference = static_cast<KvDbDatabase*>(filer->rdAddress());
  KvXrefLink link = readLink(filer, host, reference);
  // Restoring and forwarding the symbols revert each other, so each replay swaps these codes.
  // kUndoXrefTables is its own opposite.
  const int opposite = code == kUndoXrefSymbolsRestored ? kUndoXrefSymbolsForwarded : kUndoXrefSymbolsRestored;
  kvdbWriteXrefLinkUndo(host, reference, code == kUndoXrefTables ? code : opposite);
  KvDbDrawingXrefs::of(reference).setLink(std::move(link));
  // The marks let the scan for users skip objects that refer to no xref. The replay may have
  // changed that, so the next scan examines them again.
  KvDbDrawingXrefs::of(host).areUserMarksValid = false;
  KvDbDrawingXrefs::of(host).propagateRenderingMode();
}

// --- undo steps of the loaded drawings

namespace {

// The record begins with the handle of the block as a number, by which isInNewestStep finds it.
KvInt64 handleOf(const KvDbObjectId& block) { return static_cast<KvInt64>(block.getNonForwardedHandle()); }

// Goes to the host drawing. The loaded drawing has a kUndoSharedStep record with the same number,
// which ties the two steps together.
void writeSharedStep(KvDbDatabase* host, int code, const KvDbObjectId& block, KvInt64 number) {
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(host, code)) {
    undo->wrInt64(handleOf(block));
    undo->wrInt64(number);
  }
}

// Called when the step is made, and each time that it is taken back or made again.
void toggleSharedStep(KvDbDatabase* reference, KvInt64 number) {
  // Replaying this record calls the function again, so the number alternates: making step 7
  // inserts it, undo erases it, and redo inserts it again. Thus sharedSteps tells which shared
  // steps are in effect.
  const KvPartialRecord undo = kvdbBeginUndoRecord(reference, kUndoSharedStep);
  if (undo) undo->wrInt64(number);
  std::unordered_set<KvInt64>& present = KvDbTransactImpl::getImpl(reference)->sharedSteps;
  if (present.erase(number) == 0) present.insert(number);
}

// An application may have changed the drawing of the xref since, or may be changing it.
void requireNewestStep(KvDbDatabase* reference, bool isUndo, KvInt64 number, const KvDbBlockTableRecord* block) {
  const KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(reference);
  KvDbUndoFilerImpl* undo = isUndo ? impl->existingUndoFiler() : impl->recordingUndoFiler();
  // Undo searches the recorded steps, redo those that have been taken back. An open transaction in
  // the xref, a missing filer or a newer step leads to the error below.
  if (undo && !isUndo) undo = undo->redoFiler.get();
  if (impl->numActiveTransactions() == 0 && undo && undo->isInNewestStep(kUndoSharedStep, number)) return;
  throw KvError(eNotApplicable, kvdbHostOf(block->database()).formatMessage(msgXrefChangedSince, block->getName()));
}

// An abort of the host drawing cannot be refused. So it also takes back what has changed in the xref since the step.
// Nothing of this can be redone: it would be half of an edit.
void takeBackSharedStep(KvDbDatabase* reference, KvInt64 number) {
  KvDbTransactImpl* impl = KvDbTransactImpl::getImpl(reference);
  KvDbUndoFilerImpl* undo = impl->existingUndoFiler();
  const int transactions = impl->numActiveTransactions();
  // If the edit itself fails, the transaction of the xref takes back its part.
  if (transactions > 0 && undo && undo->isStepOpen() && undo->isInNewestStep(kUndoSharedStep, number)) return;
  if (impl->sharedSteps.contains(number)) { // otherwise the application has undone it
    const KvScopedValue target(impl->sharedStepToUndo, number);
    KvFirstException thrown;
    // With two open transactions, both are aborted, the step is undone, and two new ones are
    // started. An exception does not stop the later attempts, and is only thrown when the number
    // of transactions is right again.
    for (int i = 0; i < transactions; ++i) thrown.attempt([&] { reference->abortTransaction(); });
    thrown.attempt([&] { reference->undo(); });
    // The application will end the transactions that it had open.
    for (int i = reference->numActiveTransactions(); i < transactions; ++i) reference->startTransaction();
    thrown.rethrow();
    // A successful undo has replayed the kUndoSharedStep record, which erases the number. If it is
    // still there, the step has not been taken back.
    if (impl->sharedSteps.contains(number)) throw KvError(eNotApplicable); // the xref is being changed
  }
  if (undo) undo->redoFiler.release();
}

} // namespace

// Records one edit in both drawings under a common number. The counter is atomic and shared by all
// drawings, so that different edits get different numbers, also when several threads record them.
void kvdbRecordSharedStep(KvDbDatabase* host, KvDbDatabase* reference) {
  static std::atomic<KvInt64> s_lastNumber{0};
  const KvInt64 number = ++s_lastNumber;
  toggleSharedStep(reference, number);
  writeSharedStep(host, kUndoXrefStep, reference->xrefBlockId(), number);
}

bool kvdbSharesOpenStep(KvDbDatabase* host, const KvDbDatabase* reference) {
  KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(host)->existingUndoFiler();
  // Searches by the handle of the block, not by a number, since any shared step with this xref
  // counts.
  return undo && undo->isStepOpen() && undo->isInNewestStep(kUndoXrefStep, handleOf(reference->xrefBlockId()));
}

// Also runs when the application itself undoes the step in the loaded drawing, which is how
// takeBackSharedStep can tell that nothing is left to undo.
void kvdbReplaySharedStep(KvDbDatabase* reference, int, KvDbDwgFiler* filer) {
  toggleSharedStep(reference, filer->rdInt64());
}

// Makes the loaded drawing follow the host drawing. An abort takes the step back by force, while
// undo and redo throw eNotApplicable unless it is the newest step of the xref. Without a block or
// a loaded drawing, there is nothing to follow.
void kvdbReplayXrefStep(KvDbDatabase* host, int code, KvDbDwgFiler* filer) {
  const bool isUndo = code == kUndoXrefStep;
  const KvDbObjectId id = host->getKvDbObjectId(static_cast<KvUInt64>(filer->rdInt64()));
  const KvInt64 number = filer->rdInt64();
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
  const KvDbDatabasePtr reference(block.isNull() ? nullptr : block->xrefDatabase());
  if (reference.isNull()) return;
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(host);
  if (state->isRollingBack() && !state->isPerformingDbUndo()) return takeBackSharedStep(reference, number);
  if (state->isRollingBack() && reference->numActiveTransactions() > 0) return;
  requireNewestStep(reference, isUndo, number, block);
  isUndo ? reference->undo() : reference->redo();
  try { // written last: if the xref refuses, taking back the record would redo another step
    writeSharedStep(host, isUndo ? kUndoXrefStepUndone : kUndoXrefStep, id, number);
  } catch (...) {
    // The host drawing has no record of the replay, so the loaded drawing returns to its former
    // state. Otherwise the two would differ by this step.
    isUndo ? reference->redo() : reference->undo();
    throw;
  }
}

// The record gets the former id, so it is written before the new one is set. A null id ends the
// watch for new entities, and kvdbCheckXrefPreconditions then no longer reports
// eLongTransactionActive.
void kvdbWriteLongTransactionUndo(KvDbDatabase* database, const KvDbObjectId& id) {
  KvDbObjectId& current = KvDbDrawingXrefs::of(database).longTransactionId;
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoLongTransaction)) undo->wrSoftPointerId(current);
  current = id;
  kvdbWatchNewEntities(database, !id.isNull());
}

// Setting the recorded id also records the one that it replaces, so the same code serves undo and
// redo.
void kvdbReplayLongTransaction(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  kvdbWriteLongTransactionUndo(database, filer->rdSoftPointerId());
}
