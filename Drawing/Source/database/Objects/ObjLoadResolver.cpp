#include "ObjLoadResolver.h"

#include "Database/DbDatabaseState.h"

namespace {

template<class T> struct Pooled final : KvRxObjectImpl<T> { // from a pool, because a file has millions
  KV_BLOCK_OPERATORS();
};
template<class T> KvRxObjectPtr newResolver(const KvDbObjectId& id, KvUInt32 offset) {
  T* resolver = new Pooled<T>;
  resolver->init(id, offset);
  return KvRxObjectPtr(resolver, kKvRxAttach);
}

} // namespace

// --- objects that have not been read yet

KvRxObjectPtr KvObjLoadResolver::createObject(const KvDbObjectId& id, KvUInt32 offset) {
  return newResolver<KvObjLoadResolver>(id, offset);
}

void KvObjLoadResolver::init(const KvDbObjectId& id, KvUInt32 offset) {
  m_id = id;
  m_offset = offset;
}

KvDbObjectPtr KvObjLoadResolver::load(KvDbFilerController& controller) const {
  return controller.loadObjectAt(m_offset);
}

KvRxObject* KvObjLoadResolver::queryX(const KvRxClass* cls) const {
  if (cls != KvDbObject::desc() && !(cls && cls->isDerivedFrom(KvDbObject::desc()))) return KvRxObject::queryX(cls);
  KvDbFilerController* controller = KvDbDatabaseState::getImpl(m_id.originalDatabase())->filerController();
  if (!controller || !controller->database()) return resultWithoutFile(); // the database may be being destroyed
  const KvRxObjectPtr kept(this);
  const auto replaceObject = [this](KvRxObject* by, KvUInt32 flags) { // drops what has been read so far
    m_id->detachObject();
    m_id->setObject(by);
    m_id->setFlags(flags, flags | kObjectLoading | kObjectSameOnDisk | kComposedMark);
  };
  m_id->setFlags(kObjectLoading, kObjectLoading | kObjectLeftOnDisk);
  m_id->setObject(nullptr);
  try {
    KvDbObjectPtr object = load(*controller);
    if (object.isNull())
      replaceObject(nullptr, kErasedPermanently);
    else if (m_id->flags(kObjectLoading))
      m_id->setFlags(0, kObjectLoading);
    return object.detach();
  } catch (...) {
    replaceObject(kept, kObjectLeftOnDisk);
    throw;
  }
}

// --- objects that worker threads read

KvRxObjectPtr KvObjMTLoadResolver::createObject(const KvDbObjectId& id, KvUInt32 offset) {
  return newResolver<KvObjMTLoadResolver>(id, offset);
}

KvObjMTLoadResolver::~KvObjMTLoadResolver() {
  try {
    if (read) KvDbStubExt::dismissObject(read->object);
  } catch (...) { // out of memory: the object then keeps the ids alive until it is destroyed
  }
}

KvResult KvObjMTLoadResolver::loadObject(KvDbFilerController* controller, int thread) {
  KvDbObjectPtr object; // stays null: this resolver keeps it
  return controller->loadObject(object, this, thread);
}

KvDbObjectPtr KvObjMTLoadResolver::load(KvDbFilerController& controller) const {
  if (!read) return KvObjLoadResolver::load(controller);
  KvDbObjectPtr object;
  kvThrowIfFailed(controller.loadObject(object, this, -1));
  return object;
}
