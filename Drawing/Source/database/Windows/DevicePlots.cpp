// Plots: a page setup determines the camera of a window and its place on the device.
#include "DevicePlots.h"

#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbViewTable.h"
#include "Gi/KvAbstractViewPE.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsViewImpl.h"
#include "GsPaperLayoutHelperImpl.h"
#include "Layouts/DbLayoutImpl.h"
#include "Views/ViewportData.h"
#include "WindowLineweights.h"
#include <algorithm>
#include <cmath>

namespace {

using Flags = KvDbBaseDatabasePE::ExtentsFlags;

// --- what a device shows

KvDbLayoutPtr openShownLayout(const KvGsDevice* device, const KvDbDatabase* drawing) {
  // A device that is no layout helper shows the current layout of the drawing.
  const KvGsLayoutHelperPtr window = KvGsLayoutHelper::cast(device);
  return KvDbLayoutPtr((window.isNull() ? drawing->currentLayoutId() : window->layoutId()).safeOpenObject());
}

// The active model-space viewport, or the overall viewport.
KvDbObjectPtr openShownViewport(const KvDbLayout* layout) {
  const KvDbObjectId id = layout->modelType() ? layout->activeViewportId() : layout->overallVportId();
  if (id.isNull()) throw KvError(eNullObjectId);
  return id.safeOpenObject();
}

// The result may be null, so the callers check it.
KvGsViewPtr mainViewOf(const KvGsDevice* device) {
  if (const KvSmartPtr<KvGsPaperLayoutHelper> paper = KvGsPaperLayoutHelper::cast(device); !paper.isNull())
    return paper->overallView();
  return kvdbAs<KvGsModelLayoutHelper>(device)->activeView();
}

KvGsViewPtr viewShowing(const KvGsDevice* device, const KvDbObjectId& viewport) { // null if there is none
  for (int i = 0; i < device->numViews(); ++i) {
    KvGsClientViewInfo info;
    device->viewAt(i)->clientViewInfo(info);
    // A single view is taken without comparing the ids, whichever viewport it reports.
    if (device->numViews() == 1 || viewport == info.viewportObjectId) return device->viewAt(i);
  }
  return nullptr;
}

// In eye coordinates of the view or, if the graphics system is not asked for what it draws, of the viewport. Returns
// false if there is nothing.
bool extentsOf(const KvGsView* view, const KvDbObject* viewport, bool isPaper, KvUInt32 flags,
               KvGeBoundBlock3d& extents) {
  const KvAbstractViewPEPtr camera(viewport);
  // Without kDrawnExtents the extents come from the database object, and `view` is not used.
  if (!(flags & Flags::kDrawnExtents))
    return flags & Flags::kViewExtents ? camera->viewExtents(viewport, extents)
                                       : camera->plotExtents(viewport, extents);
  const KvGsViewImplPtr drawn = KvGsViewImpl::cast(view);
  if (drawn.isNull()) throw KvError(eWrongClass);
  const bool isValid = drawn->viewExtents(extents);
  // In model space, or if only the view counts, the extents of the drawn view are the result.
  if (!isPaper || flags & Flags::kViewExtents) return isValid;
  const KvGeMatrix3d toEye = drawn->viewingMatrix();
  return camera->plotExtents(viewport, extents, true, isValid, &toEye); // with all viewports on the paper
}

// --- what is plotted

struct PlottedField {
  KvGePoint3d target;
  KvGeVector2d size; // in drawing units
};

// Computes a plot in two steps that must run in this order: aim points the view at what is plotted
// and determines m_size, the final m_scale and m_origin; place turns them into rectangles on the
// device. The layout must outlive the object, which keeps a pointer to it and a reference to its
// values.
class Plot {
public:
  Plot(const KvDbLayout* layout, KvUInt32 dpi)
      : m_pLayout(layout), m_values(*reading<KvDbPlotSettingsImpl>(layout)),
        m_perMillimeter(dpi / kMillimetersPerInch) {
    // For a sideways plot, the paper with its margins is turned and the origin (5, 10) becomes
    // (10, 5). After this, only the half turn needs attention; see isUpsideDown.
    const bool isSideways = m_values.isSideways();
    m_paper = isSideways ? m_values.m_paper.turned(KvDbPlotSettings::k90degrees) : m_values.m_paper;
    m_origin = m_values.m_plotOrigin.asVector();
    if (isSideways) std::swap(m_origin.x, m_origin.y);
    // A scale of almost zero becomes 1, since field divides by it.
    m_scale = std::abs(m_values.plotScale()) > 1e-10 ? m_values.plotScale() : 1;
  }

