// The papers of the validator: listing those of a device, and selecting one.
#include "DbDatabase.h"
#include "DbPlotSettingsImpl.h"
#include "DbPlotSettingsValidatorImpl.h"
#include <algorithm>

using Validator = KvDbPlotSettingsValidatorImpl;
using Setup = KvDbPlotSettings;

namespace {

// Canonical name of the entry that ownPaper builds from the paper size stored in a page setup.
// Only selectDevice adds that entry, and only for the device kNoDeviceName.
constexpr KvConstString kOwnPaperName = L"none_user_media";

// The paper is given in the row's own units. The number of rows matters too: selectDevice cuts the
// list back to it.
constexpr struct BuiltInMedia {
  const KvChar* name;
  KvPlotPaper paper;
  Setup::PlotPaperUnits units;
} kBuiltInMedia[] = {
#include "BuiltInMedia.def"
};

// Relies on kInches and kPixels being the lowest and highest paper unit of the enumeration.
bool isPaperUnit(Setup::PlotPaperUnits units) { return units >= Setup::kInches && units <= Setup::kPixels; }
// Pixels get the factor 1 as millimetres do, so a result is a length only if the caller keeps
// pixels apart, as findClosestMedia does.
double millimetersOf(Setup::PlotPaperUnits units) { return units == Setup::kInches ? kMillimetersPerInch : 1; }

KvDbPlotMediaInfo mediaInfo(const KvString& name, const KvString& localName, const KvPlotPaper& paper,
                            Setup::PlotPaperUnits units) {
  // The values are matched by position: the margins go in as left, top, right, bottom, whereas
  // paperInMillimeters fills a KvPlotPaper as left, bottom, right, top. Mixing up the two orders
  // would still compile.
  return {name, localName, paper.width, paper.height, paper.left, paper.top, paper.right, paper.bottom, units};
}

// Page setups store m_paper in millimetres, whatever unit they show: a width of 8.5 inches becomes
// 215.9, and pixel counts stay as they are.
KvPlotPaper paperInMillimeters(const KvDbPlotMediaInfo& it) {
  return KvPlotPaper{it.width, it.height, it.leftMargin, it.bottomMargin, it.rightMargin, it.topMargin} *
         millimetersOf(it.units);
}

void appendBuiltInMedia(KvArray<KvDbPlotMediaInfo>& list) {
  for (const auto& [name, paper, units] : kBuiltInMedia) {
    KvString localName = name;
    localName.replace(L'_', L' ');
    list.append(mediaInfo(name, localName, paper, units));
  }
}

KvDbPlotMediaInfo ownPaper(const KvPlotValues& setup) {
  const Setup::PlotPaperUnits units = setup.m_plotPaperUnits;
  // Undoes the conversion of paperInMillimeters, so that choosing this entry again gives the same
  // size. A stored width of 279.4 with the unit inches is listed as 11.00.
  const KvPlotPaper paper = setup.m_paper / millimetersOf(units);
  const KvChar* word = units == Setup::kInches ? L"Inches" : units == Setup::kMillimeters ? L"Millimeters" : L"Pixels";
  const KvString localName =
      KvString().format(L"Previous paper size (%.2f x %.2f %ls)", paper.width, paper.height, word);
  return mediaInfo(kOwnPaperName, localName, paper, units);
}

// Keeps the user's choice of inches or millimetres, whichever unit the paper is defined in. The inches of a page setup
// that has had no paper yet are not a choice.
Setup::PlotPaperUnits unitsWith(const Setup* settings, Setup::PlotPaperUnits ofPaper) {
  // A paper in pixels has no length to express in another unit, and without a drawing there is no
  // MEASUREMENT to fall back on.
  if (!settings->database() || ofPaper == Setup::kPixels) return ofPaper;
  const KvPlotValues& former = *reading<KvDbPlotSettingsImpl>(settings);
  // Millimetres count as chosen even without a paper, pixels never do: a setup that leaves a pixel
  // device gets the unit of MEASUREMENT.
  const bool isChosen = former.m_plotPaperUnits == Setup::kMillimeters ||
                        (former.m_plotPaperUnits == Setup::kInches && former.hasPaper());
  if (isChosen) return former.m_plotPaperUnits;
  return settings->database()->getMEASUREMENT() == KvDb::kEnglish ? Setup::kInches : Setup::kMillimeters;
}

struct ClosestMedia {
  KvString name; // empty if there is no paper to compare with
  // Whether the paper fits better after a quarter turn; setClosestMediaName then sets the rotation
  // to 90 degrees.
  bool isTurned = false;
};

// Of two papers that are equally close, returns the later one, unless it has to be rotated.
ClosestMedia findClosestMedia(const KvArray<KvDbPlotMediaInfo>& list, double width, double height,
                              Setup::PlotPaperUnits units, bool byPrintableArea) {
  width *= millimetersOf(units);
  height *= millimetersOf(units);
  ClosestMedia closest;
  double best = std::numeric_limits<double>::infinity();
  for (const KvDbPlotMediaInfo& it : list) {
    // Pixels are compared only with pixels. An unknown top margin marks an entry of which just the
    // name has been listed, so it has no size to compare.
    if ((units == Setup::kPixels) != (it.units == Setup::kPixels) || it.topMargin == KvDbPlotMediaInfo::kNotKnown)
      continue;
    const double w = (byPrintableArea ? it.width - it.leftMargin - it.rightMargin : it.width) * millimetersOf(it.units);
    const double h =
        (byPrintableArea ? it.height - it.topMargin - it.bottomMargin : it.height) * millimetersOf(it.units);
    // The distance is the sum of both differences. For a request of 210 x 297 and a paper of 297 x
    // 210, straight is 87 + 87 = 174 and turned is 0, so the paper is taken with isTurned set.
    const double straight = std::abs(width - w) + std::abs(height - h);
    const double turned = std::abs(height - w) + std::abs(width - h);
    if (!(straight <= best || turned < best)) continue;
    // A square paper gives the same distance both ways and counts as not turned.
    closest = {it.canonicalName, straight > turned};
    best = std::min(straight, turned);
  }
  return closest;
}

} // namespace

