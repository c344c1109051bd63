// Layouts and their plot settings for code that knows no database classes.
#include "DbRoot/KvDbBaseLayoutPE.h"

#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbSetPlotSettingsPE.h"
#include "Module/ClassTable.h"
#include "Views/ViewportData.h"

namespace {

using Object = KvRxObject;

// Answers questions about a layout that is known to the caller just as a KvRxObject. The queries
// cast it with `as` and use the result without a null test, so the object must be a KvDbLayout.
// The overrides are private and are reached through the base class.
class KvDbBaseLayoutPEImpl : public KvDbBaseLayoutPE {
  static KvDbLayoutPtr as(const Object* layout) { return kvdbAs<KvDbLayout>(layout); }
  // A layout without a block or outside a database does not count as the model layout. The
  // database is tested before it is asked for its model space, as it may be null.
  static bool showsModelSpace(const KvDbLayout* layout) {
    const KvDbObjectId block = layout->getBlockTableRecordId();
    return !block.isNull() && layout->database() && block == layout->database()->getModelSpaceId();
  }

  KvString name(const Object* layout) const override { return as(layout)->getLayoutName(); }
  bool isModelLayout(const Object* layout) const override { return showsModelSpace(as(layout)); }
  KvDbStub* blockId(const Object* layout) const override { return as(layout)->getBlockTableRecordId(); }
  // Asks the identifier, so the viewport need not be opened.
  bool isOverallVPortErased(const Object* layout) const override { return as(layout)->overallVportId().isErased(); }

  // --- paper
  KvString paperName(const Object* layout) const override { return as(layout)->getCanonicalMediaName(); }
  void getPaperSize(const Object* layout, double& width, double& height) const override {
    as(layout)->getPlotPaperSize(width, height);
  }
  double getTopMargin(const Object* layout) const override { return as(layout)->getTopMargin(); }
  double getRightMargin(const Object* layout) const override { return as(layout)->getRightMargin(); }
  double getBottomMargin(const Object* layout) const override { return as(layout)->getBottomMargin(); }
  double getLeftMargin(const Object* layout) const override { return as(layout)->getLeftMargin(); }
  // Enumerations leave this class as plain int, as in plotType and plotRotation, so callers need
  // no database headers.
  int plotPaperUnits(const Object* layout) const override { return as(layout)->plotPaperUnits(); }

  // --- what is plotted, where on the paper, and how large
  int plotType(const Object* layout) const override { return as(layout)->plotType(); }
  KvString getPlotViewName(const Object* layout) const override { return as(layout)->getPlotViewName(); }
  void getPlotWindowArea(const Object* layout, double& xMin, double& yMin, double& xMax, double& yMax) const override {
    as(layout)->getPlotWindowArea(xMin, yMin, xMax, yMax);
  }
  void getPlotOrigin(const Object* layout, double& x, double& y) const override { as(layout)->getPlotOrigin(x, y); }
  int plotRotation(const Object* layout) const override { return as(layout)->plotRotation(); }
  bool useStandardScale(const Object* layout) const override { return as(layout)->useStandardScale(); }
  void getStdScale(const Object* layout, double& scale) const override { as(layout)->getStdScale(scale); }
  // The type is returned through `type`, and the result is eOk in all cases.
  KvResult getStdScaleType(const Object* layout, int& type) const override {
    type = as(layout)->stdScaleType();
    return eOk;
  }
  void getCustomPrintScale(const Object* layout, double& numerator, double& denominator) const override {
    as(layout)->getCustomPrintScale(numerator, denominator);
  }

  // --- lines
  bool showPlotStyles(const Object* layout) const override { return as(layout)->showPlotStyles(); }
  bool printLineweights(const Object* layout) const override { return as(layout)->printLineweights(); }
  bool scaleLineweights(const Object* layout) const override { return as(layout)->scaleLineweights(); }
  bool scalePSLinetypes(const Object* layout) const override { return as(layout)->getPSLTSCALE(); }

  // --- extents
  KvResult getGeomExtents(const Object* layout, KvGeExtents3d& extents) const override {
    // Measures the contents of the layout's block, whereas getApproxExtents reads stored values
    // and opens no block.
    return KvDbBlockTableRecordPtr(as(layout)->getBlockTableRecordId().safeOpenObject())->getGeomExtents(extents);
  }
  // Both points are written even when the result is false, which tells that the stored extents are
  // reversed on some axis. Flat extents count as usable: (0, 0, 0) to (10, 5, 0) gives true.
  bool getApproxExtents(const Object* object, KvGePoint3d& min, KvGePoint3d& max) const override {
    const KvDbLayoutPtr layout = as(object);
    // The extents of model space are kept in the header of the drawing, those of paper space in
    // the layout itself. `drawing` stays null for the latter.
    const KvDbDatabase* drawing = showsModelSpace(layout) ? layout->database() : nullptr;
    min = drawing ? drawing->getEXTMIN() : layout->getEXTMIN();
    max = drawing ? drawing->getEXTMAX() : layout->getEXTMAX();
    return max.x >= min.x && max.y >= min.y && max.z >= min.z;
  }
};

// Changes plot settings for callers that hold a KvRxObject. The setters convert their values to
// database types where needed and go through `set`, which hands them to the KvDbSetPlotSettingsPE
// of the same object instead of writing to the settings directly.
class KvDbSetBasePlotSettingsPEImpl : public KvDbSetBasePlotSettingsPE {
  using Setters = KvDbSetPlotSettingsPE;
  using Settings = KvDbPlotSettings;

