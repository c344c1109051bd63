// Which annotation scale a view displays.
#include "DbDatabase.h"
#include "DbEntityExtensions.h"
#include "DbBlockTableRecord.h"
#include "DbLayout.h"
#include "DbObjectContextPE.h"
#include "DbScale.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiViewportDraw.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "ShownSpace.h"
#include "XrefScales.h"
#include <cmath>

// Decides which context data of an annotative object apply to a drawing operation, or that the
// object is not displayed in it. The draw object yields a viewport ID, and the kind of viewport
// tells whether the rules of a layout or those of model space hold. kvdbGetCurrentContext()
// derives the scale from that, and kvdbGetContextDataAndScale() looks up the data for this scale.
// A draw object without a view yields a null ID, and the decision then falls to settings of the
// drawing.
KvDbObjectId kvdbViewportOf(const KvGiCommonDraw* draw) {
  const auto* inView = dynamic_cast<const KvGiViewportDraw*>(draw);
  return inView ? inView->viewportObjectId() : nullptr;
}

bool kvdbIsForAllViews(const KvGiCommonDraw* draw) {
  // The comparison relies on the order of the enumerators: kRegenForExtents and whatever follows
  // it count for all views.
  return draw->regenType() >= kRegenForExtents || (draw->isMeasuring() && kvdbViewportOf(draw).isNull());
}

bool kvdbShowsLayout(const KvGiCommonDraw* draw, const KvDbDatabase* drawing) {
  const KvDbObjectPtr viewport = kvdbViewportOf(draw).openObject();
  // A viewport entity means a layout whatever TILEMODE says, and a viewport table record means
  // model space. TILEMODE decides only if there is neither.
  if (!KvDbViewport::cast(viewport).isNull()) return true;
  return KvDbViewportTableRecord::cast(viewport).isNull() && !drawing->getTILEMODE();
}

namespace {

KvDbDatabasePtr drawingOf(KvGiCommonDraw* draw) { return KvDbDatabase::cast(draw->context()->database()); }

KvSmartPtr<KvDbAnnotationScale> scaleNamed(const KvDbDatabase* drawing, const KvString& name) {
  return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(name);
}

bool showsAllScales(const KvGiCommonDraw* draw, const KvDbDatabase* drawing) {
  if (!kvdbShowsLayout(draw, drawing)) return drawing->getANNOALLVISIBLE();
  const KvDbViewportPtr viewport = KvDbViewport::cast(kvdbViewportOf(draw).openObject());
  // The owner of a viewport is the block of its layout, which need not be the current paper space.
  // If no layout can be opened, the answer is false.
  const KvDbObjectId block = viewport.isNull() ? drawing->getPaperSpaceId() : viewport->ownerId();
  const KvDbBlockTableRecordPtr paper = KvDbBlockTableRecord::cast(block.openObject());
  const KvDbLayoutPtr layout = paper.isNull() ? nullptr : KvDbLayout::cast(paper->getLayoutId().openObject());
  return !layout.isNull() && layout->annoAllVisible();
}

bool isShownAtOtherScales(KvGiCommonDraw* draw, const KvDbDatabase* drawing, const KvDbObject* object) {
  if (draw->regenType() >= kRegenForExplode || showsAllScales(draw, drawing)) return true;
  const KvSmartPtr<KvDbAnnotativeObjectPE> extension = KvDbAnnotativeObjectPE::cast(object);
  return !extension.isNull() && extension->forceAnnoAllVisible(object);
}

} // namespace

KvDbAnnotationScalePtr kvdbGetCurrentContext(KvGiCommonDraw* draw, const KvDbObject* object) {
  const KvDbDatabasePtr drawing = drawingOf(draw);
  if (drawing.isNull()) return nullptr;
  const auto* inView = dynamic_cast<const KvGiViewportDraw*>(draw);
  // The scale of the viewport is looked up by name in the collection of the drawing. If a step
  // finds nothing, the current context of that collection serves instead.
  if (inView && draw->regenType() < kRegenForSavedGraphics && kvdbShowsLayout(draw, drawing))
    if (const KvDbObjectPtr scale = KvDbObjectId(inView->viewport().annotationScaleId()).openObject(); !scale.isNull())
      if (const KvDbAnnotationScalePtr found = scaleNamed(drawing, KvSmartPtr<KvDbScale>(scale)->scaleName());
          !found.isNull())
        return found;
  return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->currentContext(object);
}

// Pass a null `contextData`, since it is not cleared if there is no current scale. A result of
// false means that there is nothing to display.
bool kvdbGetContextDataAndScale(KvGiCommonDraw* draw, const KvDbObject* object,
                                KvDbAnnotScaleObjectContextDataPtr& contextData, double* scale, bool ratioForDefault) {
  const KvDbObjectContextPEPtr contexts = kvdbContextsOf(object);
  const KvDbDatabasePtr drawing = drawingOf(draw);
  if (contexts.isNull() || drawing.isNull()) return false;
  if (const KvDbAnnotationScalePtr current = kvdbGetCurrentContext(draw, object); !current.isNull()) {
    contextData = contexts->getContextData(object, *current);
    if (contextData.isNull()) contextData = kvdbDataInXref(kvdbEntityImplOf(object), *current);
  }
  if (contextData.isNull()) {
    // An object that lacks the current scale is hidden, unless the settings ask for all scales;
    // then its default data are displayed.
    if (!isShownAtOtherScales(draw, drawing, object)) return false;
    contextData = contexts->getDefaultContextData(object, KVDB_ANNOTATIONSCALES_COLLECTION);
    if (contextData.isNull()) return false;
  }
  if (!scale) return true;
  const KvDbObjectContextDataPtr first = contexts->getDefaultContextData(object, KVDB_ANNOTATIONSCALES_COLLECTION);
  // The factor compares the default data with the chosen ones: 0.5 for the default and 0.25 for
  // the chosen data give 0.5 / 0.25 = 2. An unknown scale or one near 0 gives 1, as do the default
  // data themselves unless `ratioForDefault` is set.
  double own = 0;
  const bool isKnown = contextData->getScale(own) == eOk && std::abs(own) > 1e-10;
  const bool isOne = !isKnown || (!ratioForDefault && contextData->isDefaultContextData());
  *scale = isOne ? 1 : KvDbEntityImpl::relativeSize(contextData, first);
  return true;
}

bool kvdbIsPaperOriented(const KvDbObject* block) { return block && kvdbIsXDataSwitchOn(block, L"AcadAnnoPO"); }
