// The properties of viewports in paper-space layouts.
#include "DbDatabase.h"
#include "DbLayerTableRecord.h"
#include "Plot/DbPlotSettingsImpl.h"
#include "DbSun.h"
#include "DbVisualStyle.h"
#include "DbViewportImpl.h"
#include "Objects/ReferenceCheck.h"
#include "Views/ToneOperator.h"
#include <cmath>

KV_DB_DEFINE_OBJECT(KvDbViewport, KvDbEntity);

// Without an argument the viewport's own database is used. One of the two must exist, because the
// spacing depends on its units.
void KvDbViewport::subSetDatabaseDefaults(KvDbDatabase* drawing, bool) {
  if (!drawing) drawing = database();
  if (!drawing) throw KvError(eNoDatabase);
  Impl* impl = writing<Impl>(this);
  // Snap and grid start equal and square: 0.5 in imperial drawings and 10 in metric ones.
  const double spacing = drawing->getMEASUREMENT() == KvDb::kEnglish ? 0.5 : 10;
  impl->m_snapIncrement = impl->m_gridIncrement = KvGeVector2d(spacing, spacing);
  impl->setDefaultVisualStyle(this);
}

// --- values that are stored without a check

#define KV_VALUE(Type, Given, getter, setter, field)                                                                   \
  Type KvDbViewport::getter() const { return reading<Impl>(this)->field; }                                             \
  void KvDbViewport::setter(Given value) { writing<Impl>(this)->field = value; }
// Plain values are passed by value and larger ones by reference. The getters return copies in both
// cases, so callers cannot change the field through them.
#define KV_NUMBER(Type, getter, setter, field) KV_VALUE(Type, Type, getter, setter, field)
#define KV_RECORD(Type, getter, setter, field) KV_VALUE(Type, const Type&, getter, setter, field)
KV_RECORD(KvGePoint3d, centerPoint, setCenterPoint, m_paperCenter)
KV_RECORD(KvGePoint3d, viewTarget, setViewTarget, m_target)
KV_RECORD(KvGeVector3d, viewDirection, setViewDirection, m_viewDirection)
KV_RECORD(KvGePoint2d, viewCenter, setViewCenter, m_centerPoint)
KV_NUMBER(double, twistAngle, setTwistAngle, m_viewTwist)
KV_NUMBER(double, lensLength, setLensLength, m_lensLength)
KV_NUMBER(double, frontClipDistance, setFrontClipDistance, m_frontClip)
KV_NUMBER(double, backClipDistance, setBackClipDistance, m_backClip)
KV_NUMBER(bool, isUcsSavedWithViewport, setUcsPerViewport, m_ucsPerViewport)
KV_RECORD(KvGePoint2d, snapBasePoint, setSnapBasePoint, m_snapBasePoint)
KV_NUMBER(double, snapAngle, setSnapAngle, m_snapAngle)
KV_NUMBER(KvUInt16, snapIsoPair, setSnapIsoPair, m_snapIsoPair)
KV_RECORD(KvGeVector2d, gridIncrement, setGridIncrement, m_gridIncrement)
KV_NUMBER(KvUInt16, gridMajor, setGridMajor, m_gridMajor)
KV_NUMBER(KvUInt16, circleSides, setCircleSides, m_circleSides)
KV_NUMBER(bool, isDefaultLightingOn, setDefaultLightingOn, m_isDefaultLightingOn)
KV_NUMBER(KvGiViewportTraits::DefaultLightingType, defaultLightingType, setDefaultLightingType, m_defaultLightingType)
KV_NUMBER(double, brightness, setBrightness, m_brightness)
KV_NUMBER(double, contrast, setContrast, m_contrast)
KV_RECORD(KvCmColor, ambientLightColor, setAmbientLightColor, m_ambientColor)
KV_RECORD(KvString, plotStyleSheet, setPlotStyleSheet, m_plotStyleSheet)
#undef KV_RECORD
#undef KV_NUMBER
#undef KV_VALUE

// --- bits of the status flags, and their value if the query returns true

#define KV_SWITCH(query, yes, no, bit, meaning)                                                                        \
  bool KvDbViewport::query() const { return reading<Impl>(this)->has(Impl::bit) == meaning; }                          \
  void KvDbViewport::yes() { writing<Impl>(this)->set(Impl::bit, meaning); }                                           \
  void KvDbViewport::no() { writing<Impl>(this)->set(Impl::bit, !meaning); }
