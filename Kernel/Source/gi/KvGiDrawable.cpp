#include "Gi/KvGiDrawable.h"

#include "Gs/KvGsCache.h"
#include "KvGiInit.h"

KV_NO_CONS_DEFINE_MEMBERS(KvGiDrawable, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsCache, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsModel, KvRxObject);

KvResult KvGiDrawable::getGeomExtents(KvGeExtents3d&) const { return eNotImplemented; }

void kvGiInitialize() {
  KvGiDrawable::rxInit();
  KvGsCache::rxInit();
  KvGsModel::rxInit();
}

void kvGiUninitialize() {
  KvGsModel::rxUninit();
  KvGsCache::rxUninit();
  KvGiDrawable::rxUninit();
}
