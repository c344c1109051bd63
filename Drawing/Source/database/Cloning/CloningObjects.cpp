// Cloning single objects, and adding the copies to a dictionary or a list of entities.
#include "Blocks/EntityContainer.h"
#include "CloneSteps.h"
#include "DbBlockTableRecord.h"
#include "DbClassList.h"
#include "DbDeepCloneFiler.h"
#include "DbDictionary.h"
#include "DbIdMappingImpl.h"
#include "DbObjectOverrule.h"
#include "DbSymUtl.h"
#include "DwgProxyFiler.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Styles/DimensionValues.h"

namespace {

// Null if no overrule applies. A database is an object too, but is exempt from overrules here.
KvSmartPtr<KvDbObjectOverrule> cloneOverruleOf(const KvDbObject* object) {
  if (!KvRxOverrule::isOverruling() || object == object->database()) return nullptr;
  return KvRxOverrule::first<KvDbObjectOverrule>(object, KvRx::kObjectOverrule);
}

// True also for an object that was only paired with an existing one, so that it is not copied in
// addition.
bool hasCounterpart(const KvDbIdPair& pair) { return pair.isCloned() || !pair.value().isNull(); }

// The flag marks a copy whose ids still are those of the source. OwnerFixer passes over objects
// without it.
void addInFlux(KvDbObject* copy, KvDbDatabase* destination) {
  destination->addKvDbObject(copy);
  KvDbSystemInternals::getImpl(copy)->setKvDbObjectIdsInFlux(true);
}

// Adds an empty object of the same class to the destination. A copied proxy refers to the class that its original
// represents.
KvDbObjectPtr addBlankCopy(const KvDbObject* original, KvDbDatabase* destination) {
  KvDbObjectPtr copy = original->isA()->create();
  // Some classes cannot create an instance. Nothing has been added to the destination at this
  // point.
  if (copy.isNull()) throw KvError(eNotApplicable);
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(copy);
  if (const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(original)->getProxyStuff();
      stuff && impl->getProxyStuff())
    impl->getProxyStuff()->representedClass = stuff->representedClass;
  addInFlux(copy, destination);
  return copy;
}

// Exchanges the class taken from the original for the one of the same name in the class list of
// the copy's database. If the list has none, the class of the original stays.
void useListedClass(KvDbObject* copy) {
  KvProxyStuff* stuff = KvDbSystemInternals::getImpl(copy)->getProxyStuff();
  if (!stuff || stuff->representedClass.isNull()) return;
  if (const KvSmartPtr<KvRxClass> listed = kvDbGetClassAt(copy->database(), stuff->representedClass->name());
      !listed.isNull())
    stuff->representedClass = listed;
}

// The copy is made by writing the original into the filer and reading the same data back. Ids
// inside dimension overrides are reported separately, as hard pointers.
KvDbObjectPtr addFiledCopy(KvDbDeepCloneFiler* filer, const KvDbObject* original) {
  original->dwgOut(filer);
  for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(original))
    filer->addReference(each.id, KvDb::kHardPointerRef);
  // Writing has left the position at the end, and dwgIn has to read from the beginning.
  filer->seek(0, KvDb::kSeekFromStart);
  KvDbObjectPtr copy = addBlankCopy(original, filer->idMapping().destDb());
  kvThrowIfFailed(copy->dwgIn(filer));
  useListedClass(copy);
  return copy;
}

// A faster way for plain entities. Returns null for all others, and for classes that the application has replaced by
// its own.
KvDbObjectPtr addPlainCopy(KvDbDeepCloneFiler* filer, const KvDbObject* original) {
  // Both null returns come before anything is written to the filer or added to the destination, so
  // addFiledCopy can start afresh with the same filer.
  if (!KvDbEntityImpl::isPlain(original)) return nullptr;
  KvDbEntityPtr copy = kvdbEntityImplOf(original)->newWithSameValues(original->isA());
  if (copy.isNull() || !implOf<KvDbEntityImpl>(copy)->isExactlyThisClass(*copy.get())) return nullptr;
  // The values have been copied directly. Only the common ids pass through the filer.
  KvDbEntityImpl::dwgOutCommonIds(original, filer);
  filer->seek(0, KvDb::kSeekFromStart);
  addInFlux(copy, filer->idMapping().destDb());
  KvDbEntityImpl::dwgInCommonIds(copy, filer);
  return copy;
}

