// After cloning and before the translation of ids: each copy is added to its owner or dropped.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Classes/UnreadData.h"
#include "CloneSteps.h"
#include "ClonedSheets.h"
#include "DbDictionary.h"
#include "DbIdMappingImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbXlateFilerImpl.h"
#include "Entities/DbEntityImpl.h"
#include "ResBuf.h"
#include "XData/XDataBase.h"
#include <algorithm>
#include <deque>
#include <iterator>
#include <unordered_set>

// --- existing names

void kvdbUseExistingInstead(const KvDbObjectId& existing, KvDbIdPair& pair, KvDbIdMapping& idMap) {
  pair.setValue(existing);
  pair.setCloned(false);
  idMap.assign(pair);
}

// The existing object performs the swap, because undo does not cover copies before their translation.
void kvdbReplaceExisting(const KvDbObjectId& existing, KvDbObject* copy, KvDbIdPair& pair, KvDbIdMapping& idMap) {
  const KvDbObjectPtr former = existing.safeOpenObject(KvDb::kForWrite);
  // The existing object may itself be a copy from this operation.
  if (former->isKvDbObjectIdsInFlux()) return kvdbUseExistingInstead(existing, pair, idMap);
  for (const KvDbObjectId& watcher : former->getPersistentReactors()) {
    copy->addPersistentReactor(watcher);
    former->removePersistentReactor(watcher);
  }
  copy->objectId()->setOwnerId(KvDbObjectId());
  former->swapIdWith(copy->objectId());
  pair.setValue(existing);
  idMap.assign(pair);
}

// --- changes

KvDbObjectPtr kvdbOpenDespiteLock(const KvDbObjectId& id) {
  return id.objectClass()->isDerivedFrom(KvDbEntity::desc()) ? KvDbObjectPtr(KvDbEntityImpl::openDespiteLock(id))
                                                             : id.safeOpenObject(KvDb::kForWrite);
}

void kvdbDiscardCopy(const KvDbObjectId& id) {
  const KvRxObjectPtr kept(id->getObjectPtr()); // without this reference the id could not be released
  id->setOwnerId(KvDbObjectId());
  id->erasePermanently();
}

void kvdbEraseReplaced(const KvDbObjectIdArray& ids) {
  for (const KvDbObjectId& id : ids) {
    if (id.isErased()) continue;
    const KvDbObjectPtr object = kvdbOpenDespiteLock(id);
    if (const KvResult refused = object->erase(); refused != eOk)
      throw KvError_WithId(refused, id, object->isA()->name());
  }
}

// --- owners

namespace {

KvString classNameOf(const KvDbObject* object) {
  const KvRxClass* represented = kvdbRepresentedClass(object);
  return represented ? represented->name() : object->isA()->name();
}

class OwnerFixer {
public:
  OwnerFixer(KvDbIdMapping& idMap, std::vector<KvDbReplaced>& replaced) : m_idMap(idMap), m_replaced(replaced) {}

  void run(std::vector<KvDbObjectPtr>& dropped) {
    collectCopies();
    for (const Copy& copy : m_copies) settleWithOwners(copy.original);
    for (size_t i = 0; i < m_reassigned.size(); ++i) settle(KvDbObjectId(m_reassigned[i]));
    if (!m_hasDropped) return;
    for (const Copy& copy : m_copies)
      if (const KvDbIdPair pair = kvdbPairOf(m_idMap, copy.original);
          !pair.isCloned() || pair.value() != copy.object->objectId())
        dropped.push_back(copy.object);
  }

private:
  struct Copy {
    KvDbObjectId original;
    KvDbObjectPtr object;
    KvUInt64 handle;
  };

