// The partial undo records of KvDbObject.
#include "Database/DbDatabaseState.h"
#include "DbObjectImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbCopyFiler.h"
#include "DbUndoFiler.h"
#include "ObjectContainer.h"
#include "Undo/DbTransactImpl.h"
#include "DbClassList.h"
#include "DbEntityExtensions.h"
#include "DwgProxyFiler.h"
#include <map>
#include <optional>

// Calls nest: each enabling call takes back one disabling call. The count stops at 0xFFFF, and an
// enabling call at 0 does nothing instead of wrapping round. A database-resident object also gets
// kUnrecorded on its stub, which enabling does not clear here.
void KvDbObjectImpl::disableUndoRecording(bool disable) {
  noteUndoState();
  if (disable && isDBRO()) m_id->setFlags(kUnrecorded, kUnrecorded);
  if (disable && m_undoRecordingDisabled < 0xFFFF) ++m_undoRecordingDisabled;
  if (!disable && m_undoRecordingDisabled > 0) --m_undoRecordingDisabled;
}

void KvDbObject::disableUndoRecording(bool disable) { m_pImpl->disableUndoRecording(disable); }

// The code names the change that was made, and applyPartialUndo does the opposite: kUndoErased
// leads to erase(false), kUndoAppended to erase(true). An object with isUndoAppend() set gets the
// append codes, which carry no further data.
void KvDbObjectImpl::wrEraseUndo(KvDbObject* object, bool erased) {
  const bool isAppend = object->m_pImpl->isUndoAppend();
  const int code = isAppend ? (erased ? kUndoUnappended : kUndoAppended) : (erased ? kUndoErased : kUndoUnerased);
  // undo and redo record it even if the object has an image in this step
  const bool isReplay = KvDbDatabaseState::getImpl(object->m_pImpl->database())->isPerformingDbUndo();
  const KvPartialRecord undo = isReplay ? beginForcedUndoRecord(object, KvDbObject::desc(), code)
                                        : object->beginUndoRecord(KvDbObject::desc(), code);
  if (undo && !isAppend) undo->wrInt32(-1); // -1: it has no position in a block
}

static KvProxyStuff* stuffOfProxy(KvDbObjectImpl* impl) { return impl->isAProxy() ? impl->getProxyStuff() : nullptr; }

void KvDbObjectImpl::wrHandOverUndo(KvDbObject* oldObject) {
  std::optional<KvDbUndoImage> image;
  // If dueUndoFiler() returns one, the image is taken before the record is begun; otherwise only
  // once there is a record, so that none is made in vain.
  if (KvDbTransactImpl::getImpl(oldObject->database())->dueUndoFiler()) image.emplace(oldObject);
  const KvPartialRecord undo = beginForcedUndoRecord(oldObject, KvDbObject::desc(), kUndoHandOver);
  if (!undo) return;
  KvDbTransactImpl::getImpl(oldObject->database())->keepDisplaced(oldObject);
  // undoHandOver reads the fields back in exactly this order: class, class name for a proxy,
  // image, stream offset and size, then the container's data. A field added here must be added
  // there at the same place.
  undo.undoFiler()->wrClass(oldObject->isA());
  if (const KvProxyStuff* stuff =
          stuffOfProxy(oldObject->m_pImpl)) // a proxy cannot be added to a database without its class
    undo->wrString(stuff->representedClass.isNull() ? KvString() : stuff->representedClass->name());
  if (!image) image.emplace(oldObject);
  image->copyTo(undo);
  undo->wrInt64(static_cast<KvInt64>(oldObject->m_pImpl->getStreamOffset()));
  undo->wrInt64(static_cast<KvInt64>(oldObject->m_pImpl->getStreamSize()));
  if (const KvObjectContainer* list = kvdbContainerOf(oldObject->m_pImpl)) list->writePartialUndo(undo);
}

