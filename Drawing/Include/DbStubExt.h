// KvDbStubExt: the record behind an object id, with its object. The object pointer holds one reference on the loaded
// object, or on the resolver that reads it when it is asked for (kResolverMask tells which), or null.
#pragma once

#include "KvDbStub.h"
#include "KvRxObject.h"

class KvDbObject;
class KvDbObjectId;

class KvDbStubExt : public KvDbStub {
public:
  KvDbStubExt(KvRxObject* database, const KvDbHandle& handle) : KvDbStub(database, handle) {}
  ~KvDbStubExt() { setObject(nullptr); }

  // --- the object pointer itself; opening reads it without a lock
  KvRxObject* getObjectPtr() const { return m_pObject.load(std::memory_order_acquire); }
  void setObject(KvRxObject* object) { // takes a reference, then releases what was there
    if (object) object->addRef();
    KvRxObject* old = m_pObject.load(std::memory_order_relaxed);
    if (kvIsOnlyThread())
      m_pObject.store(object, std::memory_order_relaxed);
    else
      old = m_pObject.exchange(object, std::memory_order_acq_rel);
    if (old) old->release();
  }
  // No object at the moment, because another thread is reading it. Ask after getObjectPtr() answered null.
  bool isArriving() const;

  // --- joining and parting
  void bindObject(KvDbObject* object); // object and stub then name each other; the stub is no longer erased
  void detachObject();                 // the object lives on without an id; nothing when only the stub holds it
  void erasePermanently();             // the handle stays, the object is gone for good

  // --- pinning: one more reference keeps the object open while several threads read it
  void holdObjectRef();
  void releaseObjectRef();

  // --- ownership
  KvDbObjectId ownerId() const;
  void setOwnerId(KvDbObjectId owner);
  // The object or one on its chain of owners is erased or missing. Loads nothing; see
  // KvDbObjectId::isEffectivelyErased.
  bool isObjectEffectivelyErased() const;

private:
  std::atomic<KvRxObject*> m_pObject{nullptr};
};