  // Sorts the copies by age. They are in that order already, except for a few that were queued early, so only these are
  // sorted.
  void collectCopies() {
    std::vector<Copy> early;
    kvdbForEachPair(m_idMap, [&](const KvDbIdPair& pair) {
      if (!pair.isCloned()) return;
      KvDbObjectPtr object = pair.value().safeOpenObject();
      if (!object->isKvDbObjectIdsInFlux()) return;
      const KvUInt64 handle = pair.value().getHandle();
      for (; !m_copies.empty() && m_copies.back().handle > handle; m_copies.pop_back())
        early.push_back(std::move(m_copies.back()));
      m_copies.push_back({pair.key(), std::move(object), handle});
    });
    const auto isOlder = [](const Copy& a, const Copy& b) { return a.handle < b.handle; };
    std::sort(early.begin(), early.end(), isOlder);
    std::move(early.begin(), early.end(), std::back_inserter(m_copies));
    std::inplace_merge(m_copies.begin(), m_copies.end() - std::ssize(early), m_copies.end(), isOlder);
  }

  // Owners first: an owner may be replaced by an existing object, which then gets the copy.
  void settleWithOwners(const KvDbObjectId& original) {
    m_chain.clear();
    for (KvDbObjectId id = original->ownerId(); kvdbPairOf(m_idMap, id).isCloned() && m_metOwners.insert(id).second;)
      id = m_chain.emplace_back(id)->ownerId();
    for (size_t i = m_chain.size(); i-- > 0;) settle(m_chain[i]);
    settle(original);
  }

  KvDbObjectId ownerFor(const KvDbIdPair& pair) const {
    const KvDbObjectId named = pair.value()->ownerId();
    const bool isThere = !named.isNull() && named.database() == m_idMap.destDb();
    if (isThere && pair.isPrimary()) return named;
    const KvDbObjectId counterpart = named.isNull() ? named : kvdbPairOf(m_idMap, named).value();
    if (!counterpart.isNull() && counterpart.database() != m_idMap.destDb()) throw KvError(eInvalidOwner);
    return counterpart.isNull() && isThere ? named : counterpart;
  }

  void settle(const KvDbObjectId& original) {
    KvDbIdPair pair = kvdbPairOf(m_idMap, original);
    if (!pair.isCloned() || pair.isOwnerXlated()) return;
    const KvDbObjectId id = pair.value(), owner = ownerFor(pair);
    const KvDbObjectPtr copy = id.safeOpenObject(KvDb::kForWrite);
    if (!copy->isKvDbObjectIdsInFlux()) return;
    const bool isOfExisting = !owner.isNull() && belongsToExisting(pair);
    if (owner.isNull() || isOfExisting)
      pair.setValue(counterpartWithin(owner, original));
    else
      copy->appendToOwner(pair, owner.safeOpenObject(KvDb::kForWrite), m_idMap);
    const bool hasPlace = pair.value() == copy->objectId();
    if (hasPlace && pair.value() != id) m_replaced.push_back({id.safeOpenObject(), pair.value()});
    pair.setCloned(hasPlace);
    pair.setOwnerXlated(true);
    m_idMap.assign(pair);
    if (!hasPlace) dropOwned(pair, !isOfExisting);
  }

  // Drops what the dropped copy owns. If an existing dictionary is used in its place, that gets the entries instead,
  // unless it contains the data of another object.
  void dropOwned(const KvDbIdPair& dropped, bool mayAddEntries) {
    m_hasDropped = true;
    const KvDbObjectPtr original = dropped.key().safeOpenObject(KvDb::kForRead, true);
    const bool merges = mayAddEntries && m_idMap.origDb() != m_idMap.destDb() &&
                        dropped.value().objectClass()->isDerivedFrom(KvDbDictionary::desc());
    const KvDbDictionaryPtr dictionary = merges ? KvDbDictionary::cast(original) : nullptr;
    KvDbObjectIdArray owned = kvdbOwnedIds(original);
    for (KvUInt32 i = 0; i < owned.size(); ++i) {
      KvDbIdPair pair(owned[i]);
      if (!m_idMap.lookup(pair) || !pair.isOwnerXlated() || !m_gone.insert(pair.key()).second) continue;
      if (pair.isCloned() && !dictionary.isNull() && dictionary->has(pair.key())) {
        pair.setOwnerXlated(false);
        m_idMap.assign(pair);
        m_reassigned.push_back(pair.key());
        continue;
      }
      if (pair.isCloned()) useDataOfExisting(pair);
      owned.append(kvdbOwnedIds(pair.key().safeOpenObject(KvDb::kForRead, true)));
    }
  }