  void aim(KvGsView* view, KvUInt32 extentsFlags);
  // Returns the rectangle of the whole plot, and adapts the view to it. `clip` is the part of it that can be printed.
  KvGsDCRect place(KvGsView* view, KvGsDCRect& clip) const;
  double scale() const { return m_scale; }

private:
  bool showsLayout() const { return m_values.m_plotType == KvDbPlotSettings::kLayout; }
  // Both conditions are needed. Otherwise the scale of the page setup is fixed, and place widens
  // the rectangle to whole dots.
  bool isFitted() const {
    return m_values.hasPlotFlag(KvPlotValues::kStandardScale) &&
           m_values.m_stdScaleType == KvDbPlotSettings::kScaleToFit;
  }
  bool isUpsideDown() const {
    return m_values.m_plotRotation == KvDbPlotSettings::k180degrees ||
           m_values.m_plotRotation == KvDbPlotSettings::k270degrees;
  }
  // Zero or negative if the margins take up the paper; field checks this before it divides.
  KvGeVector2d printable() const {
    return {m_paper.width - m_paper.left - m_paper.right, m_paper.height - m_paper.bottom - m_paper.top};
  }
  KvDbObjectPtr openView() const {
    return m_values.m_plotType == KvDbPlotSettings::kView ? m_values.m_plotViewId.safeOpenObject()
                                                          : openShownViewport(m_pLayout);
  }
  void widen(KvGsView* view, const KvGsDCRect& plot, const KvGePoint2d& min, const KvGePoint2d& max) const;
  PlottedField field(const KvDbObject* view, const KvGsView* shown, KvUInt32 extentsFlags) const;