KV_SWITCH(isPerspectiveOn, setPerspectiveOn, setPerspectiveOff, kPerspectiveOn, true)
KV_SWITCH(isFrontClipOn, setFrontClipOn, setFrontClipOff, kFrontClipOn, true)
KV_SWITCH(isBackClipOn, setBackClipOn, setBackClipOff, kBackClipOn, true)
KV_SWITCH(isUcsFollowModeOn, setUcsFollowModeOn, setUcsFollowModeOff, kUcsFollowOn, true)
KV_SWITCH(isFrontClipAtEyeOn, setFrontClipAtEyeOn, setFrontClipAtEyeOff, kFrontClipNotAtEye, false)
KV_SWITCH(isUcsIconVisible, setUcsIconVisible, setUcsIconInvisible, kIconVisible, true)
KV_SWITCH(isUcsIconAtOrigin, setUcsIconAtOrigin, setUcsIconAtCorner, kIconAtOrigin, true)
KV_SWITCH(isFastZoomOn, setFastZoomOn, setFastZoomOff, kFastZoom, true)
KV_SWITCH(isSnapOn, setSnapOn, setSnapOff, kSnapOn, true)
KV_SWITCH(isGridOn, setGridOn, setGridOff, kGridOn, true)
KV_SWITCH(isSnapIsometric, setSnapIsometric, setSnapStandard, kSnapIsometric, true)
KV_SWITCH(hiddenLinesRemoved, removeHiddenLines, showHiddenLines, kHidesLines, true)
KV_SWITCH(isLocked, setLocked, setUnlocked, kLocked, true)
KV_SWITCH(isTransparent, setTransparent, setOpaque, kTransparent, true)
KV_SWITCH(isNonRectClipOn, setNonRectClipOn, setNonRectClipOff, kNonRectClip, true)
#undef KV_SWITCH

bool KvDbViewport::isGridBoundToLimits() const { return !reading<Impl>(this)->has(Impl::kGridBeyondLimits); }
// The bit has the opposite meaning: it is set when the grid goes beyond the limits, so `on` clears
// it. The getter inverts it in the same way.
void KvDbViewport::setGridBoundToLimits(bool on) { writing<Impl>(this)->set(Impl::kGridBeyondLimits, !on); }
bool KvDbViewport::isGridAdaptive() const { return reading<Impl>(this)->has(Impl::kGridAdaptive); }
void KvDbViewport::setGridAdaptive(bool on) { writing<Impl>(this)->set(Impl::kGridAdaptive, on); }
bool KvDbViewport::isGridSubdivisionRestricted() const { return !reading<Impl>(this)->has(Impl::kGridSubdivides); }
// Inverted like the limits: restricting the grid clears kGridSubdivides.
void KvDbViewport::setGridSubdivisionRestricted(bool on) { writing<Impl>(this)->set(Impl::kGridSubdivides, !on); }
bool KvDbViewport::isGridFollow() const { return reading<Impl>(this)->has(Impl::kGridFollows); }
void KvDbViewport::setGridFollow(bool on) { writing<Impl>(this)->set(Impl::kGridFollows, on); }

// --- sizes

static void setViewportSize(KvDbViewport* viewport, double KvDbViewportImpl::*field, double size) {
  // Tested before write access is asked for, so a refused size leaves the viewport as it was. The
  // width, the height and the view height are all set through here.
  if (!KvDbViewportImpl::isValidSize(size)) throw KvError(eInvalidInput);
  writing<KvDbViewportImpl>(viewport)->*field = size;
}

double KvDbViewport::width() const { return reading<Impl>(this)->m_width; }
void KvDbViewport::setWidth(double width) { setViewportSize(this, &Impl::m_width, width); }
double KvDbViewport::height() const { return reading<Impl>(this)->m_height; }
void KvDbViewport::setHeight(double height) { setViewportSize(this, &Impl::m_height, height); }
double KvDbViewport::viewHeight() const { return reading<Impl>(this)->m_viewHeight; }
void KvDbViewport::setViewHeight(double height) { setViewportSize(this, &Impl::m_viewHeight, height); }
KvGeVector2d KvDbViewport::snapIncrement() const { return reading<Impl>(this)->m_snapIncrement; }

void KvDbViewport::setSnapIncrement(const KvGeVector2d& spacing) {
  // A spacing that cannot be used is ignored without an error, unlike the sizes above. Both
  // directions must be usable, so x is never stored without y.
  if (Impl::canSnap(spacing.x) && Impl::canSnap(spacing.y)) writing<Impl>(this)->m_snapIncrement = spacing;
}

// --- frozen layers

