// KvDbDwgClassMap: maps the fixed type numbers of DWG files to runtime classes. The rxInit and rxUninit of such a class
// register and unregister it here. An application can supply a class that the library lacks: declare it like any other
// runtime class and define its members with KV_DWG_DEFINE_MEMBERS.
#pragma once

#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxDefs.h"

constexpr KvUInt16 kNumDwgTypes = 83;   // the format's own type numbers are 0 to 82
constexpr KvUInt16 kNumDwgClasses = 87; // the rest are classes without a fixed number, such as the proxies (83, 84)

extern KvRxClass* g_kvDbRegistredDwgClasses[kNumDwgClasses]; // null for a class that is not registered
constexpr KvUInt16 kProxyObjectClass = 83, kProxyEntityClass = 84;
// Entity classes that the block code must recognise without linking to their modules
constexpr KvUInt16 kAttributeClass = 2, kAttributeDefinitionClass = 3, kBlockBeginClass = 4, kBlockEndClass = 5,
                   kSequenceEndClass = 6, kFaceRecordClass = 14, kViewportClass = 34, kVertexClass = 85;
inline bool kvdbIsOfDwgClass(const KvRxClass* cls, KvUInt16 type) {
  return cls && g_kvDbRegistredDwgClasses[type] && cls->isDerivedFrom(g_kvDbRegistredDwgClasses[type]);
}

class KvDbDwgClassMap {
public:
  KvDbDwgClassMap();
  ~KvDbDwgClassMap();
  KvDbDwgClassMap(const KvDbDwgClassMap&) = delete;
  KvDbDwgClassMap& operator=(const KvDbDwgClassMap&) = delete;

  // --- registration. Throw eInvalidIndex if `type` is 87 or more. initEntry throws eDuplicateKey if the type is
  // already registered, uninitEntry throws eNotInitialized if it is not.
  void initEntry(KvUInt16 type, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
                 const KvString& dxfName, int dwgVersion, int maintRelease, KvUInt32 proxyFlags, KvUInt32 customFlags);
  void uninitEntry(KvUInt16 type);

  // --- from type number to class. Throw eInvalidInput if `type` is out of range.
  KvRxClass* getClass(KvUInt16 type);      // 0 to 82; an empty descriptor if the class is not registered
  KvRxClass* getDesc(KvUInt16 type) const; // 0 to 86; null if the class is not registered

  // --- from class to type number, for the types 0 to 82
  KvUInt16 dwgType(const KvRxClass* cls) const; // 0 for all other classes
  bool has(const KvRxClass* cls) const;
  bool isEntityOfR12(const KvRxClass* cls) const; // whether AC1009 files can contain entities of the class

private:
  struct Entry : KvStaticRxObject<KvObjectWithImpl<KvRxClass, KvRxClassImpl>> {
    KvRxClassImpl& impl() { return m_Impl; }
  };
  int indexOf(const KvRxClass* cls) const; // -1 if `cls` is not one of them

  Entry m_entries[kNumDwgClasses];
};

KvDbDwgClassMap& kvDbDwgClassMap(); // throws eNotInitialized while the library is stopped
KvRxClass* kvdbDwgClassMapDesc(KvUInt16 type);

// Defines the members of a class with a fixed type number. X::pseudoConstructor must be written by hand.
#define KV_DWG_DEFINE_MEMBERS(X, Parent, type, dwgVer, maint, proxyFlags, name, dxfName, customFlags)                  \
  KV_DEFINE_DESCRIPTOR(X);                                                                                             \
  KV_DEFINE_QUERIES(X, Parent);                                                                                        \
  KvSmartPtr<X> X::createObject() {                                                                                    \
    if (!desc()) throw KvError(L"" #X L" is not loaded");                                                              \
    return KvSmartPtr<X>(desc()->create());                                                                            \
  }                                                                                                                    \
  void X::rxInit() {                                                                                                   \
    kvDbDwgClassMap().initEntry(type, Parent::desc(), X::pseudoConstructor, name, dxfName, dwgVer, maint, proxyFlags,  \
                                customFlags);                                                                          \
    g_pDesc = kvdbDwgClassMapDesc(type);                                                                               \
  }                                                                                                                    \
  void X::rxUninit() {                                                                                                 \
    kvDbDwgClassMap().uninitEntry(type);                                                                               \
    g_pDesc = nullptr;                                                                                                 \
  }                                                                                                                    \
  static_assert(true, "")