  const KvDbLayout* m_pLayout;
  const KvPlotValues& m_values;
  const double m_perMillimeter; // device units
  KvPlotPaper m_paper;
  // Replaced by aim if the plot is centered or shows the layout.
  KvGeVector2d m_origin; // mm
  // Becomes 0 in aim if an empty field is to be fitted.
  double m_scale;        // paper units per drawing unit
  KvGeVector2d m_size;   // of what is plotted, in paper units at a scale of 1, as millimetres
};

// Returns the center and the size of the part of the drawing that the plot type selects. If there
// are no extents, or for the other types, this is the whole field of the view.
PlottedField Plot::field(const KvDbObject* view, const KvGsView* shown, KvUInt32 extentsFlags) const {
  const KvAbstractViewPEPtr camera(view);
  const KvGeMatrix3d toWorld = camera->eyeToWorld(view);
  const PlottedField whole{camera->target(view), {camera->fieldWidth(view), camera->fieldHeight(view)}};
  const auto between = [&](const KvGePoint3d& min, const KvGePoint3d& max) { // in eye coordinates
    // The center goes to world coordinates, the size stays in eye coordinates: (2, 1) to (10, 5)
    // gives the center (6, 3) and a size of 8 by 4.
    return PlottedField{toWorld * (min + (max - min) / 2), {std::abs(max.x - min.x), std::abs(max.y - min.y)}};
  };
  switch (m_values.m_plotType) {
  case KvDbPlotSettings::kWindow: { // relative to the stored target of the view
    const KvGeVector2d offset = camera->viewOffset(view);
    // With an offset of (3, 0), a window from (5, 2) to (9, 4) covers (2, 2) to (6, 4) in eye
    // coordinates.
    const KvGePoint2d min = m_values.m_windowLowerLeft - offset, max = m_values.m_windowUpperRight - offset;
    return between({min.x, min.y, 0}, {max.x, max.y, 0});
  }
  case KvDbPlotSettings::kLimits:
    // The limits are a rectangle in the XY plane, so they apply only if the view looks straight
    // down on it. Any other direction plots the extents instead.
    if (camera->direction(view).isCodirectionalTo(KvGeVector3d::kZAxis)) {
      const KvGePoint2d min = m_pLayout->getLIMMIN(), max = m_pLayout->getLIMMAX();
      // A view may be twisted; then the block around the turned limits is plotted.
      const KvGeBoundBlock3d limits = kvdbEyeBlock({min.x, min.y, 0}, {max.x, max.y, 0}, camera->worldToEye(view));
      return between(limits.minPoint(), limits.maxPoint());
    }
    [[fallthrough]];
  case KvDbPlotSettings::kExtents: {
    KvGeBoundBlock3d extents;
    if (!extentsOf(shown, view, !m_pLayout->modelType(), extentsFlags, extents)) return whole;
    PlottedField field = between(extents.minPoint(), extents.maxPoint());
    const KvGeVector2d room = printable();
    if (room.x <= 0 || room.y <= 0) return field;
    constexpr double kThin = 0.01; // rounding to whole dots would change the scale of a thinner field
    const KvGeVector2d former = field.size;
    // A thin field gets the proportions of the printable area. With 1000 by 2 units and room for
    // 200 by 100 mm, 2 is less than 10, so the height becomes 1000 * 100 / 200 = 500. If both
    // sides are 0, neither case applies.
    if (field.size.y < field.size.x * kThin)
      field.size.y = std::max(field.size.y, field.size.x * room.y / room.x);
    else if (field.size.x < field.size.y * kThin)
      field.size.x = std::max(field.size.x, field.size.y * room.x / room.y);
    const KvGeVector2d more = field.size - former;
    // In the example the height grows by 498, so the target moves up by 249 and the lower edge
    // stays where it was. Fitted and centered plots keep the target, and grow evenly on both
    // sides.
    if (!isFitted() && !m_values.hasPlotFlag(KvPlotValues::kCentered)) // the lower left corner has a fixed place
      field.target += toWorld * KvGeVector3d(more.x / 2, more.y / 2, 0);
    return field;
  }
  case KvDbPlotSettings::kLayout: { // the printable part of the paper
    const double unit = m_values.millimetersPerPaperUnit();
    // At a scale of 1, with both origins at zero and 1 mm per unit, a printable area of 200 by 100
    // mm gives the target (100, 50) and the size 200 by 100. At a scale of 2 these are (50, 25)
    // and 100 by 50.
    const KvGeVector2d size = printable() / m_scale;
    const KvGeVector2d corner = m_values.m_paperImageOrigin.asVector() + m_origin / m_scale;
    return {{(size.x / 2 - corner.x) / unit, (size.y / 2 - corner.y) / unit, 0}, size / unit};
  }
  default: return whole;
  }
}

// Sets the camera first from the database, then from the computed field. The size, the scale and
// the origin depend on each other in the order in which they are set here.
void Plot::aim(KvGsView* shown, KvUInt32 extentsFlags) {
  const KvDbObjectPtr view = openView();
  const KvAbstractViewPEPtr camera(view);
  // Must precede the call of field, which may ask this view for the extents of what it draws.
  KvAbstractViewPEPtr(shown)->setView(shown, view); // with its shading and its transparency
  const KvGeVector3d direction = camera->direction(view);
  PlottedField field = this->field(view, shown, extentsFlags);
  if (m_values.m_plotType != KvDbPlotSettings::kView) { // the target remains in the plane of the view
    // Removes the part of the shift that runs along the line of sight. The direction need not have
    // unit length: with (0, 0, 2) and a shift of (3, 4, 6), the factor is 12 / 4 = 3, and (0, 0,
    // 6) is subtracted.
    const KvGeVector3d depth = field.target - camera->target(view);
    field.target = field.target - direction * (depth.dotProduct(direction) / direction.lengthSqrd());
  }
  shown->setView(field.target + direction, field.target, camera->upVector(view), field.size.x, field.size.y,
                 camera->isPerspective(view) ? KvGsView::kPerspective : KvGsView::kParallel);
  // The view fills the whole rectangle that the device gets from onSize.
  shown->setViewport(KvGePoint2d(0, 0), KvGePoint2d(1, 1));

  m_size = field.size * m_values.millimetersPerPaperUnit();
  const KvGeVector2d room = printable();
  // The field of a layout already contains the origin. Left as it is, the origin would shift the
  // plot a second time in place.
  if (showsLayout()) {
    m_origin = KvGeVector2d();
    return;
  }
  // The smaller ratio lets both sides fit: 400 by 100 mm in a room of 200 by 100 mm gives min(0.5,
  // 1) = 0.5.
  if (isFitted()) m_scale = m_size.x > 1e-10 && m_size.y > 1e-10 ? std::min(room.x / m_size.x, room.y / m_size.y) : 0;
  // Needs the final scale: the example now measures 200 by 50 mm, so the origin becomes (0, 25).
  if (m_values.hasPlotFlag(KvPlotValues::kCentered)) m_origin = (room - m_size * m_scale) / 2;
}

// At a fixed scale, the rectangle contains all dots that the plot touches. The field of the view becomes larger by as
// much, so that each line keeps its length and its place. All arguments are in device units.
void Plot::widen(KvGsView* view, const KvGsDCRect& plot, const KvGePoint2d& min, const KvGePoint2d& max) const {
  // Dots per drawing unit: 10 dots per mm at a scale of 0.5 and 1 mm per unit make 5.
  const double perUnit = m_perMillimeter * m_scale * m_values.millimetersPerPaperUnit();
  const KvGeVector2d size(double(plot.max.x) - plot.min.x, double(plot.max.y) - plot.min.y);
  // The distance between the two centers. If the plot reaches from 10.4 to 20.2 and its rectangle
  // from 10 to 21, the centers are 15.3 and 15.5, so the view moves by 0.2 / 5 = 0.04 units, and
  // its width becomes 11 / 5 = 2.2 instead of 1.96.
  const KvGeVector2d shift = (KvGePoint2d(plot.min.x, plot.min.y) + size / 2 - (min + (max - min) / 2)) / perUnit;
  // On a plot turned by 180 degrees, the axes of the eye run against those of the device.
  const KvGeVector3d inEye = KvGeVector3d(shift.x, shift.y, 0) * (isUpsideDown() ? -1 : 1);
  const KvGeVector3d moved = view->viewingMatrix().inverse() * inEye;
  // The position and the target move by the same vector, which keeps the direction of the view.
  view->setView(view->position() + moved, view->target() + moved, view->upVector(), size.x / perUnit, size.y / perUnit,
                view->isPerspective() ? KvGsView::kPerspective : KvGsView::kParallel);
}

// A plot that is turned by 180 degrees begins at the upper right corner, and its rectangle is reversed.
KvGsDCRect Plot::place(KvGsView* view, KvGsDCRect& clip) const {
  const auto inDeviceUnits = [this](double length) { return std::trunc(length * m_perMillimeter); };
  const KvGeVector2d size = m_size * m_scale;
  const bool isReversed = isUpsideDown();
  KvGePoint2d min(m_paper.left, m_paper.bottom), max(m_paper.width - m_paper.right, m_paper.height - m_paper.top);
  // The lower corner is cut to whole dots before the rounding, the upper one is only rounded.
  clip = kvgsRounded({inDeviceUnits(min.x), inDeviceUnits(min.y), max.x * m_perMillimeter, max.y * m_perMillimeter});
  // On paper 210 mm wide with a right margin of 10, a reversed plot of 50 mm with the origin 20
  // first covers 150 to 200. The negated origin then moves it to 130 to 180.
  isReversed ? min = max - size : max = min + size;
  const KvGeVector2d origin = isReversed ? -m_origin : m_origin;
  min += origin;
  max += origin;
  KvGsDCRect plot =
      kvgsRounded({inDeviceUnits(min.x), inDeviceUnits(min.y), inDeviceUnits(max.x), inDeviceUnits(max.y)});
  // Layouts and fitted plots keep the rectangle computed above, and their view is not widened.
  if (!showsLayout() && !isFitted() && m_scale > 0) {
    min = min * m_perMillimeter;
    max = max * m_perMillimeter;
    // Without this tolerance, an edge at 12.0000000001 that should be at 12 would add another row
    // of dots.
    constexpr double kSame = 1e-6; // dots
    plot = kvgsRounded(
        {std::floor(min.x + kSame), std::floor(min.y + kSame), std::ceil(max.x - kSame), std::ceil(max.y - kSame)});
    widen(view, plot, min, max);
  }
  // Only the part of the plot inside the margins can be printed. For a layout, `clip` remains the
  // whole printable area.
  if (!showsLayout())
    clip = {std::max(clip.min.x, plot.min.x), std::max(clip.min.y, plot.min.y), std::min(clip.max.x, plot.max.x),
            std::min(clip.max.y, plot.max.y)};
  // Exchanged corners tell the device about the half turn; `clip` keeps its normal order.
  return isReversed ? KvGsDCRect(plot.max.x, plot.max.y, plot.min.x, plot.min.y) : plot;
}

} // namespace

