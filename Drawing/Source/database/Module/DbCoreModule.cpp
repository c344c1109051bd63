// The module object of the database, and what it provides for the layers below. See Classes.def for all that it
// registers.
#include "DbDwgClassMap.h"
#include "DbObject.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvDbRootInit.h"
#include "KvError.h"
#include "KvGiInit.h"
#include "KvRxModule.h"

#define KV_CLASS_TABLE "Classes.def"
#include "ClassTableSteps.h"

namespace {

KvString nameInAudit(const KvRxObject* object) { // empty for objects that are not database objects
  const bool isDbObject = !object || object->isKindOf(KvDbObject::desc());
  return isDbObject ? kvDbGetObjectName(static_cast<const KvDbObject*>(object)) : KvString();
}

KvDbDwgClassMap* s_pDwgClassMap = nullptr;

class KvDbCoreModule : public KvRxModule {
public:
  KvDbCoreModule() {
    KV_ASSERT(s_pDwgClassMap == 0);
    s_pDwgClassMap = &m_dwgClassMap;
  }
  ~KvDbCoreModule() override { s_pDwgClassMap = nullptr; }

  void initModule() override { kvdbStartModule(kModuleSteps); }
  void uninitModule() override { kvdbStopModule(kModuleSteps); }

private:
  KvDbDwgClassMap m_dwgClassMap;
};

} // namespace

KV_DEFINE_MODULE(KvDbCoreModule);

KV_DEFINE_STEP(DbRootLayer, kvDbRootInitialize, kvDbRootUninitialize);
KV_DEFINE_STEP(GiLayer, kvGiInitialize, kvGiUninitialize);
KV_DEFINE_STEP(
    ObjectNamesInAudits, [] { KvAuditInfo::setObjectNameFunc(nameInAudit); },
    [] { KvAuditInfo::setObjectNameFunc(nullptr); });

KvDbDwgClassMap& kvDbDwgClassMap() {
  if (!s_pDwgClassMap) throw KvError(eNotInitialized);
  return *s_pDwgClassMap;
}

KvRxClass* kvdbDwgClassMapDesc(KvUInt16 type) { return kvDbDwgClassMap().getDesc(type); }
