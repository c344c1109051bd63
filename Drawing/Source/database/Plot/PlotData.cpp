// The implementations of KvDbAbstractPlotData for page setups and viewports.
#include "DbAbstractPlotData.h"

#include "DbLayout.h"
#include "DbPlotSettingsImpl.h"
#include "DbPlotSettingsValidatorImpl.h"
#include "Viewports/DbViewportImpl.h"
#include "Views/ViewportData.h"

// Reads and writes through the abstract interface only, so a page setup can take its values from a
// viewport and the other way round. Each side converts to its own numbering of scales and shade
// types.
void KvDbAbstractPlotData::setProps(KvRxObject* object, const KvRxObject* source) const {
  const KvDbAbstractPlotDataPtr from = kvdbAs<KvDbAbstractPlotData>(source);
  const KvDbObjectId shading = kvdbShadingFor(kvdbAs<KvDbObject>(object)->database(), from->shadePlotId(source));
  ShadePlotType type = from->shadePlot(source);
  // A type that is shaded by an object means nothing without that object, so it falls back to
  // kAsDisplayed if no id was obtained for the target's drawing.
  if (shading.isNull() && kvdbIsShadedByObject(type)) type = KvDbPlotSettings::kAsDisplayed;
  if (from->useStandardScale(source))
    setStandardScale(object, from->standardScale(source));
  else
    setCustomScale(object, from->customScale(source));
  setStyleSheet(object, from->styleSheet(source));
  // Read before the shading is stored and written after it. The value is therefore the source's
  // own even if both arguments are the same object, and setShadePlot cannot override it.
  const bool removesHiddenLines = from->plotHiddenLines(source);
  setShadePlot(object, type, shading);
  setPlotHiddenLines(object, removesHiddenLines);
  setPlotTransparency(object, from->plotTransparency(source));
  setPlotLineweights(object, from->plotLineweights(source));
}

// Holds no data: every method receives the page setup as a KvRxObject and casts it anew. Setters
// report bad input by exceptions, as the interface returns no result codes.
class KvDbAbstractPlotDataForDbPlotSettings : public KvDbAbstractPlotData {
  using Object = KvDbPlotSettings;
  static KvDbPlotSettingsPtr change(KvRxObject* object) { return kvdbAs<Object>(object); }
  // Stores the scale even if the plotted area cannot be calculated.
  template<class Store> static void changeScale(KvRxObject* object, bool isValid, Store store) {
    const KvDbPlotSettingsPtr setup = change(object);
    if (!isValid) throw KvError(eInvalidInput);
    store(*writing<KvDbPlotSettingsImpl>(setup));
    (void)KvDbPlotSettingsValidatorImpl::recomputePlotData(setup); // outside a drawing there is nothing to measure
  }

public:
  KV_DECLARE_MEMBERS(KvDbAbstractPlotDataForDbPlotSettings);

  bool useStandardScale(const KvRxObject* object) const override { return kvdbAs<Object>(object)->useStandardScale(); }
  // Paper units per drawing unit: 1 and 50 give 0.02. A denominator of 0, which the raw setters
  // can store, yields 1 instead of a division by zero.
  double customScale(const KvRxObject* object) const override {
    double numerator = 1, denominator = 1;
    kvdbAs<Object>(object)->getCustomPrintScale(numerator, denominator);
    return denominator == 0 ? 1 : numerator / denominator;
  }
  void setCustomScale(KvRxObject* object, double scale) const override {
    // The scale becomes the numerator over a denominator of 1, so 0.02 is stored as 0.02 : 1. NaN
    // fails the first comparison, and infinity fails the second test.
    changeScale(object, scale > 0 && kvdbAreFinite(scale), [&](KvPlotValues& it) { it.storeCustomScale(scale, 1); });
  }
  StdScaleType standardScale(const KvRxObject* object) const override { return kvdbAs<Object>(object)->stdScaleType(); }
  void setStandardScale(KvRxObject* object, StdScaleType type) const override {
    changeScale(object, kvdbStandardScale(type) != nullptr, [&](KvPlotValues& it) { it.storeStandardScale(type); });
  }

