// KvDbDwgClassMap: the classes whose objects have a fixed type number in DWG files, by that number. The rxInit and
// rxUninit of such a class fill and clear its place here. A host that supplies one which the library lacks declares it
// like any other and defines it with KV_DWG_DEFINE_MEMBERS.
#pragma once

#include "KvError.h"
#include "KvRxClassImpl.h"
#include "KvRxDefs.h"

constexpr KvUInt16 kNumDwgTypes = 83;   // the format's own numbers are 0 to 82
constexpr KvUInt16 kNumDwgClasses = 87; // behind them stand classes without one, such as the proxies (83, 84)

extern KvRxClass* g_kvDbRegistredDwgClasses[kNumDwgClasses]; // null: nobody has registered the class
constexpr KvUInt16 kProxyObjectClass = 83, kProxyEntityClass = 84;
// Entities that blocks tell apart without knowing their modules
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

  // --- registration. A type outside the map is eInvalidIndex, a taken one eDuplicateKey, an empty one eNotInitialized
  void initEntry(KvUInt16 type, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
                 const KvString& dxfName, int dwgVersion, int maintRelease, KvUInt32 proxyFlags, KvUInt32 customFlags);
  void uninitEntry(KvUInt16 type);

  // --- from type number to class; eInvalidInput outside the range
  KvRxClass* getClass(KvUInt16 type);      // 0 to 82; an empty descriptor while nobody has registered the class
  KvRxClass* getDesc(KvUInt16 type) const; // 0 to 86; null while nobody has registered the class

  // --- from class to type number, for the types 0 to 82
  KvUInt16 dwgType(const KvRxClass* cls) const; // 0 for every other class
  bool has(const KvRxClass* cls) const;

private:
  struct Entry : KvStaticRxObject<KvObjectWithImpl<KvRxClass, KvRxClassImpl>> {
    KvRxClassImpl& impl() { return m_Impl; }
  };
  int indexOf(const KvRxClass* cls) const; // -1 for a class of another place

  Entry m_entries[kNumDwgClasses];
};

KvDbDwgClassMap& kvDbDwgClassMap(); // eNotInitialized while the library is stopped
KvRxClass* kvdbDwgClassMapDesc(KvUInt16 type);

// Defines the members of a class with a fixed type number; X::pseudoConstructor is written by hand.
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
