#include "DbEntitiesModule.h"

#include "DbAttribute.h"
#include "DbDimStyleTable.h"
#include "DbMlineStyle.h"
#include "KvError.h"
#include "KvRxDynamicLinker.h"

// Classes of the entities module that the database uses. They are null until that module registers them.
KV_DEFINE_DESCRIPTOR(KvDbText);
KV_DEFINE_DESCRIPTOR(KvDbAttribute);
KV_DEFINE_DESCRIPTOR(KvDbAttributeDefinition);
KV_DEFINE_DESCRIPTOR(KvDbDimStyleTable);
KV_DEFINE_DESCRIPTOR(KvDbDimStyleTableRecord);
KV_DEFINE_DESCRIPTOR(KvDbMlineStyle);

KvDbEntitiesModule& kvdbEntitiesModule() {
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_DbEntities", false);
  auto* entities = dynamic_cast<KvDbEntitiesModule*>(module.get());
  if (!entities) throw KvError_NotThatKindOfClass(module->isA(), KvRxModule::desc());
  return *entities;
}

KvDbEntitiesModule* kvdbFindEntitiesModule() {
  return dynamic_cast<KvDbEntitiesModule*>(kvrxDynamicLinker()->loadModule(L"QX_DbEntities").get());
}
