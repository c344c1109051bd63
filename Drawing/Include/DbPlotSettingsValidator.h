// KvDbPlotSettingsValidator: changes page setups and layouts, and ensures that they match the plot devices of the
// application, the paper sizes ("media") of these devices and the available plot style sheets. The application services
// provide one:
//
//   KvDbPlotSettingsValidator* validator = services.plotSettingsValidator();
//   validator->setPlotCfgName(setup, L"None", L"ISO_A3_(420.00_x_297.00_MM)");
//   validator->setStdScaleType(setup, KvDbPlotSettings::k1_50);
//
// The application describes its devices in a KvDbPlotSettingsValidatorPE. Without it, the only device is "None", with
// 46 common paper sizes. Names are compared case-insensitively.
//
// Setters throw eNotOpenForWrite if the page setup is not open for write. They return eInvalidInput, and change
// nothing, if the page setup is null, a number is not finite, or a value or name is not available. Setters of the
// plotted area, the position and the scale store the value and then recalculate the scale to fit and the position on
// the paper. If this calculation fails, they return its error although the value is stored, for example eNoDatabase if
// the page setup is not in a database.
#pragma once

#include "DbPlotSettings.h"
#include <limits>

class KvDbPlotSettingsValidator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbPlotSettingsValidator);
  using Names = KvArray<const KvChar*>; // valid as long as the validator

  // --- available devices, papers and style sheets. The names are appended to the arrays.
  virtual void refreshLists(KvDbPlotSettings* settings) = 0; // queries the application again; `settings` may be null
  virtual void plotDeviceList(Names& devices) = 0;           // "None" first
  virtual KvResult plotStyleSheetList(Names& sheets) = 0;
  // The papers of the device of `settings`. Returns eInvalidInput if the device is unknown or has no papers.
  virtual KvResult canonicalMediaNameList(KvDbPlotSettings* settings, Names& media) = 0;
  // The name of a paper as users see it, by its index in that list or by its canonical name; empty if there is none.
  virtual KvString getLocalMediaName(KvDbPlotSettings* settings, int index) = 0;
  virtual KvString getLocalMediaName(KvDbPlotSettings* settings, const KvString& canonicalName) = 0;

  // --- device and paper. The page setup is unchanged if the device or the paper is not found, or if the application
  // does not provide the size of the paper. If `media` is empty, selects the paper that was chosen last or, if the
  // device does not have it, the default paper of the device.
  virtual KvResult setPlotCfgName(KvDbPlotSettings* settings, const KvString& device,
                                  const KvString& media = KvString()) = 0;
  // Also accepts the local name. getCanonicalMediaName returns the name as it was passed. For the device "None", the
  // name "none_user_media" keeps the current paper size.
  virtual KvResult setCanonicalMediaName(KvDbPlotSettings* settings, const KvString& media) = 0;
  // Selects the paper of the device with the closest size. Rotates the plot by 90 degrees if that paper has the other
  // orientation. Otherwise the plot keeps its rotation: a new sheet is rotated by 90 degrees, and turns paper in
  // landscape format to portrait. setPlotRotation changes that. `units` only says how `width` and `height` are
  // measured. If MEASUREMENT is 0, one unit on the sheet is an inch until setPlotPaperUnits(kMillimeters) is called.
  virtual KvResult setClosestMediaName(KvDbPlotSettings* settings, double width, double height,
                                       KvDbPlotSettings::PlotPaperUnits units, bool matchPrintableArea) = 0;
  // Returns eInvalidInput for pixels if the paper is not measured in pixels, and for inches and millimetres if it is.
  // If the current paper is not in the list of the device, stores the units but also returns eInvalidInput.
  virtual KvResult setPlotPaperUnits(KvDbPlotSettings* settings, KvDbPlotSettings::PlotPaperUnits units) = 0;
  virtual KvResult setZoomToPaperOnUpdate(KvDbPlotSettings* settings, bool zoom) = 0;
  // Clears the name, the device, the paper and the style sheet, and sets the plot type to kDisplay, scaled to fit.
  // Keeps the on/off settings, the view and the shading.
  virtual KvResult setDefaultPlotConfig(KvDbPlotSettings* settings) = 0;

  // --- what is plotted
  // Returns eInvalidInput for kWindow if no window is set, for kLimits unless the page setup is for model space, and
  // for kLayout if it is.
  virtual KvResult setPlotType(KvDbPlotSettings* settings, KvDbPlotSettings::PlotType type) = 0;
  // Two opposite corners. On a sheet, these are points of the paper space. In model space, they are in the plane of the
  // active view and relative to its stored target (see KvAbstractViewPE::hasViewOffset): with world coordinates, the
  // plot can be empty. To plot `area`, a KvGeExtents3d in world coordinates, transform it first (include
  // DbViewportTable.h and Gi/KvAbstractViewPE.h):
  //
  //   const KvDbViewportTableRecordPtr view = layout->activeViewportId().safeOpenObject();
  //   const KvAbstractViewPEPtr camera(view);
  //   area.transformBy(KvEyeAxes(camera->direction(view), camera->upVector(view)).worldToEye(view->target()));
  //
  // Set the window again after KvAbstractViewPE::setView, which can move the target.
  virtual KvResult setPlotWindowArea(KvDbPlotSettings* settings, double x1, double y1, double x2, double y2) = 0;
  // Throws eNoDatabase if the page setup is not in a database. An unknown name sets no view.
  virtual KvResult setPlotViewName(KvDbPlotSettings* settings, const KvString& view) = 0;

  // --- where on the paper, and how large
  virtual KvResult setPlotOrigin(KvDbPlotSettings* settings, double x, double y) = 0;
  virtual KvResult setPlotRotation(KvDbPlotSettings* settings, KvDbPlotSettings::PlotRotation rotation) = 0;
  virtual KvResult setPlotCentered(KvDbPlotSettings* settings, bool centered) = 0;
  virtual KvResult setUseStandardScale(KvDbPlotSettings* settings, bool standard) = 0;
  virtual KvResult setStdScaleType(KvDbPlotSettings* settings, KvDbPlotSettings::StdScaleType type) = 0;
  // Selects the standard scale with this factor. Returns eInvalidInput if there is none.
  virtual KvResult setStdScale(KvDbPlotSettings* settings, double factor) = 0;
  // Returns eInvalidInput unless both numbers are positive.
  virtual KvResult setCustomPrintScale(KvDbPlotSettings* settings, double numerator, double denominator) = 0;

  // --- plot style sheet; an empty name removes it. If the page setup is in a database, the type of the sheet
  // (colour-dependent or named) must match PSTYLEMODE. The module "PlotStyleServices" checks this; without that module,
  // no sheet can be set.
  virtual KvResult setCurrentStyleSheet(KvDbPlotSettings* settings, const KvString& name) = 0;
};

