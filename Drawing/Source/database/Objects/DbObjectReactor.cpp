// Transient and persistent reactors of objects, and their notifications.
#include "DbObjectReactor.h"

#include "Module/ClassTable.h"
#include "Database/DbDatabaseState.h"
#include "Database/DbDatabaseReactors.h"
#include "DbObjectImpl.h"
#include "DbDwgFiler.h"
#include "Undo/DbTransactImpl.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectReactor, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbEvalWatcherPE, KvRxObject);

// --- transient reactors

void KvDbObject::addReactor(KvDbObjectReactor* pReactor) const {
  KV_ASSERT(pReactor != NULL);
  if (!pReactor) return;
  assertReadEnabled();
  if (!m_pImpl->extras().transientReactors.contains(pReactor)) m_pImpl->ownExtras().transientReactors.append(pReactor);
}

void KvDbObject::removeReactor(KvDbObjectReactor* reactor) const {
  assertReadEnabled();
  const KvSmartPtr<KvDbObjectReactor> kept(reactor); // the list may hold the last reference
  if (m_pImpl->hasExtras()) m_pImpl->ownExtras().transientReactors.remove(reactor);
}

KvArray<KvSmartPtr<KvDbObjectReactor>> KvDbObject::getTransientReactors() const {
  assertReadEnabled();
  return m_pImpl->extras().transientReactors;
}

KvDbObjectReactor* KvDbObjectReactor::findReactor(const KvDbObject* object, const KvRxClass* cls) {
  object->assertReadEnabled();
  for (const auto& reactor : KvDbSystemInternals::getImpl(object)->extras().transientReactors)
    if (reactor->isA() == cls) return reactor;
  return nullptr;
}

// --- persistent reactors

void KvDbObjectImpl::changePersistentReactors(KvDbObject* object, const KvDbObjectId& id, bool add) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const KvDbSameGraphics same(impl);
  announceChange(object);
  if (object->hasPersistentReactor(id) == add) return; // a reactor has made the change already
  if (const KvPartialRecord undo =
          object->beginUndoRecord(KvDbObject::desc(), add ? kUndoReactorAdded : kUndoReactorRemoved))
    undo->wrSoftPointerId(id);
  if (add)
    impl->ownExtras().persistentReactors.append(id);
  else
    impl->ownExtras().persistentReactors.remove(id);
}

void KvDbObject::addPersistentReactor(const KvDbObjectId& id) {
  if (!hasPersistentReactor(id)) KvDbObjectImpl::changePersistentReactors(this, id, true);
}
void KvDbObject::removePersistentReactor(const KvDbObjectId& id) {
  if (hasPersistentReactor(id)) KvDbObjectImpl::changePersistentReactors(this, id, false);
}
bool KvDbObject::hasPersistentReactor(const KvDbObjectId& id) const {
  assertReadEnabled();
  return m_pImpl->extras().persistentReactors.contains(id);
}
KvDbObjectIdArray KvDbObject::getPersistentReactors() const {
  assertReadEnabled();
  return m_pImpl->extras().persistentReactors.ids();
}

// --- notifications

namespace {

// While one lives, the object cannot be opened for write.
using NotifyingMark = KvDbMarkWhile<&KvDbObjectImpl::isNotifying, &KvDbObjectImpl::setNotifying>;

} // namespace

// Reactors may be added or removed meanwhile: removed ones are skipped, new ones receive only later notifications.
template<class Tell> void KvDbObjectImpl::notifyTransient(const KvDbObject* object, Tell tell) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->hasExtras() || impl->extras().transientReactors.isEmpty()) return;
  NotifyingMark mark(impl);
  const auto snapshot = impl->extras().transientReactors;
  const auto isPresent = [&](const KvSmartPtr<KvDbObjectReactor>& reactor) {
    const auto& present = impl->extras().transientReactors; // shares its elements with the snapshot until it changes
    return present.getPtr() == snapshot.getPtr() || present.contains(reactor);
  };
  for (const KvSmartPtr<KvDbObjectReactor>& reactor : snapshot)
    if (isPresent(reactor))
      KvDbTransactImpl::callApplication(KvDbTransactImpl::getImpl(impl->database()), [&] { tell(reactor.get()); });
}

template<class Tell> void KvDbObjectImpl::notifyPersistent(const KvDbObject* object, Tell tell) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->hasExtras() || impl->extras().persistentReactors.isEmpty()) return;
  if (impl->isKvDbObjectIdsInFlux()) return; // the ids still refer to the reactors and the owner of the original
  NotifyingMark mark(impl);
  const auto snapshot = impl->extras().persistentReactors.ids();
  for (const KvDbObjectId& id : snapshot) {
    if (id == impl->m_id) continue;
    KvDbObjectPtr reactor;
    if (id.openObject(reactor, KvDb::kForNotify, true) != eOk) continue;
    KvDbTransactImpl::callApplication(KvDbTransactImpl::getImpl(impl->database()), [&] { tell(reactor.get()); });
    reactor->m_pImpl->setNotifyEnabled(false);
  }
}

#pragma GCC diagnostic ignored "-Wunused-parameter" // callbacks that do nothing
#define KV_OBJECT_EVENT(name, parameters, arguments)                                                                   \
  void KvDbObjectReactor::name parameters {}                                                                           \
  void KvDbObject::name parameters {}                                                                                  \
  void KvDbObjectImpl::fire_##name parameters {                                                                        \
    const auto tell = [&](auto* reactor) { reactor->name arguments; };                                                 \
    notifyTransient(object, tell);                                                                                     \
    notifyPersistent(object, tell);                                                                                    \
  }
#include "DbObjectEvents.def"