// The entities of an xref refer to ids of its drawing, which are redirected to the layers of the host drawing.
static KvDbStub* ownLayer(KvDbObjectId layer) {
  // `layer` is a copy, so the caller's id is not redirected.
  layer.convertToRedirectedId();
  return layer;
}

// Each id is compared with the list as it grows, so one that occurs twice in `layers` is added
// once. The ids are not checked here; freezeLayersInViewport does that before it calls this.
void KvDbViewportImpl::freezeLayers(const KvDbObjectIdArray& layers) {
  for (const KvDbObjectId& layer : layers)
    if (const KvDbObjectId own = ownLayer(layer); !m_frozenLayers.contains(own)) m_frozenLayers.append(own);
}

void KvDbViewport::freezeLayersInViewport(const KvDbObjectIdArray& layers) {
  // All ids are checked before the first one is stored. If the third of five is null, the first
  // two are not frozen either.
  KvDbObjectIdArray own;
  for (const KvDbObjectId& layer : layers) {
    if (layer.isNull()) throw KvError(eNullObjectId);
    own.append(kvdbCheckedReference(this, layer, KvDbLayerTableRecord::desc()));
  }
  writing<Impl>(this)->freezeLayers(own);
}

void KvDbViewport::thawLayersInViewport(const KvDbObjectIdArray& layers) {
  // The loop removes an id until the list no longer contains it, so repeated entries go too. Ids
  // that are not frozen are passed over without an error.
  KvIndexedIds& frozen = writing<Impl>(this)->m_frozenLayers;
  for (const KvDbObjectId& layer : layers)
    for (const KvDbObjectId own = ownLayer(layer); frozen.contains(own);) frozen.remove(own);
}

void KvDbViewport::thawAllLayersInViewport() { writing<Impl>(this)->m_frozenLayers = {}; }

bool KvDbViewport::isLayerFrozenInViewport(const KvDbObjectId& layer) const {
  return reading<Impl>(this)->m_frozenLayers.contains(layer);
}

// Adds to `layers` without clearing it. Erased layers are left out of the result but stay in the
// viewport's list, so they are reported again if the erasure is undone.
void KvDbViewport::getFrozenLayerList(KvDbObjectIdArray& layers) const {
  for (const KvDbObjectId& layer : reading<Impl>(this)->m_frozenLayers.ids())
    if (!layer.isErased()) layers.append(layer);
}

// --- UCS

namespace {

// The setUcs overloads first work out a complete KvUCSInfo through read access and then store it
// here. If working it out throws, nothing has been written yet.
void storeViewportUcs(KvDbViewport* viewport, const KvUCSInfo& ucs) {
  writing<KvDbViewportImpl>(viewport)->setUcs(ucs);
}

// Orthographic systems depend on the space, and only the overall viewport counts as paper.
KvUcsSpace ucsSpaceOf(const KvDbViewport* viewport) {
  return KvDbViewportImpl::isOverallVport(viewport) ? KvUcsSpace::kPaper : KvUcsSpace::kModel;
}

// `given` counts only for a viewport that is not in a database; otherwise the viewport's own
// drawing wins. The result can be null if there is neither.
const KvDbDatabase* ownDrawingOr(const KvDbViewport* viewport, const KvDbDatabase* given) {
  return viewport->isDBRO() || !given ? viewport->database() : given;
}

} // namespace

void KvDbViewport::getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const {
  const KvUCSInfo& ucs = reading<Impl>(this)->ucs();
  origin = ucs.m_ucsOrigin;
  xAxis = ucs.m_ucsXAxis;
  yAxis = ucs.m_ucsYAxis;
}

void KvDbViewport::setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) {
  storeViewportUcs(this, reading<Impl>(this)->withAxes(origin, xAxis, yAxis));
}

void KvDbViewport::setUcs(KvDb::OrthographicView view, const KvDbDatabase* drawing) {
  storeViewportUcs(this, reading<Impl>(this)->withOrthographic(view, ownDrawingOr(this, drawing), ucsSpaceOf(this)));
}

void KvDbViewport::setUcs(const KvDbObjectId& ucsId) {
  const KvDbObjectId own = kvdbCheckedReference(this, ucsId, KvDbObject::desc());
  storeViewportUcs(this, reading<Impl>(this)->withRecord(own));
}
double KvDbViewport::elevation() const { return reading<Impl>(this)->m_elevation; }
void KvDbViewport::setElevation(double elevation) { writing<Impl>(this)->setElevation(elevation); }
void KvDbViewport::setUcsToWorld() { setUcs(KvGePoint3d(), KvGeVector3d::kXAxis, KvGeVector3d::kYAxis); }
KvDbObjectId KvDbViewport::ucsName() const { return reading<Impl>(this)->m_namedUcsId; }

