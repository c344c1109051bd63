/*
 * Sets up a graphics view in memory for a viewport, and lays a view over the place of a viewport
 * on the paper. The steps of the constructor depend on each other: the module is loaded before the
 * view is created, and the context knows its database before it fills in the data for init.
 */
#include "MemoryGsView.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsClientViewInfo.h"
#include "KvRxDynamicLinker.h"
#include "Viewports/DbViewportImpl.h"

KvDbObjectId kvdbSpaceShownIn(const KvDbObject* viewport) {
  const KvDbViewportPtr onPaper = KvDbViewport::cast(viewport);
  const bool showsPaper = !onPaper.isNull() && KvDbViewportImpl::isOverallVport(onPaper);
  return showsPaper ? onPaper->ownerId() : viewport->database()->getModelSpaceId();
}

KvMemoryGsView::KvMemoryGsView(KvDbDatabase* database, const KvDbObject* viewport) {
  constexpr KvInt32 kWidth = 1280, kHeight = 1024;
  if (!database) throw KvError(eNoDatabase);
  m_pModule = kvrxDynamicLinker()->loadModule(L"QX_Gs.dll", false);
  m_context.setDatabase(database);
  m_pView = kvrxCreateObject(L"KvGsViewImpl");
  m_pView->setUserGiContext(&m_context);
  KvGsClientViewInfo info;
  m_context.fillGsClientViewInfo(viewport->objectId(), info);
  m_pView->init(nullptr, &info, false);
  m_pView->add(KvDbBlockTableRecordPtr(kvdbSpaceShownIn(viewport).safeOpenObject()), nullptr);
  KvAbstractViewPEPtr(m_pView)->setView(m_pView, viewport);
  KvDbViewportImpl::correctOverallGsView(m_pView, KvDbViewport::cast(viewport));
  // Without a window there is no size to take over, so a fixed one defines the device coordinates.
  // kvdbPlaceOnPaper replaces it where the view has to match a viewport.
  m_pView->setViewport(KvGsDCRect(0, 0, kWidth, kHeight));
}

void kvdbPlaceOnPaper(KvGsView& view, const KvDbViewport* viewport, const KvGeMatrix3d& paperToDevice) {
  view.setViewport(KvDbViewportImpl::placeOnDevice(viewport, paperToDevice));
  // counts divides the outline into polygons, so the points have to be converted one for one and
  // in the same order.
  KvArray<KvInt32> counts;
  KvArray<KvGePoint3d> outline;
  kvdbGetViewportClipBoundary(viewport, counts, outline);
  KvArray<KvGePoint2d> onDevice;
  for (const KvGePoint3d& point : std::as_const(outline)) onDevice.append((paperToDevice * point).convert2d());
  view.setViewportClipRegion(static_cast<int>(counts.size()), counts.getPtr(), onDevice.getPtr());
}
