// Macros that declare and define the members that every runtime class has:
//
//   class Wheel : public KvRxObject {
//   public:
//     KV_DECLARE_MEMBERS(Wheel);
//   };
//   KV_CONS_DEFINE_MEMBERS(Wheel, KvRxObject, KvRxObjectImpl<Wheel>);
//
//   Wheel::rxInit();
//   KvSmartPtr<Wheel> wheel = Wheel::createObject();
#pragma once

#include "KvRxClass.h"
#include "KvRxObjectImpl.h"
#include "KvSmartPtr.h"

struct KvRxClassValues { // the values with which a class is registered
  const char* className;
  const char* file;
  int line;
  const KvChar* name;
  KvPseudoConstructor constructor;
  int dwgVersion;
  int maintRelease;
  KvUInt32 proxyFlags;
  const KvChar* dxfName;
  const KvChar* appName;
  KvUInt32 customFlags;
};

// Called by the macros.
void kvrxInitClass(KvRxClass*& desc, KvRxClass* parent, const KvRxClassValues& values, KvAppNameCallback callback);
void kvrxUninitClass(KvRxClass*& desc, const KvRxClassValues& values);
// Fails the assertion that a class is in this state: "already initialized" or "not initialized yet".
void kvrxAssertClassState(const KvString& className, const char* state, const char* file, int line);
// Throws eNotInitialized for an unregistered class, whose C++ name is then part of the description.
KvRxObjectPtr kvrxCreateOrThrow(const KvRxClass* desc, const char* className);

template<class X>
KvSmartPtr<X> kvrxCast(const KvRxObject* object) { // null if the object is neither an X nor has an extension for it
  return KvSmartPtr<X>(object ? static_cast<X*>(object->queryX(X::desc())) : nullptr, kKvRxAttach);
}

// Implements queryX for the class X with the parent class Parent.
template<class X, class Parent> KvRxObject* kvrxQueryX(const X* object, const KvRxClass* cls) {
  if (!cls) return nullptr;
  if (cls == X::desc()) {
    X* self = const_cast<X*>(object);
    self->addRef();
    return self;
  }
  if (KvRxClass* own = X::desc()) {
    KvRxObjectPtr extension = own->getX(cls);
    if (!extension.isNull()) return extension.detach();
  }
  return object->Parent::queryX(cls);
}

#define KV_DECLARE_MEMBERS(X)                                                                                          \
public:                                                                                                                \
  static KvRxClass* g_pDesc;                                                                                           \
  static KvRxClass* desc() { return g_pDesc; }                                                                         \
  KvRxClass* isA() const override;                                                                                     \
  KvRxObject* queryX(const KvRxClass* cls) const override;                                                             \
  [[nodiscard]] static KvSmartPtr<X> cast(const KvRxObject* object) { return kvrxCast<X>(object); }                    \
  /* Throws eNotInitialized for an unregistered class. Null for an abstract class. */                                  \
  [[maybe_unused]] static KvSmartPtr<X> createObject();                                                                \
  static KvRxObjectPtr pseudoConstructor();                                                                            \
  [[maybe_unused]] static void rxInit();                                                                               \
  static void rxInit(KvAppNameCallback callback);                                                                      \
  [[maybe_unused]] static void rxUninit()

#define KV_DEFINE_DESCRIPTOR(X) KvRxClass* X::g_pDesc = nullptr

#define KV_DEFINE_QUERIES(X, Parent)                                                                                   \
  KvRxClass* X::isA() const { return desc(); }                                                                         \
  KvRxObject* X::queryX(const KvRxClass* cls) const { return kvrxQueryX<X, Parent>(this, cls); }                       \
  static_assert(true, "")

#define KV_DEFINE_MEMBERS_BODY(X, Parent, ctor, dwgVer, maint, proxyFlags, name, dxfName, appName, customFlags)        \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DEFINE_QUERIES(X, Parent);                                                                                        \
  static const KvRxClassValues kvrxValuesOf##X = {#X,    __FILE__,   __LINE__, name,    ctor,       dwgVer,            \
                                                  maint, proxyFlags, dxfName,  appName, customFlags};                  \
  KvSmartPtr<X> X::createObject() { return KvSmartPtr<X>(kvrxCreateOrThrow(desc(), #X)); }                             \
  void X::rxInit() { rxInit(nullptr); }                                                                                \
  void X::rxInit(KvAppNameCallback callback) { kvrxInitClass(g_pDesc, Parent::desc(), kvrxValuesOf##X, callback); }    \
  void X::rxUninit() { kvrxUninitClass(g_pDesc, kvrxValuesOf##X); }                                                    \
  static_assert(true, "")

// For a class with registration values of its own. X::pseudoConstructor has to be written by hand.
#define KV_DEFINE_MEMBERS(X, Parent, ctor, dwgVer, maint, proxyFlags, name, dxfName, appName, customFlags)             \
  KV_DEFINE_MEMBERS_BODY(X, Parent, ctor, dwgVer, maint, proxyFlags, name, dxfName, appName, customFlags)

// For an abstract class with default values, registered under its C++ name.
#define KV_NO_CONS_DEFINE_MEMBERS(X, Parent)                                                                           \
  KvRxObjectPtr X::pseudoConstructor() { return KvRxObjectPtr(); }                                                     \
  KV_DEFINE_MEMBERS_BODY(X, Parent, nullptr, 0, 0, 0, L"" #X, L"", L"", 0)

// For a class that can be created. Impl is the class of the created objects (KvRxObjectImpl<...>).
#define KV_CONS_DEFINE_MEMBERS(X, Parent, Impl)                                                                        \
  KvRxObjectPtr X::pseudoConstructor() { return KvRxObjectPtr(Impl::createObject().detach(), kKvRxAttach); }           \
  KV_DEFINE_MEMBERS_BODY(X, Parent, X::pseudoConstructor, 0, 0, 0, L"" #X, L"", L"", 0)
