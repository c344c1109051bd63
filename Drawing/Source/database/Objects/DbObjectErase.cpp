// Erasing, and changing which object stands behind an id.
#include "Undo/AllOrNothing.h"
#include "Undo/DbTransactImpl.h"
#include "Cloning/CloneSteps.h"
#include "Database/DbDatabaseReactors.h"
#include "DbClassList.h"
#include "DbObjectImpl.h"
#include "DbObjectOverrule.h"
#include "Gs/KvGsCache.h"
#include "Tables/DbSymbolTableImpl.h"
#include "XData/XDataBase.h"
#include "ObjectContainer.h"
#include "Tables/DbDrawingTables.h"

namespace {

// Marks the owners as different from the file. Stops at the first owner that is marked already.
void unmarkOwnersOnDisk(KvDbObjectId owner) {
  while (!owner.isErased() && owner->flags(kObjectSameOnDisk)) {
    owner->setFlags(0, kObjectSameOnDisk);
    owner = owner->ownerId();
  }
}

} // namespace

KvResult KvDbObject::erase(bool erasing) {
  if (!isDBRO()) return eNoDatabase;
  if (!erasing && m_pImpl->m_id->flags(kErasedPermanently)) return ePermanentlyErased;
  if (isErased() == erasing) return eOk;
  const KvDbDatabasePtr database(m_pImpl->database());
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(database);
  if (databaseImpl->leavesPartsToRecords() && !m_pImpl->isUndoRecordingDisabled()) return eOk;
  const auto overrule =
      this == database.get() ? nullptr : KvRxOverrule::first<KvDbObjectOverrule>(this, KvRx::kObjectOverrule);
  KvResult refused = eOk;
  if (!isKvDbObjectIdsInFlux()) // a copy still lists the parts of its original, which they would erase
    databaseImpl->callErasing([&] { refused = overrule ? overrule->erase(this, erasing) : subErase(erasing); });
  if (refused != eOk && !databaseImpl->isRollingBack()) return refused;

  KvDbObjectImpl::announceChange(this);
  if (!m_pImpl->isDBRO()) return eNoDatabase; // a reactor has removed it from the database
  if (isErased() == erasing) return eOk;      // or has made the change already
  KvDbObjectImpl::wrEraseUndo(this, erasing);
  m_pImpl->setErased(erasing);
  databaseImpl->noteErased(m_pImpl->m_id);
  if (!erasing && m_pImpl->isEntity()) kvdbForgetEntLast(database);
  unmarkOwnersOnDisk(m_pImpl->ownerId());
  const bool hasHistory = databaseImpl->existingUndoFiler() || m_pImpl->isTransactionResident();
  const bool isFinal =
      erasing && !hasHistory && (databaseImpl->isDatabaseLoading() || !KvDbTransactImpl::isNameNeeded(this));
  if (isFinal && !m_pImpl->isAnnouncing() && m_pImpl->subErasePermanently()) m_pImpl->removeForGood(this);
  return eOk;
}

// Removes an erased object from the database, because nothing can unerase it.
void KvDbObjectImpl::removeForGood(KvDbObject* object) {
  const KvDbObjectPtr kept(object);
  object->downgradeOpen();
  if (!isDBRO() || !m_id.isErased()) return setWriteEnabled(true); // a reactor has unerased or removed it
  const KvDbObjectId id = m_id;
  becomeNew();
  nameXDataAppsFor(nullptr);
  id->erasePermanently();
  id->setFlags(0, kObjectSameOnDisk);
}

// --- replacing the object of an id

namespace {

void notifyModel(KvGsCache* node, const KvDbObject* object, KvDbStub* owner) {
  if (KvGsModel* model = node ? node->model() : nullptr) model->onModified(object, owner);
}

// Attributes, vertices, what an application's entity owns, and the extension dictionary. Records and entries are none.
KvDbObjectIdArray partsOf(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (impl->isEntity() || kvdbContainerOf(impl)) return kvdbOwnedIds(object);
  return {object->extensionDictionary()};
}

bool hasParts(KvDbObject* object, bool countsExtension) {
  const KvDbObjectId extension = object->extensionDictionary();
  const KvDbObjectIdArray parts = partsOf(object);
  return std::any_of(parts.begin(), parts.end(),
                     [&](const KvDbObjectId& id) { return !id.isNull() && (countsExtension || id != extension); });
}

} // namespace

