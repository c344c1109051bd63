// The lists of the validator, and the setters that do not select a paper.
#include "DbPlotSettingsValidatorImpl.h"

#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbPlotSettingsImpl.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "PsPlotStyleServices.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbPlotSettingsValidator, KvRxObject);
KV_DEFINE_ABSTRACT_CLASS(KvDbPlotSettingsValidatorPE, KvRxObject);

using Validator = KvDbPlotSettingsValidatorImpl;
using Setup = KvDbPlotSettings;

// The validator is created at the first call, under the lock, so that two threads cannot each
// create one. Later calls return the same object.
KvDbPlotSettingsValidator* KvDbHostAppServices::plotSettingsValidator() {
  const KvMutexAutoLock lock(m_validatorMutex);
  if (m_pValidator.isNull()) m_pValidator = Validator::create();
  return m_pValidator;
}

// The lists are filled here without a page setup, so a new validator offers at least the device
// "None" even if the application has attached no extension.
KvSmartPtr<KvDbPlotSettingsValidator> Validator::create() {
  const auto validator = KvRxObjectImpl<Validator, KvDbPlotSettingsValidator>::createObject();
  validator->refreshLists(nullptr);
  return validator;
}

// --- lists

KvSmartPtr<KvDbPlotSettingsValidatorPE> Validator::getValidatorPE() {
  const KvSmartPtr<KvDbPlotSettingsValidatorPE> host = desc()->getX(KvDbPlotSettingsValidatorPE::desc());
  if (host.isNull()) KvTrace(L"PlotSettingsValidator isn't loaded into the application !!!!!!!!");
  return host;
}

// Ignores case, since iCompare returns 0 for names that differ only in case. The first match wins,
// and -1 means that the name is not in the list.
int Validator::indexOf(const KvArray<KvString>& names, const KvString& name) {
  const auto found = std::find_if(names.begin(), names.end(), [&](const KvString& it) { return !it.iCompare(name); });
  return found == names.end() ? -1 : static_cast<int>(found - names.begin());
}

// Rebuilds the lists under the mutex. "None" is entered first and remains the only device if the
// application has attached no extension; the early return then leaves m_StyleSheet as it was. The
// papers are those of the device of `settings`, so the device list has to be complete before
// selectDeviceOf runs.
void Validator::refreshLists(Setup* settings) {
  const KvMutexAutoLock lock(m_mutex);
  if (settings) settings->assertReadEnabled();
  m_DeviceList.clear();
  m_DeviceList.append(kNoDeviceName);
  m_mediaList.clear();
  const KvSmartPtr<KvDbPlotSettingsValidatorPE> host = getValidatorPE();
  if (host.isNull()) return;
  if (host->getDeviceList(m_DeviceList) != eOk)
    KvAssert("pPSVPe->getDeviceList(m_DeviceList) == eOk", __FILE__, __LINE__);
  selectDeviceOf(settings);
  m_StyleSheet.clear();
  if (host->getPlotStyleSheetList(m_StyleSheet, settings ? settings->database() : nullptr) != eOk)
    KvAssert("pPSVPe->getPlotStyleSheetList(m_StyleSheet, pDb ) == eOk", __FILE__, __LINE__);
}

// Appends to `devices` without clearing it. The entries point into m_texts and not into
// m_DeviceList, because the next refreshLists clears that list while callers may still hold the
// pointers.
void Validator::plotDeviceList(Names& devices) {
  const KvMutexAutoLock lock(m_mutex);
  for (const KvString& name : m_DeviceList) devices.append(kept(name));
}

KvResult Validator::plotStyleSheetList(Names& sheets) {
  const KvMutexAutoLock lock(m_mutex);
  for (const KvString& name : m_StyleSheet) sheets.append(kept(name));
  return eOk;
}

// --- geometry

template<class Store> KvResult Validator::changeGeometry(Setup* settings, bool isValid, Store store) {
  // Invalid input is refused before `writing` is called, so the setup stays untouched. Callers can
  // pass a null `settings` on to here, as long as they don't dereference it themselves first.
  if (!settings || !isValid) return eInvalidInput;
  // The new value has to be stored first because the calculation starts from it. If the
  // calculation fails, its error is returned but the value stored here stays.
  store(*writing<KvDbPlotSettingsImpl>(settings));
  return recomputePlotData(settings);
}

