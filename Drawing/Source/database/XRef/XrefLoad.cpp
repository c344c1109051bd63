// Loading external references.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneEvents.h"
#include "Cloning/CloneSteps.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingXrefs.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "Database/DbMutexPool.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "Host/HostReports.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "LayerOverrides.h"
#include "Undo/DatabaseRecords.h"
#include "XRefMan.h"
#include "XrefSubCommand.h"
#include "XrefSteps.h"
#include <unordered_set>
#include <zlib.h>

// A block can hold a drawing whose link names another block. Such a block must not touch the link
// when its drawing is replaced.
bool kvdbHasOwnXrefDatabase(const KvDbBlockTableRecord* block) {
  const KvDbDatabasePtr& reference = implOf<KvDbBlockTableRecordImpl>(block)->m_pXrefDatabase;
  return !reference.isNull() && block->isDBRO() && reference->xrefBlockId() == block->objectId();
}

void kvdbSetXrefDatabase(KvDbBlockTableRecord* block, KvDbDatabase* reference) {
  KvDbBlockTableRecordImpl* impl = implOf<KvDbBlockTableRecordImpl>(block);
  KvDbObjectIdArray own; // including entities that were appended to the block directly
  for (const KvDbObjectIteratorPtr it = impl->newIterator(); !it->done(); it->step()) own.append(it->objectId());
  kvdbEraseReplaced(own);
  // The undo record is written while the link still has its mapping, which the next step clears.
  if (const KvDbDatabasePtr former = impl->m_pXrefDatabase; kvdbHasOwnXrefDatabase(block)) {
    kvdbWriteXrefLinkUndo(block->database(), former, kUndoXrefSymbolsRestored);
    KvDbDrawingXrefs::of(former).setXrefIdMapping(nullptr);
  }
  KvDbBlockTableRecordImpl::clearEntities(block);
  // Has to come before the fields below change, so that undo can bring back their former values.
  kvdbWriteXrefBlockUndo(block);
  impl->m_pXrefDatabase = reference;
  impl->setXrefResolved(reference != nullptr);
  // Clears both failure marks, so a caller that wants to set one has to do it after this call.
  // With a null drawing, the origin and the units keep their former values.
  impl->setState(KvDbBlockTableRecordImpl::kXrefLoadFailed | KvDbBlockTableRecordImpl::kXrefFileNotFound, false);
  if (!reference) return;
  impl->m_origin = reference->getINSBASE();
  impl->m_insertUnits = static_cast<KvDb::UnitsValue>(reference->getINSUNITS());
}

namespace {

// Maps records of the host drawing to those that have been bound alone. Copying from other drawings may have brought
// them again.
KvDbIdMappingPtr boundSuccessors(const KvDbBlockTableRecord* block) {
  KvDbDatabase* const host = block->database();
  const KvDbIdMappingPtr successors = KvDbIdMappingImpl::createObject(host, host, KvDb::kDcSymTableMerge);
  for (const KvXrefLink::Bound& bound : KvDbDrawingXrefs::of(block->xrefDatabase()).link().bound) {
    KvDbObjectPtr own;
    const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(bound.hostId->ownerId().openObject());
    if (table.isNull() || bound.id.openOwnObject(own) != eOk || !own->isKindOf(KvDbSymbolTableRecord::desc())) continue;
    // If the block is "SITE" and the bound record is called "WALLS" in its own drawing, this looks
    // up "SITE|WALLS" in the host table and pairs it with the record that was bound.
    const KvString name = block->getName() + L"|" + KvDbSymbolTableRecordPtr(own)->getName();
    kvdbAssignCounterpart(*successors, table->getAt(name), bound.hostId);
  }
  return successors;
}

// Erases the records that the file of the xref does not contain any more, or that have been bound.
void eraseStaleXrefDependents(const KvDbBlockTableRecord* block) {
  // Relies on the merge having marked the records it found in the file as resolved. Those still
  // unresolved are stale, except where another xref needs them.
  KvDbDatabase* const host = block->database();
  KvDbObjectIdArray stale;
  for (const KvDbObjectId& id : kvdbCopiedXrefRecords(block))
    if (!KvDbSymbolTableRecordPtr(id.safeOpenObject())->isResolved()) stale.append(id);
  stale = kvdbRecordsUnneededByXrefs(host, stale);
  if (!stale.isEmpty()) kvdbEraseXrefDependentRecords(host, stale, boundSuccessors(block));
}

// --- loading one xref

KvUInt32 xrefFileCrc(KvStreamBuf* file) {
  // Reads the first 1024 bytes and rewinds, because the same stream is used to read the drawing
  // afterwards. A shorter file gives 0, so its name and stamp alone have to tell it from others.
  KvUInt8 start[1024];
  if (file->length() < sizeof start) return 0;
  file->getBytes(start, sizeof start);
  file->rewind();
  return static_cast<KvUInt32>(crc32(0, start, sizeof start));
}

// Performs one load of one block: finds the file, reads the drawing or takes it from the cache,
// and merges it in a transaction. A KvError becomes a result code, a mark on the block and a
// warning, while other exceptions pass through to the caller.
class XrefLoad {
public:
  XrefLoad(KvDbBlockTableRecord* block, KvFirstException& late, KvDbObjectIdArray& outdated)
      : m_pBlock(block), m_pHost(block->database()), m_late(late), m_outdated(outdated) {}