void kvdbApplyLayoutSettings(KvGsDCRect& clip, KvGsDevice* device, KvDbDatabase* drawing, KvUInt32 extentsFlags,
                             KvUInt32 dpi) {
  if (!drawing || !device) throw KvError(eNullObjectId);
  const KvGsViewPtr view = mainViewOf(device);
  if (view.isNull()) throw KvError(eNullObjectId);
  const KvDbLayoutPtr layout = openShownLayout(device, drawing);
  Plot plot(layout, dpi);
  // Comes before the uses of plot.scale(), since aim computes the scale of a fitted plot.
  plot.aim(view, extentsFlags);
  if (auto* sheet = dynamic_cast<KvGsPaperLayoutHelperImpl*>(device)) sheet->setPlotScale(plot.scale());
  // place may still widen the field of the view, so the lineweights below are scaled after it.
  device->onSize(plot.place(view, clip));
  const KvGiContext* context = device->userGiContext();
  if (layout->modelType() && context && context->isPlotGeneration())
    view->setLineweightToDcScale(kvdbLineweightScale(view, drawing, layout, true, plot.scale()));
}

void kvdbZoomToExtents(const KvGsDCRect& size, KvGsDevice* device, KvDbDatabase* drawing, KvGeBoundBlock3d& extents,
                       KvUInt32 flags) {
  if (!drawing || !device) throw KvError(eNullObjectId);
  // The window no longer shows a plot at a certain scale.
  if (auto* sheet = dynamic_cast<KvGsPaperLayoutHelperImpl*>(device)) sheet->setPlotScale(0);
  device->onSize(size);
  const KvDbLayoutPtr layout = openShownLayout(device, drawing);
  const KvDbObjectPtr viewport = openShownViewport(layout);
  // Drawn extents have to come from the view of this very viewport, which may differ from the main
  // view.
  const KvGsViewPtr view =
      flags & Flags::kDrawnExtents ? viewShowing(device, viewport->objectId()) : mainViewOf(device);
  if (view.isNull()) throw KvError(eNullObjectId);

  const KvAbstractViewPEPtr camera(view);
  camera->setView(view, viewport);
  if (layout->modelType()) camera->setViewport(view, {0, 0}, {1, 1});
  // Here `extents` is the caller's block and is shown without a margin. In the other cases it
  // receives the result.
  if (flags & Flags::kGivenExtents) {
    camera->zoomExtents(view, &extents, 1);
    return;
  }
  extentsOf(view, viewport, !layout->modelType(), flags, extents);
  double factor = 1.02;
  // Half a unit of the larger side, at most 0.1 percent: a field of 1000 gives 1.0005, a field of
  // 100 gives 1.001 instead of 1.005.
  if (flags & Flags::kTightMargin)
    factor = std::min(1.001, 1 + 0.5 / std::max(view->fieldWidth(), view->fieldHeight()));
  camera->zoomExtents(view, &extents, factor);
  // The caller gets the extents with their margin: 0 to 100 becomes -1 to 101 at a factor of 1.02.
  extents.scaleBy(factor, extents.center());
}

