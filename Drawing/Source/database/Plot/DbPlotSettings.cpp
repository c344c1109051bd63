/*
 * Implements the properties of a page setup: paper, plotted area, scale, on/off flags and shading,
 * and the copying of one setup onto another, also between drawings. Getters read through
 * reading<Impl> and setters change through writing<Impl>. Flags, scale, view and shading are in
 * KvPlotValues, a base of the implementation class, which copyFrom() edits as a separate copy and
 * then assigns in one step. Plot transparency is different: it is kept in the xdata of the object.
 * The view and the visual style are object ids, so a copy into another database has to find them
 * again by name.
 */
#include "DbPlotSettingsImpl.h"

#include "DbClassList.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbViewTable.h"
#include "DbVisualStyle.h"
#include "Objects/ReferenceCheck.h"
#include "ResBuf.h"

KV_DB_DEFINE_OBJECT(KvDbPlotSettings, KvDbObject);

using Setup = KvDbPlotSettings;

// --- name

KvString Setup::getPlotSettingsName() const { return reading<Impl>(this)->m_plotSettingsName; }
void Setup::setPlotSettingsName(const KvString& name) { writing<Impl>(this)->m_plotSettingsName = name; }

// The entry gets the name that the setup has at this moment, so the name has to be set before the
// call.
void Setup::addToPlotSettingsDict(KvDbDatabase* database) {
  if (!database) throw KvError(eNoDatabase);
  const KvDbDictionaryPtr setups = database->getPlotSettingsDictionaryId(true).safeOpenObject(KvDb::kForWrite);
  setups->setAt(implOf<Impl>(this)->m_plotSettingsName, this);
}

bool Setup::modelType() const { return reading<Impl>(this)->isModelLayout(); }
void Setup::setModelType(bool isModel) { writing<Impl>(this)->setPlotFlag(Impl::kModelType, isModel); }

// The model bit in the stored flags may differ from isModelLayout(), which decides here. If the
// bit is set but the setup is not one of model space, the result lacks it; the stored flags stay
// as they are.
KvUInt16 KvDbPlotSettingsImpl::effectivePlotFlags() const {
  return static_cast<KvUInt16>(isModelLayout() ? m_plotLayoutFlags | kModelType : m_plotLayoutFlags & ~kModelType);
}

// --- device and paper

KvString Setup::getPlotCfgName() const {
  const KvString& name = reading<Impl>(this)->m_plotCfgName;
  // Files use another name for "no device". It is translated here, whatever its case, and the
  // stored name stays unchanged.
  return name.iCompare(kNoDeviceInFiles) == 0 ? KvString(kNoDeviceName) : name;
}

KvString Setup::getCanonicalMediaName() const { return reading<Impl>(this)->m_canonicalMediaName; }
double Setup::getLeftMargin() const { return reading<Impl>(this)->m_paper.left; }
double Setup::getBottomMargin() const { return reading<Impl>(this)->m_paper.bottom; }
double Setup::getRightMargin() const { return reading<Impl>(this)->m_paper.right; }
double Setup::getTopMargin() const { return reading<Impl>(this)->m_paper.top; }
Setup::PlotPaperUnits Setup::plotPaperUnits() const { return reading<Impl>(this)->m_plotPaperUnits; }

void Setup::getPlotPaperSize(double& width, double& height) const {
  const KvPlotPaper& paper = reading<Impl>(this)->m_paper;
  width = paper.width;
  height = paper.height;
}

void Setup::getPlotPaperMargins(double& left, double& bottom, double& right, double& top) const {
  const KvPlotPaper& paper = reading<Impl>(this)->m_paper;
  left = paper.left;
  bottom = paper.bottom;
  right = paper.right;
  top = paper.top;
}

// A quarter turn swaps width and height and moves each margin on by one side. With 90 degrees, a
// sheet of 210 x 297 with a top margin of 10 and a left margin of 5 becomes 297 x 210 with 10 at
// the left and 5 at the bottom.
KvPlotPaper KvPlotPaper::turned(Setup::PlotRotation rotation) const {
  switch (rotation) {
  case Setup::k90degrees: return {height, width, top, left, bottom, right};
  case Setup::k180degrees: return {width, height, right, top, left, bottom};
  case Setup::k270degrees: return {height, width, bottom, right, top, left};
  default: return *this;
  }
}

