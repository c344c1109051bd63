// KvDbPlotSettings: a page setup. It says on which device and paper something is plotted, what of the drawing, how
// large, and shaded how. Named ones stand in the drawing's dictionary of page setups, and every layout is one.
//
//   KvDbPlotSettingsPtr setup = KvDbPlotSettings::createObject();
//   setup->setPlotSettingsName(L"A4 across");
//   setup->addToPlotSettingsDict(drawing);
//   services.plotSettingsValidator()->setClosestMediaName(setup, 297, 210, KvDbPlotSettings::kMillimeters, false);
//
// What has no setter here depends on the host's devices, and is set through KvDbPlotSettingsValidator.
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
  enum StdScaleType : KvInt16 { // paper to drawing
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

  // --- its name
  KvString getPlotSettingsName() const;
  void setPlotSettingsName(const KvString& name);
  void addToPlotSettingsDict(KvDbDatabase* database); // under that name, in place of one that had it; eNoDatabase
  bool modelType() const;                             // it is for model space; a layout goes by its block
  void setModelType(bool isModel);

  // --- device and paper. Lengths are millimetres, whatever the units in which users see them.
  KvString getPlotCfgName() const; // "None" without a device
  KvString getCanonicalMediaName() const;
  void getPlotPaperSize(double& width, double& height) const;
  void getPlotPaperMargins(double& left, double& bottom, double& right, double& top) const;
  double getLeftMargin() const;
  double getBottomMargin() const;
  double getRightMargin() const;
  double getTopMargin() const;
  PlotPaperUnits plotPaperUnits() const;
  // The whole paper in units of paper space; no valid extents for null and for model space.
  static KvGeExtents2d paperSpaceLayoutSize(const KvSmartPtr<KvDbPlotSettings>& settings);

  // --- what is plotted
  PlotType plotType() const;
  void getPlotWindowArea(double& xMin, double& yMin, double& xMax, double& yMax) const;
  KvString getPlotViewName() const; // empty without a living view

  // --- where on the paper, and how large
  void getPlotOrigin(double& x, double& y) const;
  KvGePoint2d getPaperImageOrigin() const;
  void setPaperImageOrigin(KvGePoint2d origin); // eInvalidInput unless it is finite
  PlotRotation plotRotation() const;
  bool plotCentered() const;
  bool useStandardScale() const;
  StdScaleType stdScaleType() const;
  void getStdScale(double& scale) const;
  void getCustomPrintScale(double& numerator, double& denominator) const; // paper units, drawing units

  // --- pens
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

  // --- shading. kVisualStyle and kRenderPreset need their object: eInvalidInput from the form without one.
  ShadePlotType shadePlot() const;
  KvDbObjectId shadePlotId() const;
  KvResult setShadePlot(ShadePlotType type);
  KvResult setShadePlot(ShadePlotType type, KvDbObjectId id);
  ShadePlotResLevel shadePlotResLevel() const;
  void setShadePlotResLevel(ShadePlotResLevel level);
  KvInt16 shadePlotCustomDPI() const;
  void setShadePlotCustomDPI(KvInt16 dpi); // eNotImplemented unless the level is kCustom, eInvalidInput below 100
  bool plotWireframe() const; // lines will do; KvError_NotThatKindOfClass when it is shaded by an object that cannot
  bool plotAsRaster() const { return !plotWireframe(); }

  // Takes the page setup and the extended data of any other, also of a layout or of another drawing, and nothing else.
  // eNullObject, eWrongType.
  void copyFrom(const KvRxObject* source) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

using KvDbPlotSettingsPtr = KvSmartPtr<KvDbPlotSettings>;