  // --- data that applications keep in the extension dictionary of an object. Existing objects keep theirs as they are;
  // what refers to the data of the original gets the entry with the same key and class.

  void useDataOfExisting(KvDbIdPair pair) {
    const KvDbObjectId counterpart = counterpartWithin(kvdbPairOf(m_idMap, pair.key()->ownerId()).value(), pair.key());
    if (counterpart.isNull())
      m_idMap.remove(pair.key());
    else
      kvdbUseExistingInstead(counterpart, pair, m_idMap);
  }

  bool belongsToExisting(const KvDbIdPair& pair) const {
    if (m_idMap.origDb() == m_idMap.destDb() || pair.isPrimary()) return false;
    if (isExtensionOf(pair.key()->ownerId(), pair.key())) return true; // otherwise it would be copied with its owner
    constexpr int kDeepest = 1000;                                     // ownership in damaged files can be cyclic
    KvDbObjectId id = pair.key()->ownerId();
    for (int depth = 0; depth < kDeepest && id.objectClass()->isDerivedFrom(KvDbDictionary::desc()); ++depth) {
      const KvDbObjectId holder = id->ownerId();
      if (isExtensionOf(holder, id)) {
        const KvDbIdPair present = kvdbPairOf(m_idMap, holder);
        return !present.isCloned() && !present.value().isNull();
      }
      if (const KvDbIdPair merged = kvdbPairOf(m_idMap, id);
          !merged.isCloned() && !merged.value().isNull() && !m_gone.contains(id))
        return false; // the caller has paired it, as the one of the layer states, so that it gets the entries
      id = holder;
    }
    return false;
  }

  static bool isExtensionOf(const KvDbObjectId& holder, const KvDbObjectId& id) {
    const KvDbObjectPtr object = holder.openObject(KvDb::kForRead, true);
    return !object.isNull() && object->extensionDictionary() == id;
  }

  // What `existing` has in the place of `id`, which the original of `existing` owns. Null if there is none.
  KvDbObjectId counterpartWithin(const KvDbObjectId& existing, const KvDbObjectId& id) const {
    const KvDbObjectPtr present = existing.openObject(), original = id.openObject(KvDb::kForRead, true);
    if (present.isNull() || original.isNull()) return KvDbObjectId();
    KvDbObjectId found;
    if (const KvDbObjectId formerOwner = id->ownerId(); isExtensionOf(formerOwner, id))
      found = present->extensionDictionary();
    else if (const auto from = KvDbDictionary::cast(formerOwner.openObject(KvDb::kForRead, true)),
             to = KvDbDictionary::cast(present);
             !from.isNull() && !to.isNull())
      found = to->getAt(from->nameAt(id));
    if (found.database() != m_idMap.destDb()) found = kvdbPairOf(m_idMap, found).value(); // it is a new copy itself
    const KvDbObjectPtr object = found.openObject();
    return !object.isNull() && classNameOf(object) == classNameOf(original) ? found : KvDbObjectId();
  }

