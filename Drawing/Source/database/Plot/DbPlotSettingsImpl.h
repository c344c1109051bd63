#pragma once

#include "DbPlotSettings.h"
#include "Objects/DbObjectImpl.h"
#include <cmath>
#include <optional>

constexpr double kMillimetersPerInch = 25.4;
constexpr KvConstString kNoDeviceInFiles = L"none_device", kNoDeviceName = L"None";

struct KvPlotPaper { // its size, and the margins that cannot be printed on
  double width = 0, height = 0;
  double left = 0, bottom = 0, right = 0, top = 0;

  KvPlotPaper operator*(double f) const { return {width * f, height * f, left * f, bottom * f, right * f, top * f}; }
  KvPlotPaper operator/(double d) const { return {width / d, height / d, left / d, bottom / d, right / d, top / d}; }
  KvPlotPaper turned(KvDbPlotSettings::PlotRotation rotation) const; // as seen in the direction of the plot
};

// All values that are copied from one page setup to another.
struct KvPlotValues {
  enum PlotFlag : KvUInt16 {
    kViewportBorders = 1,
    kShowPlotStyles = 2,
    kCentered = 4,
    kPlotHidden = 8,
    kStandardScale = 16,
    kPlotPlotStyles = 32,
    kScaleLineweights = 64,
    kPrintLineweights = 128,
    kViewportsFirst = 512,
    kModelType = 1024,
    kZoomToPaper = 4096
  };
  bool hasPlotFlag(PlotFlag bit) const { return (m_plotLayoutFlags & bit) != 0; }
  void setPlotFlag(PlotFlag bit, bool on) {
    m_plotLayoutFlags = static_cast<KvUInt16>(on ? m_plotLayoutFlags | bit : m_plotLayoutFlags & ~bit);
  }
  bool hasPaper() const { return m_paper.width > 0 && m_paper.height > 0; }
  double plotScale() const; // paper units per drawing unit; 1 if the stored values are invalid
  void storeStandardScale(KvDbPlotSettings::StdScaleType type); // the type must be a valid one
  void storeCustomScale(double paperUnits, double drawingUnits);
  bool isSideways() const {
    return m_plotRotation == KvDbPlotSettings::k90degrees || m_plotRotation == KvDbPlotSettings::k270degrees;
  }
  double millimetersPerPaperUnit() const {
    return m_plotPaperUnits == KvDbPlotSettings::kInches ? kMillimetersPerInch : 1;
  }
  KvString getPlotViewName() const;
  void setPlotViewName(const KvString& name, const KvDbDatabase* database); // null if the drawing has no such view

  KvString m_plotSettingsName;
  KvString m_plotCfgName = kNoDeviceInFiles;
  KvString m_canonicalMediaName;
  // The paper that the user chose last, which is looked for when the device changes. Not stored in files.
  KvString m_requestedMediaName;
  KvString m_currentStyleSheet;
  KvPlotPaper m_paper; // in millimetres
  KvGePoint2d m_plotOrigin, m_paperImageOrigin;
  KvGePoint2d m_windowLowerLeft, m_windowUpperRight;
  double m_stdScale = 1, m_customScaleNumerator = 1, m_customScaleDenominator = 1;
  KvDbHardPointerId m_plotViewId;
  KvDbSoftPointerId m_shadePlotId;
  KvUInt16 m_plotLayoutFlags = kStandardScale | kPlotPlotStyles | kPrintLineweights | kViewportsFirst;
  KvDbPlotSettings::PlotPaperUnits m_plotPaperUnits = KvDbPlotSettings::kInches;
  KvDbPlotSettings::PlotRotation m_plotRotation = KvDbPlotSettings::k0degrees;
  KvDbPlotSettings::PlotType m_plotType = KvDbPlotSettings::kLayout;
  KvDbPlotSettings::StdScaleType m_stdScaleType = KvDbPlotSettings::k1_1;
  KvDbPlotSettings::ShadePlotType m_shadePlot = KvDbPlotSettings::kAsDisplayed;
  KvDbPlotSettings::ShadePlotResLevel m_shadePlotResLevel = KvDbPlotSettings::kNormal;
  KvInt16 m_shadePlotCustomDPI = 300;
};

class KvDbPlotSettingsImpl : public KvDbObjectImpl, public KvPlotValues {
public:
  virtual bool isModelLayout() const { return hasPlotFlag(kModelType); }
  KvUInt16 effectivePlotFlags() const; // the stored flags, but with kModelType as isModelLayout returns it

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  void audit(KvObjectAudit& audit) override;

  void readPlotViewName(const KvString& name, const KvDbFiler* filer);

private:
  KvString m_unresolvedViewName; // of a view that has not been read from the file yet
};

template<class... Numbers> bool kvdbAreFinite(Numbers... numbers) { return (std::isfinite(numbers) && ...); }

// --- the standard scales, which viewports also use

struct KvStandardScale {
  double paperUnits, drawingUnits, factor;
};
const KvStandardScale* kvdbStandardScale(int type); // null if `type` is not a valid KvDbPlotSettings::StdScaleType
int findStdScaleType(double factor);                // the highest type within 1e-5 of the factor; -1 if there is none

// Returns whether this visual style or render preset can be plotted as lines, or nothing if the id refers to neither.
std::optional<bool> kvdbPlotsAsWireframe(const KvDbObjectId& shadePlotId);
bool kvdbIsShadedByObject(KvDbPlotSettings::ShadePlotType type); // by a visual style or a render preset
// kvdbCheckReference for the id of a visual style or render preset.
KvResult kvdbCheckShading(KvDbObject* user, KvDbObjectId& id);
// For page setups, views and viewports, which refer to their background and to the visual style or render preset of
// their plots by soft pointers: reports it to the filer, so that it is neither purged nor lost in copies in another
// drawing.
void kvdbReportAppearance(KvDbDwgFiler* filer, const KvDbObjectId& id);
bool kvdbIsXDataSwitchOn(const KvDbObject* object, const KvChar* app); // whether its first value is the integer 1