  // The shade type counts only for model setups. Layout setups report kAsDisplayed here and use
  // the flag for hidden lines instead, which plotHiddenLines in turn reports only for them.
  ShadePlotType shadePlot(const KvRxObject* object) const override {
    return modelType(object) ? kvdbAs<Object>(object)->shadePlot() : Object::kAsDisplayed;
  }
  KvDbObjectId shadePlotId(const KvRxObject* object) const override { return kvdbAs<Object>(object)->shadePlotId(); }
  void setShadePlot(KvRxObject* object, ShadePlotType type, KvDbObjectId id) const override {
    kvThrowIfFailed(change(object)->setShadePlot(type, id));
  }
  void setShadePlot(KvRxObject* object, ShadePlotType type) const override {
    kvThrowIfFailed(change(object)->setShadePlot(type));
  }
  bool plotHiddenLines(const KvRxObject* object) const override {
    return !modelType(object) && kvdbAs<Object>(object)->plotHidden();
  }
  void setPlotHiddenLines(KvRxObject* object, bool on) const override { change(object)->setPlotHidden(on); }
  bool plotWireframe(const KvRxObject* object) const override { return kvdbAs<Object>(object)->plotWireframe(); }
  bool plotAsRaster(const KvRxObject* object) const override { return kvdbAs<Object>(object)->plotAsRaster(); }

  KvString styleSheet(const KvRxObject* object) const override {
    return kvdbAs<Object>(object)->getCurrentStyleSheet();
  }
  void setStyleSheet(KvRxObject* object, const KvString& name) const override {
    // Written directly, so the name is checked neither against the list of style sheets nor
    // against the PSTYLEMODE of the drawing, as the validator would do.
    writing<KvDbPlotSettingsImpl>(change(object))->m_currentStyleSheet = name;
  }
  KV_VIEW_PROPERTY(bool, plotTransparency, setPlotTransparency)
  KV_VIEW_PROPERTY_AS(bool, plotLineweights, setPlotLineweights, printLineweights, setPrintLineweights)
  bool modelType(const KvRxObject* object) const override { return kvdbAs<Object>(object)->modelType(); }
  void setModelType(KvRxObject* object, bool isModel) override { change(object)->setModelType(isModel); }
};

// Viewports keep their own scale, shading and style sheet, but transparency and lineweights are
// read from and written to the layout that contains them.
class KvDbAbstractPlotDataForDbViewport : public KvDbAbstractPlotData {
  using Object = KvDbViewport;
  static KvDbViewportPtr change(KvRxObject* object) { return kvdbAs<Object>(object); }
  // The result can be null, so callers have to test it before use.
  static KvDbLayoutPtr layoutOf(const KvRxObject* object, KvDb::OpenMode mode) {
    return KvDbLayout::cast(KvDbViewportImpl::getLayoutId(kvdbAs<Object>(object)).openObject(mode));
  }

  // The two classes have different numbers for the same scales.
  static StdScaleType plotScaleOf(int type) {
    // Both enumerations list these scales in the same order, so the distance from k1_1 carries
    // over: the type two places after k1_1 maps to the one two places after k1_1 of the page
    // setup.
    if (type >= Object::k1_1 && type <= Object::k100_1)
      return StdScaleType(type - Object::k1_1 + KvDbPlotSettings::k1_1);
    // This scale has a different place in the two enumerations and must be picked out before the
    // shift by distance below.
    if (type == Object::k3_2in_1ft) return KvDbPlotSettings::k1and1_2in_1ft;
    if (type < Object::k1_128in_1ft) return KvDbPlotSettings::k1_1;
    // Types after k3_2in_1ft move down by one to close the gap that it leaves. If it stands n
    // places after k1_128in_1ft, the next type stands n + 1 places after it and maps to n.
    return StdScaleType(type - Object::k1_128in_1ft + KvDbPlotSettings::k1_128in_1ft - (type > Object::k3_2in_1ft));
  }
  // Inverts plotScaleOf by trying each type, so the differences between the enumerations are
  // written down only once. Scale to fit is handled first because plotScaleOf does not produce it.
  // A scale without a match becomes k1_1.
  static Object::StandardScaleType viewportScaleOf(StdScaleType plotScale) {
    if (plotScale == KvDbPlotSettings::kScaleToFit) return Object::kScaleToFit;
    for (int type = Object::k1_1; type <= Object::k1ft_1ft; ++type)
      if (plotScaleOf(type) == plotScale) return Object::StandardScaleType(type);
    return Object::k1_1;
  }

public:
  KV_DECLARE_MEMBERS(KvDbAbstractPlotDataForDbViewport);

