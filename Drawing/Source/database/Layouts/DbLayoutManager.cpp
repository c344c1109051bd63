/*
 * Passes layout calls on to the database they name, and tells registered reactors about layout
 * events. The reactor list is the state shared between threads, and a mutex guards it. An event
 * for a database goes through two overloads of tell: the first finds the manager through the
 * application services, the second walks the reactor list. Every name or id lookup here is
 * answered by the database, not by the manager.
 */
#include "DbLayoutManagerImpl.h"

#include "Module/ClassTable.h"
#include "DbHostAppServices.h"
#include "DbViewport.h"
#include "Undo/DbTransactImpl.h"

KV_DEFINE_CLASS(KvDbLayoutManager, KvRxObject, KvRxObjectImpl<KvDbLayoutManager>);
KV_DEFINE_ABSTRACT_CLASS(KvDbLayoutManagerReactor, KvRxObject);

KvSmartPtr<KvDbLayoutManager> KvDbHostAppServices::layoutManager() const {
  // The lock covers both the test and the creation, so threads that ask for the first time
  // together get the same manager.
  const KvMutexAutoLock lock(m_layoutManagerMutex);
  if (m_pLayoutManager.isNull()) m_pLayoutManager = KvDbLayoutManager::createObject();
  return m_pLayoutManager;
}

// --- functions of the database

void KvDbLayoutManager::setCurrentLayout(KvDbDatabase* database, const KvDbObjectId& layout) {
  database->setCurrentLayout(layout);
}
KvString KvDbLayoutManager::findActiveLayout(const KvDbDatabase* database, bool allowModel) {
  return database->findActiveLayout(allowModel);
}
KvDbObjectId KvDbLayoutManager::getActiveLayoutBTRId(const KvDbDatabase* database) {
  return database->getActiveLayoutBTRId();
}
KvDbObjectId KvDbLayoutManager::findLayoutNamed(const KvDbDatabase* database, const KvString& name) {
  return database->findLayoutNamed(name);
}
int KvDbLayoutManager::countLayouts(const KvDbDatabase* database) { return database->countLayouts(); }
KvDbObjectId KvDbLayoutManager::createLayout(KvDbDatabase* database, const KvString& name, KvDbObjectId* block) {
  return database->createLayout(name, block);
}
void KvDbLayoutManager::renameLayout(KvDbDatabase* database, const KvString& oldName, const KvString& newName) {
  database->renameLayout(oldName, newName);
}
void KvDbLayoutManager::deleteLayout(KvDbDatabase* database, const KvString& name) { database->deleteLayout(name); }

// --- clipped viewports

KvDbObjectId KvDbLayoutManager::getNonRectVPIdFromClipId(const KvDbObjectId& clipEntity) {
  const KvDbObjectPtr entity = clipEntity.openObject();
  if (entity.isNull()) return KvDbObjectId();
  // A viewport that is clipped by an entity is looked for among the persistent reactors of that
  // entity. Other objects can be reactors too, so a candidate counts only if it is a viewport and
  // names this very entity as its clip.
  for (const KvDbObjectId& id : entity->getPersistentReactors()) {
    const KvDbViewportPtr viewport = KvDbViewport::cast(id.openObject());
    if (!viewport.isNull() && viewport->nonRectClipEntityId() == clipEntity) return id;
  }
  return KvDbObjectId();
}

bool KvDbLayoutManager::isVpnumClipped(const KvDbDatabase*, int) { throw KvError(eNotApplicable); }

// --- reactors

void KvDbLayoutManager::addReactor(KvDbLayoutManagerReactor* reactor) {
  const KvMutexAutoLock lock(m_mutex);
  // A reactor is listed at most once, so adding it twice does not make it hear an event twice.
  // Null is ignored.
  if (reactor && !m_reactors.contains(reactor)) m_reactors.append(reactor);
}

void KvDbLayoutManager::removeReactor(KvDbLayoutManagerReactor* reactor) {
  const KvMutexAutoLock lock(m_mutex);
  m_reactors.remove(reactor);
}

void KvDbLayoutManager::fireLayoutsReordered() {
  KvDbLayoutManagerImpl::tell(this, &KvDbLayoutManagerReactor::layoutsReordered);
}

void KvDbLayoutManagerImpl::tell(KvDbLayoutManager* manager, const Notice& notice) {
  const auto registered = [manager] {
    const KvMutexAutoLock lock(manager->m_mutex);
    return manager->m_reactors;
  };
  // The lock is released before a reactor runs, so reactors may add or remove reactors while they
  // are being told. The loop walks this copy: a reactor added meanwhile does not hear the current
  // event.
  const auto atFirst = registered();
  for (const KvSmartPtr<KvDbLayoutManagerReactor>& reactor : atFirst)
    if (registered().contains(reactor)) notice(reactor);
}

void KvDbLayoutManagerImpl::tell(const KvDbDatabase* database, const Notice& notice) {
  // Without application services there is no manager to ask, so the event is dropped.
  if (!database->appServices()) return;
  tell(database->appServices()->layoutManager().get(), [&](KvDbLayoutManagerReactor* reactor) {
    KvDbTransactImpl::callApplication(KvDbTransactImpl::getImpl(database), [&] { notice(reactor); });
  });
}