void KvDbObjectImpl::wrSwapUndo(KvDbObject* object, const KvDbObjectId& other, bool xData, bool extDict) {
  // xData adds 1 and extDict adds 2: swapping only the extension dictionary gives kUndoSwap + 2,
  // which the replay splits into parts & 1 = 0 and parts & 2 = 2.
  const int code = kUndoSwap + (xData ? 1 : 0) + (extDict ? 2 : 0);
  if (const KvPartialRecord undo = beginForcedUndoRecord(object, KvDbObject::desc(), code))
    undo->wrSoftPointerId(other);
}

// Stores the extended data as it is now, so it has to be called before the change. The replay of
// kUndoXData also calls it before reading the old data, which gives redo its record.
void KvDbObjectImpl::wrXDataUndo(KvDbObject* object) {
  if (const KvPartialRecord undo = object->beginUndoRecord(KvDbObject::desc(), kUndoXData))
    object->m_pImpl->dwgOutXData(undo);
}

// A refusal becomes an exception, so that the replay does not go on to its later steps as if the
// state had changed.
void KvDbObjectImpl::undoErase(KvDbObject* object, bool erasing) {
  if (const KvResult refused = object->erase(erasing); refused != eOk)
    throw KvError_WithId(refused, m_id, object->isA()->name());
}

// A negative position, such as the -1 from wrEraseUndo, has no owner after it and ends the work.
// Otherwise the owner's id follows, and the object returns to that owner's list at the same
// position. The id is read even if nothing can be inserted.
void KvDbObjectImpl::undoLeavingList(KvDbDwgFiler* filer) {
  const KvInt32 position = filer->rdInt32();
  const KvDbObjectPtr owner = position < 0 ? nullptr : filer->rdHardPointerId().openObject(KvDb::kForWrite);
  KvObjectContainer* list = owner.isNull() || !isDBRO() ? nullptr : kvdbContainerOf(owner->m_pImpl);
  if (!list) return;
  owner->assertWriteEnabled(false, true);
  list->insertEntityAt(position, m_id);
  getObject()->setOwnerId(owner->objectId());
}

// Restores the object that had this id before, from the image in the record.
void KvDbObjectImpl::undoHandOver(KvDbObject* object, KvDbDwgFiler* filer) {
  KvRxClass* cls = static_cast<KvDbUndoFiler*>(filer)->rdClass();
  // The object that wrHandOverUndo kept is preferred, so that the same instance returns; a new one
  // of the recorded class is created only if there is none.
  KvDbObjectPtr former = KvDbTransactImpl::getImpl(object->database())->takeDisplaced(object->objectId());
  if (former.isNull()) former = cls->create();
  if (former.isNull()) throw KvError_WithId(eNotApplicable, object->m_pImpl->m_id, cls->name());
  KvDbObjectImpl* impl = former->m_pImpl;
  if (KvProxyStuff* stuff = stuffOfProxy(impl))
    stuff->representedClass = kvDbGetClassAt(object->database(), filer->rdString());
  object->handOverTo(former, false, false);
  const KvDbUndoRecordingOff off(former); // handOverTo has recorded the change
  if (const KvResult failed = former->dwgIn(filer); failed != eOk)
    throw KvError_WithId(failed, impl->m_id, cls->name());
  impl->setStreamOffset(static_cast<KvUInt64>(filer->rdInt64()));
  impl->setStreamSize(static_cast<KvUInt64>(filer->rdInt64()));
  if (KvObjectContainer* list = kvdbContainerOf(impl)) list->readPartialUndo(filer);
  impl->m_transSavedIn = impl->m_transModifiedIn = -1; // they belonged to the other object
}

namespace {

// Replaces ids when reading.
class KvDbUndoXlateFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kXlateFiler; }
  std::map<KvDbStub*, KvDbObjectId> ids;

private:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    // Ids that are not in the map pass through as they were read.
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    const auto found = ids.find(id);
    return found == ids.end() ? id : found->second;
  }
};

} // namespace

