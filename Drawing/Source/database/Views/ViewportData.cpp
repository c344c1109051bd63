/*
 * Supplies what the viewport classes of a drawing share: copying settings from another view,
 * applying plot settings to a view of the renderer, the setting of the navigation cube, and the
 * extents of what a view shows. The functions of the class receive the viewport as an argument and
 * reach its data through getters and setters, so source and destination may be of different
 * classes. Visual styles are looked up by name when they come from another drawing or belong to a
 * plot mode. Extents are calculated in eye coordinates, by drawing a block through a KvDbGiView
 * made from the camera.
 */
#include "ViewportData.h"

#include "Module/ClassTable.h"
#include "DbClassList.h"
#include "DbAbstractPlotData.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbSun.h"
#include "DbVisualStyle.h"
#include "Gi/KvGiFastExtCalc.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsViewImpl.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"
#include "SceneClasses.h"
#include <cmath>

KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractViewportData, KvAbstractViewPE);

// Opens a database object for write until the guard is destroyed. Other objects, and those already
// open for write, are left alone, so with nested guards only the outermost one downgrades the
// object.
KvDbUpgradeOpenGuard::KvDbUpgradeOpenGuard(KvRxObject* object) {
  const KvDbObjectPtr changed = KvDbObject::cast(object);
  if (changed.isNull() || changed->isWriteEnabled()) return;
  kvThrowIfFailed(changed->upgradeOpen());
  // Set only after the upgrade has succeeded, as the destructor downgrades whatever is stored
  // here.
  m_pUpgraded = changed;
}

KvDbUpgradeOpenGuard::~KvDbUpgradeOpenGuard() {
  // An exception that leaves a destructor ends the program, so none may get out.
  try {
    if (!m_pUpgraded.isNull()) m_pUpgraded->downgradeOpen();
  } catch (...) { // errors are ignored, as when an object is closed
  }
}

// --- copying from another view

void KvDbAbstractViewportData::setView(KvRxObject* vp, const KvRxObject* source) const {
  const KvDbUpgradeOpenGuard guard(vp);
  KvAbstractViewPE::setView(vp, source);
}

void KvDbAbstractViewportData::setProps(KvRxObject* vp, const KvRxObject* source) const {
  // The getters are those of the class of the source, which can differ from the class of `vp`.
  const KvDbAbstractViewportDataPtr from = kvdbAs<KvDbAbstractViewportData>(source);
  setUcsPerViewport(vp, from->isUcsSavedWithViewport(source));
// Each entry of ViewportAids.def becomes one call that copies a setting. An aid added to that list
// is copied without a change here.
#define KV_VIEWPORT_AID(Type, getter, setter, ...) setter(vp, from->getter(source));
#include "ViewportAids.def"
  setBrightness(vp, from->brightness(source));
  setContrast(vp, from->contrast(source));
  setAmbientLightColor(vp, from->ambientLightColor(source));
}

KvRxObject* KvDbAbstractViewportData::databaseOf(const KvRxObject* vp) const {
  return kvdbAs<KvDbObject>(vp)->database();
}

KvDbStub* KvDbAbstractViewportData::compatibleCopyObject(const KvRxObject* vp, KvDbStub* id) const {
  // Only ids from a drawing can be translated by style name. A null id or one from another kind of
  // database is left to the base class.
  if (!id || KvDbDatabase::cast(baseDatabaseBy(id)).isNull()) return KvAbstractViewPE::compatibleCopyObject(vp, id);
  return kvdbShadingFor(kvdbAs<KvDbObject>(vp)->database(), id);
}

