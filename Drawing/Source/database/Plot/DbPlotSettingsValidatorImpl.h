#pragma once

#include "DbPlotSettingsValidator.h"
#include "KvThreads.h"
#include <set>

class KvDbPlotSettingsValidatorImpl : public KvDbPlotSettingsValidator {
public:
  static KvSmartPtr<KvDbPlotSettingsValidator> create(); // fills the lists of devices and style sheets
  // Calculates the scale to fit and the position on the paper. If that fails, stores nothing and returns the error: for
  // example eNoDatabase, or eNullObjectId if the view to plot is missing.
  static KvResult recomputePlotData(KvDbPlotSettings* settings);

  void refreshLists(KvDbPlotSettings* settings) override;
  void plotDeviceList(Names& devices) override;
  KvResult plotStyleSheetList(Names& sheets) override;
  KvResult canonicalMediaNameList(KvDbPlotSettings* settings, Names& media) override;
  KvString getLocalMediaName(KvDbPlotSettings* settings, int index) override;
  KvString getLocalMediaName(KvDbPlotSettings* settings, const KvString& canonicalName) override;

  KvResult setPlotCfgName(KvDbPlotSettings* settings, const KvString& device, const KvString& media) override;
  KvResult setCanonicalMediaName(KvDbPlotSettings* settings, const KvString& media) override;
  KvResult setClosestMediaName(KvDbPlotSettings* settings, double width, double height,
                               KvDbPlotSettings::PlotPaperUnits units, bool matchPrintableArea) override;
  KvResult setPlotPaperUnits(KvDbPlotSettings* settings, KvDbPlotSettings::PlotPaperUnits units) override;
  KvResult setZoomToPaperOnUpdate(KvDbPlotSettings* settings, bool zoom) override;
  KvResult setDefaultPlotConfig(KvDbPlotSettings* settings) override;

  KvResult setPlotType(KvDbPlotSettings* settings, KvDbPlotSettings::PlotType type) override;
  KvResult setPlotWindowArea(KvDbPlotSettings* settings, double x1, double y1, double x2, double y2) override;
  KvResult setPlotViewName(KvDbPlotSettings* settings, const KvString& view) override;

  KvResult setPlotOrigin(KvDbPlotSettings* settings, double x, double y) override;
  KvResult setPlotRotation(KvDbPlotSettings* settings, KvDbPlotSettings::PlotRotation rotation) override;
  KvResult setPlotCentered(KvDbPlotSettings* settings, bool centered) override;
  KvResult setUseStandardScale(KvDbPlotSettings* settings, bool standard) override;
  KvResult setStdScaleType(KvDbPlotSettings* settings, KvDbPlotSettings::StdScaleType type) override;
  KvResult setStdScale(KvDbPlotSettings* settings, double factor) override;
  KvResult setCustomPrintScale(KvDbPlotSettings* settings, double numerator, double denominator) override;
  KvResult setCurrentStyleSheet(KvDbPlotSettings* settings, const KvString& name) override;

private:
  static KvSmartPtr<KvDbPlotSettingsValidatorPE> getValidatorPE(); // null if the application has not attached one
  static int indexOf(const KvArray<KvString>& names, const KvString& name);
  template<class Store> KvResult changeGeometry(KvDbPlotSettings* settings, bool isValid, Store store);

  // Fills m_mediaList. Returns false if the device is unknown or has no papers. With `withOwnPaper`, the list of the
  // device "None" also contains the current paper of `settings`.
  bool selectDevice(const KvDbPlotSettings* settings, const KvString& device, bool withOwnPaper);
  bool selectDeviceOf(const KvDbPlotSettings* settings); // also returns false if `settings` is null
  int findMedia(const KvString& name, KvString KvDbPlotMediaInfo::*which) const;
  int findMedia(const KvString& name) const; // searches canonical names, then local names; -1 if not found
  KvResult completeMedia(int index);         // asks the application for the sizes if the list does not contain them
  KvString defaultMediaName(const KvDbPlotSettings* settings) const;
  KvResult getMedia(const KvDbPlotSettings* settings, const KvString& device, const KvString& name,
                    KvDbPlotMediaInfo& media);
  template<class Store>
  static KvResult applyMedia(KvDbPlotSettings* settings, const KvString& name, const KvDbPlotMediaInfo& media,
                             Store storeMore);

  const KvChar* kept(const KvString& text) { return m_texts.insert(text).first->c_str(); }

  KvMutex m_mutex;
  std::set<KvString> m_texts; // all that callers have received, which may be used by other threads
  KvArray<KvString> m_StyleSheet, m_DeviceList;
  KvString m_currentDevice; // the device whose papers are in m_mediaList
  KvArray<KvDbPlotMediaInfo> m_mediaList;
};
