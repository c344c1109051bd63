// KvDbEntitiesModule: what the database asks of the module "QX_DbEntities", which has lines, arcs, polylines and texts.
// The database loads it by name when it needs it; a drawing whose usingCoreOnly() is true does without.
#pragma once

#include "KvArray.h"
#include "KvRxModule.h"

class KvDbEntity;

class KvDbEntitiesModule : public KvRxModule {
public:
  // Appends simpler entities that look the same; eNotImplemented when there are none.
  virtual KvResult explodeGeometry(const KvDbEntity* entity, KvArray<KvRxObjectPtr>& pieces) = 0;
};

// Loads the module, which registers its classes. KvError_FileNotFound when it is missing.
KvDbEntitiesModule& kvdbEntitiesModule();
