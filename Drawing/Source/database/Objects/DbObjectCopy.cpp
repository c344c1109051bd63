// Copying an object to another one, or back to itself through a filer.
#include "DbCopyFiler.h"
#include "DbObjectImpl.h"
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
  if (!source->isDBRO()) {
    own->keepIds(source->m_pImpl->m_pIds);
    for (const KvDrawingIds::Holder& former : source->m_pImpl->extras().formerDrawings) own->keepIds(former);
  }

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
  if (!source->isDBRO()) own->replaceIdsOfFormerDrawings();
  fire_copied(source, target);
}

// --- ids of other drawings

void KvDbObjectImpl::keepIds(const KvDrawingIds::Holder& ids) {
  if (ids && ids != m_pIds && !extras().formerDrawings.contains(ids)) ownExtras().formerDrawings.append(ids);
}

void KvDbObjectImpl::forgetUnusedIds() {
  KvArray<KvDrawingIds::Holder> open;
  for (const KvDrawingIds::Holder& former : extras().formerDrawings)
    if (former->drawing()) open.append(former);
  const auto isEnded = [](KvDb::ReferenceType, const KvDbObjectId& id) {
    return !id.isNull() && !id.originalDatabase();
  };
  if (open.size() < extras().formerDrawings.size() && kvdbReferencedIds(m_pObject, isEnded).isEmpty())
    setExtra(&Extras::formerDrawings, open);
}

namespace {

class JoiningFiler : public KvStaticRxObject<KvDbMemoryCopyFiler> {
public:
  FilerType filerType() const override { return kXlateFiler; }
  bool hasReplaced = false;

private:
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    KvDbObjectId own = id.originalDatabase() ? kvdbIdWithin(database(), id) : KvDbObjectId();
    if (own.originalDatabase() != database()) own.setNull();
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
  const KvDbUndoRecordingOff off(m_pObject); // undo removes the object, or has saved it
  kvThrowIfFailed(m_pObject->dwgIn(&filer));
}