// Whether the type suits the setup: a model setup cannot plot a layout, and a layout setup cannot
// plot the limits. A window has to be set beforehand with setPlotWindowArea. Four zeros count as
// no window, while 0, 0, 10, 5 is accepted.
static bool canPlot(const Setup* settings, Setup::PlotType type) {
  if (type < Setup::kDisplay || type > Setup::kLayout) return false;
  if (type != Setup::kWindow) return type != (settings->modelType() ? Setup::kLayout : Setup::kLimits);
  double x1, y1, x2, y2;
  settings->getPlotWindowArea(x1, y1, x2, y2);
  return x1 != 0 || y1 != 0 || x2 != 0 || y2 != 0;
}

KvResult Validator::setPlotType(Setup* settings, Setup::PlotType type) {
  // The test for null comes first because canPlot dereferences the setup. The lambda runs only
  // after changeGeometry has accepted both.
  return changeGeometry(settings, settings && canPlot(settings, type), [&](KvPlotValues& it) {
    // The exchange stores the new type and tells in the same step whether it differs from the old
    // one.
    const bool isOther = std::exchange(it.m_plotType, type) != type;
    if (type != Setup::kLayout) return;
    // these have been calculated for the former area, and would displace the layout
    if (isOther) it.m_paperImageOrigin = {};
    // Only the origin of a centered plot is dropped; one that was entered by hand is kept. The
    // flag must be tested before the next line clears it.
    if (it.hasPlotFlag(KvPlotValues::kCentered)) it.m_plotOrigin = {};
    it.setPlotFlag(KvPlotValues::kCentered, false);
    // The scale numbers go back to 1:1, but m_stdScaleType remains kScaleToFit.
    if (it.hasPlotFlag(KvPlotValues::kStandardScale) && it.m_stdScaleType == Setup::kScaleToFit)
      it.m_stdScale = it.m_customScaleNumerator = it.m_customScaleDenominator = 1;
  });
}

// The corners may come in any order. For example, 10, 2, 4, 8 is stored as lower left (4, 2) and
// upper right (10, 8).
KvResult Validator::setPlotWindowArea(Setup* settings, double x1, double y1, double x2, double y2) {
  return changeGeometry(settings, kvdbAreFinite(x1, y1, x2, y2), [&](KvPlotValues& it) {
    it.m_windowLowerLeft = KvGePoint2d(std::min(x1, x2), std::min(y1, y2));
    it.m_windowUpperRight = KvGePoint2d(std::max(x1, x2), std::max(y1, y2));
  });
}

KvResult Validator::setPlotViewName(Setup* settings, const KvString& view) {
  // Views are looked up by name in the drawing, so a setup outside a drawing raises an exception
  // instead of returning an error code. A null `settings` passes this line and gets eInvalidInput
  // from changeGeometry.
  if (settings && !settings->database()) throw KvError(eNoDatabase);
  return changeGeometry(settings, true, [&](KvPlotValues& it) { it.setPlotViewName(view, settings->database()); });
}

KvResult Validator::setPlotOrigin(Setup* settings, double x, double y) {
  return changeGeometry(settings, kvdbAreFinite(x, y), [&](KvPlotValues& it) { it.m_plotOrigin = KvGePoint2d(x, y); });
}

KvResult Validator::setPlotRotation(Setup* settings, Setup::PlotRotation rotation) {
  return changeGeometry(settings, rotation >= Setup::k0degrees && rotation <= Setup::k270degrees,
                        [&](KvPlotValues& it) { it.m_plotRotation = rotation; });
}

KvResult Validator::setPlotCentered(Setup* settings, bool centered) {
  return changeGeometry(settings, true, [&](KvPlotValues& it) { it.setPlotFlag(KvPlotValues::kCentered, centered); });
}

KvResult Validator::setUseStandardScale(Setup* settings, bool standard) {
  return changeGeometry(settings, true,
                        [&](KvPlotValues& it) { it.setPlotFlag(KvPlotValues::kStandardScale, standard); });
}

KvResult Validator::setStdScaleType(Setup* settings, Setup::StdScaleType type) {
  // storeStandardScale requires a valid type, which the lookup in the table of scales ensures
  // before the lambda can run.
  return changeGeometry(settings, kvdbStandardScale(type) != nullptr,
                        [&](KvPlotValues& it) { it.storeStandardScale(type); });
}