// Common end of deep and wblock cloning, which differ in the filer they pass. The filer collects
// references while the copy is made, and the queued objects are cloned last.
KvDbObjectPtr cloneThrough(KvDbDeepCloneFiler* filer, const KvDbObject* original, KvDbObject* owner, bool isPrimary) {
  KvDbIdMapping& idMap = filer->idMapping();
  KvDbObjectPtr copy = addPlainCopy(filer, original);
  if (copy.isNull()) copy = addFiledCopy(filer, original);
  // Without an owner that is in a database, a primary copy gets the id of the destination
  // database. Other copies still name the owner of the original, which OwnerFixer looks up in the
  // mapping.
  if (isPrimary) copy->setOwnerId(owner && owner->isDBRO() ? owner->objectId() : idMap.destDb()->objectId());
  // If the flag was set before cloning, it must survive the new pair: OwnerFixer skips such
  // copies, so they are not appended to an owner.
  const bool isOwnerXlated = kvdbPairOf(idMap, original->objectId()).isOwnerXlated();
  // The pair has to be in the mapping before the queue is processed. A queued object that refers
  // back to this one then finds a counterpart, and the original is not cloned again.
  idMap.assign({original->objectId(), copy->objectId(), true, isOwnerXlated, isPrimary});
  filer->cloneQueuedObjects();
  return copy;
}

// Binding an xref copies its model space, but not the entities on its layouts.
bool isOnXrefLayout(const KvDbObject* object, const KvDbIdMapping& idMap) {
  // Applies only while an xref is being inserted, and only to entities. Those in ordinary blocks,
  // which are no layouts, are still copied.
  if (idMap.insertingXrefBlockId().isNull() || !object->isKindOf(KvDbEntity::desc()) ||
      object->ownerId() == idMap.origDb()->getModelSpaceId())
    return false;
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object->ownerId().openObject());
  return !block.isNull() && block->isLayout();
}

KvDbObjectPtr withGraphicsMarkOf(const KvDbEntity* original, KvDbEntityPtr copy) {
  if (!copy.isNull()) copy->recordGraphicsModified(original->isModifiedGraphics());
  return copy;
}

} // namespace

// --- cloning

void KvDbObject::setKvDbObjectIdsInFlux() {
  // Read access is enough, although this sets a flag.
  assertReadEnabled();
  m_pImpl->setKvDbObjectIdsInFlux(true);
}

// An overrule takes the place of subDeepClone entirely. The result may be null, so callers have to
// check it.
KvDbObjectPtr KvDbObject::deepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  if (const auto overrule = cloneOverruleOf(this)) return overrule->deepClone(this, idMap, owner, isPrimary);
  return subDeepClone(idMap, owner, isPrimary);
}

KvDbObjectPtr KvDbObject::wblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  if (const auto overrule = cloneOverruleOf(this)) return overrule->wblockClone(this, idMap, owner, isPrimary);
  return subWblockClone(idMap, owner, isPrimary);
}

KvDbObjectPtr KvDbObject::subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  // Null means that there is nothing to do, because the object has a counterpart already. Errors
  // are thrown instead.
  if (hasCounterpart(kvdbPairOf(idMap, objectId()))) return nullptr;
  if (!idMap.destDb()) throw KvError(eNoDatabase);
  // An object that is in no database passes this test.
  if (database() && database() != idMap.destDb()) throw KvError(eDifferentDatabase);
  return cloneThrough(KvDbDeepCloneFiler::createObject(&idMap), this, owner, isPrimary);
}

// Copies between databases. Unlike subDeepClone, it accepts an original from another database, but
// the given owner must belong to the destination.
KvDbObjectPtr KvDbObject::subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  if (!idMap.destDb()) throw KvError(eNoDatabase);
  if (idMap.deepCloneContext() == KvDb::kDcInsertMovingSource) throw KvError(eNotApplicable);
  if (owner && owner->database() != idMap.destDb()) {
    KvError error(eInvalidOwner);
    error.attachPreviousError(KvError(eDifferentDatabase));
    throw error;
  }
  if (hasCounterpart(kvdbPairOf(idMap, objectId())) || isErased() || isOnXrefLayout(this, idMap)) return nullptr;
  // Pairs the original's owner with the given one, unless it has a counterpart. Objects of the
  // same source owner that are copied later as dependencies then find their way to this owner too.
  // The pair is not marked as cloned, since the owner is no copy.
  if (isPrimary && owner && !ownerId().isNull() && kvdbPairOf(idMap, ownerId()).value().isNull())
    idMap.assign({ownerId(), owner->objectId(), false, false, false});
  return cloneThrough(KvDbWblockCloneFiler::createObject(&idMap), this, owner, isPrimary);
}

KvDbObjectPtr KvDbEntity::subDeepClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  return withGraphicsMarkOf(this, KvDbObject::subDeepClone(idMap, owner, isPrimary));
}

KvDbObjectPtr KvDbEntity::subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const {
  return withGraphicsMarkOf(this, KvDbObject::subWblockClone(idMap, owner, isPrimary));
}

// --- adding the copy to its owner