// --- named views

void kvdbPutNamedViewInfo(KvDbDatabase* drawing, const KvDbObjectId& layout, KvArray<KvString>& names,
                          KvArray<KvGePoint3d>& corners, KvGsDevice* device) {
  // Appends one name and two corners for each view, first the upper right and then the lower left,
  // so that the corners of the name i follow at 2 * i if both arrays were empty.
  const KvDbViewTablePtr table = drawing->getViewTableId().safeOpenObject();
  const bool isModel = KvDbLayoutPtr(layout.safeOpenObject())->modelType();
  const bool isPaperDevice = device && !KvGsPaperLayoutHelper::cast(device).isNull();
  const KvGsViewPtr shown = device ? mainViewOf(device) : nullptr;
  if (device && shown.isNull()) return;
  for (const KvDbObjectId& id : table->ids()) {
    const KvDbViewTableRecordPtr view = id.safeOpenObject();
    // Views of the layout itself always pass. Of the others, a paper device accepts those of paper
    // space; without a device, the model layout accepts those of model space.
    if (view->getLayout() != layout &&
        (device ? !(view->isPaperspaceView() && isPaperDevice) : !(!view->isPaperspaceView() && isModel)))
      continue;
    const KvAbstractViewPEPtr camera(view);
    const KvGePoint3d target = camera->target(view);
    const KvGeVector3d half(camera->fieldWidth(view) / 2, camera->fieldHeight(view) / 2, 0);
    KvGePoint3d upper = KvGePoint3d(target.x, target.y, 0) + half, lower = KvGePoint3d(target.x, target.y, 0) - half;
    if (device) {
      // A view that is turned or tilted against the shown one would not be an upright rectangle on
      // the device.
      if (!camera->upVector(view).isCodirectionalTo(shown->upVector()) ||
          !camera->direction(view).isCodirectionalTo(shown->position() - shown->target()))
        continue;
      upper = shown->worldToDeviceMatrix() * upper;
      lower = shown->worldToDeviceMatrix() * lower;
    }
    names.append(view->getName());
    corners.append(upper);
    corners.append(lower);
  }
}