void KvDbObject::handOverTo(KvDbObject* newObject, bool keepXData, bool keepExtDict) {
  const KvDbDatabasePtr kept(m_pImpl->database());
  if (!isUndoing()) kvdbCheckHandOver(this, newObject);
  // Somebody may refuse to have the parts erased that the new object does not take over.
  const bool losesParts = !isUndoing() && isDBRO() && (kvdbContainerOf(m_pImpl) || hasParts(this, !keepExtDict));
  kvdbUnlessRefused(losesParts ? kept.get() : nullptr, [&] {
    KvDbObjectImpl::handOverTo(this, newObject, keepXData, keepExtDict,
                               !isUndoing()); // during undo, the owned objects have records of their own
  });
  if (KvGsCache* node = std::exchange(m_pImpl->m_pGsNode, nullptr)) {
    newObject->m_pImpl->m_pGsNode = node;
    notifyModel(node, newObject, newObject->m_pImpl->ownerId());
  }
}

void KvDbObjectImpl::handOverTo(KvDbObject* oldObject, KvDbObject* newObject, bool keepXData, bool keepExtDict,
                                bool updateOwnedIds) {
  KvDbObjectImpl* oldImpl = oldObject->m_pImpl;
  KvDbObjectImpl* newImpl = newObject->m_pImpl;
  const auto checkPair = [&] {
    if (oldImpl->isDBRO() && !newImpl->isDBRO()) return;
    KV_REFUSE();
    throw KvError(eBadPairing);
  };
  checkPair();
  const KvDbDatabasePtr database(oldImpl->database());
  KvObjectContainer *oldList = kvdbContainerOf(oldImpl), *newList = kvdbContainerOf(newImpl);
  if (newList) newList->checkJoining(database);
  kvDbTrackClass(database, newObject);
  const KvDbObjectPtr keepOld(oldObject);
  oldImpl->beforeHandOver(newObject);
  announceChange(oldObject);
  checkPair(); // reactors may have done it themselves
  wrHandOverUndo(oldObject);
  oldObject->subHandOverTo(newObject);
  checkPair();
  const KvDbObjectIdArray parts = updateOwnedIds ? partsOf(oldObject) : KvDbObjectIdArray();
  if (updateOwnedIds) updateOwnedObjects(oldObject, KvDbObjectId());

  newImpl->setExtra(&Extras::persistentReactors, oldImpl->takeExtra(&Extras::persistentReactors));
  newImpl->setExtra(&Extras::transientReactors, oldImpl->takeExtra(&Extras::transientReactors));
  const KvDbObjectId id = oldImpl->m_id;
  newImpl->m_id = id;
  newImpl->setDatabase(database);
  oldImpl->m_id.setNull();
  id->setObject(newObject);
  KvDbSymbolTableImpl::idTakenOver(id, oldObject, newObject);

  newImpl->setNewObject(oldImpl->isNewObject());
  newImpl->setUndoing(oldImpl->isUndoing());
  newImpl->setErasedAtOpening(oldImpl->isErasedAtOpening());
  {
    const KvDbUndoRecordingOff off(newObject); // the record of the old object is sufficient
    newObject->assertWriteEnabled(false, true);
  }
  newImpl->m_transSavedIn = std::exchange(oldImpl->m_transSavedIn, 0);
  newImpl->m_transModifiedIn = std::exchange(oldImpl->m_transModifiedIn, 0);
  oldImpl->setNewObject(true);
  oldImpl->setTransactionResident(false);
  KvDbStub* dictionary = oldImpl->takeExtra(&Extras::extDictionary);
  if (keepExtDict && dictionary)
    newImpl->setExtra(&Extras::extDictionary, dictionary);
  else if (newImpl->hasExtras())
    newImpl->joinWithExtension();
  if (keepXData)
    newImpl->m_pXData = std::move(oldImpl->m_pXData);
  else
    newImpl->nameXDataAppsFor(newImpl->database());
  oldImpl->nameXDataAppsFor(nullptr);
  if (newList) newList->makeDBROList();
  newImpl->replaceIdsOfFormerDrawings();
  if (!updateOwnedIds) return;
  updateOwnedObjects(newObject, id);
  if (oldList) oldList->forgetOwned();
  makeDBROFieldDictionary(newObject);
  newImpl->extensionAttached(newObject);
  for (const KvDbObjectId& part : parts)
    if (!part.isErased() && part->ownerId().isNull()) // the new object does not own it, too
      kvThrowIfFailed(kvdbOpenDespiteLock(part)->erase());
}

// --- exchanging ids

static KvDbObjectPtr openToSwap(const KvDbObject* object, const KvDbObjectId& otherId) {
  KvDbObjectPtr other;
  if (otherId.openObject(other, KvDb::kForWrite, true) != eOk || !object->isDBRO() || !other->isDBRO()) {
    KV_REFUSE();
    throw KvError(eNoDatabase);
  }
  if (object->database() != other->database()) throw KvError(eDifferentDatabase);
  return other;
}