KvGeExtents2d Setup::paperSpaceLayoutSize(const KvDbPlotSettingsPtr& settings) {
  // Model space has no sheet, so it gets default extents, as does a null setup.
  if (settings.isNull() || settings->modelType()) return KvGeExtents2d();
  const Impl* impl = reading<Impl>(settings);
  // A scale of zero or almost zero would make the division below useless, so it counts as 1.
  const double scale = std::abs(impl->plotScale()) > 1e-10 ? impl->plotScale() : 1;
  const double unit = impl->millimetersPerPaperUnit();
  // The paper is turned first and then converted from millimeters to drawing units. With scale 0.5
  // and one millimeter per unit, a width of 210 becomes 420 and a left margin of 5 becomes 10.
  const KvPlotPaper paper = impl->m_paper.turned(impl->m_plotRotation) / scale / unit;
  // The image origin is divided by the unit only, not by the scale. The corner lies outside the
  // origin by the margins: with the numbers above and an image origin of 0, x runs from -10 to
  // 410.
  const KvGePoint2d corner(-impl->m_paperImageOrigin.x / unit - paper.left,
                           -impl->m_paperImageOrigin.y / unit - paper.bottom);
  return KvGeExtents2d(corner, KvGePoint2d(corner.x + paper.width, corner.y + paper.height));
}

// --- what is plotted

Setup::PlotType Setup::plotType() const { return reading<Impl>(this)->m_plotType; }
KvString Setup::getPlotViewName() const { return reading<Impl>(this)->getPlotViewName(); }

void Setup::getPlotWindowArea(double& xMin, double& yMin, double& xMax, double& yMax) const {
  const Impl* impl = reading<Impl>(this);
  xMin = impl->m_windowLowerLeft.x;
  yMin = impl->m_windowLowerLeft.y;
  xMax = impl->m_windowUpperRight.x;
  yMax = impl->m_windowUpperRight.y;
}

// The name comes from the view record itself, so it follows a renamed view. It is empty if the id
// is null or does not open as a view.
KvString KvPlotValues::getPlotViewName() const {
  const KvDbViewTableRecordPtr view = KvDbViewTableRecord::cast(m_plotViewId.openObject());
  return view.isNull() ? KvString() : view->getName();
}

void KvPlotValues::setPlotViewName(const KvString& name, const KvDbDatabase* database) {
  // Cleared first, so that a missing database, an empty name or a missing table leaves no view
  // rather than the previous one.
  m_plotViewId.setNull();
  if (!database || name.isEmpty()) return;
  const KvDbSymbolTablePtr views = database->getViewTableId().openObject();
  if (!views.isNull()) m_plotViewId = views->getAt(name);
}

// --- position on the paper, and scale

void Setup::getPlotOrigin(double& x, double& y) const {
  const KvGePoint2d& origin = reading<Impl>(this)->m_plotOrigin;
  x = origin.x;
  y = origin.y;
}

KvGePoint2d Setup::getPaperImageOrigin() const { return reading<Impl>(this)->m_paperImageOrigin; }

void Setup::setPaperImageOrigin(KvGePoint2d origin) {
  // Checked before the object is opened for changes, so a refused origin leaves it untouched.
  if (!kvdbAreFinite(origin.x, origin.y)) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_paperImageOrigin = origin;
}

Setup::PlotRotation Setup::plotRotation() const { return reading<Impl>(this)->m_plotRotation; }
bool Setup::plotCentered() const { return reading<Impl>(this)->hasPlotFlag(Impl::kCentered); }
bool Setup::useStandardScale() const { return reading<Impl>(this)->hasPlotFlag(Impl::kStandardScale); }
Setup::StdScaleType Setup::stdScaleType() const { return reading<Impl>(this)->m_stdScaleType; }
void Setup::getStdScale(double& scale) const { scale = reading<Impl>(this)->m_stdScale; }

void Setup::getCustomPrintScale(double& numerator, double& denominator) const {
  numerator = reading<Impl>(this)->m_customScaleNumerator;
  denominator = reading<Impl>(this)->m_customScaleDenominator;
}

// Also the first step of storeStandardScale(), which has to set the flag again after this call.
void KvPlotValues::storeCustomScale(double paperUnits, double drawingUnits) {
  setPlotFlag(kStandardScale, false);
  m_customScaleNumerator = paperUnits;
  m_customScaleDenominator = drawingUnits;
}