KvDbObjectId kvdbShadingFor(const KvDbDatabase* drawing, const KvDbObjectId& id) {
  const bool isStyle = kvdbRefersTo(id, KvDbVisualStyle::desc());
  // Within the same drawing, or without one to compare with, the id itself is returned if its
  // class is suitable, and a null id otherwise.
  if (!drawing || id.originalDatabase() == drawing)
    return isStyle || kvdbRefersTo(id, kClassOfOtherModule) ? id : KvDbObjectId();
  const KvDbVisualStylePtr style = KvDbVisualStyle::cast(id.openObject());
  if (style.isNull()) return KvDbObjectId();
  const KvDbDictionaryPtr theirs = KvDbDictionary::cast(style->ownerId().openObject());
  const KvDbDictionaryPtr ours = KvDbDictionary::cast(drawing->getVisualStyleDictionaryId(false).openObject());
  // The styles are matched by name alone: "Hidden" of the other drawing becomes "Hidden" of this
  // one, even if their properties differ.
  return theirs.isNull() || ours.isNull() ? KvDbObjectId() : ours->getAt(theirs->nameAt(id));
}

// --- plotting

static KvDb::RenderMode renderModeOf(const KvDbObjectId& visualStyle) {
  const KvDbVisualStylePtr style = KvDbVisualStyle::cast(visualStyle.openObject());
  if (style.isNull()) return KvDb::k2DOptimized;
  switch (style->type()) {
  case KvGiVisualStyle::kFlat: return KvDb::kFlatShaded;
  case KvGiVisualStyle::kFlatWithEdges: return KvDb::kFlatShadedWithWireframe;
  case KvGiVisualStyle::kGouraud: return KvDb::kGouraudShaded;
  case KvGiVisualStyle::k2dWireframe: return KvDb::k2DOptimized;
  case KvGiVisualStyle::kWireframe: return KvDb::kWireframe;
  case KvGiVisualStyle::kHidden: return KvDb::kHiddenLine;
  // Types without a render mode of their own are also shown shaded with edges.
  default: return KvDb::kGouraudShadedWithWireframe;
  }
}

// Returns true if the plot settings decide the shading, and false if the view is not plotting, has
// no plot data or is plotted as displayed. In the last case the transparency has been set all the
// same.
bool KvDbAbstractViewportData::applyPlotSettings(KvRxObject* destination, const KvRxObject* vp) const {
  const KvAbstractViewPEPtr camera =
      KvGsView::cast(destination).isNull() ? nullptr : KvAbstractViewPE::cast(destination);
  if (camera.isNull() || !camera->isPlotting(destination)) return false;
  const KvRxObjectPtr setup = plotDataObject(vp);
  const KvDbAbstractPlotDataPtr plot = KvDbAbstractPlotData::cast(setup);
  if (plot.isNull()) return false;

  const KvDbDatabase* drawing = kvdbAs<KvDbObject>(vp)->database();
  const KvGsViewImplPtr view = KvGsViewImpl::cast(destination);
  constexpr int kNeverTransparent = 0, kAsSetUp = 1, kAlwaysTransparent = 2;
  const KvDbHostAppServices* application = drawing ? drawing->appServices() : nullptr;
  // Without an application the layout decides. Otherwise 0 turns transparency off and 2 turns it
  // on, whatever the plot settings contain, and 1 leaves the choice to them.
  const int transparency = application ? application->getPLOTTRANSPARENCYOVERRIDE() : kAsSetUp;
  if (!view.isNull())
    view->setPlotTransparency(transparency == kAlwaysTransparent ||
                              (transparency != kNeverTransparent && plot->plotTransparency(setup)));

  const auto shade = [&](KvDb::RenderMode mode, KvDbStub* visualStyle) {
    camera->setRenderMode(destination, mode);
    camera->setVisualStyle(destination, visualStyle);
    return true;
  };
  const auto styleNamed = [&](const KvChar* name) {
    const KvDbDictionaryPtr styles =
        drawing ? KvDbDictionary::cast(drawing->getVisualStyleDictionaryId(false).openObject()) : nullptr;
    return styles.isNull() ? KvDbObjectId() : styles->getAt(name);
  };
  // The view may have a mode of its own for plots without shading.
  const auto drawLines = [&](KvGsViewImpl::PlotMode own, KvDb::RenderMode mode, const KvChar* style) {
    // With a native plot mode, the view keeps its present render mode and only the style is set.
    // Without one, the ordinary render mode has to produce the lines.
    if (view.isNull() || !view->hasNativePlotMode(own)) return shade(mode, styleNamed(style));
    view->setNativePlotMode(own);
    return shade(camera->renderMode(destination), styleNamed(style));
  };
  // The flag for hidden lines takes precedence: a setup with kWireframe and this flag is plotted
  // as kHidden.
  switch (plot->plotHiddenLines(setup) ? KvDbPlotSettings::kHidden : plot->shadePlot(setup)) {
  case KvDbPlotSettings::kWireframe: return drawLines(KvGsViewImpl::kPlotWireframe, KvDb::kWireframe, L"Wireframe");
  case KvDbPlotSettings::kHidden: return drawLines(KvGsViewImpl::kPlotHidden, KvDb::kHiddenLine, L"Hidden");
  case KvDbPlotSettings::kRendered: return shade(KvDb::kGouraudShaded, styleNamed(L"Gouraud"));
  case KvDbPlotSettings::kVisualStyle: return shade(renderModeOf(plot->shadePlotId(setup)), plot->shadePlotId(setup));
  case KvDbPlotSettings::kAsDisplayed: return false;
  default: return true; // the renderer applies a preset
  }
}

