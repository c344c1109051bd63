// Reactors of objects: the two lists, and the notices that go to them.
#include "DbObjectReactor.h"

#include "../DbDatabaseImpl.h"
#include "DbObjectImpl.h"

KV_NO_CONS_DEFINE_MEMBERS(KvDbObjectReactor, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbEvalWatcherPE, KvRxObject);

// --- transient reactors

void KvDbObject::addReactor(KvDbObjectReactor* reactor) const {
  KV_ASSERT(reactor != nullptr);
  if (!reactor) return;
  assertReadEnabled();
  if (!m_pImpl->m_transientReactors.contains(reactor)) m_pImpl->m_transientReactors.append(reactor);
}

void KvDbObject::removeReactor(KvDbObjectReactor* reactor) const {
  assertReadEnabled();
  const KvSmartPtr<KvDbObjectReactor> kept(reactor); // its last reference may be the list's
  m_pImpl->m_transientReactors.remove(reactor);
}

KvArray<KvSmartPtr<KvDbObjectReactor>> KvDbObject::getTransientReactors() const {
  assertReadEnabled();
  return m_pImpl->m_transientReactors;
}

KvDbObjectReactor* KvDbObjectReactor::findReactor(const KvDbObject* object, const KvRxClass* cls) {
  object->assertReadEnabled();
  for (const auto& reactor : std::as_const(KvDbSystemInternals::getImpl(object)->m_transientReactors))
    if (reactor->isA() == cls) return reactor;
  return nullptr;
}

// --- persistent reactors

void KvDbObjectImpl::changePersistentReactors(KvDbObject* object, const KvDbObjectId& id, bool add) {
  KvDbObjectImpl* impl = object->m_pImpl;
  const bool graphics = impl->isModifiedGraphics();
  object->assertWriteEnabled(false, true);
  if (add)
    impl->m_persistentReactors.append(id);
  else
    impl->m_persistentReactors.remove(id);
  impl->setModifiedGraphics(graphics);
  if (KvDbDwgFiler* undo = object->undoFiler()) {
    wrUndoHead(undo, add ? kUndoReactorAdded : kUndoReactorRemoved);
    undo->wrSoftPointerId(id);
  }
}

void KvDbObject::addPersistentReactor(const KvDbObjectId& id) {
  if (!hasPersistentReactor(id)) KvDbObjectImpl::changePersistentReactors(this, id, true);
}
void KvDbObject::removePersistentReactor(const KvDbObjectId& id) {
  if (hasPersistentReactor(id)) KvDbObjectImpl::changePersistentReactors(this, id, false);
}
bool KvDbObject::hasPersistentReactor(const KvDbObjectId& id) const {
  assertReadEnabled();
  return m_pImpl->m_persistentReactors.contains(id);
}
KvDbObjectIdArray KvDbObject::getPersistentReactors() const {
  assertReadEnabled();
  return m_pImpl->m_persistentReactors;
}

// --- notices

namespace {

class NotifyingMark { // while it stands the object can be read but not changed
public:
  explicit NotifyingMark(KvDbObjectImpl* impl) : m_pImpl(impl), m_before(impl->isNotifying()) { impl->setNotifying(true); }
  ~NotifyingMark() { m_pImpl->setNotifying(m_before); }

private:
  KvDbObjectImpl* m_pImpl;
  bool m_before;
};

} // namespace

// Reactors may come and go meanwhile: one that has gone is passed over, one that has come waits for the next notice.
template<class Tell>
void KvDbObjectImpl::tellTransient(const KvDbObject* object, Tell tell) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (impl->m_transientReactors.isEmpty()) return;
  NotifyingMark mark(impl);
  const auto snapshot = impl->m_transientReactors;
  for (const KvSmartPtr<KvDbObjectReactor>& reactor : snapshot)
    if (std::as_const(impl->m_transientReactors).contains(reactor)) tell(reactor.get());
}

template<class Tell>
void KvDbObjectImpl::tellPersistent(const KvDbObject* object, Tell tell) {
  KvDbObjectImpl* impl = object->m_pImpl;
  if (impl->m_persistentReactors.isEmpty()) return;
  NotifyingMark mark(impl);
  const auto snapshot = impl->m_persistentReactors;
  for (const KvDbObjectId& id : snapshot) {
    if (id == impl->m_id) continue;
    KvDbObjectPtr reactor;
    if (id.openObject(reactor, KvDb::kForNotify, true) != eOk) continue;
    tell(reactor.get());
    reactor->m_pImpl->setNotifyEnabled(false);
  }
}

