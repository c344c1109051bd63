// KvDbStubExt: the data behind an object id. The database has one stub for each handle. The stub refers to the loaded
// object or, if kResolverMask is set, to a resolver that loads the object when it is needed. It counts as one reference
// to either.
#pragma once

#include "KvDbStub.h"
#include "KvRxObject.h"

class KvDbObject;
class KvDbObjectId;

class KvDbStubExt : public KvDbStub {
public:
  KvDbStubExt(KvRxObject* database, const KvDbHandle& handle) : KvDbStub(database, handle) {}
  ~KvDbStubExt() { setObject(nullptr); }

  // --- the object pointer; opening an object reads it without a lock
  KvRxObject* getObjectPtr() const { return m_pObject.load(std::memory_order_acquire); }
  void setObject(KvRxObject* object) { // adds a reference and releases the previous object
    if (object) object->addRef();
    KvRxObject* old = m_pObject.load(std::memory_order_relaxed);
    if (kvIsOnlyThread())
      m_pObject.store(object, std::memory_order_relaxed);
    else
      old = m_pObject.exchange(object, std::memory_order_acq_rel);
    if (old) old->release();
  }
  // Returns true if there is no object at the moment because another thread is loading it. Call it after getObjectPtr()
  // has returned null.
  bool isBeingLoaded() const;
  // Returns the object without opening it. If it is still in a file or a page, it is read first, which may throw. Null
  // if there is none.
  KvSmartPtr<KvDbObject> readObject() const;

  // --- connecting an object with its id
  void bindObject(KvDbObject* object); // makes this stub the id of the object, and marks it as not erased
  // For an object that is read while the stub still holds its resolver: gives it this id. bindObject must follow or, if
  // the object is not needed, dismissObject.
  void prepareObject(KvDbObject* object);
  static void dismissObject(KvDbObject* object);
  // Removes the object from the database, so that it continues to exist without an id. Does nothing if the stub holds
  // the only reference to it.
  void detachObject();
  void erasePermanently(); // detaches an open object; any other can still be opened as an erased one

  // --- pinning: an additional reference keeps the object open while several threads read it
  void holdObjectRef();
  void releaseObjectRef();

  // --- ownership
  KvDbObjectId ownerId() const;
  void setOwnerId(KvDbObjectId owner);
  // Returns true if the object or one of its direct and indirect owners is erased or missing. Unlike
  // KvDbObjectId::isEffectivelyErased, it does not load any object.
  bool isObjectEffectivelyErased() const;

private:
  std::atomic<KvRxObject*> m_pObject{nullptr};
};