  KvResult run() {
    kvdbNotifyReactors(items(kStarted, m_pBlock->pathName()));
    const KvString wanted = m_pBlock->pathName().isEmpty() ? m_pBlock->getName() : m_pBlock->pathName();
    KvResult result = eFileNotFound;
    KvString problem;
    // Separates a search that found nothing from a file that was found but could not be loaded.
    // The first empties the block and puts a text into it, the second just sets marks.
    bool isMissing = false;
    try {
      const KvString found = kvdbHostOf(m_pHost).findFile(wanted, m_pHost, KvDbBaseHostAppServices::kXRefDrawing);
      isMissing = found.isEmpty();
      if (isMissing) throw KvError_FileNotFound(wanted);
      loadFile(found);
      result = eOk;
    } catch (const KvError& error) {
      result = error.code();
      problem = m_pBlock->getName() + L": " + error.description();
    }
    if (result != eOk) {
      // Needs a transaction of its own, since the one of the load has been reverted by now and
      // would have taken the marks with it.
      kvdbXrefTransaction(m_pHost, m_late, [&] { isMissing ? markMissing(wanted) : markFailed(result); });
      kvdbHostOf(m_pHost).warning(problem);
    }
    kvdbNotifyReactors(m_late, items(kFinished, m_pBlock->pathName()));
    return result;
  }

private:
  using State = KvDbBlockTableRecordImpl::State;
  enum Activity : int { kStarted = 0, kFound = 2, kMerged = 3, kFinished = 4 };
  // Records how far the announcements got, so that a failure is reported to match. If a reactor
  // throws in beginDeepClone, the value is still kAttach, and the attachment is aborted but no
  // cloning.
  enum Announced { kNothing, kAttach, kClone };

  // Captures the path by value, because the returned function may run after a temporary argument
  // is gone.
  std::function<void(KvRxEventImpl&)> items(Activity activity, const KvString& path) const {
    return [=, this](KvRxEventImpl& events) {
      events.fire_xrefSubcommandAttachItem(activity, path);
      events.fire_xrefSubcommandReloadItem(activity, m_pBlock->objectId());
    };
  }