// --- the papers of a device

bool Validator::selectDevice(const Setup* settings, const KvString& device, bool withOwnPaper) {
  // The callers hold m_mutex: m_currentDevice and m_mediaList serve all page setups, and each call
  // may switch them to another device.
  const int index = indexOf(m_DeviceList, device);
  if (index < 0) return false;
  // Takes the spelling of the list instead of the caller's, because the comparisons below and in
  // defaultMediaName are exact.
  const KvString name = m_DeviceList[index];
  // Selecting the same device again keeps the list, including the sizes that completeMedia has
  // added to it.
  if (name != m_currentDevice) m_mediaList.clear();
  m_currentDevice = name;
  if (name == kNoDeviceName) {
    if (m_mediaList.isEmpty()) appendBuiltInMedia(m_mediaList);
    m_mediaList.resize(std::size(kBuiltInMedia)); // removes the paper of another page setup
    if (withOwnPaper) m_mediaList.append(ownPaper(*reading<KvDbPlotSettingsImpl>(settings)));
  } else if (m_mediaList.isEmpty()) {
    const KvSmartPtr<KvDbPlotSettingsValidatorPE> host = getValidatorPE();
    // Filled apart from m_mediaList, so that a failing host leaves that list empty and the next
    // call asks again.
    KvArray<KvDbPlotMediaInfo> list;
    if (!host.isNull() && host->getMediaList(name, list, false) == eOk) m_mediaList = list;
  }
  // Success means at least one paper, which defaultMediaName needs to fall back on the first.
  return !m_mediaList.isEmpty();
}

// Accepts null, so callers need no check of their own. The setup's own paper is listed only while
// the setup uses it.
bool Validator::selectDeviceOf(const Setup* settings) {
  return settings && selectDevice(settings, settings->getPlotCfgName(),
                                  settings->getCanonicalMediaName().iCompare(kOwnPaperName) == 0);
}

// Compares without regard to case and returns the first match, or -1. An empty name matches
// nothing, even if an entry has an empty name.
int Validator::findMedia(const KvString& name, KvString KvDbPlotMediaInfo::*which) const {
  const auto found = std::find_if(m_mediaList.begin(), m_mediaList.end(),
                                  [&](const KvDbPlotMediaInfo& it) { return (it.*which).iCompare(name) == 0; });
  return name.isEmpty() || found == m_mediaList.end() ? -1 : static_cast<int>(found - m_mediaList.begin());
}

// Canonical names go first, so a local name cannot hide a paper whose canonical name is the same.
int Validator::findMedia(const KvString& name) const {
  const int index = findMedia(name, &KvDbPlotMediaInfo::canonicalName);
  return index >= 0 ? index : findMedia(name, &KvDbPlotMediaInfo::localName);
}