#define KV_OBJECT_NOTICE(name, params, args)                                                                           \
  void KvDbObjectImpl::fire_##name params {                                                                            \
    const auto tell = [&](auto* reactor) { reactor->name args; };                                                      \
    tellTransient(object, tell);                                                                                       \
    tellPersistent(object, tell);                                                                                      \
  }
KV_OBJECT_NOTICE(copied, (const KvDbObject* object, const KvDbObject* newObject), (object, newObject))
KV_OBJECT_NOTICE(erased, (const KvDbObject* object, bool erasing), (object, erasing))
KV_OBJECT_NOTICE(openedForModify, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(modified, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(modifiedGraphics, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(modifyUndone, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(modifiedXData, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(unappended, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(reappended, (const KvDbObject* object), (object))
KV_OBJECT_NOTICE(subObjModified, (const KvDbObject* object, const KvDbObject* subObject), (object, subObject))
KV_OBJECT_NOTICE(objectClosed, (const KvDbObject* object), (object->m_pImpl->m_id))
#undef KV_OBJECT_NOTICE

void KvDbObjectImpl::fire_goodbye(const KvDbObject* object) {
  tellTransient(object, [&](KvDbObjectReactor* reactor) { reactor->goodbye(object); });
}

// --- what an object sends when it closes, in this order

void KvDbObject::xmitPropagateModify() const {
  KvDbObjectImpl* impl = m_pImpl;
  if (!impl->isDBRO() || !impl->isModified()) return;
  KV_ASSERT(isWriteEnabled());
  KvDbDatabase* database = impl->m_pDatabase;
  const bool isErased = impl->m_id.isErased();
  const KvDb::OpenMode mode = impl->getOpenMode();
  impl->setOpenMode(KvDb::kForRead);

  if (impl->isNewObject()) {
    KvDbObjectImpl::fire_openedForModify(this);
    KvDbDatabaseImpl::fire_objectOpenedForModify(database, this);
    KvDbDatabaseImpl::fire_objectAppended(database, this);
  }
  if (impl->isModifiedGraphics()) KvDbObjectImpl::fire_modifiedGraphics(this);
  if (impl->isUndoing()) KvDbObjectImpl::tellUndone(this, isErased);
  const bool eraseChanged = isErased != impl->isErasedAtOpening();
  if (eraseChanged) {
    impl->setErasedAtOpening(isErased);
    KvDbObjectImpl::fire_erased(this, isErased);
  }
  if (impl->isModifiedXData()) KvDbObjectImpl::fire_modifiedXData(this);
  if (impl->isModifiedItself()) {
    KvDbObjectImpl::fire_modified(this);
    impl->m_id->setFlags(kObjectModified, kObjectModified);
  }
  if (eraseChanged)
    KvDbDatabaseImpl::fire_objectErased(database, this, isErased);
  else
    KvDbDatabaseImpl::fire_objectModified(database, this);
  if (!impl->isUndoing()) {
    KvDbObjectPtr owner;
    if (impl->ownerId().openObject(owner, KvDb::kForWrite) == eOk) owner->recvPropagateModify(this);
  }
  KvDbObjectImpl::fire_objectClosed(this);

  impl->setOpenMode(mode);
  impl->setNewObject(false);
  impl->setModified(false);
  impl->setModifiedGraphics(false);
  impl->setUndoing(false);
  impl->m_id->setFlags(0, kObjectSameOnDisk);
}

void KvDbObjectImpl::tellUndone(const KvDbObject* object, bool isErased) {
  KvDbObjectImpl* impl = object->m_pImpl;
  fire_modifyUndone(object);
  if (!impl->isUndoAppend()) return;
  if (isErased) {
    fire_unappended(object);
    KvDbDatabaseImpl::fire_objectUnAppended(impl->m_pDatabase, object);
  } else {
    fire_reappended(object);
    KvDbDatabaseImpl::fire_objectReAppended(impl->m_pDatabase, object);
  }
  impl->setUndoAppend(false);
}
