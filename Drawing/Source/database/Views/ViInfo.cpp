/*
 * Moves the camera with the model, replaces the sun, finds a visual style, audits the values and
 * hands the result to the renderer. The render mode and the visual style describe the same choice
 * for older and newer versions; styleOf translates the first into the second when a view without a
 * style is loaded or saved. A loaded value can be out of range until the audit, so the render mode
 * is checked wherever it serves as an index.
 */
#include "ViInfo.h"

#include "DbClassList.h"
#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbRenderSettings.h"
#include "DbRoot/KvErrorWithId.h"
#include "Objects/ObjectAudit.h"
#include "StoredCamera.h"
#include "ToneOperator.h"
#include "Undo/AllOrNothing.h"
#include <cmath>

void KvViInfo::moveCamera(const KvGeMatrix3d& move) {
  if (!kvdbHasDirection(m_viewDirection)) m_viewDirection = KvGeVector3d::kZAxis;
  // The up vector is taken before the move because the twist has to be derived again from it. A
  // turn about the view direction leaves the direction as it is, and only the moved up vector
  // shows that the twist has changed.
  const KvGeVector3d up = KvStoredCamera{m_target, m_centerPoint, m_viewDirection, m_viewTwist}.upVector();
  m_target.transformBy(move);
  m_viewDirection.transformBy(move);
  m_viewTwist = KvStoredCamera::of(m_target, m_viewDirection, move * up, {}).twist;
}

void KvViInfo::lookAtPlanOf(const KvUCSInfo& ucs) {
  m_target = KvGePoint3d();
  m_centerPoint = KvGePoint2d();
  m_viewDirection = ucs.m_ucsXAxis.crossProduct(ucs.m_ucsYAxis);
  // The twist is the angle from the x axis of the UCS to the perpendicular, counted about the view
  // direction. With the axes (0, 1, 0) and (-1, 0, 0), the direction is (0, 0, 1), and a
  // perpendicular of (1, 0, 0) gives three quarters of a turn.
  m_viewTwist = ucs.m_ucsXAxis.angleTo(m_viewDirection.perpVector(), m_viewDirection);
}

void KvViInfo::setRenderMode(KvDb::RenderMode value) {
  KV_ASSERT(value < KvDb::kMaxRenderMode);
  m_renderMode = value < KvDb::kMaxRenderMode ? value : KvDb::k2DOptimized;
}

// --- sun

KvDbObjectId KvViInfo::replaceSun(KvDbObject* owner, KvDbObject* sun) {
  if (sun && sun->isDBRO()) throw KvError(eAlreadyInDb);
  if (sun && sun->database() && sun->database() != owner->database()) throw KvError(eDifferentDatabase);
  owner->assertWriteEnabled();
  // The old sun goes first: if it refuses, m_sunId still refers to it and the new sun has not been
  // added.
  if (const KvResult refused = kvdbEraseOwned(owner->objectId(), m_sunId); refused != eOk)
    throw KvError_WithId(refused, m_sunId);
  return m_sunId = owner->database()->addKvDbObject(sun, owner->objectId());
}

KvDbObjectId KvViInfo::setSun(KvDbObject* owner, KvDbObject* sun) {
  if (!owner->isDBRO()) throw KvError(eNoDatabase);
  kvdbUnlessRefused(owner->database(), [&] { replaceSun(owner, sun); });
  return m_sunId;
}

// --- visual style

namespace {

KvDbObjectId styleOf(KvDb::RenderMode mode, const KvDbDatabase* database) {
  // The render mode is the index, so the names must stay in the order of KvDb::RenderMode.
  constexpr const KvChar* kNames[KvDb::kMaxRenderMode] = {L"2dWireframe", L"Wireframe",     L"Hidden",          L"Flat",
                                                          L"Gouraud",     L"FlatWithEdges", L"GouraudWithEdges"};
  // The visual style dictionary is created on demand, and it needs the named objects dictionary as
  // its parent.
  if (database->getNamedObjectsDictionaryId().isNull()) return KvDbObjectId();
  const KvDbDictionaryPtr styles = KvDbDictionary::cast(database->getVisualStyleDictionaryId(true).openObject());
  if (styles.isNull()) return KvDbObjectId();
  return styles->getAt(kNames[mode < KvDb::kMaxRenderMode ? mode : KvDb::k2DOptimized]);
}

} // namespace

void KvViInfo::setDefaultVisualStyle(KvDbObject* owner) {
  if (!m_visualStyleId.isNull()) return;
  const KvDbObjectId style = styleOf(KvDb::k2DOptimized, owner->database());
  owner->assertWriteEnabled();
  m_visualStyleId = style;
}