  void loadFile(const KvString& path) {
    kvdbNotifyReactors(items(kFound, path));
    const KvDbDatabasePtr reference = drawingOf(path);
    const KvDbIdMappingImplPtr idMap = kvdbNewXrefMapping(reference, m_pBlock->objectId());
    Announced announced = kNothing;
    try {
      kvdbXrefTransaction(m_pHost, m_late, [&] {
        kvdbNotifyReactors(
            [&](KvRxEventImpl& events) { events.fire_beginAttach(m_pHost, m_pBlock->pathName(), reference); });
        announced = kAttach;
        kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginDeepClone(m_pHost, *idMap); });
        announced = kClone;
        merge(*idMap);
      });
    } catch (...) {
      if (announced == kClone) kvdbNotifyCloneAborted (*idMap)();
      if (announced != kNothing)
        kvdbNotifyReactorsNoThrow([this](KvRxEventImpl& events) { events.fire_abortAttach(m_pHost); });
      // A drawing that was in the cache before this load stays there. One read just now is
      // dropped, so that the next attempt reads the file again.
      if (m_isNewlyRead) KvDbDrawingXrefs::of(m_pHost).removeCachedXrefDatabase(reference);
      throw;
    }
    // The transaction is complete from here on, so exceptions of reactors are collected instead of
    // making the load look failed.
    kvdbNotifyReactors(m_late, items(kMerged, path));
    kvdbNotifyReactors(m_late, [&](KvRxEventImpl& events) { events.fire_endDeepClone(*idMap); });
    kvdbNotifyReactors(m_late, [&](KvRxEventImpl& events) { events.fire_otherAttach(m_pHost, reference); });
    kvdbNotifyReactors(m_late, [&](KvRxEventImpl& events) { events.fire_endAttach(m_pHost); });
  }

  KvDbDatabasePtr drawingOf(const KvString& path) {
    if (!m_pHost->appServices()) throw KvError(eNotInitialized);
    const KvSmartPtr<KvStreamBuf> file =
        kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
    // The cache is searched with the name, the stamp and the checksum of the file, so that a
    // changed file can be told from the one that was read before.
    const KvDbDrawingXrefs::FileState state{file->fileName(), kvSystemServices()->fileStamp(path), xrefFileCrc(file)};
    KvDbDrawingXrefs& xrefs = KvDbDrawingXrefs::of(m_pHost);
    if (KvDbDatabase* known = xrefs.findCachedXrefDatabase(m_pBlock->objectId(), state)) return known;
    const KvDbDatabasePtr reference = m_pHost->appServices()->createDatabase(false);
    KvDbDatabaseState::getImpl(reference)->setIsXref(true);
    reference->readFile(file.get());
    // Comes after reading, so a file that cannot be read leaves no entry in the cache.
    xrefs.addCachedXrefDatabase(m_pBlock->objectId(), state, reference);
    m_isNewlyRead = true;
    return reference;
  }

  void merge(KvDbIdMapping& idMap) {
    const KvDbBlockTableRecordPtr block = openWanted();
    if (block->xrefDatabase()) throw KvError(eNotApplicable); // a reactor has already loaded it
    kvdbMergeXref(idMap, block, kvdbAnnounceAndTranslate, &m_outdated);
    // Must follow the merge, which looks up the blocks copied earlier, and precede the removal of
    // stale records, which reaches the bound records through the drawing of the block.
    kvdbSetXrefDatabase(block, idMap.origDb());
    kvdbForwardNestedRecords(m_pHost, block->objectId());
    eraseStaleXrefDependents(block);
    refreshXrefLayerProperties(idMap.origDb(), m_pHost);
  }

  KvDbBlockTableRecordPtr openWanted() const {
    const KvDbBlockTableRecordPtr block = m_pBlock->objectId().safeOpenObject(KvDb::kForWrite);
    // Both the merge and the failure marks go through here, so a load that fails also ends the
    // unloaded state.
    block->setIsUnloaded(false);
    return block;
  }

  void markFailed(KvResult reason) const {
    const KvDbBlockTableRecordPtr block = openWanted();
    // A reactor may have loaded the xref in the meantime, and then the failure no longer applies.
    if (block->xrefDatabase()) return;
    kvdbWriteXrefBlockUndo(block);
    implOf<KvDbBlockTableRecordImpl>(block)->setState(State::kXrefLoadFailed, true);
    // Also clears the mark of an earlier attempt if the file exists this time but fails for
    // another reason.
    implOf<KvDbBlockTableRecordImpl>(block)->setState(State::kXrefFileNotFound, reason == eFileNotFound);
  }

  void markMissing(const KvString& wanted) const {
    const KvDbBlockTableRecordPtr block = openWanted();
    if (block->xrefDatabase()) return;
    // Has to come first: it empties the block and resets the marks, so it would remove the text
    // and the mark that are added below.
    kvdbSetXrefDatabase(block, nullptr);
    implOf<KvDbBlockTableRecordImpl>(block)->setState(State::kXrefFileNotFound, true);
    if (!KvDbText::desc()) return;
    const KvDbObjectId styleId =
        m_pHost->getTEXTSTYLE().isErased() ? m_pHost->getTextStyleStandardId() : m_pHost->getTEXTSTYLE();
    const KvDbTextStyleTableRecordPtr style = styleId.openObject();
    const KvDbTextPtr text = KV_CREATE_OF_MODULE(KvDbText);
    // A style with a prior size of 2.5 gives a text of that height. Without a style, or with a
    // size of practically zero, the height is 1.0.
    text->setHeight(!style.isNull() && style->priorSize() > 1e-10 ? style->priorSize() : 1.0);
    if (!style.isNull()) text->setTextStyle(styleId);
    text->setDatabaseDefaults(m_pHost, false);
    text->setTextString(L"Xref " + wanted);
    block->appendKvDbEntity(text);
  }

  const KvDbBlockTableRecordPtr m_pBlock;
  KvDbDatabase* const m_pHost;
  KvFirstException& m_late;
  KvDbObjectIdArray& m_outdated;
  bool m_isNewlyRead = false;
};