// --- navigation cube, whose setting is the first value in the extended data of its application

namespace {

constexpr KvChar kCubeApp[] = L"ACAD_NAV_VCDISPLAY";
constexpr int kCubeEverywhere = 3;

// The chain begins with the name of the application, so the setting is the second item. It counts
// only if it is a 16-bit integer, group 1070.
KvResBufPtr cubeItemIn(const KvResBufPtr& chain) {
  const KvResBufPtr item = chain.isNull() ? nullptr : chain->next();
  return !item.isNull() && item->restype() == 1070 ? item : nullptr;
}

} // namespace

int KvDbAbstractViewportData::navvcubedisplay(const KvRxObject* vp) const {
  const KvResBufPtr item = cubeItemIn(kvdbAs<KvDbObject>(vp)->xData(kCubeApp));
  return item.isNull() ? kCubeEverywhere : item->getInt16();
}

KvResult KvDbAbstractViewportData::setNavvcubedisplay(KvRxObject* vp, int value) const {
  const KvDbObjectPtr view = kvdbAs<KvDbObject>(vp);
  if (value < 0 || value > kCubeEverywhere) return eOutOfRange;
  view->assertWriteEnabled(false, false);
  KvResBufPtr chain = view->xData(kCubeApp);
  // A chain with a valid setting is kept, so the values after it survive. Otherwise a new chain of
  // two items, name and setting, takes its place.
  if (cubeItemIn(chain).isNull()) {
    chain = KvResBuf::newRb(1001, kCubeApp);
    chain->setNext(KvResBuf::newRb(1070));
  }
  chain->next()->setInt16(static_cast<KvInt16>(value));
  KvDbObjectImpl::setXDataAddingApp(view, chain);
  return eOk;
}

// The class is found by name at run time, as it may come from a module that is not loaded; then
// this throws. A null object or one of another class gives null. The cast is valid only after the
// isKindOf check.
KvDbSun* kvdbAsSun(KvRxObject* object) {
  if (!object) return nullptr;
  const KvRxClass* sunClass = kvdbClassByName(kSunClassName);
  if (!sunClass) throw KvError(kSunClassName + L" class not registered");
  return object->isKindOf(sunClass) ? static_cast<KvDbSun*>(object) : nullptr;
}

