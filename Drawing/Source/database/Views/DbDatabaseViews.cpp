// What a drawing answers about its viewports and coordinate systems.
#include "DbDatabase.h"
#include "DbViewportTable.h"

KvDbObjectId KvDbDatabase::activeViewportId() const {
  if (!getTILEMODE()) throw KvError(eNotImplemented); // needs viewports on sheets
  return KvDbViewportTablePtr(getViewportTableId().safeOpenObject())->getActiveViewportId();
}

// --- origins of the orthographic systems

namespace {

struct BaseOrigin {
  KvGePoint3d (KvDbDatabase::*get)() const;
  void (KvDbDatabase::*set)(KvGePoint3d);
};
struct BaseOrigins {
  BaseOrigin model, paper;
};

const BaseOrigins& originsOf(KvDb::OrthographicView view) {
#define KV_ORIGINS(SIDE)                                                                                               \
  {                                                                                                                    \
    {&KvDbDatabase::getUCSORG##SIDE, &KvDbDatabase::setUCSORG##SIDE}, {                                                \
      &KvDbDatabase::getPUCSORG##SIDE, &KvDbDatabase::setPUCSORG##SIDE                                                 \
    }                                                                                                                  \
  }
  static constexpr BaseOrigins kOrigins[] = {KV_ORIGINS(TOP),  KV_ORIGINS(BOTTOM), KV_ORIGINS(FRONT),
                                             KV_ORIGINS(BACK), KV_ORIGINS(LEFT),   KV_ORIGINS(RIGHT)};
#undef KV_ORIGINS
  if (view < KvDb::kTopView || view > KvDb::kRightView) throw KvError(eInvalidInput);
  return kOrigins[view - KvDb::kTopView];
}

} // namespace

KvGePoint3d KvDbDatabase::getUCSBASEORG(KvDb::OrthographicView view) const {
  return (this->*originsOf(view).model.get)();
}
KvGePoint3d KvDbDatabase::getPUCSBASEORG(KvDb::OrthographicView view) const {
  return (this->*originsOf(view).paper.get)();
}
void KvDbDatabase::setUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin) {
  (this->*originsOf(view).model.set)(origin);
}
void KvDbDatabase::setPUCSBASEORG(KvDb::OrthographicView view, const KvGePoint3d& origin) {
  (this->*originsOf(view).paper.set)(origin);
}
