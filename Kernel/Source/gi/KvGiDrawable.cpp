#include "Gi/KvGiDrawable.h"

#include "Gi/KvGiLayerTraits.h"
#include "Gi/KvGiLinetypeTraits.h"
#include "Gi/KvGiSubEntityTraits.h"
#include "Gi/KvGiTextStyleTraits.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gs/KvGsCache.h"
#include "KvGiInit.h"
#include <iterator>

KV_NO_CONS_DEFINE_MEMBERS(KvGiDrawable, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsCache, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGsModel, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiDrawableTraits, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiSubEntityTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiLayerTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiLinetypeTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiTextStyleTraits, KvGiDrawableTraits);
KV_NO_CONS_DEFINE_MEMBERS(KvGiCommonDraw, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvGiViewportDraw, KvGiCommonDraw);

KvResult KvGiDrawable::getGeomExtents(KvGeExtents3d&) const { return eNotImplemented; }

namespace {

struct Registration {
  void (*start)();
  void (*stop)();
};
template<class X> constexpr Registration registered = {&X::rxInit, &X::rxUninit};

constexpr Registration kClasses[] = { // parents first
    registered<KvGiDrawable>,       registered<KvGsCache>,           registered<KvGsModel>,
    registered<KvGiDrawableTraits>, registered<KvGiSubEntityTraits>, registered<KvGiLayerTraits>,
    registered<KvGiLinetypeTraits>, registered<KvGiTextStyleTraits>,
    registered<KvGiCommonDraw>,     registered<KvGiViewportDraw>,
};

} // namespace

void kvGiInitialize() {
  for (const Registration& cls : kClasses) cls.start();
}

void kvGiUninitialize() {
  for (auto cls = std::rbegin(kClasses); cls != std::rend(kClasses); ++cls) cls->stop();
}