// Allows only one load at a time in a drawing that several threads use.
struct XrefLoadLock : KvDbMTMutexAutoLock {
  // Accepts a null host, so that loadAll can take the lock before its check returns eNoDatabase.
  explicit XrefLoadLock(const KvDbDatabase* host)
      : KvDbMTMutexAutoLock(host ? static_cast<KvDbStub*>(host->getBlockTableId()) : nullptr, host) {}
};

// A block whose file was missing carries neither mark, because markMissing resets them. It is
// therefore tried again even if settled blocks are skipped.
bool isSettled(const KvDbBlockTableRecord* block) {
  return reading<KvDbBlockTableRecordImpl>(block)->hasState(KvDbBlockTableRecordImpl::kXrefUnloaded |
                                                            KvDbBlockTableRecordImpl::kXrefLoadFailed);
}

// Nested xrefs whose loading fails give warnings of their own.
void reload(const KvDbObjectIdArray& blocks) {
  // Needed because load returns at once for a block that has its drawing and is not unloaded.
  KvDbXRefMan::unload(blocks);
  (void)KvDbXRefMan::load(blocks);
}

// Unloading all xrefs also marks those within other xrefs. If loadAll does not reach them afterwards, because a file is
// missing or an exception stops it, they must not count as unloaded by the user from then on, also in saved files.
void forgetUnloading(const KvDbDatabase* host, const std::unordered_set<KvDbStub*>& reached) {
  for (const KvDbObjectId& id : kvdbXrefBlocks(host)) {
    const KvDbBlockTableRecordPtr block = id.safeOpenObject();
    const KvDbDatabase* const owner = block->database(); // another drawing if the host drawing itself is a loaded xref
    if (!block->isUnloaded() || reached.contains(block->objectId()) || owner->hasRedo()) continue; // a change ends redo
    if (kvdbCheckXrefPreconditions(owner, block, kNeedsNoLongTransaction) != eOk) continue;
    // A new collector for each block, whose content is dropped, so one refusal does not keep the
    // others from being reset.
    KvFirstException().attempt([&] { // a reactor may refuse the change
      KvDbBlockTableRecordPtr(block->objectId().safeOpenObject(KvDb::kForWrite))->setIsUnloaded(false);
    });
  }
}

} // namespace