bool KvDbViewport::isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* drawing) const {
  const Impl* impl = reading<Impl>(this);
  // `view` is filled even if the result is false, so callers must test the result before they use
  // it.
  view = impl->m_orthoView;
  return impl->isOrthographic(ownDrawingOr(this, drawing), ucsSpaceOf(this));
}

// --- display and light

KvDbObjectId KvDbViewport::visualStyle() const { return reading<Impl>(this)->m_visualStyleId; }
void KvDbViewport::setVisualStyle(const KvDbObjectId& style) {
  // The id is checked before write access is asked for, so if the check throws, the viewport keeps
  // its style.
  const KvDbObjectId own = kvdbCheckedReference(this, style, KvDbVisualStyle::desc());
  writing<Impl>(this)->m_visualStyleId = own;
}
KvDbObjectId KvDbViewport::background() const { return reading<Impl>(this)->m_backgroundId; }
void KvDbViewport::setBackground(const KvDbObjectId& background) {
  const KvDbObjectId own = kvdbCheckedReference(this, background, kClassOfOtherModule);
  writing<Impl>(this)->m_backgroundId = own;
}
KvDb::RenderMode KvDbViewport::renderMode() const { return reading<Impl>(this)->m_renderMode; }
void KvDbViewport::setRenderMode(KvDb::RenderMode mode) { writing<Impl>(this)->setRenderMode(mode); }
KvGsView* KvDbViewport::gsView() const { return reading<Impl>(this)->m_gsView; }

// Read access is enough, although a field changes, so a view can be attached while the viewport is
// only open for reading. The pointer is stored as it is; nothing here deletes the previous view.
void KvDbViewport::setGsView(KvGsView* view) {
  assertReadEnabled();
  implOf<Impl>(this)->m_gsView = view;
}

void KvDbViewport::updateDisplay() const {
  KV_REFUSE();
  throw KvError(eNotApplicable);
}

KvDbObjectId KvDbViewport::sunId() const { return reading<Impl>(this)->m_sunId; }

KvDbObjectId KvDbViewport::setSun(KvDbSun* sun) { return implOf<Impl>(this)->setSun(this, sun); }

void KvDbViewport::toneOperatorParameters(KvGiToneOperatorParameters& parameters) const {
  parameters.assign(*kvdbToneOperatorParameters(this));
}

void KvDbViewport::setToneOperatorParameters(const KvGiToneOperatorParameters& parameters) {
  assertWriteEnabled();
  kvdbSetToneOperatorParameters(this, parameters);
}

// --- plotting

KvDbViewport::ShadePlotType KvDbViewport::shadePlot() const { return reading<Impl>(this)->m_shadePlot; }
KvDbObjectId KvDbViewport::shadePlotId() const { return reading<Impl>(this)->m_shadePlotId; }
// Keeps the present id, which is checked again. So kVisualStyle and kRenderPreset succeed only if
// the id already stored passes the check.
void KvDbViewport::setShadePlot(ShadePlotType type) { setShadePlot(type, shadePlotId()); }

// A visual style or a render preset needs its object, so a refused id is an error for these types.
// With kHidden the same id would be replaced by null and the call would go on. Nothing is written
// before this is decided.
void KvDbViewport::setShadePlot(ShadePlotType type, const KvDbObjectId& id) {
  KvDbObjectId own = id;
  if (const KvResult refused = kvdbCheckShading(this, own); refused != eOk) {
    if (type == kVisualStyle || type == kRenderPreset) throw KvError(refused);
    own.setNull(); // the other types do not need it
  }
  Impl* impl = writing<Impl>(this);
  impl->m_shadePlot = type;
  impl->m_shadePlotId = own;
  // Keeps hiddenLinesRemoved() in step: kHidden sets the bit, and every other type clears it, even
  // if removeHiddenLines() had set it.
  impl->set(Impl::kHidesLines, type == kHidden);
}

// The object for shading decides if it can. Only if it gives no answer does the render mode count:
// kWireframe and modes with lower values plot as wireframe.
bool KvDbViewport::plotWireframe() const {
  return kvdbPlotsAsWireframe(shadePlotId()).value_or(renderMode() <= KvDb::kWireframe);
}

KvString KvDbViewport::effectivePlotStyleSheet() const {
  assertReadEnabled();
  return KvString();
}
