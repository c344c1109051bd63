// How a class of the library's own modules comes to be. What is fixed about it is one row in its module's table
// (Classes.def); its source has one of the KV_DEFINE_... lines below. The two meet in the linker, so neither includes
// the other: a class without a row lacks kvRowOf_X, a row without a class kvStepOf_X. Persistent objects use
// KV_DB_DEFINE_OBJECT (DbObjectImpl.h); the classes of a host need no table (KvRxDefs.h).
#pragma once

#include "KvError.h"
#include "KvRxDefs.h"
#include <span>

// The applications that files name for our classes.
inline constexpr const KvChar *kFormatApp = L"ObjectDBX Classes", *kFormatApp2000 = L"AutoCAD 2000";

struct KvClassRow {
  const KvChar* className; // in C++
  int dwgType;             // -1: none that is fixed
  const KvChar* name;
  const KvChar* dxfName;
  const KvChar* appName;
  int dwgVersion;
  int maintRelease;
  KvUInt32 proxyFlags;
  KvUInt32 customFlags;
  const KvChar* guid = nullptr; // null: that of its parent
};

// One thing that a module does when it starts, and takes back when it stops.
struct KvStartStep {
  void (*start)();
  void (*stop)();
};
struct KvPlacedStep {
  int position;
  const KvStartStep* step;
};
void kvdbStartModule(std::span<const KvPlacedStep> steps); // one that throws leaves nothing behind
void kvdbStopModule(std::span<const KvPlacedStep> steps);

const KvChar* kvdbClassGuid(const KvRxClass* cls); // its own or that of its nearest base; null when there is none
KvResult kvdbAnswerClassId(const KvChar* guid, void* classId); // for subGetClassID: writes its 16 bytes

// The bodies behind the macros. A class that stands before its parent, as a second start of one, throws.
void kvdbInitClass(KvRxClass*& desc, KvRxClass* parent, KvPseudoConstructor constructor, const KvClassRow& row,
                   KvAppNameCallback callback);
void kvdbUninitClass(KvRxClass*& desc, const KvClassRow& row);
KvRxObjectPtr kvdbCreateOrThrow(const KvRxClass* desc, const KvClassRow& row);

// --- steps that are no classes; the row is KV_STEP(position, Name)

#define KV_DEFINE_STEP(Name, ...) extern const KvStartStep kvStepOf_##Name = {__VA_ARGS__} // start, stop

// Attaches a protocol extension to a class. It holds nothing: one object serves all that it is attached to.
#define KV_DEFINE_EXTENSION(Name, Extended, Protocol, Extension)                                                       \
  KV_DEFINE_STEP(                                                                                                      \
      Name, [] { Extended::desc()->addX(Protocol::desc(), &g_kvExtension<Extension>); },                               \
      [] { Extended::desc()->delX(Protocol::desc()); })
template<class Extension> static KvStaticRxObject<Extension> g_kvExtension;

// --- classes

// Maker::createObject() makes its objects: KvRxObjectImpl<X>, say.
#define KV_DEFINE_CLASS(X, Parent, Maker)                                                                              \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DEFINE_CLASS_MEMBERS(X, Parent, Maker::createObject().detach(), X::pseudoConstructor)

#define KV_DEFINE_ABSTRACT_CLASS(X, Parent)                                                                            \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DEFINE_CLASS_MEMBERS(X, Parent, nullptr, nullptr)

#define KV_DEFINE_CLASS_MEMBERS(X, Parent, newObject, constructor)                                                     \
  extern const KvClassRow kvRowOf_##X;                                                                                 \
  KV_DEFINE_QUERIES(X, Parent);                                                                                        \
  KvRxObjectPtr X::pseudoConstructor() { return KvRxObjectPtr(static_cast<KvRxObject*>(newObject), kKvRxAttach); }     \
  KvSmartPtr<X> X::createObject() { return KvSmartPtr<X>(kvdbCreateOrThrow(desc(), kvRowOf_##X)); }                    \
  void X::rxInit() { rxInit(nullptr); }                                                                                \
  void X::rxInit(KvAppNameCallback callback) {                                                                         \
    kvdbInitClass(g_pDesc, Parent::desc(), constructor, kvRowOf_##X, callback);                                        \
  }                                                                                                                    \
  void X::rxUninit() { kvdbUninitClass(g_pDesc, kvRowOf_##X); }                                                        \
  KV_DEFINE_STEP(X, &X::rxInit, &X::rxUninit)