KvResult Validator::canonicalMediaNameList(Setup* settings, Names& media) {
  const KvMutexAutoLock lock(m_mutex);
  if (!selectDeviceOf(settings)) return eInvalidInput;
  for (const KvDbPlotMediaInfo& it : m_mediaList) media.append(kept(it.canonicalName));
  return eOk;
}

KvString Validator::getLocalMediaName(Setup* settings, int index) {
  const KvMutexAutoLock lock(m_mutex);
  // Also catches the -1 that the overload below passes on for an unknown name.
  if (!selectDeviceOf(settings) || index < 0 || index >= static_cast<int>(m_mediaList.size())) return KvString();
  return m_mediaList[index].localName;
}

KvString Validator::getLocalMediaName(Setup* settings, const KvString& canonicalName) {
  // The overload called below locks m_mutex again in the same thread, as getMedia does under
  // setPlotCfgName, so the mutex has to be recursive.
  const KvMutexAutoLock lock(m_mutex);
  if (!selectDeviceOf(settings)) return KvString();
  return getLocalMediaName(settings, findMedia(canonicalName, &KvDbPlotMediaInfo::canonicalName));
}

// --- selecting a paper. The application is queried before the page setup changes. The change is made without the lock:
// it may measure the whole drawing, and drawings in other threads need the lists meanwhile.

// The list of a device may contain only names.
KvResult Validator::completeMedia(int index) {
  // Works on a copy: the list entry changes only after the host has answered and the numbers have
  // proved finite.
  KvDbPlotMediaInfo media = m_mediaList[index];
  if (media.topMargin == KvDbPlotMediaInfo::kNotKnown) {
    const KvSmartPtr<KvDbPlotSettingsValidatorPE> host = getValidatorPE();
    if (const KvResult failed = host.isNull() ? eInvalidInput : host->getMediaInfo(m_currentDevice, media))
      return failed;
  }
  const KvPlotPaper paper = paperInMillimeters(media);
  if (!kvdbAreFinite(paper.width, paper.height, paper.left, paper.bottom, paper.right, paper.top)) return eInvalidInput;
  // Keeps the completed entry, so the host is asked for its size just once while the device stays
  // selected.
  m_mediaList.setAt(index, media);
  return eOk;
}

KvResult Validator::getMedia(const Setup* settings, const KvString& device, const KvString& name,
                             KvDbPlotMediaInfo& media) {
  const KvMutexAutoLock lock(m_mutex);
  // Selects the device again, because the shared list may have been switched since the caller last
  // used it.
  const int index = selectDevice(settings, device, name == kOwnPaperName) ? findMedia(name) : -1;
  if (index < 0) return eInvalidInput;
  if (const KvResult failed = completeMedia(index); failed != eOk) return failed;
  // Handed out as a copy, which stays valid after the lock is released and the list changes.
  media = m_mediaList[index];
  return eOk;
}

// The common last step of the methods that select a paper; they call it after releasing m_mutex.
// The new values stay stored even if the recalculation returns an error.
template<class Store>
KvResult Validator::applyMedia(Setup* settings, const KvString& name, const KvDbPlotMediaInfo& media, Store storeMore) {
  KvPlotValues& it = *writing<KvDbPlotSettingsImpl>(settings);
  it.m_canonicalMediaName = name;
  // unitsWith reads the former unit and paper from this same page setup, so it has to run before
  // they are overwritten.
  it.m_plotPaperUnits = unitsWith(settings, media.units);
  it.m_paper = paperInMillimeters(media);
  // Has to precede the recalculation, which uses what is stored here, such as the rotation set by
  // setClosestMediaName.
  storeMore(it);
  return settings->database() ? recomputePlotData(settings) : eOk;
}

KvString Validator::defaultMediaName(const Setup* settings) const {
  // The paper last asked for by name wins if this device has it, then the device's default, then
  // the first in the list. Needs a successful selectDevice before it.
  const KvString& requested = reading<KvDbPlotSettingsImpl>(settings)->m_requestedMediaName;
  if (findMedia(requested, &KvDbPlotMediaInfo::canonicalName) >= 0) return requested;
  KvString localName;
  if (m_currentDevice != kNoDeviceName)
    if (const KvSmartPtr<KvDbPlotSettingsValidatorPE> host = getValidatorPE(); !host.isNull())
      (void)host->getDefaultMediaName(m_currentDevice, localName); // without a name, the first paper
  // The host names its default by local name. If that is empty or not listed, findMedia returns
  // -1, which becomes index 0.
  return m_mediaList.at(std::max(findMedia(localName, &KvDbPlotMediaInfo::localName), 0)).canonicalName;
}