// Derives a missing side of the field from the proportions of the window. A field of (0, 10) in a
// window of 200 by 100 becomes (20, 10), and (10, 0) becomes (10, 5). If both sides are given,
// both are 0 or the window has no area, the field stays as it is.
KvGeVector2d kvdbCompleteField(KvGeVector2d field, double width, double height) {
  const auto isZero = [](double side) { return std::abs(side) <= 1e-10; };
  if (!isZero(width) && !isZero(height) && isZero(field.x) != isZero(field.y))
    field = isZero(field.x) ? KvGeVector2d(field.y * width / height, field.y)
                            : KvGeVector2d(field.x, field.x * height / width);
  // The comparison is negated so that an undefined number, which fails every comparison, is
  // rejected too.
  if (!(field.x >= 0 && field.y >= 0) || !std::isfinite(field.x) || !std::isfinite(field.y))
    throw KvError(eInvalidInput);
  return field;
}

// --- extents of the visible entities

KvDbGiView::KvDbGiView(const KvAbstractViewPE& camera, const KvRxObject* view)
    : m_camera(camera), m_pView(view), m_worldToEye(camera.worldToEye(view)) {}

void KvDbGiView::corners(KvGePoint2d& lowerLeft, KvGePoint2d& upperRight) const {
  // The field is centred on the origin of the eye coordinates: 20 by 10 gives the corners (-10,
  // -5) and (10, 5).
  upperRight.set(m_camera.fieldWidth(m_pView) / 2, m_camera.fieldHeight(m_pView) / 2);
  lowerLeft.set(-upperRight.x, -upperRight.y);
}

bool kvdbViewExtents(const KvAbstractViewPE& camera, const KvDbObject* view, const KvDbObjectId& block,
                     KvGeBoundBlock3d& extents) {
  const KvDbObjectPtr shown = block.openObject();
  if (shown.isNull()) return false;
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(block.database(), false);
  const KvDbGiView viewport(camera, view);
  KvArray<KvDbStub*> frozen;
  // Entities on layers frozen in this view must not enlarge the extents.
  camera.frozenLayers(view, frozen);

  KvStaticRxObject<KvGiFastExtCalc> calculator;
  calculator.setContext(&context);
  calculator.setRegenType(kRegenWireframe);
  calculator.setView(viewport, view->objectId(), {frozen.getPtr(), frozen.size()});
  // The entities are transformed before they are measured. The box therefore lies along the axes
  // of the view and is tighter than a transformed world box would be.
  calculator.setOutputTransform(viewport.worldToEye());
  calculator.draw(shown.get());
  KvGeExtents3d box;
  calculator.getExtents(box);
  // If nothing was drawn, `extents` keeps its former value and the result is false.
  if (box.isValidExtents()) extents.set(box.minPoint(), box.maxPoint());
  return box.isValidExtents();
}

KvGeBoundBlock3d kvdbEyeBlock(const KvGePoint3d& min, const KvGePoint3d& max, const KvGeMatrix3d& worldToEye) {
  KvGeBoundBlock3d block(min, max);
  // As a box, the block would stay parallel to the axes and grow when it is rotated. As a
  // parallelepiped it turns with the view. After a turn of 90 degrees about z it becomes a box
  // again, but after 30 degrees it does not.
  kvdbBoxIfAxisAligned(block.setToBox(false).transformBy(worldToEye));
  return block;
}

void kvdbBoxIfAxisAligned(KvGeBoundBlock3d& block) {
  KvGePoint3d base;
  KvGeVector3d sides[3];
  block.get(base, sides[0], sides[1], sides[2]);
  // A side of length 0, as in a flat block, has no direction and does not prevent a box. One
  // oblique side is enough to leave the block unchanged.
  for (const KvGeVector3d& side : sides)
    if (!side.isZeroLength() && !side.isParallelTo(KvGeVector3d::kXAxis) && !side.isParallelTo(KvGeVector3d::kYAxis) &&
        !side.isParallelTo(KvGeVector3d::kZAxis))
      return;
  block.setToBox(true);
}
