#include "ObjLoadResolver.h"

#include "Database/DbDatabaseState.h"

namespace {
struct PooledResolver final : KvRxObjectImpl<KvObjLoadResolver> { // from a pool, because a file has millions
  KV_BLOCK_OPERATORS();
};
} // namespace

KvRxObjectPtr KvObjLoadResolver::createObject(const KvDbObjectId& id, KvUInt32 offset) {
  KvObjLoadResolver* resolver = new PooledResolver;
  resolver->init(id, offset);
  return KvRxObjectPtr(resolver, kKvRxAttach);
}

void KvObjLoadResolver::init(const KvDbObjectId& id, KvUInt32 offset) {
  m_id = id;
  m_offset = offset;
}

KvRxObject* KvObjLoadResolver::queryX(const KvRxClass* cls) const {
  if (cls != KvDbObject::desc() && !(cls && cls->isDerivedFrom(KvDbObject::desc()))) return KvRxObject::queryX(cls);
  KvDbFilerController* controller = KvDbDatabaseState::getImpl(m_id.originalDatabase())->filerController();
  if (!controller || !controller->database()) return nullptr; // the database may be being destroyed
  const KvRxObjectPtr kept(this);
  const auto replaceObject = [this](KvRxObject* by, KvUInt32 flags) { // drops what has been read so far
    m_id->detachObject();
    m_id->setObject(by);
    m_id->setFlags(flags, flags | kObjectLoading | kObjectSameOnDisk | kComposedMark);
  };
  m_id->setFlags(kObjectLoading, kObjectLoading | kObjectLeftOnDisk);
  m_id->setObject(nullptr);
  try {
    KvDbObjectPtr object = controller->loadObjectAt(m_offset);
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