// Readers of these versions take a view without a visual style for one with the default style.
void KvViInfo::decomposeForSave(KvDbObject* owner, KvDb::DwgVersion version) {
  if (version > KvDb::vAC18 && m_renderMode != KvDb::k2DOptimized && m_visualStyleId.isErased())
    m_visualStyleId = styleOf(m_renderMode, owner->database());
}

void KvViInfo::composeForLoad(KvDbObject* owner, KvDb::SaveType, KvDb::DwgVersion version) {
  if (!m_visualStyleId.isNull() || !owner->isDBRO()) return;
  owner->assertWriteEnabled();
  // from this version on, visual styles replace the render mode
  if (version > KvDb::vAC18) m_renderMode = KvDb::k2DOptimized;
  // Must follow the change of the mode above. A newer file without a style gets "2dWireframe"
  // whatever mode it contains, while an older one with kHiddenLine gets "Hidden".
  m_visualStyleId = styleOf(m_renderMode, owner->database());
}

// --- audit

void KvViInfo::audit(KvObjectAudit& audit) {
  audit.checkPositive(m_viewHeight, msgViewHeight, 1);
  audit.checkPositive(m_lensLength, msgLensLength, kNormalLens);
  const KvGeVector3d& d = m_viewDirection;
  // The report is the last operand, so it is made only for a wrong value, and its result decides
  // whether the value is repaired. The other checks work the same way.
  if ((d.isZeroLength(0.001) || !kvdbIsPlausible(d.x) || !kvdbIsPlausible(d.y) || !kvdbIsPlausible(d.z)) &&
      audit.reportInvalid(audit.text(msgViewDirection), msgSetToZAxis))
    m_viewDirection = KvGeVector3d::kZAxis;
  // The sum of the five ViewMode bits, 1 + 2 + 4 + 8 + 16. A value of 35 is cut to 3, which is
  // perspective with front clipping.
  constexpr KvUInt8 kAllModes = 31;
  if (m_viewMode > kAllModes && audit.reportInvalid(audit.text(msgViewFlags, int(m_viewMode)), msgExtraFlagsRemoved))
    m_viewMode &= kAllModes;
  if (m_renderMode >= KvDb::kMaxRenderMode &&
      audit.report(audit.text(msgRenderMode, int(m_renderMode)),
                   audit.text(msgMustBeInIntRange, 0, KvDb::kMaxRenderMode - 1), audit.text(msgSetToInt, 0)))
    m_renderMode = KvDb::k2DOptimized;
  if (!kvdbIsPlausible(m_viewTwist) &&
      audit.report(audit.text(msgTwist, m_viewTwist), audit.text(msgIsInvalid), audit.text(msgSetToReal, 0.0)))
    m_viewTwist = 0;
  auditNumbers(audit);
}

void KvViInfo::auditNumbers(KvObjectAudit& audit) {
  audit.checkFinite({&m_target.x, &m_target.y, &m_target.z, &m_frontClip, &m_backClip, &m_brightness, &m_contrast});
  // The qualification is needed: a plain audit(audit) would call the function of KvViInfo, which
  // calls this one again without end.
  KvUCSInfo::audit(audit);
}

// --- graphics

void KvViInfo::setViewportTraits(const KvDbObject* owner, KvGiDrawableTraits* drawableTraits) const {
  const KvSmartPtr<KvGiViewportTraits> traits = KvGiViewportTraits::cast(drawableTraits);
  if (traits.isNull()) return;
  if (!m_visualStyleId.isNull()) traits->setVisualStyle(m_visualStyleId);
  if (!m_sunId.isNull()) traits->addLight(m_sunId);
  if (!m_backgroundId.isNull()) traits->setBackground(m_backgroundId);
  traits->setDefaultLightingOn(m_isDefaultLightingOn);
  if (m_isDefaultLightingOn) traits->setDefaultLightingType(m_defaultLightingType);
  traits->setAmbientLightColor(m_ambientColor.entityColor());
  traits->setBrightness(m_brightness);
  traits->setContrast(m_contrast);

  KvDbDatabase* database = owner->database();
  if (const KvDbObjectId environment = kvdbGetRenderEnvironmentObjectId(database, false); environment.isValid())
    traits->setRenderEnvironment(environment);
  const KvDbObjectPtr preset = m_shadePlotId.openObject();
  // A shade plot can also be something other than a render preset, so its class is checked.
  // Without a preset, the active RapidRT settings are used, and failing these, the other active
  // render settings.
  KvDbObjectId settings = !preset.isNull() && preset->isKindOf(kvdbClassByName(L"AcDbRenderSettings"))
                              ? preset->objectId()
                              : kvdbGetActiveRenderRapidRTSettingsObjectId(database, false);
  if (!settings.isValid()) settings = kvdbGetActiveRenderSettingsObjectId(database, false);
  if (settings.isValid()) traits->setRenderSettings(settings);
  traits->setToneOperatorParameters(*kvdbToneOperatorParameters(owner));
}
