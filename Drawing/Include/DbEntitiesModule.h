// KvDbEntitiesModule: what the database asks of the module "QX_DbEntities", which it loads by name when it needs it. A
// drawing whose usingCoreOnly() is true does without.
#pragma once

#include "KvArray.h"
#include "KvRxModule.h"

class KvDbDatabase;
class KvDbEntity;

class KvDbEntitiesModule : public KvRxModule {
public:
  virtual void ensureDefaultTableStyle(KvDbDatabase* database) = 0; // creates it when it is missing
  // Appends simpler entities that look the same; eNotImplemented when there are none.
  virtual KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) = 0;
};

// KvError_FileNotFound when the module is missing.
void kvdbEnsureDefaultTableStyle(KvDbDatabase* database);
