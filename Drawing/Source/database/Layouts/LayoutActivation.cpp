// What happens after a layout has been entered. On the first visit, a paper-space layout gets a paper size and its
// overall viewport. The header variables get the coordinate systems of the viewports.
#include "Database/DbDatabaseState.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbLayoutImpl.h"
#include "DbPlotSettingsValidator.h"
#include "DbRoot/KvErrorWithId.h"
#include "Undo/AllOrNothing.h"
#include "Viewports/DbViewportImpl.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "Views/SceneClasses.h"
#include "DbViewportTable.h"
#include <algorithm>

namespace {

// Files may contain any value.
bool isNoLength(double value) { return !(std::abs(value) > 1e-10 && std::abs(value) < 1e100); }

// Also sets the header variables, if the layout has the active paper space.
void setSheetLimits(KvDbLayout* sheet, const KvGePoint2d& min, const KvGePoint2d& max) {
  KvDbLayoutImpl* impl = writing<KvDbLayoutImpl>(sheet);
  sheet->setLIMMIN(impl->m_limMin = min);
  sheet->setLIMMAX(impl->m_limMax = max);
}

// Gives the layout A4 or Letter paper in landscape orientation if it has no paper size. Otherwise returns false.
bool setupPaperSettings(const KvDbLayout* layout) {
  const KvPlotPaper& paper = reading<KvDbLayoutImpl>(layout)->m_paper;
  if (!isNoLength(paper.width) && !isNoLength(paper.height)) return false;
  const KvDbLayoutPtr sheet = layout->objectId().safeOpenObject(KvDb::kForWrite);
  KvDbLayoutImpl* impl = writing<KvDbLayoutImpl>(sheet);
  impl->m_plotRotation = KvDbLayout::k90degrees;
  impl->m_plotType = KvDbLayout::kLayout;
  impl->m_plotCfgName = kNoDeviceInFiles;
  if (sheet->database()->getMEASUREMENT() == KvDb::kMetric) {
    impl->m_plotPaperUnits = KvDbLayout::kMillimeters;
    impl->m_paper = {210, 297, 7.5, 20, 7.5, 20};
    impl->m_canonicalMediaName = L"ISO_A4_(210.00_x_297.00_MM)";
    setSheetLimits(sheet, {-20, -7.5}, {277, 202.5});
  } else {
    impl->m_paper = {215.9, 279.4, 6.35, 6.35, 6.35001, 6.35001};
    impl->m_canonicalMediaName = L"Letter_(8.50_x_11.00_Inches)";
    setSheetLimits(sheet, {-0.25, -0.25}, {10.75, 8.25});
  }
  return true;
}

// The viewport shows the limits or, if they are invalid, the paper, with a small border around it.
KvDbViewportPtr addOverallViewport(const KvDbLayout* sheet) {
  setupPaperSettings(sheet);
  const KvDbLayoutImpl* impl = reading<KvDbLayoutImpl>(sheet);
  KvGePoint2d min = impl->m_limMin;
  KvGeVector2d size = impl->m_limMax - min;
  if (isNoLength(size.x) || isNoLength(size.y)) {
    KvGePoint3d border[4], margin[4];
    impl->getBorderMarginRotatedRects(border, margin);
    min = border[0].convert2d();
    size = border[2].convert2d() - min;
  }
  const KvGePoint2d center = (kvdbAreFinite(min.x, min.y) ? min : KvGePoint2d()) + size / 2;
  constexpr double kWithSurroundings = 1.058;

  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  viewport->setDatabaseDefaults(sheet->database());
  kvThrowIfFailed(
      viewport->setLayer(sheet->database()->getLayerZeroId(), false, true)); // the current one may be hidden
  viewport->setCenterPoint(KvGePoint3d(center.x, center.y, 0));
  viewport->setViewCenter(center);
  viewport->setWidth(std::abs(size.x) * kWithSurroundings);
  viewport->setHeight(std::abs(size.y) * kWithSurroundings);
  viewport->setViewHeight(viewport->height());
  KvDbBlockTableRecordPtr(sheet->getBlockTableRecordId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(viewport);
  return viewport;
}

// Ignores a locked layer, which must not prevent the user from switching to the layout.
KvDbViewportPtr openToActivate(const KvDbObjectId& id) { return KvDbEntityImpl::openDespiteLock(id, true); }

KvDbObjectId existingOverallViewport(const KvDbLayout* sheet) {                 // null if there is none; may be erased
  if (!sheet->overallVportId().isValid()) kvdbInvalidateLayoutViewports(sheet); // the viewport may not exist any more
  return sheet->overallVportId();
}

KvDbViewportPtr openUnerased(const KvDbObjectId& id) {
  const KvDbViewportPtr viewport = openToActivate(id);
  if (viewport->isErased())
    if (const KvResult refused = viewport->erase(false); refused != eOk) throw KvError_WithId(refused, id);
  return viewport;
}

KvDbViewportPtr prepareOverallViewport(const KvDbLayout* sheet) {
  const KvDbObjectId id = existingOverallViewport(sheet);
  if (id.isNull()) return addOverallViewport(sheet);
  const KvDbViewportPtr overall = openUnerased(id);
  if (setupPaperSettings(sheet)) {
    const KvDbLayoutPtr changed = sheet->objectId().safeOpenObject(KvDb::kForWrite);
    const KvGePoint2d& origin = reading<KvDbLayoutImpl>(sheet)->m_plotOrigin;
    const KvGeVector2d offset(-origin.y, -origin.x); // the paper is rotated by 90 degrees
    setSheetLimits(changed, sheet->getLIMMIN() + offset, sheet->getLIMMAX() + offset);
  }
  return overall;
}

// The plot of a layout that nobody has set up fits everything on the paper.
void plotEverything(const KvDbLayout* sheet) {
  KvDbHostAppServices* application = sheet->database()->appServices();
  KvDbPlotSettingsValidator* validator = application ? application->plotSettingsValidator() : nullptr;
  if (!validator) return;
  const KvDbLayoutPtr changed = sheet->objectId().safeOpenObject(KvDb::kForWrite);
  kvThrowIfFailed(validator->setStdScaleType(changed, KvDbLayout::kScaleToFit));
  kvThrowIfFailed(validator->setPlotType(changed, KvDbLayout::kExtents));
  KvGeExtents2d paper;
  KvDbLayoutImpl::getLayoutPaperExtents(changed, paper);
  setSheetLimits(changed, paper.minPoint(), paper.maxPoint());
}

void activateOverall(const KvDbViewportPtr& viewport) {
  KvDbViewportImpl::updatePaperSpaceFromViewport(viewport, KvDbViewportImpl::ownUcsParts(viewport));
}

void activateFloating(const KvDbObjectId& id, bool onLayoutActivation) {
  const KvDbViewportPtr viewport = id.safeOpenObject();
  KvDbViewportImpl::updateModelSpaceFromViewport(viewport, KvDbViewportImpl::ownUcsParts(viewport), onLayoutActivation);
}

KvDbObjectId lastFloatingViewport(const KvDbLayout* sheet) { // the one that was active last; null if there is none
  for (const KvDbObjectId& id : std::as_const(KvDbLayoutImpl::validateLists(sheet)->m_viewportStack))
    if (!id.isErased() && id != sheet->overallVportId()) return id;
  return KvDbObjectId();
}

} // namespace

void KvDbLayoutImpl::activated(const KvDbLayout* layout) {
  if (layout->modelType()) {
    (void)kvdbEnsureActiveViewport(layout->database());
    return KvDbViewportTableRecordImpl::activated(
        KvDbViewportTableRecordPtr(layout->activeViewportId().safeOpenObject()), true);
  }
  activateOverall(prepareOverallViewport(layout));
  // While model space is current, it has the coordinate system of its active viewport, whichever layout has the active
  // paper space.
  if (const KvDbObjectId floating = lastFloatingViewport(layout);
      !layout->database()->getTILEMODE() && !floating.isNull())
    activateFloating(floating, true);
}

void KvDbLayoutImpl::prepareForWindow(const KvDbLayout* sheet) {
  KvDbDatabase* drawing = sheet->database();
  if (drawing->isMultiThreadedMode() || KvDbDatabaseState::getImpl(drawing)->isPerformingDbUndo()) return;
  KvDbObjectId overall = existingOverallViewport(sheet);
  const KvPlotPaper& paper = reading<KvDbLayoutImpl>(sheet)->m_paper;
  if (!overall.isErased() && !isNoLength(paper.width) && !isNoLength(paper.height)) return;
  const bool isInTransaction = drawing->numActiveTransactions() > 0;
  // Redo could bring a second overall viewport. One that only redo could have brought back is gone afterwards.
  if (!isInTransaction && overall.isErased() && drawing->hasRedo()) {
    drawing->clearRedo();
    overall = existingOverallViewport(sheet);
  }
  const auto prepare = [&] {
    if (setupPaperSettings(sheet)) plotEverything(sheet);
    if (overall.isNull())
      addOverallViewport(sheet)->zoomExtents();
    else
      openUnerased(overall);
  };
  // Showing a drawing is no undo step: the user could not undo further if it became one after each undo. In a
  // transaction, however, the changes are recorded, since an abort must revert them.
  if (isInTransaction) return kvdbAllOrNothing(drawing, prepare);
  const KvDbDerivedWrite derived(drawing);
  prepare();
}

static bool lacksOverallViewport(const KvDbLayout* sheet) { // although it has others
  return !sheet->modelType() && sheet->overallVportId().isValid() && sheet->overallVportId().isErased() &&
         !sheet->getViewportArray().isEmpty();
}

void KvDbLayoutImpl::uneraseOverallViewports(const KvDbDatabase* database) {
  const KvDbDictionaryPtr layouts = KvDbDictionary::cast(database->getLayoutDictionaryId(false).openObject());
  if (layouts.isNull()) return;
  for (const KvDbDictionaryIterator& entry : *layouts)
    if (const KvDbLayoutPtr layout = KvDbLayout::cast(entry.objectId().openObject());
        !layout.isNull() && lacksOverallViewport(layout))
      (void)openToActivate(layout->overallVportId())->erase(false); // an overrule may refuse this
}

void KvDbLayoutImpl::setOverallViewport(const KvDbLayout* sheet, KvDbObjectId viewport) {
  if (viewport.isNull()) viewport = addOverallViewport(sheet)->objectId();
  const KvDbBlockTableRecordPtr block = sheet->getBlockTableRecordId().safeOpenObject(KvDb::kForWrite);
  KvDbBlockTableRecordImpl::writeEntityListUndo(block);
  auto* list = implOf<KvDbBlockTableRecordImpl>(block);
  list->remove(viewport);
  list->insertId(0, viewport); // some files have no other order of viewports
  KvDbObjectIdArray viewports = sheet->getViewportArray();
  viewports.remove(viewport);
  viewports.insertAt(0, viewport);
  changeSilently(sheet)->setLists(viewports, viewports[1]);
}

void KvDbLayoutImpl::addSunForWindow(const KvDbLayout* layout) {
  KvDbDatabase* const drawing = layout->database();
  if (drawing->hasRedo() || drawing->isMultiThreadedMode() || !kvdbHasSceneClass(kSunClassName)) return;
  const KvDbObjectPtr active = layout->activeViewportId().openObject();
  // Showing a drawing is no undo step. In a transaction the sun is recorded, since an abort must remove it.
  const KvDbDerivedWrite derived(drawing->numActiveTransactions() == 0 ? drawing : nullptr);
  if (const KvDbViewportPtr viewport = KvDbViewport::cast(active); !viewport.isNull())
    KvDbViewportImpl::ensureSun(viewport);
  else
    kvdbSetupDefaultSun(active);
}

void KvDbLayoutImpl::viewportErased(const KvDbViewport* viewport) {
  const KvDbLayoutPtr sheet = KvDbViewportImpl::getLayoutId(viewport).safeOpenObject();
  const KvDbObjectIdArray stack = validateLists(sheet)->m_viewportStack;
  const auto erased = std::find(stack.begin(), stack.end(), viewport->objectId());
  const auto isFloating = [&](const KvDbObjectId& id) { return !id.isErased() && id != sheet->overallVportId(); };
  if (erased == stack.end() || std::any_of(stack.begin(), erased, isFloating)) return;
  if (const KvDbObjectId next = lastFloatingViewport(sheet); !next.isNull()) return activateFloating(next, true);
  const KvDbViewportTablePtr tiles = sheet->database()->getViewportTableId().safeOpenObject();
  if (const KvDbViewportTableRecordPtr tile = tiles->getActiveViewportId().openObject();
      !tile.isNull() && tile->isUcsSavedWithViewport())
    reading<KvDbViewportTableRecordImpl>(tile)->ucs().makeCurrent(sheet->database(), KvUcsSpace::kModel);
}

void KvDbLayout::setActiveViewportId(KvDbObjectId id) {
  const KvDbViewportPtr viewport = id.safeOpenObject();
  if (!Impl::validateLists(this)->m_viewports.contains(id)) throw KvError(eInvalidInput);
  const KvDbDatabasePtr kept(database());
  assertWriteEnabled();
  Impl::validateLists(this)->bringToFront(id);
  if (!isDBRO() || objectId() != database()->currentLayoutId()) return;
  if (id == overallVportId()) return activateOverall(openToActivate(id));
  activateFloating(id, false);
}
