/*
 * Supplies the default behaviour of objects that know their class at run time: queries for a class
 * or protocol, cloning and comparison. A query first looks at the class itself and then at the
 * extensions held by class descriptors. The raw pointers that queries return carry a reference,
 * which passes to the caller.
 */
#include "KvRxObject.h"

#include "KvError.h"
#include "KvRxDefs.h"

KvRxClass* KvRxObject::g_pDesc = nullptr;

static const KvRxClassValues kvrxValuesOfKvRxObject = {
    "KvRxObject", __FILE__, __LINE__, L"KvRxObject", nullptr, 0, 0, 0, L"", L"", 0};
void KvRxObject::rxInit() { kvrxInitClass(g_pDesc, nullptr, kvrxValuesOfKvRxObject, nullptr); }
void KvRxObject::rxUninit() { kvrxUninitClass(g_pDesc, kvrxValuesOfKvRxObject); }

// A null object gives null; only an existing object that lacks the class throws.
KvRxObject* kvrxQueryXOrThrow(const KvRxObject* object, const KvRxClass* cls) {
  if (!object) return nullptr;
  if (KvRxObject* result = object->queryX(cls)) return result;
  throw KvError_NotThatKindOfClass(object->isA(), cls);
}

KvRxObject::~KvRxObject() = default;

KvRxClass* KvRxObject::isA() const { return desc(); }
long KvRxObject::numRefs() const { return 1; }
KvSmartPtr<KvRxObject> KvRxObject::cast(const KvRxObject* object) { return kvrxCast<KvRxObject>(object); }

KvRxObject* KvRxObject::queryX(const KvRxClass* cls) const {
  if (!cls) return nullptr;
  if (cls == desc()) {
    KvRxObject* self = const_cast<KvRxObject*>(this);
    self->addRef();
    return self;
  }
  // detach() hands over the reference of the smart pointer, which matches the addRef() above.
  return desc() ? desc()->getX(cls).detach() : nullptr;
}

KvRxObject* KvRxObject::x(const KvRxClass* protocol) const {
  // The nearest class wins: an extension on the object's own class hides one for the same protocol
  // on a parent. A null protocol gives null.
  for (const KvRxClass* cls = isA(); cls && protocol; cls = cls->myParent()) {
    KvRxObjectPtr extension = cls->getX(protocol);
    if (!extension.isNull()) return extension.detach();
  }
  return nullptr;
}

bool KvRxObject::isKindOf(const KvRxClass* cls) const {
  const KvRxClass* own = isA();
  return own && (own == cls || own->isDerivedFrom(cls));
}

KvRxObjectPtr KvRxObject::clone() const {
  const KvRxClass* cls = isA();
  if (!cls) throw KvError(eNotInitialized);
  // A class can be cloned only if it can create instances and overrides copyFrom(), because the
  // base version throws.
  KvRxObjectPtr copy = cls->create();
  if (copy.isNull()) throw KvError(eNotImplemented);
  copy->copyFrom(this);
  return copy;
}

void KvRxObject::copyFrom(const KvRxObject*) { throw KvError(eNotImplemented); }
KvRx::Ordering KvRxObject::comparedTo(const KvRxObject*) const { return KvRx::kNotOrderable; }
bool KvRxObject::isEqualTo(const KvRxObject* other) const { return this == other; }
