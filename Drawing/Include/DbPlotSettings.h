// KvDbPlotSettings: a page setup. It specifies the plot device and the paper, the part of the drawing to plot, its
// scale and its shading. Named page setups are stored in a dictionary of the drawing. Layouts are page setups, too.
//
//   KvDbPlotSettingsPtr setup = KvDbPlotSettings::createObject();
//   setup->setPlotSettingsName(L"A4 across");
//   setup->addToPlotSettingsDict(drawing);
//   services.plotSettingsValidator()->setClosestMediaName(setup, 297, 210, KvDbPlotSettings::kMillimeters, false);
//
// Properties without a setter depend on the devices of the application. They are set through KvDbPlotSettingsValidator.
#pragma once

#include "DbObject.h"
#include "Ge/KvGeExtents2d.h"

class KvDbPlotSettings : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbPlotSettings, KvDbPlotSettingsImpl);

  enum PlotPaperUnits : KvInt16 { kInches, kMillimeters, kPixels };
  enum PlotRotation : KvInt16 { k0degrees, k90degrees, k180degrees, k270degrees }; // counter-clockwise
  enum PlotType : KvInt16 { kDisplay, kExtents, kLimits, kView, kWindow, kLayout };
  // clang-format off
  enum StdScaleType : KvInt16 { // paper units to drawing units
    kScaleToFit,
    k1_128in_1ft, k1_64in_1ft, k1_32in_1ft, k1_16in_1ft, k3_32in_1ft, k1_8in_1ft, k3_16in_1ft, k1_4in_1ft, k3_8in_1ft,
    k1_2in_1ft, k3_4in_1ft, k1in_1ft, k3in_1ft, k6in_1ft, k1ft_1ft,
    k1_1, k1_2, k1_4, k1_5, k1_8, k1_10, k1_16, k1_20, k1_30, k1_40, k1_50, k1_100,
    k2_1, k4_1, k8_1, k10_1, k100_1, k1000_1,
    k1and1_2in_1ft
  };
  // clang-format on
  enum ShadePlotType : KvInt16 { kAsDisplayed, kWireframe, kHidden, kRendered, kVisualStyle, kRenderPreset };
  enum ShadePlotResLevel : KvInt16 { kDraft, kPreview, kNormal, kPresentation, kMaximum, kCustom };

  // --- name
  KvString getPlotSettingsName() const;
  void setPlotSettingsName(const KvString& name);
  // Adds the page setup to the dictionary of the drawing under its name, and erases another one that had this name.
  // Throws eNoDatabase if `database` is null.
  void addToPlotSettingsDict(KvDbDatabase* database);
  bool modelType() const; // true if it is for model space; for a layout, its block determines this
  void setModelType(bool isModel);

  // --- device and paper. Lengths are in millimetres, whether plotPaperUnits is inches or millimetres, and in pixels if
  // it is pixels.
  KvString getPlotCfgName() const; // the plot device, or "None"
  KvString getCanonicalMediaName() const;
  void getPlotPaperSize(double& width, double& height) const;
  void getPlotPaperMargins(double& left, double& bottom, double& right, double& top) const;
  double getLeftMargin() const;
  double getBottomMargin() const;
  double getRightMargin() const;
  double getTopMargin() const;
  PlotPaperUnits plotPaperUnits() const;
  // Returns the extents of the whole paper in paper space units, without the plot offset. They are invalid if
  // `settings` is null or for model space.
  static KvGeExtents2d paperSpaceLayoutSize(const KvSmartPtr<KvDbPlotSettings>& settings);

  // --- what is plotted
  PlotType plotType() const;
  void getPlotWindowArea(double& xMin, double& yMin, double& xMax, double& yMax) const;
  KvString getPlotViewName() const; // empty if no view is set or the view has been erased

  // --- where on the paper, and how large
  void getPlotOrigin(double& x, double& y) const;
  KvGePoint2d getPaperImageOrigin() const;
  void setPaperImageOrigin(KvGePoint2d origin); // throws eInvalidInput if not finite
  PlotRotation plotRotation() const;
  bool plotCentered() const;
  bool useStandardScale() const;
  StdScaleType stdScaleType() const;
  void getStdScale(double& scale) const;                                  // the factor that belongs to stdScaleType
  void getCustomPrintScale(double& numerator, double& denominator) const; // paper units and drawing units

  // --- plot styles and lineweights
  KvString getCurrentStyleSheet() const;
  bool plotPlotStyles() const;
  void setPlotPlotStyles(bool on);
  bool showPlotStyles() const;
  void setShowPlotStyles(bool on);
  bool printLineweights() const;
  void setPrintLineweights(bool on);
  bool scaleLineweights() const;
  void setScaleLineweights(bool on);
  bool plotTransparency() const;
  void setPlotTransparency(bool on);

  // --- viewports
  bool plotViewportBorders() const;
  void setPlotViewportBorders(bool on);
  bool drawViewportsFirst() const;
  void setDrawViewportsFirst(bool on);
  bool plotHidden() const;
  void setPlotHidden(bool on);

  // --- shading
  ShadePlotType shadePlot() const;
  KvDbObjectId shadePlotId() const;
  // Returns eInvalidInput for kVisualStyle and kRenderPreset, which require the id of the visual style or render
  // preset.
  KvResult setShadePlot(ShadePlotType type);
  // Other types ignore the id. Returns eWrongClass if it is neither a visual style nor a render preset, eWasErased or
  // eDifferentDatabase.
  KvResult setShadePlot(ShadePlotType type, KvDbObjectId id);
  ShadePlotResLevel shadePlotResLevel() const;
  void setShadePlotResLevel(ShadePlotResLevel level);
  KvInt16 shadePlotCustomDPI() const;
  // Throws eNotImplemented unless shadePlotResLevel is kCustom, and eInvalidInput if `dpi` is below 100.
  void setShadePlotCustomDPI(KvInt16 dpi);
  // Returns true if the plot consists of lines only, so that no raster image is needed, or if shadePlotId refers to
  // neither a visual style nor a render preset.
  bool plotWireframe() const;
  bool plotAsRaster() const { return !plotWireframe(); }

  // Copies the settings and the extended data of another page setup or layout, which may be in another drawing; its
  // view and visual style are then replaced by those with the same names in this drawing. If this object already is in
  // a drawing, its modelType() does not change. Throws eNullObject if `source` is null, and eWrongType if it is not a
  // page setup.
  void copyFrom(const KvRxObject* source) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbPlotSettingsPtr = KvSmartPtr<KvDbPlotSettings>;