KvResult Validator::setPlotCfgName(Setup* settings, const KvString& device, const KvString& media) {
  if (!settings || device.isEmpty()) return eInvalidInput;
  settings->assertWriteEnabled(false, false);
  KvString name = media;
  KvDbPlotMediaInfo chosen;
  {
    // Held over both steps, so that no other thread switches the device between choosing the
    // default name and fetching that paper.
    const KvMutexAutoLock lock(m_mutex);
    if (!selectDevice(settings, device, settings->getCanonicalMediaName().iCompare(kOwnPaperName) == 0))
      return eInvalidInput;
    if (media.isEmpty()) name = defaultMediaName(settings);
    if (const KvResult failed = getMedia(settings, device, name, chosen); failed != eOk) return failed;
  }
  return applyMedia(settings, name, chosen, [&](KvPlotValues& it) {
    it.m_plotCfgName = device.iCompare(kNoDeviceName) == 0 ? KvString(kNoDeviceInFiles) : device;
    // A paper picked by default is not recorded as requested. The earlier request therefore
    // survives a device that lacks the paper and applies again on one that has it.
    if (!media.isEmpty()) it.m_requestedMediaName = media;
  });
}

KvResult Validator::setCanonicalMediaName(Setup* settings, const KvString& media) {
  if (!settings || media.isEmpty()) return eInvalidInput;
  settings->assertWriteEnabled(false, false);
  KvDbPlotMediaInfo chosen;
  if (const KvResult failed = getMedia(settings, settings->getPlotCfgName(), media, chosen); failed != eOk)
    return failed;
  return applyMedia(settings, media, chosen, [&](KvPlotValues& it) { it.m_requestedMediaName = media; });
}

KvResult Validator::setClosestMediaName(Setup* settings, double width, double height, Setup::PlotPaperUnits units,
                                        bool matchPrintableArea) {
  if (!settings || !isPaperUnit(units) || !kvdbAreFinite(width, height)) return eInvalidInput;
  settings->assertWriteEnabled(false, false);
  ClosestMedia closest;
  KvDbPlotMediaInfo chosen;
  {
    const KvMutexAutoLock lock(m_mutex);
    if (!selectDeviceOf(settings)) return eInvalidInput;
    // Returned only if no paper could be compared; it then holds the last error of completeMedia,
    // if there was one.
    KvResult failure = eInvalidInput;
    // All entries are completed first, as findClosestMedia skips those without a size. One that
    // fails does not end the search.
    for (KvUInt32 i = 0; i < m_mediaList.size(); ++i)
      if (const KvResult failed = completeMedia(static_cast<int>(i)); failed != eOk) failure = failed;
    closest = findClosestMedia(m_mediaList, width, height, units, matchPrintableArea);
    if (closest.name.isEmpty()) return failure;
    if (const KvResult failed = getMedia(settings, settings->getPlotCfgName(), closest.name, chosen); failed != eOk)
      return failed;
  }
  return applyMedia(settings, closest.name, chosen, [&](KvPlotValues& it) {
    it.m_requestedMediaName = closest.name;
    // A paper that fits straight leaves the rotation as it was.
    if (closest.isTurned) it.m_plotRotation = Setup::k90degrees;
  });
}

KvResult Validator::setPlotPaperUnits(Setup* settings, Setup::PlotPaperUnits units) {
  if (!settings) return eInvalidInput;
  settings->assertWriteEnabled(false, false);
  if (!isPaperUnit(units)) return eInvalidInput;
  bool isKnown;
  {
    const KvMutexAutoLock lock(m_mutex);
    const int index = selectDeviceOf(settings) ? findMedia(settings->getCanonicalMediaName()) : -1;
    isKnown = index >= 0;
    // Inches and millimetres can replace each other for the same paper, but neither can be
    // exchanged with pixels.
    if (isKnown && (units == Setup::kPixels) != (m_mediaList[index].units == Setup::kPixels)) return eInvalidInput;
  }
  // The unit is stored even if the device does not list the current paper; the result is then
  // eInvalidInput and nothing is recalculated.
  writing<KvDbPlotSettingsImpl>(settings)->m_plotPaperUnits = units;
  return isKnown ? recomputePlotData(settings) : eInvalidInput;
}