  bool useStandardScale(const KvRxObject* object) const override {
    // There is no separate flag as in page setups; the type kCustomScale itself marks a custom
    // scale.
    return kvdbAs<Object>(object)->standardScale() != Object::kCustomScale;
  }
  KV_VIEW_PROPERTY(double, customScale, setCustomScale)
  StdScaleType standardScale(const KvRxObject* object) const override {
    return plotScaleOf(kvdbAs<Object>(object)->standardScale());
  }
  void setStandardScale(KvRxObject* object, StdScaleType type) const override {
    // Viewports have no type for 1000:1, and viewportScaleOf would turn it into 1:1. Storing its
    // factor as a custom scale keeps the size right.
    if (type == KvDbPlotSettings::k1000_1) return setCustomScale(object, kvdbStandardScale(type)->factor);
    change(object)->setStandardScale(viewportScaleOf(type));
  }

  ShadePlotType shadePlot(const KvRxObject* object) const override {
    // The cast relies on both classes using the same numbers for the shade types, unlike for the
    // scales. The setters below cast back in the same way.
    return ShadePlotType(kvdbAs<Object>(object)->shadePlot());
  }
  KvDbObjectId shadePlotId(const KvRxObject* object) const override { return kvdbAs<Object>(object)->shadePlotId(); }
  void setShadePlot(KvRxObject* object, ShadePlotType type, KvDbObjectId id) const override {
    change(object)->setShadePlot(Object::ShadePlotType(type), id);
  }
  void setShadePlot(KvRxObject* object, ShadePlotType type) const override {
    change(object)->setShadePlot(Object::ShadePlotType(type));
  }
  bool plotHiddenLines(const KvRxObject* object) const override { return kvdbAs<Object>(object)->hiddenLinesRemoved(); }
  void setPlotHiddenLines(KvRxObject* object, bool on) const override {
    on ? change(object)->removeHiddenLines() : change(object)->showHiddenLines();
  }
  bool plotWireframe(const KvRxObject* object) const override { return kvdbAs<Object>(object)->plotWireframe(); }
  bool plotAsRaster(const KvRxObject* object) const override { return kvdbAs<Object>(object)->plotAsRaster(); }

  KV_VIEW_PROPERTY_AS(const KvString&, styleSheet, setStyleSheet, plotStyleSheet, setPlotStyleSheet)
  bool plotTransparency(const KvRxObject* object) const override {
    // A viewport without a layout reports false, and the setter then does nothing.
    const KvDbLayoutPtr layout = layoutOf(object, KvDb::kForRead);
    return !layout.isNull() && layout->plotTransparency();
  }
  void setPlotTransparency(KvRxObject* object, bool on) const override {
    // This changes the layout itself and therefore affects its other viewports too. The same holds
    // for setPlotLineweights, and for setProps with a viewport as its target.
    if (const KvDbLayoutPtr layout = layoutOf(object, KvDb::kForWrite); !layout.isNull())
      layout->setPlotTransparency(on);
  }
  bool plotLineweights(const KvRxObject* object) const override {
    const KvDbLayoutPtr layout = layoutOf(object, KvDb::kForRead);
    return !layout.isNull() && layout->printLineweights();
  }
  void setPlotLineweights(KvRxObject* object, bool on) const override {
    if (const KvDbLayoutPtr layout = layoutOf(object, KvDb::kForWrite); !layout.isNull())
      layout->setPrintLineweights(on);
  }
  // A viewport always counts as model type, so there is nothing for setModelType to store.
  bool modelType(const KvRxObject*) const override { return true; }
  void setModelType(KvRxObject*, bool) override {}
};

KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractPlotData, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractPlotDataForDbPlotSettings, KvDbAbstractPlotData);
KV_DEFINE_ABSTRACT_CLASS(KvDbAbstractPlotDataForDbViewport, KvDbAbstractPlotData);
// These two extensions attach the adapters to their classes, which lets setProps obtain the right
// one from its source by kvdbAs.
KV_DEFINE_EXTENSION(PageSetupPlotData, KvDbPlotSettings, KvDbAbstractPlotData, KvDbAbstractPlotDataForDbPlotSettings);
KV_DEFINE_EXTENSION(ViewportPlotData, KvDbViewport, KvDbAbstractPlotData, KvDbAbstractPlotDataForDbViewport);
