// KvDbPlotSettingsValidator: changes page setups and layouts so that they fit the host's devices, their papers
// ("media") and its plot style sheets. The host services have one:
//
//   KvDbPlotSettingsValidator* validator = services.plotSettingsValidator();
//   validator->setPlotCfgName(setup, L"None", L"ISO_A3_(420.00_x_297.00_MM)");
//   validator->setStdScaleType(setup, KvDbPlotSettings::k1_50);
//
// The host tells of its devices by a KvDbPlotSettingsValidatorPE. Without one there is the device "None", with 46
// common papers. Names are compared without case.
//
// Setters need the setup open for write. They answer eInvalidInput for no setup, a number that is not finite, a value
// that is none of its kind and a name that is in no list. Those that concern the geometry store their value, then
// measure what is plotted and answer how that went: eNoDatabase for a setup outside a drawing.
#pragma once

#include "DbPlotSettings.h"
#include <limits>

class KvDbPlotSettingsValidator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbPlotSettingsValidator);
  using Names = KvArray<const KvChar*>; // good until the next call that concerns devices or papers

  // --- what there is to choose from; the names are appended
  virtual void refreshLists(KvDbPlotSettings* settings) = 0; // asks the host again; the setup may be null
  virtual void plotDeviceList(Names& devices) = 0;           // "None" first
  virtual KvResult plotStyleSheetList(Names& sheets) = 0;
  virtual KvResult canonicalMediaNameList(KvDbPlotSettings* settings, Names& media) = 0; // of its device
  virtual KvString getLocalMediaName(KvDbPlotSettings* settings, int index) = 0;         // empty: there is none
  virtual KvString getLocalMediaName(KvDbPlotSettings* settings, const KvString& canonicalName) = 0;

  // --- device and paper. Nothing changes when either is not found or the host cannot tell the size of the paper.
  // Without a name of a paper: the one that was chosen last if the device has it, else the device's own choice.
  virtual KvResult setPlotCfgName(KvDbPlotSettings* settings, const KvString& device,
                                  const KvString& media = KvString()) = 0;
  // A local name will do. With the device "None", "none_user_media" keeps the size that it has.
  virtual KvResult setCanonicalMediaName(KvDbPlotSettings* settings, const KvString& media) = 0;
  // Turns the plot by 90 degrees when the nearest paper lies the other way.
  virtual KvResult setClosestMediaName(KvDbPlotSettings* settings, double width, double height,
                                       KvDbPlotSettings::PlotPaperUnits units, bool matchPrintableArea) = 0;
  // Pixels go with a paper of pixels and only with that. When its paper is unknown they are stored, though refused.
  virtual KvResult setPlotPaperUnits(KvDbPlotSettings* settings, KvDbPlotSettings::PlotPaperUnits units) = 0;
  virtual KvResult setZoomToPaperOnUpdate(KvDbPlotSettings* settings, bool zoom) = 0;
  // No name, device, paper or style sheet, and the display scaled to fit; switches, view and shading stay.
  virtual KvResult setDefaultPlotConfig(KvDbPlotSettings* settings) = 0;

  // --- what is plotted. kWindow needs a window, kLimits model space and kLayout a sheet.
  virtual KvResult setPlotType(KvDbPlotSettings* settings, KvDbPlotSettings::PlotType type) = 0;
  virtual KvResult setPlotWindowArea(KvDbPlotSettings* settings, double x1, double y1, double x2, double y2) = 0;
  virtual KvResult setPlotViewName(KvDbPlotSettings* settings, const KvString& view) = 0; // throws eNoDatabase

  // --- where on the paper, and how large
  virtual KvResult setPlotOrigin(KvDbPlotSettings* settings, double x, double y) = 0;
  virtual KvResult setPlotRotation(KvDbPlotSettings* settings, KvDbPlotSettings::PlotRotation rotation) = 0;
  virtual KvResult setPlotCentered(KvDbPlotSettings* settings, bool centered) = 0;
  virtual KvResult setUseStandardScale(KvDbPlotSettings* settings, bool standard) = 0;
  virtual KvResult setStdScaleType(KvDbPlotSettings* settings, KvDbPlotSettings::StdScaleType type) = 0;
  virtual KvResult setStdScale(KvDbPlotSettings* settings, double factor) = 0; // that of a standard scale
  virtual KvResult setCustomPrintScale(KvDbPlotSettings* settings, double numerator, double denominator) = 0; // > 0

  // --- pens; an empty name is none. In a drawing the sheet must be of the kind that PSTYLEMODE says, which only the
  // module "PlotStyleServices" can tell.
  virtual KvResult setCurrentStyleSheet(KvDbPlotSettings* settings, const KvString& name) = 0;
};

struct KvDbPlotMediaInfo { // one paper of a device, in its own units
  static constexpr double kNotKnown = -std::numeric_limits<double>::infinity();
  KvString canonicalName, localName;
  double width = 0, height = 0;
  double leftMargin = kNotKnown, topMargin = kNotKnown, rightMargin = kNotKnown, bottomMargin = kNotKnown;
  KvDbPlotSettings::PlotPaperUnits units = KvDbPlotSettings::kMillimeters;
};

// What a host knows of its devices. It attaches one to the class KvDbPlotSettingsValidator, before the first drawing is
// made or with a call of refreshLists after it. Lists are appended to.
class KvDbPlotSettingsValidatorPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbPlotSettingsValidatorPE);
  virtual KvResult getDeviceList(KvArray<KvString>& devices) = 0;
  // The two names of each will do; getMediaInfo is asked for the rest of one that is chosen.
  virtual KvResult getMediaList(const KvString& device, KvArray<KvDbPlotMediaInfo>& media, bool reserved) = 0;
  virtual KvResult getDefaultMediaName(const KvString& device, KvString& localName) = 0;
  virtual KvResult getMediaInfo(const KvString& device, KvDbPlotMediaInfo& media) = 0;
  virtual KvResult getPlotStyleSheetList(KvArray<KvString>& sheets, KvDbDatabase* database) = 0; // it may be null
};
