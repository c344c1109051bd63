#include "ClassTable.h"

#include "DbDwgClassMap.h"
#include "DbObject.h"
#include "KvError.h"
#include "KvThreads.h"
#include "LibraryClasses.h"
#include <unordered_map>

namespace {
KvMutex g_classesLock;
std::unordered_map<const KvRxClass*, const KvChar*> g_classes; // with their GUIDs; null if it is inherited
} // namespace

void kvdbStartModule(std::span<const KvPlacedStep> steps) {
  size_t done = 0;
  try {
    for (; done < steps.size(); ++done) steps[done].step->start();
  } catch (...) {
    kvdbStopModule(steps.first(done));
    throw;
  }
}

void kvdbStopModule(std::span<const KvPlacedStep> steps) {
  for (size_t i = steps.size(); i-- > 0;) steps[i].step->stop();
}

const KvChar* kvdbClassGuid(const KvRxClass* cls) {
  const KvMutexAutoLock lock(g_classesLock);
  for (; cls; cls = cls->myParent())
    if (const auto found = g_classes.find(cls); found != g_classes.end() && found->second) return found->second;
  return nullptr;
}

static void assertState(const KvClassRow& row, const char* state, const std::source_location& where) {
  kvrxAssertClassState(row.className, state, where.file_name(), static_cast<int>(where.line()));
}

bool kvdbIsLibraryClass(const KvRxClass* cls) {
  const KvMutexAutoLock lock(g_classesLock);
  return g_classes.contains(cls);
}

void kvdbInitClass(KvRxClass*& desc, KvRxClass* parent, KvPseudoConstructor constructor, const KvClassRow& row,
                   KvAppNameCallback callback, std::source_location where) {
  if (desc) {
    assertState(row, "already initialized", where);
    throw KvError(row.dwgType < 0 ? eAlreadyRegistered : eDuplicateKey);
  }
  if (!parent) throw KvError(KvString(row.className) + L" is registered before its parent");
  if (row.dwgType < 0) {
    desc = newKvRxClass(row.name, parent, constructor, row.dwgVersion, row.maintRelease, row.proxyFlags, row.dxfName,
                        row.appName, callback, row.customFlags, nullptr, nullptr);
  } else {
    const auto type = static_cast<KvUInt16>(row.dwgType);
    kvDbDwgClassMap().initEntry(type, parent, constructor, row.name, row.dxfName, row.dwgVersion, row.maintRelease,
                                row.proxyFlags, row.customFlags);
    desc = kvdbDwgClassMapDesc(type);
  }
  const KvMutexAutoLock lock(g_classesLock);
  g_classes[desc] = row.guid;
}

void kvdbUninitClass(KvRxClass*& desc, const KvClassRow& row, std::source_location where) {
  if (!desc) {
    assertState(row, "not initialized yet", where);
    throw KvError(eNotInitialized);
  }
  {
    const KvMutexAutoLock lock(g_classesLock);
    g_classes.erase(desc);
  }
  if (row.dwgType < 0)
    deleteKvRxClass(desc);
  else
    kvDbDwgClassMap().uninitEntry(static_cast<KvUInt16>(row.dwgType));
  desc = nullptr;
}

KvRxObjectPtr kvdbCreateOrThrow(const KvRxClass* desc, const KvClassRow& row) {
  if (!desc && row.dwgType >= 0) {
    const KvChar* cure = KvDbObject::desc() ? L": create a drawing first, which loads the module QX_DbEntities" : L"";
    throw KvError(KvString(row.className) + L" is not loaded" + cure);
  }
  if (!desc)
    throw KvError(eNotInitialized)
        .attachPreviousError(KvError(KvString(row.className) + L": kvInitializeDbCore has not been called"));
  return desc->create();
}
