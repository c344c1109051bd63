// Copying an object to another one, or back to itself through a filer.
#include "DbCopyFiler.h"
#include "DbDatabase.h"
#include "DbObjectImpl.h"
#include "DbRoot/KvHandleTree.h"
#include "JoiningDrawings.h"
#include "ReferencedIds.h"
#include "ResBuf.h"

void KvDbObject::copyFrom(const KvRxObject* source) {
  if (source && source->isA() != isA()) throw KvError(eWrongType);
  KvDbObject::copyMeFrom(source);
}

void KvDbObject::copyMeFrom(const KvRxObject* other) {
  if (!other) throw KvError(eNullObject);
  if (!other->isKindOf(isA())) throw KvError(eWrongType);
  const KvDbObject* source = static_cast<const KvDbObject*>(other);
  if (source->isA() != isA())
    return KvDbObjectImpl::copyFields(
        source, this, [](const KvDbObject* from, KvDbDwgFiler* filer) { from->dwgOutFields(filer); },
        [](KvDbObject* to, KvDbDwgFiler* filer) { return to->dwgInFields(filer); });
  KvDbObjectImpl::copyFields(
      source, this, [](const KvDbObject* from, KvDbDwgFiler* filer) { from->dwgOut(filer); },
      [](KvDbObject* to, KvDbDwgFiler* filer) { return to->dwgIn(filer); });
}

void KvDbObjectImpl::copyFields(const KvDbObject* source, KvDbObject* target, WriteFields write, ReadFields read) {
  KvDbObjectImpl* const own = target->m_pImpl;
  KvDbDatabase* const theirs = source->database();
  if (theirs && own->database() && theirs != own->database()) throw KvError(eDifferentDatabase);
  target->assertWriteEnabled();
  if (theirs) own->setDatabase(theirs);
  own->keepIdsFrom(source->m_pImpl);

  KvStaticRxObject<KvDbDwgCopyFilerForClone> filer;
  filer.setDatabase(own->database());
  write(source, &filer);
  filer.rewind();
  {
    const struct OwnTies { // keeps the target's own reactors and extension dictionary
      KvDbObjectImpl* impl;
      KvDbObjectIdArray reactors = impl->extras().persistentReactors.ids();
      KvDbStub* dictionary = impl->extras().extDictionary;
      ~OwnTies() {
        impl->setExtra(&Extras::persistentReactors, reactors);
        impl->setExtra(&Extras::extDictionary, dictionary);
      }
    } kept{own};
    kvThrowIfFailed(read(target, &filer));
  }
  if (source->isA() != target->isA()) target->setXData(source->xData());
  fire_copied(source, target);
}

// --- ids of other drawings

bool KvDbObjectImpl::refersTo(const KvDrawingIds::Holder& drawing) const {
  const auto isIts = [&](KvDb::ReferenceType, const KvDbObjectId& id) {
    return !id.isNull() && drawing->tree().getObjectId(id->handle()) == static_cast<KvDbStub*>(id);
  };
  return !kvdbReferencedIds(m_pObject, isIts).isEmpty();
}

void KvDbObjectImpl::keepIdsOf(const KvDbObjectId& id) {
  const KvDbDatabase* drawing = id.originalDatabase();
  if (isDBRO() || !drawing || drawing == database()) return;
  const KvDrawingIds::Holder& ids = drawing->m_pImpl->m_pIds;
  KvArray<KvDrawingIds::Holder> kept{ids};
  for (const KvDrawingIds::Holder& former : extras().formerDrawings)
    if (former != ids && (former->drawing() || refersTo(former))) kept.append(former);
  setExtra(&Extras::formerDrawings, kept);
}

void KvDbObjectImpl::keepIdsFrom(const KvDbObjectImpl* source) {
  const auto keep = [&](const KvDrawingIds::Holder& ids) {
    if (!ids || ids == m_pIds || extras().formerDrawings.contains(ids)) return;
    if (source->refersTo(ids)) ownExtras().formerDrawings.append(ids);
  };
  keep(source->m_pIds);
  for (const KvDrawingIds::Holder& former : source->extras().formerDrawings) keep(former);
}

namespace {

class JoiningFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  FilerType filerType() const override { return kXlateFiler; }
  bool hasReplaced = false;

private:
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    const bool isEnded = !id.isNull() && !id.originalDatabase();
    const KvDbObjectId own = isEnded ? KvDbObjectId() : kvdbIdWithin(database(), id);
    hasReplaced |= static_cast<KvDbStub*>(own) != static_cast<KvDbStub*>(id);
    KvDbMemoryCopyFiler::wrId(kind, own);
  }
};

} // namespace

void KvDbObjectImpl::replaceIdsOfFormerDrawings() {
  if (!isDBRO() || extras().formerDrawings.isEmpty()) return;
  JoiningFiler filer;
  filer.setDatabase(database());
  m_pObject->dwgOut(&filer);
  if (!filer.hasReplaced) return;
  filer.rewind();
  const KvDbUndoRecordingOff off(m_pObject); // undo removes the whole object
  kvThrowIfFailed(m_pObject->dwgIn(&filer));
}