  KvDbIdMapping& m_idMap;
  std::vector<KvDbReplaced>& m_replaced;
  std::deque<Copy> m_copies;
  std::vector<KvDbObjectId> m_chain, m_reassigned;
  std::unordered_set<KvDbStub*> m_metOwners, m_gone; // ownership in damaged files can be cyclic
  bool m_hasDropped = false;
};

// Under such names, drawings store properties of the record itself, as "AcDb..." or "ADSK_...". All others have been
// chosen by applications.
bool isOfDefinition(const KvString& key) {
  return key.left(4).iCompare(L"ACAD") == 0 || key.left(5) == L"ADSK_" ||
         (key.getLength() > 2 && key.left(2) == L"Ac" && key[2] >= L'A' && key[2] <= L'Z');
}

void keepXData(KvDbObject* former, KvDbObject* present) {
  KvDbXData* data = KvDbSystemInternals::getImpl(former)->xDataBytes();
  KvDbXData::Item item;
  for (KvUInt32 pos = 0; data && data->nextItem(pos, item);) {
    const KvString app = item.getAppName();
    if (isOfDefinition(app) || present->hasXData(app)) continue;
    present->assertWriteEnabled(true, true);
    try {
      KvDbSystemInternals::getImpl(present)->setXData(former->xData(app), false, 0xFFFF, false, false);
    } catch (const KvError& error) {
      if (error.code() != eBadTypedData) throw; // damaged data are not kept
    }
  }
}

void keepDictionaryEntries(const KvDbObject* former, KvDbObject* present) {
  const KvDbDictionaryPtr entries = KvDbDictionary::cast(former->extensionDictionary().openObject(KvDb::kForWrite));
  if (entries.isNull() || entries->ownerId() != former->objectId()) return;
  std::vector<std::pair<KvString, KvDbObjectPtr>> attached;
  for (const KvDbDictionaryIterator& entry : *entries)
    if (const KvDbObjectPtr object = entry.objectId().openObject(KvDb::kForWrite);
        !object.isNull() && !isOfDefinition(entry.name()))
      attached.emplace_back(entry.name(), object);
  if (attached.empty()) return;
  present->createExtensionDictionary();
  const KvDbDictionaryPtr dictionary = present->extensionDictionary().safeOpenObject(KvDb::kForWrite);
  for (const auto& [key, object] : attached) {
    if (dictionary->has(key)) continue;
    entries->remove(object->objectId());
    dictionary->setAt(key, object);
  }
}

void retire(const KvDbReplaced& replaced) {
  const KvDbObjectId formerId = replaced.former->objectId();
  if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(replaced.id.openObject()); !block.isNull()) {
    const KvDbObjectIdArray entities = kvdbEntityIds(formerId);
    kvdbRemapReferences(block, entities);
    if (const KvDbBlockTableRecordPtr former = formerId.safeOpenObject(KvDb::kForWrite); !former->xrefDatabase()) {
      KvDbBlockTableRecordImpl::clearEntities(former); // else proxies may refuse to be erased
      kvdbEraseReplaced(entities);
    }
  }
  // A proxy may refuse to be erased, unless it has an owner that does not list it.
  if (replaced.former->isAProxy()) formerId->setOwnerId(replaced.id->ownerId());
  kvdbEraseReplaced({formerId});
}

} // namespace

void kvdbFixClonedOwnerIds(KvDbIdMapping& idMap, std::vector<KvDbObjectPtr>& dropped,
                           std::vector<KvDbReplaced>& replaced) {
  OwnerFixer(idMap, replaced).run(dropped);
}

void kvdbTranslateClonedIds(KvDbIdMapping& idMap) {
  std::vector<KvDbObjectPtr> dropped;
  std::vector<KvDbReplaced> replaced;
  kvdbFixClonedOwnerIds(idMap, dropped, replaced);
  for (const KvDbObjectPtr& copy : dropped)
    if (copy->isDBRO()) kvdbDiscardCopy(copy->objectId()); // in damaged drawings, one copy can stand for two objects
  KvClonedSheets sheets(idMap);
  sheets.pairFrozenLayers();
  KvStaticRxObject<KvDbXlateFilerImpl>().translateClonedObjects(idMap);
  sheets.copyLayerOverrides();
  sheets.giveMissingBlocks();
  sheets.keepViewportsFloating();
  const bool isXrefLoad = idMap.deepCloneContext() == KvDb::kDcSymTableMerge && !idMap.insertingXrefBlockId().isNull();
  for (const KvDbReplaced& each : replaced) {
    if (isXrefLoad) { // this replaces the definitions of records, but not what the host drawing has attached to them
      const KvDbObjectPtr present = each.id.safeOpenObject(KvDb::kForWrite);
      keepXData(each.former, present);
      keepDictionaryEntries(each.former, present);
    }
    retire(each);
  }
}
