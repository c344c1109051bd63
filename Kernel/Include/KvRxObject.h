// KvRxObject: base of every runtime object. Says what an object is, answers for protocols, and is reference counted in
// the way chosen where it is created (KvRxObjectImpl counts, KvStaticRxObject does not).
// Always the first base of a runtime class.
#pragma once

#include "KvAlloc.h"
#include "KvSmartPtr.h"
#include "KvTypes.h"

class KvRxClass;

class KvRxObject {
public:
  KV_HEAP_OPERATORS();
  KvRxObject() = default;
  KvRxObject(const KvRxObject&) = delete;
  KvRxObject& operator=(const KvRxObject&) = delete;

  virtual ~KvRxObject();
  // This object when it is of the class, else the extension that stands for it; one reference added. Null when neither.
  virtual KvRxObject* queryX(const KvRxClass* cls) const;
  // Only an extension attached to the object's class or a base of it; one reference added, or null.
  virtual KvRxObject* x(const KvRxClass* protocol) const;
  virtual KvRxClass* isA() const;
  virtual void addRef() = 0;
  virtual void release() = 0;
  virtual long numRefs() const; // 1 for objects that do not count
  virtual KvRxObjectPtr clone() const;
  virtual void copyFrom(const KvRxObject* source); // eNotImplemented here
  virtual KvRx::Ordering comparedTo(const KvRxObject* other) const;
  virtual bool isEqualTo(const KvRxObject* other) const;

  bool isKindOf(const KvRxClass* cls) const; // false for null
  static KvRxClass* desc() { return g_pDesc; }
  static KvSmartPtr<KvRxObject> cast(const KvRxObject* object);
  static void rxInit();
  static void rxUninit();
  static KvRxClass* g_pDesc;
};

inline void kvrxAddRef(KvRxObject* object) { object->addRef(); }
inline void kvrxRelease(KvRxObject* object) { object->release(); }
