// Registration of the library's own classes. The fixed data of a class are a row in the table of its module
// (Classes.def), and its source file contains one of the KV_DEFINE_... macros below. The linker connects the two:
// without the row, kvRowOf_X is undefined, and without the macro, kvStepOf_X is undefined. Persistent objects use
// KV_DB_DEFINE_OBJECT (DbObjectImpl.h). The classes of an application need no table (KvRxDefs.h).
#pragma once

#include "KvError.h"
#include "KvRxDefs.h"
#include <source_location>
#include <span>

// The application names that files contain for our classes.
constexpr const KvChar *kFormatApp = L"ObjectDBX Classes", *kFormatApp2000 = L"AutoCAD 2000";

struct KvClassRow {
  const KvChar* className; // in C++ code
  int dwgType;             // -1 if it has no fixed type
  const KvChar* name;
  const KvChar* dxfName;
  const KvChar* appName;
  int dwgVersion;
  int maintRelease;
  KvUInt32 proxyFlags;
  KvUInt32 customFlags;
  const KvChar* guid = nullptr; // null: inherited from the parent class
};

// An initialization step of a module, and its reversal.
struct KvStartStep {
  void (*start)();
  void (*stop)();
};
struct KvPlacedStep {
  int position;
  const KvStartStep* step;
};
void kvdbStartModule(std::span<const KvPlacedStep> steps); // if a step throws, undoes the previous ones
void kvdbStopModule(std::span<const KvPlacedStep> steps);

// Returns the GUID of the class or of its nearest base class that has one; null if there is none.
const KvChar* kvdbClassGuid(const KvRxClass* cls);
// Implements subGetClassID: writes the 16 bytes of the GUID.
KvResult kvdbCopyClassId(const KvChar* guid, void* classId);

// Implementation of the macros. kvdbInitClass throws if the parent class is not registered yet. If the class is already
// registered, or for kvdbUninitClass not registered yet, an assertion fails, and they throw.
void kvdbInitClass(KvRxClass*& desc, KvRxClass* parent, KvPseudoConstructor constructor, const KvClassRow& row,
                   KvAppNameCallback callback, std::source_location where = std::source_location::current());
void kvdbUninitClass(KvRxClass*& desc, const KvClassRow& row,
                     std::source_location where = std::source_location::current());
KvRxObjectPtr kvdbCreateOrThrow(const KvRxClass* desc, const KvClassRow& row);

// --- steps that do not register a class, with the row KV_STEP(position, Name)

#define KV_DEFINE_STEP(Name, ...) extern const KvStartStep kvStepOf_##Name = {__VA_ARGS__} // start, stop

// Attaches a protocol extension to a class. The extension must have no data, because one object is used for all objects
// of the class.
#define KV_DEFINE_EXTENSION(Name, Extended, Protocol, Extension)                                                       \
  KV_DEFINE_STEP(                                                                                                      \
      Name, [] { Extended::desc()->addX(Protocol::desc(), &g_kvExtension<Extension>); },                               \
      [] { Extended::desc()->delX(Protocol::desc()); })
template<class Extension> static KvStaticRxObject<Extension> g_kvExtension;

// --- classes

// Maker::createObject() creates the objects. An example for Maker is KvRxObjectImpl<X>.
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
