/*
 * Adds, copies, erases and visits the entities that an owner lists, and handles the sequence end
 * that follows attributes or vertices. Additions check first and insert afterwards, so a refused
 * entity changes nothing. The list of an old file may still be incomplete, so adding and searching
 * call verifyContent before they use the entries. Entities can also exist without ids, and
 * iteration then takes a different path. The sequence end is kept apart from the entries, and the
 * overrides add it at the end of a walk.
 */
#include "EntityContainer.h"

#include "DbDatabase.h"
#include "IdListIterator.h"
#include "Objects/ReferenceCheck.h"
#include "Undo/DbTransactImpl.h"
#include <algorithm>

KvObjectContainer* kvdbContainerOf(KvDbObjectImpl* impl) { return impl->entContainer(); }

void KvEntityContainer::forgetOwned() {
  clearAc15List();
  KvObjectContainer::forgetOwned();
}

// --- adding

void KvEntityContainer::checkEntity(const KvDbEntity* entity) const {
  if (!entity) throw KvError(eNullObject);
  if (!isValidSubentityClass(entity->isA())) throw KvError(eWrongObjectType);
  checkObject(entity);
}

KvDbObjectId KvEntityContainer::append(KvDbEntity* entity) {
  verifyContent();
  checkEntity(entity);
  return insertObject(SIZE_MAX, entity);
}

size_t KvEntityContainer::indexAfter(const KvDbEntity* after) const {
  if (!after) return 0;
  // Both must be in a database or both outside; the error tells on which side `after` is.
  if (after->isDBRO() != isDBROObject()) throw KvError(isDBROObject() ? eNotInDatabase : eAlreadyInDb);
  const long index = indexOf(after);
  return index < 0 ? numEntries() : static_cast<size_t>(index) + 1;
}

KvDbObjectId KvEntityContainer::insertAt(const KvDbEntity* after, KvDbEntity* entity) {
  return insertAt(after, KvArray<KvDbEntityPtr>{entity});
}

KvDbObjectId KvEntityContainer::insertAt(const KvDbEntity* after, const KvArray<KvDbEntityPtr>& entities) {
  verifyContent();
  size_t index = indexAfter(after);
  // All entities are checked before the first is inserted, so one bad entity leaves the list
  // unchanged.
  for (const KvDbEntityPtr& entity : entities) checkEntity(entity);
  KvDbObjectId last;
  for (const KvDbEntityPtr& entity : entities) {
    const KvUInt32 before = numEntries();
    last = insertObject(index, entity.get());
    // An entity that is already listed keeps its place and adds nothing. From index 3 with X new,
    // Y listed and Z new, X goes to 3, the index becomes 4 and stays so after Y, and Z goes to 4.
    index += numEntries() - before;
  }
  return last;
}

KvArray<KvDbEntityPtr> KvEntityContainer::cloneUnerased() const {
  KvArray<KvDbEntityPtr> clones;
  forEachUnerased([&](const KvDbEntity* entity) {
    if (const KvDbEntityPtr clone = KvDbEntity::cast(entity->clone()); !clone.isNull()) clones.append(clone);
  });
  return clones;
}

void KvEntityContainer::copyFrom(const KvEntityContainer* source) {
  if (!source || source == this) return;
  // The clones are made before the clearing, so an error during cloning leaves the present entries
  // in place.
  const KvArray<KvDbEntityPtr> clones = source->cloneUnerased();
  clearAc15List();
  clearEntityList();
  insertAt(nullptr, clones);
}

void KvEntityContainer::replaceByCopiesOf(const KvEntityContainer* source) {
  if (!isDBROObject()) return copyFrom(source);
  const KvArray<KvDbEntityPtr> clones = source->cloneUnerased();
  eraseEntities();
  for (const KvDbEntityPtr& clone : clones) append(clone);
}

void KvEntityContainer::eraseEntities() {
  for (const KvDbObjectId id : unerasedIds())
    if (!isPartOfOriginal(id)) kvThrowIfFailed(KvDbEntityImpl::openDespiteLock(id)->erase());
}

void KvEntityContainer::setIdsFrom(const KvEntityContainer* source) {
  if (!source) return;
  Entries ids = source->unerasedIds();
  clearAc15List();
  assign(std::move(ids));
}

// --- iteration

KvObjectContainer::Entries KvEntityContainer::unerasedIds() const {
  verifyContent();
  Entries ids;
  ids.reserve(entries().size());
  std::copy_if(entries().begin(), entries().end(), std::back_inserter(ids),
               [](KvDbStub* entry) { return !KvDbObjectId(entry).isErased(); });
  return ids;
}

KvDbObjectIteratorPtr KvEntityContainer::newIterator(bool atBeginning, bool skipErased) const {
  using Iterator = KvRxObjectImpl<KvDbObjectIteratorImpl, KvDbObjectIterator>;
  KvDbObjectIteratorPtr it;
  // Objects without ids are iterated directly. The next two cases give the iterator a copy of the
  // ids, which later changes of the list do not affect; the last one gives it the container
  // itself.
  if (!isDBROContent())
    it = kvdbNewFreeEntitiesIterator(freeObjects());
  else if (!isDBROObject())
    it = Iterator::createObject(nullptr, std::make_shared<const Entries>(entries()));
  else if (!isFullyLoaded())
    it = Iterator::createObject(dbObjectImpl()->getObject(), std::make_shared<const Entries>(linkedIds()));
  else
    it = Iterator::createObject(dbObjectImpl()->getObject(), static_cast<const KvObjectContainer*>(this));
  it->start(atBeginning, skipErased);
  return it;
}