// The type must be within the table, because kvdbStandardScale() returns null for others and the
// result is used unchecked. Entry 12, for example, stores 1 and 12 as the custom scale and
// 0.0833333333333333 as the factor, so both forms agree.
void KvPlotValues::storeStandardScale(Setup::StdScaleType type) {
  const KvStandardScale* scale = kvdbStandardScale(type);
  storeCustomScale(scale->paperUnits, scale->drawingUnits);
  setPlotFlag(kStandardScale, true);
  m_stdScaleType = type;
  m_stdScale = scale->factor;
}

// The flag chooses between the stored factor and the custom quotient: 1 and 50 give 0.02. A zero
// denominator, infinity and NaN give 1, but a zero numerator gives 0, which callers that divide
// have to handle, as paperSpaceLayoutSize() does.
double KvPlotValues::plotScale() const {
  if (!hasPlotFlag(kStandardScale) && m_customScaleDenominator == 0) return 1;
  const double scale = hasPlotFlag(kStandardScale) ? m_stdScale : m_customScaleNumerator / m_customScaleDenominator;
  return std::isfinite(scale) ? scale : 1;
}

// Files contain exactly these factors, which are rounded quotients.
// clang-format off
static constexpr KvStandardScale kStandardPlotScales[] = {
    {1, 1, 1},
    {1, 1536, 0.0006510416666667}, {1, 768, 0.0013020833333333}, {1, 384, 0.0026041666666667},
    {1, 192, 0.0052083333333333}, {1, 128, 0.0078125}, {1, 96, 0.0104166666666667}, {1, 64, 0.015625},
    {1, 48, 0.0208333333333333}, {1, 32, 0.03125}, {1, 24, 0.0416666666666667}, {1, 16, 0.0625},
    {1, 12, 0.0833333333333333}, {1, 4, 0.25}, {1, 2, 0.5}, {1, 1, 1},
    {1, 1, 1}, {1, 2, 0.5}, {1, 4, 0.25}, {1, 5, 0.2}, {1, 8, 0.125}, {1, 10, 0.1}, {1, 16, 0.0625}, {1, 20, 0.05},
    {1, 30, 0.03333333333333}, {1, 40, 0.025}, {1, 50, 0.02}, {1, 100, 0.01},
    {2, 1, 2}, {4, 1, 4}, {8, 1, 8}, {10, 1, 10}, {100, 1, 100}, {1000, 1, 1000},
    {1, 8, 0.125}};
// clang-format on
static_assert(std::size(kStandardPlotScales) == Setup::k1and1_2in_1ft + 1);

// Takes an int, so that numbers that are no enumerators can be passed; they give null.
const KvStandardScale* kvdbStandardScale(int type) {
  return type >= 0 && type <= Setup::k1and1_2in_1ft ? &kStandardPlotScales[type] : nullptr;
}

// Searches from the end, so the last of several equal factors wins: 0.125 gives entry 34 and not
// 20, and 1 gives entry 16, not 15 or 0. The result is -1 if no factor is within 1e-5. The negated
// comparison makes NaN end there too.
int findStdScaleType(double factor) {
  int type = Setup::k1and1_2in_1ft;
  while (type >= 0 && !(std::abs(kStandardPlotScales[type].factor - factor) <= 1e-5)) --type;
  return type;
}

// --- on/off settings

#define KV_PLOT_SWITCH(getter, setter, bit)                                                                            \
  bool Setup::getter() const { return reading<Impl>(this)->hasPlotFlag(Impl::bit); }                                   \
  void Setup::setter(bool on) { writing<Impl>(this)->setPlotFlag(Impl::bit, on); }
// Each line defines a getter and a setter for one bit of the layout flags.
KV_PLOT_SWITCH(plotPlotStyles, setPlotPlotStyles, kPlotPlotStyles)
KV_PLOT_SWITCH(showPlotStyles, setShowPlotStyles, kShowPlotStyles)
KV_PLOT_SWITCH(printLineweights, setPrintLineweights, kPrintLineweights)
KV_PLOT_SWITCH(scaleLineweights, setScaleLineweights, kScaleLineweights)
KV_PLOT_SWITCH(plotViewportBorders, setPlotViewportBorders, kViewportBorders)
KV_PLOT_SWITCH(drawViewportsFirst, setDrawViewportsFirst, kViewportsFirst)
KV_PLOT_SWITCH(plotHidden, setPlotHidden, kPlotHidden)
#undef KV_PLOT_SWITCH

