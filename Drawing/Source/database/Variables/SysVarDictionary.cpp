// The dictionary of all system variables, and access to variables by name.
#include "ByName.h"
#include "Module/ClassTable.h"
#include "DbErrorInvalidSysvar.h"
#include "KvRxDictionaryImpl.h"
#include "QuasiVariable.h"

namespace {

using NameDictionary = KvRxDictionaryImpl<KvString::lessnocase, KvSharedMutex>;

KvRxDictionary* g_SysVarDict = nullptr; // owned by the system registry

// The raw pointer outlives the local smart pointer because the registry holds the dictionary. It
// is valid until the key is removed there.
KvRxDictionary* publishNameDictionary(const KvChar* key) {
  const KvSmartPtr<KvRxDictionary> dictionary = KvRxObjectImpl<NameDictionary, KvRxDictionary>::createObject();
  kvrxSysRegistry()->putAt(KvString(key), dictionary);
  return dictionary;
}

// Never returns null: an unknown name throws, and so does a call before kvdbInitSysVars or after
// kvdbUninitSysVars.
KvRxObjectPtr entryOfVariable(const KvString& name) {
  if (!g_SysVarDict) throw KvError(eNotInitialized);
  KvRxObjectPtr entry = g_SysVarDict->getAt(name);
  if (entry.isNull()) throw KvError_UnknownSysvar(name);
  return entry;
}

} // namespace

// The dictionary keeps the entry alive, so the caller can go on filling it in through the
// reference. The dictionary must exist by then; this is not tested here.
KvSysVarInfo& KvByName::newEntry(const KvChar* name, KvSysVarInfo::Hook hook) {
  const KvSysVarInfoPtr entry = KvRxObjectImpl<KvSysVarInfo>::createObject();
  entry->hook = hook;
  g_SysVarDict->putAt(KvString(name).makeUpper(), entry);
  return *entry;
}

KvSysVarInfo& KvByName::entryNamed(const KvChar* name) { return static_cast<KvSysVarInfo&>(*entryOfVariable(name)); }

void kvdbInitSysVars() {
  KV_ASSERT(!g_SysVarDict);
  // Must be set before the registration calls below, since newEntry writes to it.
  g_SysVarDict = publishNameDictionary(KVDB_SYSVARDICT);
  publishNameDictionary(KVDB_SETVARDICT);
  kvdbRegisterDimensionVars();
  kvdbRegisterHeaderVars();
  kvdbRegisterApplicationVars();
  kvdbRegisterQuasiVars();
}

void kvdbUninitSysVars() {
  // Cleared before the registry lets go of the dictionary, so that a later lookup throws
  // eNotInitialized and does not follow a dangling pointer.
  g_SysVarDict = nullptr;
  for (const KvChar* key : {KVDB_SYSVARDICT, KVDB_SETVARDICT}) kvrxSysRegistry()->remove(KvString(key));
}

KV_DEFINE_STEP(SystemVariables, kvdbInitSysVars, kvdbUninitSysVars);

KvResBufPtr KvDbDatabase::getSysVar(const KvString& name) const {
  const KvRxObjectPtr entry = entryOfVariable(name);
  return static_cast<const KvSysVarInfo&>(*entry).getter(this);
}

void KvDbDatabase::setSysVar(const KvString& name, const KvResBuf* value) {
  const KvRxObjectPtr entry = entryOfVariable(name);
  const auto setter = static_cast<const KvSysVarInfo&>(*entry).setter;
  // An entry without a setter belongs to a variable that can be read but not set by name.
  if (!setter) throw KvError(eNotImplemented);
  setter(this, value);
}
