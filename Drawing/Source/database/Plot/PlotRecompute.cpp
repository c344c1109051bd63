// Calculations with the area that a page setup plots: the scale to fit, and the position of the plot on the paper.
#include "DbPlotSettingsValidatorImpl.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbPlotSettingsImpl.h"
#include "DbViewportTable.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvAbstractViewPE.h"
#include "KvAssert.h"
#include <algorithm>
#include <optional>

namespace {

struct PlotArea { // in the plane of the view
  KvGePoint2d min, max;
  KvGePoint2d target; // the position of the view's target
};

KvDbObjectPtr openNeeded(const KvDbObjectId& id) {
  if (id.isNull()) throw KvError(eNullObjectId);
  return id.safeOpenObject();
}

// For paper space: the layout itself or, for a named page setup, that of the active paper space.
KvDbLayoutPtr openPlottedLayout(const KvDbPlotSettings* settings) {
  if (const KvDbLayoutPtr sheet = KvDbLayout::cast(settings); !sheet.isNull()) return sheet;
  return openNeeded(KvDbBlockTableRecordPtr(openNeeded(settings->database()->getPaperSpaceId()))->getLayoutId());
}

// Opens the view that is plotted. In paper space, this is the overall viewport of the layout. Throws eNullObjectId if
// there is no such view.
KvDbObjectPtr openPlottedView(const KvDbPlotSettings* settings, const KvPlotValues& values) {
  const KvDbDatabase* database = settings->database();
  if (values.m_plotType == KvDbPlotSettings::kView) return openNeeded(values.m_plotViewId);
  if (settings->modelType())
    return openNeeded(KvDbViewportTablePtr(openNeeded(database->getViewportTableId()))->getActiveViewportId());
  return openNeeded(openPlottedLayout(settings)->overallVportId());
}

PlotArea areaBetween(const KvGePoint2d& a, const KvGePoint2d& b, const KvGePoint2d& target) {
  return {{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}, target};
}

// A layout gets its overall viewport on the first visit. An empty one has only its limits.
std::optional<PlotArea> extentsOfUnvisited(const KvDbLayout* sheet) {
  KvGeExtents3d box;
  if (openNeeded(sheet->getBlockTableRecordId())->getGeomExtents(box) != eOk && sheet->getGeomExtents(box) != eOk)
    return std::nullopt;
  return areaBetween(box.minPoint().convert2d(), box.maxPoint().convert2d(), {});
}

// Returns nothing if the stored values are to be kept.
std::optional<PlotArea> plottedArea(const KvDbPlotSettings* settings, const KvPlotValues& values) {
  const bool isModel = settings->modelType(), bPlotCentered = values.hasPlotFlag(KvPlotValues::kCentered);
  const KvDbPlotSettings::PlotType type = values.m_plotType;
  if (!isModel && type == KvDbPlotSettings::kLayout) {
    KV_ASSERT(!bPlotCentered);
    return std::nullopt;
  }
  if (type == KvDbPlotSettings::kWindow) // relative to the target, wherever the view has been panned to
    return areaBetween(values.m_windowLowerLeft, values.m_windowUpperRight, {});

  if (!isModel && type == KvDbPlotSettings::kExtents)
    if (const KvDbLayoutPtr sheet = openPlottedLayout(settings); sheet->overallVportId().isNull())
      return extentsOfUnvisited(sheet);

  const KvDbObjectPtr view = openPlottedView(settings, values);
  const KvAbstractViewPEPtr camera(view);
  const KvGePoint2d target = KvGePoint2d() - camera->viewOffset(view);
  if (type == KvDbPlotSettings::kDisplay || type == KvDbPlotSettings::kView) {
    const KvGePoint2d corner(camera->fieldWidth(view) / 2, camera->fieldHeight(view) / 2);
    return areaBetween({-corner.x, -corner.y}, corner, target);
  }
  const bool isLimits = isModel && type == KvDbPlotSettings::kLimits;
  if (isLimits && camera->direction(view).normal().isEqualTo(KvGeVector3d::kZAxis))
    return areaBetween(settings->database()->getLIMMIN(), settings->database()->getLIMMAX(), {});
  if (!isLimits && type != KvDbPlotSettings::kExtents) return PlotArea();
  if (KvGeBoundBlock3d shown; camera->viewExtents(view, shown) && !shown.isEmpty())
    return areaBetween(shown.minPoint().convert2d(), shown.maxPoint().convert2d(), target);
  return isModel ? std::optional(PlotArea()) : std::nullopt;
}

void placeOnPaper(KvPlotValues& values, const PlotArea& area) {
  const KvPlotPaper paper = values.m_paper.turned(values.m_plotRotation);
  const KvGeVector2d printable(paper.width - paper.left - paper.right, paper.height - paper.top - paper.bottom);
  const KvGeVector2d size = area.max - area.min;
  const double unit = values.millimetersPerPaperUnit();
  if (values.hasPlotFlag(KvPlotValues::kStandardScale) && values.m_stdScaleType == KvDbPlotSettings::kScaleToFit) {
    const bool hasRoom = printable.x > 1e-10 && printable.y > 1e-10;
    const double perMillimeter = hasRoom ? std::max(size.x / printable.x, size.y / printable.y) : 0;
    values.m_customScaleNumerator = 1;
    values.m_customScaleDenominator = perMillimeter <= 1e-10 ? 1 : perMillimeter * unit;
    values.m_stdScale = 1 / values.m_customScaleDenominator;
  }
  values.m_paperImageOrigin = KvGePoint2d() + (area.target - area.min) * unit;
  if (!values.hasPlotFlag(KvPlotValues::kCentered)) return;
  const KvGeVector2d margin = (printable - size * (values.plotScale() * unit)) * 0.5;
  values.m_plotOrigin = values.isSideways() ? KvGePoint2d(margin.y, margin.x) : KvGePoint2d(margin.x, margin.y);
}

} // namespace

KvResult KvDbPlotSettingsValidatorImpl::recomputePlotData(KvDbPlotSettings* settings) {
  KvPlotValues& stored = *writing<KvDbPlotSettingsImpl>(settings);
  if (!settings->database()) return eNoDatabase;
  try {
    const std::optional<PlotArea> area = plottedArea(settings, stored);
    if (!area) return eOk;
    KvPlotValues placed = stored;
    placeOnPaper(placed, *area);
    if (!kvdbAreFinite(placed.m_customScaleDenominator, placed.m_paperImageOrigin.x, placed.m_paperImageOrigin.y,
                       placed.m_plotOrigin.x, placed.m_plotOrigin.y))
      return eInvalidInput;
    stored = placed;
    return eOk;
  } catch (const KvError& error) {
    return error.code();
  } catch (...) { // thrown by entities of the application
    return eInvalidInput;
  }
}