KvString Setup::getCurrentStyleSheet() const { return reading<Impl>(this)->m_currentStyleSheet; }

// The list begins with the name of the application, so the value is its second item. Only the
// integer 1, with 32 or 16 bits, means on; a missing list, a missing value, another type or
// another number means off.
bool kvdbIsXDataSwitchOn(const KvDbObject* object, const KvChar* app) {
  const KvResBufPtr name = object->xData(app), value = name.isNull() ? nullptr : name->next();
  if (value.isNull()) return false;
  return value->restype() == 1071 ? value->getInt32() == 1 : value->restype() == 1070 && value->getInt16() == 1;
}

static constexpr const KvChar* kPlotTransparencyApp = L"PLOTTRANSPARENCY";

bool Setup::plotTransparency() const { return kvdbIsXDataSwitchOn(this, kPlotTransparencyApp); }

void Setup::setPlotTransparency(bool on) {
  // An unchanged value returns early, so a setup without this xdata does not get any by being
  // switched off.
  if (on == plotTransparency()) return;
  const KvResBufPtr list = KvResBuf::newRb(1001, kPlotTransparencyApp);
  // Off is stored as 0 and not by removing the xdata.
  list->setNext(KvResBuf::newRb(1071, KvInt32(on)));
  Impl::setXDataAddingApp(this, list);
}

// --- shading

bool kvdbIsShadedByObject(Setup::ShadePlotType type) {
  return type == Setup::kVisualStyle || type == Setup::kRenderPreset;
}

Setup::ShadePlotType Setup::shadePlot() const { return reading<Impl>(this)->m_shadePlot; }
KvDbObjectId Setup::shadePlotId() const { return reading<Impl>(this)->m_shadePlotId; }

// Shading by a visual style or a render preset needs an object, so those two types are refused
// here and have to use the overload with an id.
KvResult Setup::setShadePlot(ShadePlotType type) {
  return kvdbIsShadedByObject(type) ? eInvalidInput : setShadePlot(type, KvDbObjectId());
}

// The expected class depends on what the id refers to: a visual style is checked as such, and
// anything else has to belong to the class from the other module.
KvResult kvdbCheckShading(KvDbObject* user, KvDbObjectId& id) {
  const bool isStyle = kvdbRefersTo(id, KvDbVisualStyle::desc());
  return kvdbCheckReference(user, id, isStyle ? KvDbVisualStyle::desc() : kClassOfOtherModule);
}

KvResult Setup::setShadePlot(ShadePlotType type, KvDbObjectId id) {
  // The other types use no object, so an id passed with them is dropped and not refused.
  if (!kvdbIsShadedByObject(type)) id.setNull();
  if (const KvResult refused = kvdbCheckShading(this, id); refused != eOk) return refused;
  // Reached only after the check, so a refusal changes neither the type nor the id.
  Impl* impl = writing<Impl>(this);
  impl->m_shadePlot = type;
  impl->m_shadePlotId = id;
  return eOk;
}

Setup::ShadePlotResLevel Setup::shadePlotResLevel() const { return reading<Impl>(this)->m_shadePlotResLevel; }
void Setup::setShadePlotResLevel(ShadePlotResLevel level) { writing<Impl>(this)->m_shadePlotResLevel = level; }
KvInt16 Setup::shadePlotCustomDPI() const { return reading<Impl>(this)->m_shadePlotCustomDPI; }

void Setup::setShadePlotCustomDPI(KvInt16 dpi) {
  assertWriteEnabled(false, false);
  // The resolution level has to be set to kCustom before the number. The smallest number accepted
  // is 100, so 99 throws; the file readers do not apply this limit.
  if (shadePlotResLevel() != kCustom) throw KvError(eNotImplemented);
  if (dpi < 100) throw KvError(eInvalidInput);
  writing<Impl>(this)->m_shadePlotCustomDPI = dpi;
}

// Without a shading object, or with one of an unknown class, the setup counts as wireframe.
bool Setup::plotWireframe() const { return kvdbPlotsAsWireframe(shadePlotId()).value_or(true); }

