// The active viewport of a drawing, and its UCS.
#include "DbAbstractViewportData.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbViewportTable.h"
#include "DbViewportTableRecordImpl.h"
#include "Undo/AllOrNothing.h"
#include "Variables/ActiveView.h"

KvDbObjectId KvDbDatabase::activeViewportId() const {
  // With TILEMODE off, the current layout knows its active viewport; the viewport table is used
  // only for tiled model space.
  if (!getTILEMODE()) return KvDbLayoutPtr(currentLayoutId().safeOpenObject())->activeViewportId();
  const KvDbViewportTablePtr tiles = getViewportTableId().safeOpenObject();
  const KvDbObjectId id = tiles->getActiveViewportId();
  // If the table has no active viewport, one is provided and the table is asked again, because the
  // first id is still null. This changes the drawing, hence the const_cast in a const method. If
  // none can be provided, the null id is returned.
  return id.isNull() && kvdbEnsureActiveViewport(const_cast<KvDbDatabase*>(this)) ? tiles->getActiveViewportId() : id;
}

// Shared by the three setCurrentUCS overloads; the arguments are passed on as they are to the
// matching setUcs of the viewport data.
template<class... Ucs> static void setUcsOfActiveViewport(KvDbDatabase* database, const Ucs&... ucs) {
  // Holds the drawing by smart pointer until the whole change is done.
  const KvDbDatabasePtr kept(database);
  kvdbUnlessRefused(database, [&] {
    const KvActiveView view(database, KvDb::kForWrite);
    // Read before setUcs, which may switch this setting on. If it was off, it is switched off
    // again below, so that a change of the current UCS does not alter what is saved with the
    // viewport. applyUcs comes last and sees the final state.
    const bool isSaved = view(&KvDbAbstractViewportData::isUcsSavedWithViewport);
    view.data->setUcs(view.object, ucs...);
    if (!isSaved) view(&KvDbAbstractViewportData::setUcsPerViewport, false);
    view.applyUcs();
  });
}

void KvDbDatabase::setCurrentUCS(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) {
  setUcsOfActiveViewport(this, origin, xAxis, yAxis);
}
void KvDbDatabase::setCurrentUCS(KvDb::OrthographicView view) { setUcsOfActiveViewport(this, view); }
void KvDbDatabase::setCurrentUCS(const KvDbObjectId& ucsId) { setUcsOfActiveViewport(this, ucsId); }

// --- origins of the orthographic UCSs

namespace {

struct BaseOrigin {
  KvGePoint3d (KvDbDatabase::*get)() const;
  void (KvDbDatabase::*set)(KvGePoint3d);
};
struct BaseOrigins {
  BaseOrigin model, paper;
};

// The entries must stay in the order of the enumeration, as the view is used as an index: kTopView
// gives 0, and kRightView must give 5, the last of the six. The macro pastes the side into four
// names, so TOP yields getUCSORGTOP and setUCSORGTOP for model space and the PUCSORG pair for
// paper space.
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
  // Checked before indexing, so a value outside the six views throws and does not read past the
  // table.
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