static KvString keyOfOriginal(const KvDbObjectId& original) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(original->ownerId().openObject());
  const KvString key = dictionary.isNull() ? KvString() : dictionary->nameAt(original);
  // "*A" stands for an entry without a usable name: the original is in no dictionary, or its key
  // is empty or begins with an asterisk. Callers test only the first character.
  return key.isEmpty() || key[0] == L'*' ? KvString(L"*A") : key;
}

static bool isDictionary(const KvDbObjectId& id) { return id.objectClass()->isDerivedFrom(KvDbDictionary::desc()); }

// The key for an entry of an xref begins with the name of the xref, unless its whole dictionary has been copied. Named
// objects keep theirs, so that dictionaries are merged; in a binding, all others keep it only if it is free.
static KvString keyInHost(const KvDbObjectId& original, const KvDbDictionary* dictionary, const KvDbIdMapping& idMap) {
  const KvString key = keyOfOriginal(original);
  const KvDbObjectId block = idMap.insertingXrefBlockId(), source = original->ownerId();
  if (block.isNull() || key[0] == L'*' || idMap.deepCloneContext() == KvDb::kDcBindingAsInserted ||
      kvdbPairOf(idMap, source).isCloned())
    return key;
  const bool isBound = idMap.deepCloneContext() == KvDb::kDcBinding;
  const KvDbObjectId rival = dictionary->getAt(key);
  // The key is free, or both sides are dictionaries, which can be merged.
  const bool hasRoom = rival.isErased() || (isDictionary(rival) && isDictionary(original));
  if (source == idMap.origDb()->getNamedObjectsDictionaryId() && (hasRoom || !isBound)) return key;
  const KvString prefix = KvDbSymUtil::getSymbolName(block);
  // For an xref "Site" and a key "K", loading gives "Site|K". Binding gives "Site$0$K", or
  // "Site$1$K" if that is taken, and so on.
  if (!isBound) return prefix + L"|" + key;
  for (unsigned index = 0;; ++index)
    if (const KvString bound = prefix + KvString().format(L"$%u$", index) + key; !dictionary->has(bound)) return bound;
}

static bool isUnchangedDefault(const KvDbObject* object) {
  return KvDbSystemInternals::getImpl(object)->isUnchangedDefault();
}

// Adds the copy to a dictionary, or settles a conflict with an entry of the same key. On a
// conflict, `idPair` is changed, and OwnerFixer reads from its value whether the copy has kept a
// place.
void KvDbObject::appendToOwner(KvDbIdPair& idPair, KvDbObject* owner, KvDbIdMapping& idMap) {
  KV_ASSERT(!idPair.isOwnerXlated());
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(owner);
  if (dictionary.isNull()) throw KvError(eInvalidOwner);
  if (dictionary->has(objectId())) return;
  // The ids of the copy are not translated yet, so the dictionary of the original is still listed
  // among its reactors under its source id.
  removePersistentReactor(idPair.key()->ownerId());
  KvString key = keyInHost(idPair.key(), dictionary, idMap);
  // Both groups have entities, so both stay.
  if (!idPair.isPrimary() && dictionary->has(key) && dictionary->objectId() == database()->getGroupDictionaryId(false))
    key = L"*A";
  // Keys with an asterisk are not looked up, so such copies do not collide with anything.
  const KvDbObjectId existing = key[0] == L'*' ? KvDbObjectId() : dictionary->getAt(key);
  // A dictionary that was copied with only some of its entries must not replace one that has others.
  const bool mayReplace = idPair.isPrimary() || !isKindOf(KvDbDictionary::desc());
  // A null id counts as erased, so a free key and an anonymous one both lead to setAt. Otherwise
  // the copy wins under the replace rule, or if it has been changed and the existing object is
  // still an unchanged default. In all other cases the existing object stays. If that is a
  // dictionary, OwnerFixer may hand it the entries of the dropped copy.
  if (existing.isErased())
    dictionary->setAt(key, this);
  else if ((idMap.duplicateRecordCloning() == KvDb::kDrcReplace && mayReplace) ||
           (isUnchangedDefault(existing.safeOpenObject()) && !isUnchangedDefault(this)))
    kvdbReplaceExisting(existing, this, idPair, idMap);
  else
    kvdbUseExistingInstead(existing, idPair, idMap);
}

void KvDbEntity::appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) {
  KvEntityContainer* list = owner ? KvDbSystemInternals::getImpl(owner)->entContainer() : nullptr;
  // Owners without a list of entities, and null, go to the version for dictionaries, which throws
  // eInvalidOwner for anything that is not one.
  if (!list) return KvDbObject::appendToOwner(pair, owner, idMap);
  // Blocks append through their own method. For other owners the list is changed directly, so
  // write access is checked here first.
  if (auto* block = dynamic_cast<KvDbBlockTableRecord*>(owner)) return void(block->appendKvDbEntity(this));
  owner->assertWriteEnabled();
  list->append(this);
}
