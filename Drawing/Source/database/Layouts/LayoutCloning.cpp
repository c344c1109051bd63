// Copying layouts.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbIdMappingImpl.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayoutImpl.h"
#include "DbLayoutManagerImpl.h"

// Puts a copied layout into its new owner. Anything other than a dictionary is left to the base
// class.
void KvDbLayout::appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) {
  const KvDbDictionaryPtr layouts = KvDbDictionary::cast(owner);
  if (layouts.isNull()) return KvDbObject::appendToOwner(pair, owner, idMap);
  const KvDbLayoutPtr original = pair.key().safeOpenObject();
  // If the block was not copied along, the copy would still refer to the block of the original,
  // and two layouts would share one block.
  if (!kvdbPairOf(idMap, original->getBlockTableRecordId()).isCloned()) setBlockTableRecordId(KvDbObjectId());
  // The new owner can be the same dictionary, as in copyLayoutWithin, so the old link is removed
  // before the copy is added, not after.
  removePersistentReactor(original->ownerId());
  kvdbAddLayoutToDictionary(this, layouts);
  // the whole dictionary is being copied, so tabs keep their order
  if (layouts->isKvDbObjectIdsInFlux()) setTabOrder(original->getTabOrder());
}

namespace {

// Call this before the copy is added to the dictionary. Returns the id of the copy.
KvDbObjectId nameCopiedLayout(const KvDbIdMapping& idMap, const KvDbLayout* original, const KvString& name) {
  // The mapping must already hold the copy, so the layout has to be cloned before this is called.
  const KvDbLayoutPtr copy = kvdbPairOf(idMap, original->objectId()).value().safeOpenObject(KvDb::kForWrite);
  copy->setLayoutName(name);
  return copy->objectId();
}

// The first two clone calls defer the translation of references. The last one has no objects of
// its own and translates for both, so that the copied layout refers to the copied block. The name
// is set in between, while nameCopiedLayout may still be called.
KvDbObjectId copyLayoutWithin(KvDbDatabase* database, const KvDbLayout* original, const KvString& name) {
  const KvDbIdMappingPtr idMap = KvDbIdMapping::createObject();
  try {
    database->deepCloneObjects({original->getBlockTableRecordId()}, database->getBlockTableId(), *idMap, true);
    database->deepCloneObjects({original->objectId()}, original->ownerId(), *idMap, true);
    const KvDbObjectId copy = nameCopiedLayout(*idMap, original, name);
    database->deepCloneObjects({}, original->ownerId(), *idMap);
    return copy;
  } catch (...) {
    // Ends the started clone operation before the error goes on to tryCopyLayout, which turns it
    // into a null id.
    database->abortDeepClone(*idMap);
    throw;
  }
}

// In another database, the block is inserted first, and the layout is then cloned with the same
// mapping, which lets its reference to the block be matched with the inserted copy.
KvDbObjectId copyLayoutInto(KvDbDatabase* database, const KvDbLayout* original, const KvString& name) {
  const KvDbBlockTableRecordPtr block = original->getBlockTableRecordId().safeOpenObject();
  KvDbObjectId copy;
  kvdbInsertAsNamedBlock(database, block->getName(), block->objectId(), [&](KvDbIdMapping& idMap) {
    kvdbWblockCloneIntoOwner(original->objectId(), idMap, database->getLayoutDictionaryId(true));
    copy = nameCopiedLayout(idMap, original, name);
    // The link from the block back to its layout is set here, once the id of the copied layout is
    // known.
    KvDbBlockTableRecordPtr(kvdbPairOf(idMap, block->objectId()).value().safeOpenObject(KvDb::kForWrite))
        ->setLayoutId(copy);
  });
  return copy;
}

KvDbObjectId tryCopyLayout(KvDbDatabase* database, const KvDbLayout* original, const KvString& name, int tabOrder) {
  // An invalid name or one already in use is refused before the transaction starts, so nothing has
  // to be reverted.
  if (!KvDbLayoutImpl::isValidLayoutName(name) || !database->findLayoutNamed(name).isNull()) return KvDbObjectId();
  try {
    KvDbAtomicChange transaction(database);
    KvDbObjectId copy;
    transaction.attempt([&] {
      copy = (original->database() == database ? copyLayoutWithin : copyLayoutInto)(database, original, name);
      // Zero means that the caller asks for no particular tab position.
      if (tabOrder != 0) KvDbLayoutPtr(copy.safeOpenObject(KvDb::kForWrite))->setTabOrder(tabOrder);
    });
    // Set by the callback of end, so the result depends on whether the transaction ended, not on
    // whether an error occurred around it.
    bool hasEnded = false;
    KvFirstException late; // if a reactor throws after the transaction has ended, the copy stays
    late.attempt([&] { transaction.end([&] { hasEnded = true; }); });
    return hasEnded ? copy : KvDbObjectId();
  } catch (...) {
    return KvDbObjectId();
  }
}

} // namespace

KvDbObjectId KvDbLayoutManager::cloneLayout(KvDbDatabase* database, const KvDbLayout* original, const KvString& name,
                                            int tabOrder) {
  if (!original || !database) return KvDbObjectId();
  // Reactors run application code during the copy, so the database is held until the end.
  const KvDbDatabasePtr kept(database);
  // Taken before the first event, so that the later events report the same name and id even if a
  // reactor changes the original.
  const KvString originalName = original->getLayoutName();
  const KvDbObjectId originalId = original->objectId();
  KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutToBeCopied, originalName, originalId);
  const KvDbObjectId copy = tryCopyLayout(database, original, name, tabOrder);
  // Covers the null id of a failed copy as well as a copy that has been erased by the time the
  // transaction has ended.
  if (copy.isErased())
    KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::abortLayoutCopied, originalName, originalId);
  else
    KvDbLayoutManagerImpl::fire(database, &KvDbLayoutManagerReactor::layoutCopied, originalName, originalId,
                                KvDbLayoutPtr(copy.safeOpenObject())->getLayoutName(), copy);
  return copy;
}