struct KvDbPlotMediaInfo { // a paper of a device; lengths are in `units`
  static constexpr double kNotKnown = -std::numeric_limits<double>::infinity();
  KvString canonicalName, localName;
  double width = 0, height = 0;
  double leftMargin = kNotKnown, topMargin = kNotKnown, rightMargin = kNotKnown, bottomMargin = kNotKnown;
  KvDbPlotSettings::PlotPaperUnits units = KvDbPlotSettings::kMillimeters;
};

// Describes the plot devices of an application. The application attaches it to the class KvDbPlotSettingsValidator
// before it creates the first drawing, or calls refreshLists afterwards. The functions append to the arrays.
class KvDbPlotSettingsValidatorPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbPlotSettingsValidatorPE);
  virtual KvResult getDeviceList(KvArray<KvString>& devices) = 0;
  // Only the names are required. If the top margin is kNotKnown, getMediaInfo is called when the paper is selected.
  virtual KvResult getMediaList(const KvString& device, KvArray<KvDbPlotMediaInfo>& media, bool reserved) = 0;
  virtual KvResult getDefaultMediaName(const KvString& device, KvString& localName) = 0;
  virtual KvResult getMediaInfo(const KvString& device, KvDbPlotMediaInfo& media) = 0;
  // `database` may be null.
  virtual KvResult getPlotStyleSheetList(KvArray<KvString>& sheets, KvDbDatabase* database) = 0;
};