// The record holds pairs of ids, ended by a null id. For a pair A, B the object is written to
// memory with A and read back with B in its place. The redo record gets the pair B, A, so that
// replaying it turns B into A again.
void KvDbObjectImpl::undoXlateIds(KvDbObject* object, KvDbDwgFiler* filer) {
  KvDbUndoXlateFiler translator;
  translator.setDatabase(database());
  for (KvDbObjectId from; !(from = filer->rdSoftPointerId()).isNull();) translator.ids[from] = filer->rdSoftPointerId();
  if (const KvPartialRecord redo = beginForcedUndoRecord(object, KvDbObject::desc(), kUndoXlateIds)) {
    for (const auto& [from, to] : translator.ids) {
      redo->wrSoftPointerId(to);
      redo->wrSoftPointerId(from);
    }
    // The loop that reads the pairs stops only at a null id; without this one it would run past
    // the end of them.
    redo->wrSoftPointerId(KvDbObjectId());
  }
  const KvDbSameGraphics same(this);
  object->dwgOut(&translator);
  translator.rewind();
  if (const KvResult failed = object->dwgIn(&translator); failed != eOk)
    throw KvError_WithId(failed, m_id, object->isA()->name());
}

// --- replay: makes the opposite change through the object's own operations, which record it for redo

void KvDbObject::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  if (cls != KvDbObject::desc()) {
    KV_FAIL();
    throw KvError(eWrongClass);
  }
  const KvInt16 code = filer->rdInt16();
  switch (code) {
  case KvDbObjectImpl::kUndoErased:
  case KvDbObjectImpl::kUndoUnerased:
    m_pImpl->undoErase(this, code == KvDbObjectImpl::kUndoUnerased);
    m_pImpl->undoLeavingList(filer);
    break;
  case KvDbObjectImpl::kUndoAppended:
  case KvDbObjectImpl::kUndoUnappended: {
    const bool wasErased = isErased();
    // wrEraseUndo looks at this mark, so it must be set before undoErase if the opposite change is
    // to be recorded with an append code.
    m_pImpl->setUndoAppend(true);
    m_pImpl->undoErase(this, code == KvDbObjectImpl::kUndoAppended);
    if (code == KvDbObjectImpl::kUndoAppended && !wasErased) KvDbTransactImpl::getImpl(database())->noteTakenBack(this);
    break;
  }
  case KvDbObjectImpl::kUndoHandOver: KvDbObjectImpl::undoHandOver(this, filer); break;
  case KvDbObjectImpl::kUndoXlateIds: m_pImpl->undoXlateIds(this, filer); break;
  case KvDbObjectImpl::kUndoSwap:
  case KvDbObjectImpl::kUndoSwap + 1:
  case KvDbObjectImpl::kUndoSwap + 2:
  case KvDbObjectImpl::kUndoSwap + 3: {
    const int parts = code - KvDbObjectImpl::kUndoSwap;
    const KvDbObjectId other = filer->rdSoftPointerId();
    if (other->getObjectPtr()) swapIdWith(other, (parts & 1) != 0, (parts & 2) != 0);
    break;
  }
  case KvDbObjectImpl::kUndoSubObjModified: beginUndoRecord(cls, code); break;
  // The qualified call runs the base version even if a derived class overrides setOwnerId.
  case KvDbObjectImpl::kUndoOwner: KvDbObject::setOwnerId(filer->rdSoftPointerId()); break;
  case KvDbObjectImpl::kUndoXData:
    KvDbObjectImpl::wrXDataUndo(this);
    m_pImpl->dwgInXData(filer);
    m_pImpl->noteXDataChange();
    break;
  case KvDbObjectImpl::kUndoReactorAdded: removePersistentReactor(filer->rdSoftPointerId()); break;
  case KvDbObjectImpl::kUndoReactorRemoved: addPersistentReactor(filer->rdSoftPointerId()); break;
  case KvDbObjectImpl::kUndoAnnotation:
    // The record holds the state that was set, so true leads to setAnnotativeState with false.
    if (const bool isAnnotative = filer->rdBool(); const auto state = KvDbAnnotativeObjectPE::cast(this))
      kvThrowIfFailed(state->setAnnotativeState(this, !isAnnotative));
    break;
  default: KV_FAIL(); throw KvError(eNotImplemented); // the rest of the record cannot be interpreted
  }
}