  // `setter` is a pointer to a member of KvDbSetPlotSettingsPE, called with the settings first and
  // then the values. Its result is passed back unchanged.
  template<class Setter, class... Values> static KvResult set(Object* object, Setter setter, const Values&... values) {
    const KvSmartPtr<Settings> settings = kvdbAs<Settings>(object);
    // An object opened for reading is upgraded here and is not downgraded afterwards. If the
    // upgrade is refused, that result is returned before anything is changed.
    if (!settings->isWriteEnabled())
      if (const KvResult refused = settings->upgradeOpen(); refused != eOk) return refused;
    // The smart pointer is a temporary that lives until the end of the whole expression, so the
    // raw pointer taken from it stays valid during the call.
    return (kvdbAs<Setters>(object).get()->*setter)(settings, values...);
  }

  KvResult setPlotCfgName(Object* object, const KvString& name) const override {
    return set(object, &Setters::setPlotCfgName, name);
  }
  KvResult setPlotLayoutFlags(Object* object, int flags) const override {
    // The flags must fit into 16 bits, since higher ones are cut off: 65537 would arrive as 1.
    return set(object, &Setters::setPlotLayoutFlags, static_cast<KvInt16>(flags));
  }
  KvResult setMargins(Object* object, double left, double bottom, double right, double top) const override {
    // Margins go in the order left, bottom, right, top, the same as in the parameters. All four
    // are doubles, so the compiler would not notice a swap.
    return set(object, &Setters::setMargins, left, bottom, right, top);
  }
  KvResult setPlotPaperSize(Object* object, double width, double height) const override {
    return set(object, &Setters::setPlotPaperSize, width, height);
  }
  KvResult setMediaName(Object* object, const KvString& name) const override {
    return set(object, &Setters::setMediaName, name);
  }
  KvResult setOrigin(Object* object, const KvGePoint2d& origin) const override {
    return set(object, &Setters::setOrigin, origin);
  }
  KvResult setPlotPaperUnits(Object* object, int units) const override {
    // The number is cast without a check, so it should be a value of the enumeration. The same
    // holds for rotation, plot type and standard scale type below.
    return set(object, &Setters::setPlotPaperUnits, Settings::PlotPaperUnits(units));
  }
  KvResult setPlotRotation(Object* object, int rotation) const override {
    return set(object, &Setters::setPlotRotation, Settings::PlotRotation(rotation));
  }
  KvResult setPlotType(Object* object, int type) const override {
    return set(object, &Setters::setPlotType, Settings::PlotType(type));
  }
  KvResult setPlotWindowArea(Object* object, double xMin, double yMin, double xMax, double yMax) const override {
    // Two corners as four doubles, lower one first, in the order that getPlotWindowArea uses.
    return set(object, &Setters::setPlotWindowArea, xMin, yMin, xMax, yMax);
  }
  KvResult setPlotView(Object* object, KvDbStub* view) const override {
    // The view arrives as a bare stub, and is wrapped because the database setter works with
    // identifiers.
    return set(object, &Setters::setPlotView, KvDbObjectId(view));
  }
  KvResult setPrintScale(Object* object, double numerator, double denominator) const override {
    return set(object, &Setters::setPrintScale, numerator, denominator);
  }
  KvResult setStyleSheet(Object* object, const KvString& name) const override {
    return set(object, &Setters::setStyleSheet, name);
  }
  KvResult setStdScaleType(Object* object, int type) const override {
    // The setter behind this one has another name, setScaleType; it takes an enumerated scale,
    // while setScaleFactor takes the number itself.
    return set(object, &Setters::setScaleType, Settings::StdScaleType(type));
  }
  KvResult setScaleFactor(Object* object, double factor) const override {
    return set(object, &Setters::setScaleFactor, factor);
  }
};

} // namespace

// Both extensions are attached to KvDbLayout, although the second works through its
// KvDbPlotSettings interface.
KV_DEFINE_EXTENSION(LayoutsForLowerLayers, KvDbLayout, KvDbBaseLayoutPE, KvDbBaseLayoutPEImpl);
KV_DEFINE_EXTENSION(PlotSettingsForLowerLayers, KvDbLayout, KvDbSetBasePlotSettingsPE, KvDbSetBasePlotSettingsPEImpl);
