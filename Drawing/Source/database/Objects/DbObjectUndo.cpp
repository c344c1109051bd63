// Partial undo records of the object base.
#include "DbDatabaseState.h"
#include "DbObjectImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbCopyFiler.h"
#include "DbUndoFiler.h"
#include <map>

void KvDbObjectImpl::disableUndoRecording(bool disable) {
  if (disable)
    ++m_undoRecordingDisabled;
  else if (m_undoRecordingDisabled > 0)
    --m_undoRecordingDisabled;
}

void KvDbObject::disableUndoRecording(bool disable) { m_pImpl->disableUndoRecording(disable); }

KvDbDwgFiler* KvDbObject::undoFiler() {
  if (!isWriteEnabled()) {
    KV_FAIL();
    throw KvError(eNotOpenForWrite);
  }
  if (!m_pImpl->isDBRO() || m_pImpl->isUndoRecordingDisabled()) return nullptr;
  return m_pImpl->m_pDatabase->undoFiler();
}

void KvDbObjectImpl::wrUndoHead(KvDbDwgFiler* filer, int code) {
  static_cast<KvDbUndoFiler*>(filer)->wrClass(KvDbObject::desc());
  filer->wrInt16(static_cast<KvInt16>(code));
}

void KvDbObjectImpl::wrEraseUndo(KvDbDwgFiler* filer, bool erased) {
  wrUndoHead(filer, erased ? kUndoErased : kUndoUnerased);
  filer->wrInt32(-1); // no place in a block
}

void KvDbObjectImpl::wrAppendUndo(KvDbDwgFiler* filer, bool appended) {
  wrUndoHead(filer, appended ? kUndoAppended : kUndoUnappended);
}

void KvDbObjectImpl::wrSubObjModifiedUndo(KvDbDwgFiler* filer) { wrUndoHead(filer, kUndoSubObjModified); }

void KvDbObjectImpl::wrHandOverUndo(KvDbDwgFiler* filer, const KvDbObject* oldObject) {
  wrUndoHead(filer, kUndoHandOver);
  static_cast<KvDbUndoFiler*>(filer)->wrClass(oldObject->isA());
  oldObject->dwgOut(filer);
  filer->wrInt64(static_cast<KvInt64>(oldObject->m_pImpl->m_streamOffset));
  filer->wrInt64(static_cast<KvInt64>(oldObject->m_pImpl->m_streamSize));
}

void KvDbObjectImpl::wrSwapUndo(KvDbDwgFiler* filer, const KvDbObjectId& other, bool xData, bool extDict) {
  wrUndoHead(filer, kUndoSwap + (xData ? 1 : 0) + (extDict ? 2 : 0));
  filer->wrSoftPointerId(other);
}

void KvDbObjectImpl::wrXDataUndo(KvDbDwgFiler* filer, const KvDbObjectImpl* impl) {
  wrUndoHead(filer, kUndoXData);
  impl->dwgOutXData(filer);
}

void KvDbObjectImpl::undoErase(KvDbObject* object, bool erasing) {
  if (const KvResult refused = object->erase(erasing); refused != eOk)
    throw KvError_WithId(refused, m_id, object->isA()->name());
}

// The object that stood here before, made anew from its image.
void KvDbObjectImpl::undoHandOver(KvDbObject* object, KvDbDwgFiler* filer) {
  KvRxClass* cls = static_cast<KvDbUndoFiler*>(filer)->rdClass();
  const KvDbObjectPtr former(cls->create());
  KvDbObjectImpl* impl = former->m_pImpl;
  object->handOverTo(former, false, false);
  const KvDbUndoRecordingOff off(former); // the hand-over is recorded
  if (const KvResult failed = former->dwgIn(filer); failed != eOk)
    throw KvError_WithId(failed, impl->m_id, cls->name());
  impl->m_streamOffset = static_cast<KvUInt64>(filer->rdInt64());
  impl->m_streamSize = static_cast<KvUInt64>(filer->rdInt64());
  updateOwnedObjects(former, impl->m_id);
  impl->m_transSavedIn = impl->m_transModifiedIn = -1; // those were the other object's
}

namespace {

// Gives other ids than were written.
class KvDbUndoXlateFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  KvDbFiler::FilerType filerType() const override { return KvDbFiler::kXlateFiler; }
  std::map<KvDbStub*, KvDbObjectId> ids;

private:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    const auto found = ids.find(id);
    return found == ids.end() ? id : found->second;
  }
};

} // namespace

void KvDbObjectImpl::undoXlateIds(KvDbObject* object, KvDbDwgFiler* filer) {
  KvDbUndoXlateFiler translator;
  translator.setDatabase(m_pDatabase);
  for (KvDbObjectId from; !(from = filer->rdSoftPointerId()).isNull();) translator.ids[from] = filer->rdSoftPointerId();
  KvDbDatabaseState::getImpl(m_pDatabase)->forceUndoOutput(true);
  object->assertWriteEnabled(false, true);
  if (KvDbDwgFiler* redo = object->undoFiler()) {
    wrUndoHead(redo, kUndoXlateIds);
    for (const auto& [from, to] : translator.ids) {
      redo->wrSoftPointerId(to);
      redo->wrSoftPointerId(from);
    }
    redo->wrSoftPointerId(KvDbObjectId());
  }
  const KvDbSameGraphics same(this);
  object->dwgOut(&translator);
  translator.rewind();
  if (const KvResult failed = object->dwgIn(&translator); failed != eOk)
    throw KvError_WithId(failed, m_id, object->isA()->name());
}

// --- replay: each step makes the opposite change through the object's own operations, which record it for redo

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
    filer->rdInt32();
    break;
  case KvDbObjectImpl::kUndoAppended:
  case KvDbObjectImpl::kUndoUnappended:
    m_pImpl->setUndoAppend(true);
    m_pImpl->undoErase(this, code == KvDbObjectImpl::kUndoAppended);
    break;
  case KvDbObjectImpl::kUndoHandOver: KvDbObjectImpl::undoHandOver(this, filer); break;
  case KvDbObjectImpl::kUndoXlateIds: m_pImpl->undoXlateIds(this, filer); break;
  case KvDbObjectImpl::kUndoSwap:
  case KvDbObjectImpl::kUndoSwap + 1:
  case KvDbObjectImpl::kUndoSwap + 2:
  case KvDbObjectImpl::kUndoSwap + 3: {
    const int parts = code - KvDbObjectImpl::kUndoSwap;
    swapIdWith(filer->rdSoftPointerId(), (parts & 1) != 0, (parts & 2) != 0);
    break;
  }
  case KvDbObjectImpl::kUndoSubObjModified:
    assertWriteEnabled(false, true);
    if (KvDbDwgFiler* redo = undoFiler()) KvDbObjectImpl::wrSubObjModifiedUndo(redo);
    break;
  case KvDbObjectImpl::kUndoXData:
    assertWriteEnabled(false, true);
    if (KvDbDwgFiler* redo = undoFiler()) KvDbObjectImpl::wrXDataUndo(redo, m_pImpl);
    m_pImpl->dwgInXData(filer);
    m_pImpl->noteXDataChange();
    break;
  case KvDbObjectImpl::kUndoReactorAdded: removePersistentReactor(filer->rdSoftPointerId()); break;
  case KvDbObjectImpl::kUndoReactorRemoved: addPersistentReactor(filer->rdSoftPointerId()); break;
  default: KV_FAIL(); throw KvError(eNotImplemented); // going on would read the rest of the record as another one
  }
}