void KvDbObjectImpl::fire_objectClosed(const KvDbObject* object) {
  const auto tell = [&](auto* reactor) { reactor->objectClosed(object->m_pImpl->m_id); };
  notifyTransient(object, tell);
  notifyPersistent(object, tell);
}

void KvDbObjectImpl::fire_goodbye(const KvDbObject* object) {
  notifyTransient(object, [&](KvDbObjectReactor* reactor) { reactor->goodbye(object); });
}

void KvDbObjectImpl::announceFirstChange(KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const KvDbDatabasePtr database(impl->database()); // a reactor may release the database
  const KvDbAnnouncingMark mark(impl);
  kvdbNoteChange(object);
  impl->setModified(true);
  fire_openedForModify(object);
  KvDbDatabaseReactors::fire_objectOpenedForModify(database, object);
  constexpr long kOursAndItsStubs =
      2; // a reactor has released the last other reference: the database is about to be destroyed
  if (database->numRefs() == kOursAndItsStubs && !KvDbDatabaseState::getImpl(database)->isDatabaseDestroying())
    throw KvError(eNoDatabase);
}

void KvDbObjectImpl::announceChange(KvDbObject* object) {
  object->assertWriteEnabled(false, false);
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO() || impl->isModifiedItself()) return;
  const bool hasUnsentNotifications = impl->isModified();
  announceFirstChange(object);
  if (impl->isDBRO()) KvDbTransactImpl::getImpl(impl->database())->join(object, hasUnsentNotifications);
}

// --- the notifications of an object that closes, in their order

void KvDbObject::xmitPropagateModify() const {
  KvDbObjectImpl* impl = m_pImpl;
  if (!impl->isDBRO() || !impl->isModified()) return;
  KV_ASSERT(isWriteEnabled());
  const KvDbAnnouncingMark mark(impl);
  KvDbDatabase* database = impl->database();
  const KvDb::OpenMode mode = impl->getOpenMode();
  impl->setOpenMode(KvDb::kForRead);

  if (impl->isNewObject()) {
    KvDbObjectImpl::fire_openedForModify(this);
    KvDbDatabaseReactors::fire_objectOpenedForModify(database, this);
    KvDbDatabaseReactors::fire_objectAppended(database, this);
  }
  if (impl->isModifiedGraphics()) KvDbObjectImpl::fire_modifiedGraphics(this);
  if (impl->isUndoing()) KvDbObjectImpl::notifyUndone(this);
  const bool eraseChanged = KvDbObjectImpl::notifyErased(this);
  if (impl->isModifiedXData()) KvDbObjectImpl::fire_modifiedXData(this);
  if (impl->isModifiedItself()) {
    KvDbObjectImpl::fire_modified(this);
    if (impl->isDBRO()) impl->m_id->setFlags(kObjectModified, kObjectModified);
  }
  if (eraseChanged)
    KvDbDatabaseReactors::fire_objectErased(database, this, impl->isErasedAtOpening());
  else
    KvDbDatabaseReactors::fire_objectModified(database, this);
  kvdbNoteChange(this);
  if (!impl->isUndoing() && !impl->isKvDbObjectIdsInFlux()) {
    KvDbObjectPtr owner;
    if (impl->ownerId().openObject(owner, KvDb::kForWrite) == eOk) owner->recvPropagateModify(this);
  }
  if (KvDbObjectImpl::notifyErased(this)) // a reactor has just erased or unerased it
    KvDbDatabaseReactors::fire_objectErased(database, this, impl->isErasedAtOpening());
  KvDbObjectImpl::fire_objectClosed(this);
  if (!impl->isDBRO()) return; // a reactor has given its id to another object

  impl->setOpenMode(mode);
  impl->setNewObject(false);
  impl->setModified(false);
  impl->setModifiedGraphics(false);
  impl->setUndoing(false);
  impl->m_id->setFlags(0, kObjectSameOnDisk | kRefersToNoXref);
}

bool KvDbObjectImpl::notifyErased(const KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (!impl->isDBRO() || !impl->isEraseStatusToggled()) return false;
  impl->setErasedAtOpening(!impl->isErasedAtOpening());
  fire_erased(object, impl->isErasedAtOpening());
  return true;
}

void KvDbObjectImpl::notifyUndone(const KvDbObject* object) {
  KvDbObjectImpl* impl = object->m_pImpl;
  fire_modifyUndone(object);
  if (!impl->isUndoAppend()) return;
  if (impl->m_id.isErased()) {
    fire_unappended(object);
    KvDbDatabaseReactors::fire_objectUnAppended(impl->database(), object);
  } else {
    fire_reappended(object);
    KvDbDatabaseReactors::fire_objectReAppended(impl->database(), object);
  }
  impl->setUndoAppend(false);
}

// --- notifications about associated objects

namespace {
KvSmartPtr<KvDbEvalWatcherPE> watcherOf(const KvDbObject* pThis, const KvDbObject* pAssocObj) {
  KV_ASSERT(pThis && pThis->database());
  KV_ASSERT(pAssocObj && pAssocObj->database());
  return pThis ? KvRxObjectPtr(pThis->x(KvDbEvalWatcherPE::desc()), kKvRxAttach) : KvRxObjectPtr();
}
} // namespace

void KvDbObjectImpl::modified(KvDbObject* object, const KvDbObject* associatedObject) {
  if (const auto watcher = watcherOf(object, associatedObject); !watcher.isNull())
    watcher->modified(object, associatedObject);
}
void KvDbObjectImpl::openedForModify(KvDbObject* object, const KvDbObject* associatedObject) {
  if (const auto watcher = watcherOf(object, associatedObject); !watcher.isNull())
    watcher->openedForModify(object, associatedObject);
}