// Has three results: true or false for a visual style, false for a render preset, and no value if
// the object cannot be opened or is neither of them.
std::optional<bool> kvdbPlotsAsWireframe(const KvDbObjectId& shadePlotId) {
  const KvDbObjectPtr object = shadePlotId.openObject();
  if (object.isNull()) return {};
  // render presets are read from files as proxies
  if (KvDbSystemInternals::getImpl(object)->getProxyStuff()) return false;
  // The class is looked up by name because it may not be registered; the test is then skipped.
  if (const KvRxClass* preset = kvdbClassByName(L"AcDbRenderSettings"); preset && object->isKindOf(preset))
    return false;
  const KvDbVisualStylePtr style = KvDbVisualStyle::cast(object);
  if (style.isNull()) return {};
  if (style->type() == KvGiVisualStyle::k2dWireframe || style->type() == KvGiVisualStyle::kWireframe) return true;
  // Styles of other types look like wireframes if their faces are invisible and their edges are
  // isolines.
  return style->faceStyle().lightingModel() == KvGiFaceStyle::kInvisible &&
         style->edgeStyle().edgeModel() == KvGiEdgeStyle::kIsolines;
}

// --- copying

namespace {

// Replaces the view and the visual style by those with the same names in `database`.
void retargetPlotValues(KvPlotValues& values, const KvDbDatabase* database) {
  // The name is read through the old id before setPlotViewName() clears that id and searches the
  // new database.
  values.setPlotViewName(values.getPlotViewName(), database);
  if (values.m_shadePlotId.isNull()) return;
  const KvDbVisualStylePtr style = KvDbVisualStyle::cast(values.m_shadePlotId.openObject());
  // A style is named by the dictionary that owns it, so the name has to come from there. A render
  // preset is no visual style and leaves this null.
  const KvDbDictionaryPtr theirs = style.isNull() ? nullptr : KvDbDictionary::cast(style->ownerId().openObject());
  const KvDbDictionaryPtr ours = database->getVisualStyleDictionaryId(false).openObject();
  values.m_shadePlotId =
      theirs.isNull() || ours.isNull() ? KvDbObjectId() : ours->getAt(theirs->nameAt(style->objectId()));
  // A type that needs an object must not stay without one, so the shading falls back to
  // kAsDisplayed.
  if (values.m_shadePlotId.isNull()) values.m_shadePlot = Setup::kAsDisplayed;
}

void replaceXData(KvDbObject* object, const KvResBufPtr& list) {
  // A list that holds only an application's name removes the data of that application. Without
  // this, data of applications that the new list lacks would remain.
  for (KvResBufPtr item = object->xData(); !item.isNull(); item = item->next())
    if (item->restype() == 1001) object->setXData(KvResBuf::newRb(1001, item->getString()));
  // The names have to be registered in the object's database before the xdata that uses them is
  // set. An object without a database skips this.
  for (KvResBufPtr item = list; !item.isNull() && object->database(); item = item->next())
    if (item->restype() == 1001) object->database()->newRegApp(item->getString());
  if (!list.isNull()) object->setXData(list);
}

} // namespace

void Setup::copyFrom(const KvRxObject* other) {
  if (!other) throw KvError(eNullObject);
  if (!other->isKindOf(desc())) throw KvError(eWrongType);
  const Setup* source = static_cast<const Setup*>(other);
  // A copy, so the changes below touch neither the source nor this setup before the assignment
  // near the end.
  KvPlotValues values = *reading<Impl>(source);
  // The stored model bit may be out of date, so the effective flags replace it.
  values.m_plotLayoutFlags = implOf<Impl>(source)->effectivePlotFlags();
  Impl* impl = writing<Impl>(this);
  if (isDBRO()) values.setPlotFlag(KvPlotValues::kModelType, impl->isModelLayout()); // it stays in its space
  // A setup in model space has no layout to plot, so this choice becomes kDisplay.
  if (isDBRO() && impl->isModelLayout() && values.m_plotType == kLayout) values.m_plotType = kDisplay;
  // A setup without a database joins that of the source, so the ids stay valid and the next line
  // has nothing to replace.
  if (!impl->database()) impl->setDatabase(source->database());
  if (database() && database() != source->database()) retargetPlotValues(values, database());
  // Plot transparency travels with the xdata, since it is not among the values.
  replaceXData(this, source->xData());
  // Assigns the base part only; members of the implementation class outside KvPlotValues keep
  // their values.
  static_cast<KvPlotValues&>(*impl) = values;
  KvDbObjectImpl::fire_copied(source, this);
}
