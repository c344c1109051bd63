// KvRxObject: the base of all runtime objects, with run-time class information, protocol extensions and reference
// counting. How an object is counted is chosen where it is created: KvRxObjectImpl counts references, KvStaticRxObject
// does not. KvRxObject must always be the first base class.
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
  // Returns this object if it is of class `cls`, else the extension attached for `cls`, else null. Adds a reference to
  // the result.
  virtual KvRxObject* queryX(const KvRxClass* cls) const;
  // Returns the extension attached for `protocol` to the object's class or one of its parents, never the object itself.
  // Adds a reference to the result. Null if there is none.
  virtual KvRxObject* x(const KvRxClass* protocol) const;
  virtual KvRxClass* isA() const;
  virtual void addRef() = 0;
  virtual void release() = 0;
  virtual long numRefs() const;                    // 1 for objects that are not counted
  virtual KvRxObjectPtr clone() const;             // throws eNotImplemented if the class cannot be created or copied
  virtual void copyFrom(const KvRxObject* source); // throws eNotImplemented unless overridden
  virtual KvRx::Ordering comparedTo(const KvRxObject* other) const; // kNotOrderable unless overridden
  virtual bool isEqualTo(const KvRxObject* other) const;            // only to itself unless overridden

  bool isKindOf(const KvRxClass* cls) const; // false for null
  static KvRxClass* desc() { return g_pDesc; }
  [[nodiscard]] static KvSmartPtr<KvRxObject> cast(const KvRxObject* object);
  static void rxInit();
  static void rxUninit();
  static KvRxClass* g_pDesc;
};

inline void kvrxAddRef(KvRxObject* object) { object->addRef(); }
inline void kvrxRelease(KvRxObject* object) { object->release(); }
