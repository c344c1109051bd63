/*
 * Writes single values of a page setup exactly as given, without the checks against lists and the
 * recalculation that the validator performs. Each setter goes through storeRaw, which refuses a
 * null setup and numbers that are not finite before it opens the setup for writing. Since nothing
 * is derived, callers must set values that belong together, such as the scale type and its factor,
 * themselves.
 */
#include "DbSetPlotSettingsPE.h"

#include "DbPlotSettingsImpl.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbSetPlotSettingsPE, KvRxObject);
KV_DEFINE_EXTENSION(RawPlotSetters, KvDbPlotSettings, KvDbSetPlotSettingsPE, KvDbSetPlotSettingsPE);

using RawSetters = KvDbSetPlotSettingsPE;

// The caller evaluates `isFinite` beforehand, so a refused call leaves the setup unchanged.
// `store` may change several fields under one write access.
template<class Store> static KvResult storeRaw(KvDbPlotSettings* settings, bool isFinite, Store store) {
  if (!settings) return eNullPointer;
  if (!isFinite) return eInvalidInput;
  store(*writing<KvDbPlotSettingsImpl>(settings));
  return eOk;
}

// The type of the field alone determines T. Without type_identity_t the compiler would also deduce
// T from `value`, and the call would fail to compile where the two types differ.
template<class T>
static KvResult storeField(KvDbPlotSettings* settings, T KvPlotValues::*field, const std::type_identity_t<T>& value) {
  return storeRaw(settings, true, [&](KvPlotValues& it) { it.*field = value; });
}

KvResult RawSetters::setPlotCfgName(KvDbPlotSettings* settings, const KvString& name) {
  return storeField(settings, &KvPlotValues::m_plotCfgName, name);
}
KvResult RawSetters::setPlotLayoutFlags(KvDbPlotSettings* settings, KvInt16 flags) {
  // Replaces all flags at once, including kModelType. The cast keeps the bit pattern, so -1
  // becomes 65535 with every bit set.
  return storeField(settings, &KvPlotValues::m_plotLayoutFlags, static_cast<KvUInt16>(flags));
}
KvResult RawSetters::setMediaName(KvDbPlotSettings* settings, const KvString& name) {
  return storeField(settings, &KvPlotValues::m_canonicalMediaName, name);
}
KvResult RawSetters::setPlotPaperUnits(KvDbPlotSettings* settings, KvDbPlotSettings::PlotPaperUnits units) {
  // The paper size needs no conversion, as it is kept in millimetres whatever the unit is.
  return storeField(settings, &KvPlotValues::m_plotPaperUnits, units);
}
KvResult RawSetters::setPlotRotation(KvDbPlotSettings* settings, KvDbPlotSettings::PlotRotation rotation) {
  return storeField(settings, &KvPlotValues::m_plotRotation, rotation);
}
KvResult RawSetters::setPlotType(KvDbPlotSettings* settings, KvDbPlotSettings::PlotType type) {
  return storeField(settings, &KvPlotValues::m_plotType, type);
}
KvResult RawSetters::setPlotView(KvDbPlotSettings* settings, KvDbObjectId view) {
  return storeField(settings, &KvPlotValues::m_plotViewId, view);
}
KvResult RawSetters::setStyleSheet(KvDbPlotSettings* settings, const KvString& name) {
  return storeField(settings, &KvPlotValues::m_currentStyleSheet, name);
}
KvResult RawSetters::setScaleType(KvDbPlotSettings* settings, KvDbPlotSettings::StdScaleType type) {
  // Changes neither the factor nor the flag kStandardScale, which have setters of their own.
  return storeField(settings, &KvPlotValues::m_stdScaleType, type);
}

KvResult RawSetters::setMargins(KvDbPlotSettings* settings, double left, double bottom, double right, double top) {
  return storeRaw(settings, kvdbAreFinite(left, bottom, right, top), [&](KvPlotValues& it) {
    // The size is carried over because the whole struct is assigned. The margins must follow in
    // the order of its members: left, bottom, right, top.
    it.m_paper = {it.m_paper.width, it.m_paper.height, left, bottom, right, top};
  });
}

KvResult RawSetters::setPlotPaperSize(KvDbPlotSettings* settings, double width, double height) {
  return storeRaw(settings, kvdbAreFinite(width, height), [&](KvPlotValues& it) {
    it.m_paper.width = width;
    it.m_paper.height = height;
  });
}

KvResult RawSetters::setOrigin(KvDbPlotSettings* settings, const KvGePoint2d& origin) {
  return storeRaw(settings, kvdbAreFinite(origin.x, origin.y), [&](KvPlotValues& it) { it.m_plotOrigin = origin; });
}

KvResult RawSetters::setPlotWindowArea(KvDbPlotSettings* settings, double xMin, double yMin, double xMax, double yMax) {
  return storeRaw(settings, kvdbAreFinite(xMin, yMin, xMax, yMax), [&](KvPlotValues& it) {
    // The corners are not sorted here, so the caller has to pass the lower left one first.
    it.m_windowLowerLeft = KvGePoint2d(xMin, yMin);
    it.m_windowUpperRight = KvGePoint2d(xMax, yMax);
  });
}

KvResult RawSetters::setPrintScale(KvDbPlotSettings* settings, double numerator, double denominator) {
  // Zero is accepted for both numbers; plotScale falls back to 1 if the stored values are invalid.
  return storeRaw(settings, kvdbAreFinite(numerator, denominator), [&](KvPlotValues& it) {
    it.m_customScaleNumerator = numerator;
    it.m_customScaleDenominator = denominator;
  });
}

KvResult RawSetters::setScaleFactor(KvDbPlotSettings* settings, double factor) {
  return storeRaw(settings, std::isfinite(factor), [&](KvPlotValues& it) { it.m_stdScale = factor; });
}