KvDbObjectId KvEntityContainer::firstSubEntId() const {
  if (!isFullyLoaded()) return m_firstAc15Id;
  const size_t first = nextLive(0, true);
  return isDBROObject() && first < entries().size() ? entries()[first] : nullptr;
}

KvDbEntityPtr KvEntityContainer::openIfOwned(const KvDbObjectId& id) const {
  const KvDbEntityPtr entity = KvDbEntity::cast(kvdbOpenUnlessErased(id));
  const bool isOwned = !entity.isNull() && entity->ownerId() == dbObjectImpl()->objectId();
  return isOwned ? entity : nullptr;
}

bool KvEntityContainer::isValidEntry(KvDbStub* entry) const {
  const KvDbEntityPtr entity = isLive(entry) ? openIfOwned(entry) : nullptr;
  return !entity.isNull() && isValidSubentityClass(entity->isA());
}

KvDbObjectId KvEntityContainer::entNext(const KvDbObjectId& id) const {
  if (!isDBROContent()) throw KvError(eNotImplemented);
  verifyContent();
  const long index = indexOf(id);
  if (index < 0 && !id.isNull()) return KvDbObjectId();
  // The search begins behind the given entity: index 4 leads to 5, a null id to 0. Entries of
  // another owner or a wrong class are then passed over.
  const long start = static_cast<long>(nextLive(static_cast<size_t>(index + 1), true)); // the index of a null id is -1
  const auto next =
      std::find_if(entries().begin() + start, entries().end(), [this](KvDbStub* entry) { return isValidEntry(entry); });
  return next == entries().end() ? nullptr : *next;
}

void KvEntityContainer::forEachUnerased(const std::function<void(KvDbEntity*)>& visit) const {
  verifyContent();
  const KvRxClass* accepted = nullptr; // avoids checking the class again for consecutive entities of one class
  for (const KvDbEntityPtr entity : KvDbEntityCollectionView(newIterator(), true, true)) {
    if (entity.isNull() || (entity->isA() != accepted && !isValidSubentityClass(entity->isA()))) continue;
    accepted = entity->isA();
    visit(entity);
  }
}

bool KvEntityContainer::isPartOfOriginal(const KvDbObjectId& part) const {
  // While ids are in flux, an owner other than this one shows that the copy still lists a part of
  // its original.
  return dbObjectImpl()->isKvDbObjectIdsInFlux() && !part.isNull() && part->ownerId() != dbObjectImpl()->objectId();
}

void KvEntityContainer::forEachEntity(const std::function<void(KvDbEntity*)>& change) {
  for (const KvDbObjectIteratorPtr it = newIterator(true, false); !it->done(); it->step(true, false)) {
    // Opened for read first, so that entities which are skipped are not opened for write here.
    // Those without ids are changed through the pointer that the iterator gives.
    KvDbEntityPtr entity = it->entity(KvDb::kForRead, true);
    if (entity.isNull() || !isValidSubentityClass(entity->isA()) || isPartOfOriginal(entity->objectId())) continue;
    if (isDBROContent()) entity = KvDbEntityImpl::openDespiteLock(it->objectId(), true);
    change(entity);
  }
}

// --- lists with a sequence end

bool kvdbHasStepChanged(const KvDbObject* object) {
  const KvDbUndoFilerImpl* undo = KvDbTransactImpl::getImpl(object->database())->dueUndoFiler();
  // Without an undo filer the answer is also true, and recvPropagateModify then calls
  // beginUndoRecord.
  return !undo || undo->isStepOpen();
}

KvDbSequenceEndPtr KvEntitySeqEndContainer::openSequenceEnd(KvDb::OpenMode mode) const {
  return KvDbSequenceEnd::cast(m_seqEndId.openObject(mode)); // in a damaged file the id can refer to any object
}

void KvEntitySeqEndContainer::addSeqEndIfNotPresent() {
  const KvDbObjectId ownerId = dbObjectImpl()->objectId();
  // An id that refers to anything but a sequence end counts as none and is replaced below.
  if (ownerId.isErased() || !openSequenceEnd(KvDb::kForRead).isNull()) return;
  const KvDbEntityPtr owner = ownerId.safeOpenObject();
  const KvDbSequenceEndPtr end = KvDbSequenceEnd::createObject();
  end->setPropertiesFrom(owner, false);
  m_seqEndId = owner->database()->addKvDbObject(end, ownerId);
}

KvDbObjectId KvEntitySeqEndContainer::entNext(const KvDbObjectId& id) const {
  // With the vertices A and B and the end E, null gives A, A gives B, B gives E and E gives null.
  // E is returned only if it is not erased and belongs to this owner.
  if (!id.isNull() && id == m_seqEndId) return KvDbObjectId();
  const KvDbObjectId next = KvEntityContainer::entNext(id);
  return next.isNull() && !openIfOwned(m_seqEndId).isNull() ? getSeqEndId() : next;
}

void KvEntitySeqEndContainer::forEachEntity(const std::function<void(KvDbEntity*)>& change) {
  KvEntityContainer::forEachEntity(change);
  forSequenceEnd(change);
}

void KvEntitySeqEndContainer::forSequenceEnd(const std::function<void(KvDbEntity*)>& change) const {
  // The kind is checked with a read before the object is opened for the change, since a damaged id
  // could name another object.
  if (!openSequenceEnd(KvDb::kForRead).isNull() && !isPartOfOriginal(m_seqEndId))
    change(KvDbEntityImpl::openDespiteLock(m_seqEndId));
}

void KvEntitySeqEndContainer::forgetOwned() {
  m_seqEndId.setNull();
  KvEntityContainer::forgetOwned();
}