KvResult KvDbXRefMan::load(KvDbBlockTableRecord* block) {
  if (!block) return eNullObject;
  const KvDbDatabasePtr host(implOf<KvDbObjectImpl>(block)->database());
  const XrefLoadLock lock(host);
  // Long transactions are left out at first, so that an xref that is already loaded gives eOk even
  // while one is active. The full check follows as soon as something has to change.
  if (const KvResult refused = kvdbCheckXrefPreconditions(host, block, kNeedsAll & ~kNeedsNoLongTransaction);
      refused != eOk)
    return refused;
  if (block->xrefDatabase() && !block->isUnloaded()) return eOk;
  if (const KvResult refused = kvdbCheckXrefPreconditions(host, block, kNeedsAll); refused != eOk) return refused;
  if (!block->xrefDatabase()) {
    KvDbObjectIdArray outdated;
    const KvResult result = kvdbRunXrefSubCommand(
        block, kXrefLoad, [&](KvFirstException& late) { return XrefLoad(block, late, outdated).run(); });
    // Runs after the end of the sub-command, so the nested xrefs gathered by the merge get
    // notifications of their own. Their failures do not alter the result of this block.
    if (result == eOk) reload(outdated);
    return result;
  }
  // The drawing is still attached, so it is enough to clear the mark, without reading or merging.
  KvDbBlockTableRecordPtr(block->objectId().safeOpenObject(KvDb::kForWrite))->setIsUnloaded(false);
  return eOk;
}

KvResult KvDbXRefMan::load(KvDbDatabase* host, const KvString& blockName) {
  if (!host) return eNoDatabase;
  const XrefLoadLock lock(host);
  return load(KvDbBlockTableRecordPtr(KvDbSymUtil::getBlockId(blockName, host).safeOpenObject()).get());
}

// An error code does not stop the loop, and the last one is returned: eOk, eFileNotFound, eOk
// gives eFileNotFound. An id that is not a block counts as eNullObject.
KvResult KvDbXRefMan::load(const KvDbObjectIdArray& blocks) {
  KvResult last = eOk;
  for (const KvDbObjectId& id : blocks) {
    const XrefLoadLock lock(id.database());
    if (const KvResult result = load(KvDbBlockTableRecord::cast(id.openObject()).get()); result != eOk) last = result;
  }
  return last;
}

KvResult KvDbXRefMan::loadAll(KvDbDatabase* host, bool skipSettled) {
  const KvDbDatabasePtr kept(host); // a reactor may release it
  const XrefLoadLock lock(host);
  // Long transactions are not checked here, since load does so for each block that it has to
  // change.
  KvResult last = kvdbCheckXrefPreconditions(host, nullptr, kNeedsDatabase | kNeedsNoTrace);
  if (last != eOk) return last;
  KvDbObjectIdArray waiting;
  for (const KvDbObjectId& id : kvdbXrefBlocks(host))
    if (KvDbBlockTableRecordImpl::hasReferenceIds(KvDbBlockTableRecordPtr(id.safeOpenObject()))) waiting.append(id);
  std::unordered_set<KvDbStub*> reached;
  KvFirstException stopped;
  stopped.attempt([&] {
    // Uses an index and reads the size anew each time, because nested xrefs are added to the array
    // during the loop. If A contains B and B contains A, the second A is found in reached and the
    // loop ends.
    for (KvUInt32 i = 0; i < waiting.size(); ++i) {
      const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(waiting[i].openObject());
      if (block.isNull() || !block->isFromExternalReference() || reached.contains(block->objectId())) continue;
      if (const KvResult result = skipSettled && isSettled(block) ? eOk : load(block.get()); result != eOk)
        last = result;
      // Not executed if load throws, so forgetUnloading still takes care of that block.
      reached.insert(block->objectId());
      if (block->xrefDatabase()) KvDbXRefManExt::getNestedXRefIds(block, waiting);
    }
  });
  // Runs even if an exception ended the loop. The rethrow below then takes precedence over the
  // result code.
  if (!skipSettled) stopped.attempt([&] { forgetUnloading(host, reached); });
  stopped.rethrow();
  return last;
}