void KvDbObject::swapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) {
  const KvDbDatabasePtr database(m_pImpl->database());
  KvDbObjectPtr other = openToSwap(this, otherId);
  if (other == this) return;
  if (!isUndoing()) {
    kvdbCheckSwap(this, other);
    kvdbCheckSwap(other, this);
  }
  KvDbObjectImpl::announceChange(this);
  subSwapIdWith(otherId, swapXData, swapExtDict);
  if (!isDBRO() || other->m_pImpl->m_id != otherId) other = openToSwap(this, otherId); // reactors have changed the ids
  if (other == this) return;

  const KvDbObjectPtr kept(this);
  KvDbTransactImpl* databaseImpl = KvDbTransactImpl::getImpl(database);
  // while it still has its old id
  if (KvDbUndoFilerImpl* existing = databaseImpl->existingUndoFiler()) existing->commitDiff(other);
  KvDbObjectImpl::wrSwapUndo(this, otherId, swapXData, swapExtDict);
  other->assertWriteEnabled(false, false);
  databaseImpl->join(other, other->isModified());
  other->m_pImpl->setModified(true);
  KvDbObjectImpl::exchangeIds(this, other, swapXData, swapExtDict);
  for (KvDbObject* object : {this, other.get()})
    object->m_pImpl->setTransSavedIn(-1); // their images were recorded under the other id
  if (databaseImpl->numActiveTransactions() > 0) KvDbDatabaseReactors::fire_objectIdSwapped(this, other, database);
}

void KvDbObjectImpl::exchangeIds(KvDbObject* a, KvDbObject* b, bool swapXData, bool swapExtDict) {
  const KvDbObjectPtr keptA(a), keptB(b); // keep them alive while neither stub refers to them
  KvDbObjectImpl *implA = a->m_pImpl, *implB = b->m_pImpl;
  if (swapXData) std::swap(implA->m_pXData, implB->m_pXData);
  if (swapExtDict) std::swap(implA->ownExtras().extDictionary, implB->ownExtras().extDictionary);
  KvDbStub *oldOwnerA = implA->ownerId(), *oldOwnerB = implB->ownerId();
  std::swap(implA->m_id, implB->m_id);
  implA->m_id->setObject(a);
  implB->m_id->setObject(b);
  const KvUInt32 unrecorded = implA->m_id->flags(kUnrecorded) | implB->m_id->flags(kUnrecorded);
  for (KvDbStub* id : {implA->m_id, implB->m_id}) id->setFlags(unrecorded, kUnrecorded);
  KvDbSymbolTableImpl::idTakenOver(implA->m_id, b, a);
  KvDbSymbolTableImpl::idTakenOver(implB->m_id, a, b);
  for (KvDbObject* object : {a, b}) // during undo, the owned objects have records of their own
    if (!implA->isUndoing() && !object->m_pImpl->isKvDbObjectIdsInFlux())
      updateOwnedObjects(object, object->m_pImpl->m_id);
  exchangeGraphics(a, b, oldOwnerA, oldOwnerB);
  if (swapExtDict)
    for (KvDbObject* object : {a, b}) object->m_pImpl->extensionAttached(object);
}

// Exchanges the nodes if both belong to one model. Otherwise each model removes the old object and adds the new one.
void KvDbObjectImpl::exchangeGraphics(KvDbObject* a, KvDbObject* b, KvDbStub* oldOwnerA, KvDbStub* oldOwnerB) {
  KvGsCache *&nodeA = a->m_pImpl->m_pGsNode, *&nodeB = b->m_pImpl->m_pGsNode;
  if (nodeA == nodeB) return;
  const KvSmartPtr<KvGsModel> modelA(nodeA ? nodeA->model() : nullptr), modelB(nodeB ? nodeB->model() : nullptr);
  if (modelA == modelB) {
    std::swap(nodeA, nodeB);
    return;
  }
  if (modelA) modelA->onErased(a, oldOwnerA);
  if (modelB) modelB->onErased(b, oldOwnerB);
  for (KvGsCache** node : {&nodeA, &nodeB})
    if (KvGsCache* taken = std::exchange(*node, nullptr)) taken->drawableGone();
  if (modelA) modelA->onAdded(b, static_cast<KvDbStub*>(b->m_pImpl->ownerId()));
  if (modelB) modelB->onAdded(a, static_cast<KvDbStub*>(a->m_pImpl->ownerId()));
}
