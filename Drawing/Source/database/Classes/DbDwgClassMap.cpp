/*
 * Keeps the classes with fixed DWG types in an array indexed by type, so that a type leads to its
 * class, and the address of a class back to its type, without a search. A global array beside it
 * points to the entries that are registered at the moment. initEntry() fills both and
 * uninitEntry() reverses it; either throws if the entry is already in the state it would produce.
 */
#include "DbDwgClassMap.h"

#include "Module/ClassTable.h"
#include "KvError.h"
#include "KvRxDictionary.h"
#include "KvRxOverrule.h"
#include <algorithm>

KvRxClass* g_kvDbRegistredDwgClasses[kNumDwgClasses] = {};

// The global array outlives the map, so both ends of the map's life clear its pointers.
KvDbDwgClassMap::KvDbDwgClassMap() { std::fill_n(g_kvDbRegistredDwgClasses, kNumDwgClasses, nullptr); }
KvDbDwgClassMap::~KvDbDwgClassMap() { std::fill_n(g_kvDbRegistredDwgClasses, kNumDwgClasses, nullptr); }

void KvDbDwgClassMap::initEntry(KvUInt16 type, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
                                const KvString& dxfName, int dwgVersion, int maintRelease, KvUInt32 proxyFlags,
                                KvUInt32 customFlags) {
  if (type >= kNumDwgClasses) throw KvError(eInvalidIndex);
  if (g_kvDbRegistredDwgClasses[type]) throw KvError(eDuplicateKey);
  Entry& entry = m_entries[type];
  entry.impl().init(kvrxLoadingModule(), parent, constructor, name, dxfName, kFormatApp, nullptr, dwgVersion,
                    maintRelease, proxyFlags, customFlags, nullptr, nullptr);
  KvRxOverrule::inheritOverrules(&entry);
  kvrxClassDictionary()->putAt(name, &entry);
  g_kvDbRegistredDwgClasses[type] = &entry;
}

void KvDbDwgClassMap::uninitEntry(KvUInt16 type) {
  if (type >= kNumDwgClasses) throw KvError(eInvalidIndex);
  if (!g_kvDbRegistredDwgClasses[type]) throw KvError(eNotInitialized);
  Entry& entry = m_entries[type];
  // Must come before reset(), while the entry still has the name to remove.
  kvrxClassDictionary()->remove(entry.name());
  KvRxOverrule::dropOverrules(&entry);
  entry.impl().reset();
  g_kvDbRegistredDwgClasses[type] = nullptr;
}

// Returns the address of the entry even if it is not registered, where getDesc() returns null.
KvRxClass* KvDbDwgClassMap::getClass(KvUInt16 type) {
  if (type >= kNumDwgTypes) throw KvError(eInvalidInput);
  return &m_entries[type];
}

KvRxClass* KvDbDwgClassMap::getDesc(KvUInt16 type) const {
  if (type >= kNumDwgClasses) throw KvError(eInvalidInput);
  return g_kvDbRegistredDwgClasses[type];
}

// Only compares addresses, because it is called for every object that is written.
int KvDbDwgClassMap::indexOf(const KvRxClass* cls) const {
  // An address before the array, or null, wraps to a huge offset, so one comparison checks both
  // ends.
  const auto offset = reinterpret_cast<std::uintptr_t>(cls) - reinterpret_cast<std::uintptr_t>(m_entries);
  return offset < kNumDwgTypes * sizeof(Entry) ? static_cast<int>(offset / sizeof(Entry)) : -1;
}

// A class without a fixed type gives 0 instead of -1.
KvUInt16 KvDbDwgClassMap::dwgType(const KvRxClass* cls) const {
  return static_cast<KvUInt16>(std::max(indexOf(cls), 0));
}
bool KvDbDwgClassMap::has(const KvRxClass* cls) const { return indexOf(cls) >= 0; }

bool KvDbDwgClassMap::isEntityOfR12(const KvRxClass* cls) const {
  constexpr KvUInt16 kLastType = 37;
  const KvUInt16 type = dwgType(cls);
  // Type 0 is excluded because dwgType() returns it for unknown classes.
  return type > 0 && type <= kLastType;
}