// A factor without a standard scale gives the type -1, which setStdScaleType refuses with
// eInvalidInput. The search allows a difference of 1e-5, so 0.500004 counts as 0.5. Write access
// is asserted first, whatever the factor is.
KvResult Validator::setStdScale(Setup* settings, double factor) {
  if (settings) settings->assertWriteEnabled(false, false);
  return setStdScaleType(settings, static_cast<Setup::StdScaleType>(findStdScaleType(factor)));
}

// The quotient is tested as well, because two finite numbers can overflow: 1e300 / 1e-300 is
// infinite. NaN already fails the comparisons with 0.
KvResult Validator::setCustomPrintScale(Setup* settings, double numerator, double denominator) {
  const bool isValid =
      numerator > 0 && denominator > 0 && kvdbAreFinite(numerator, denominator, numerator / denominator);
  return changeGeometry(settings, isValid, [&](KvPlotValues& it) { it.storeCustomScale(numerator, denominator); });
}

// --- other settings

KvResult Validator::setZoomToPaperOnUpdate(Setup* settings, bool zoom) {
  if (!settings) return eInvalidInput;
  writing<KvDbPlotSettingsImpl>(settings)->setPlotFlag(KvPlotValues::kZoomToPaper, zoom);
  return eOk;
}

KvResult Validator::setDefaultPlotConfig(Setup* settings) {
  if (!settings) return eInvalidInput;
  KvPlotValues& it = *writing<KvDbPlotSettingsImpl>(settings);
  // Only the KvPlotValues part of the object is replaced, so its data as a database object stays.
  // Whatever is not copied back from `old` below returns to its default, such as the device, the
  // paper, the origins and the style sheet.
  const KvPlotValues old = std::exchange(it, KvPlotValues());
  // Scale to fit and the display are set explicitly because the defaults of KvPlotValues are 1:1
  // and the layout.
  it.m_stdScaleType = Setup::kScaleToFit;
  it.m_plotType = Setup::kDisplay;
  // The flags are kept as a whole. They include kModelType, without which a model setup would turn
  // into one for layouts.
  it.m_plotLayoutFlags = old.m_plotLayoutFlags;
  it.m_requestedMediaName = old.m_requestedMediaName;
  it.m_plotViewId = old.m_plotViewId;
  it.m_shadePlot = old.m_shadePlot;
  it.m_shadePlotId = old.m_shadePlotId;
  it.m_shadePlotResLevel = old.m_shadePlotResLevel;
  it.m_shadePlotCustomDPI = old.m_shadePlotCustomDPI;
  return eOk;
}

// Loads the style table to see whether it is of the kind that the drawing uses: color-dependent
// tables fit if PSTYLEMODE is true, the others if it is false. A module or file that cannot be
// found, or a KvError on the way, counts as unsuitable.
static bool isStyleSheetFor(KvDbDatabase* database, const KvString& name) {
  try {
    const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"PlotStyleServices", false);
    auto* services = dynamic_cast<KvPsPlotStyleServices*>(module.get());
    const KvString path = database->appServices()->findFile(name, database);
    if (!services || path.isEmpty()) return false;
    const KvSmartPtr<KvPsPlotStyleTable> table = services->loadPlotStyleTable(
        kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting));
    return !table.isNull() && table->isColorDependent() == database->getPSTYLEMODE();
  } catch (const KvError&) {
    return false;
  }
}

// An empty name skips the checks and removes the style sheet.
KvResult Validator::setCurrentStyleSheet(Setup* settings, const KvString& name) {
  if (!settings) return eInvalidInput;
  settings->assertWriteEnabled(false, false);
  if (!name.isEmpty()) {
    // The lambda limits the lock to the search, so the mutex is not held while isStyleSheetFor
    // reads a file.
    const auto isListed = [&] {
      const KvMutexAutoLock lock(m_mutex);
      return indexOf(m_StyleSheet, name) >= 0;
    };
    // The table is loaded only for a listed name and a setup that resides in a drawing, since only
    // a drawing has a PSTYLEMODE to compare with.
    if (!isListed() || (settings->isDBRO() && !isStyleSheetFor(settings->database(), name))) return eInvalidInput;
  }
  writing<KvDbPlotSettingsImpl>(settings)->m_currentStyleSheet = name;
  return eOk;
}
