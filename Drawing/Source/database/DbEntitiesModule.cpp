/*
 * Loads the entities module on demand and has it ensure the default table style, except for a
 * database that uses only the core.
 */
#include "DbEntitiesModule.h"

#include "DbDatabase.h"
#include "KvError.h"
#include "KvRxDynamicLinker.h"

void kvdbEnsureDefaultTableStyle(KvDbDatabase* database) {
  if (database->usingCoreOnly()) return;
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_DbEntities", false);
  auto* entities = dynamic_cast<KvDbEntitiesModule*>(module.get());
  if (!entities) throw KvError_NotThatKindOfClass(module->isA(), KvRxModule::desc());
  entities->ensureDefaultTableStyle(database);
}
