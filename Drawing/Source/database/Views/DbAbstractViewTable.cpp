/*
 * Gives view records their camera, UCS, lighting and file input and output, with the values held
 * in an Impl that combines symbol table data with the view data of KvViInfo. Getters go through
 * reading and most setters through writing, so that access is requested at the moment of use. The
 * setUcs overloads each work out a complete UCS first and then meet in storeUcs, which also keeps
 * the flag behind hasUcs right. Filing, audit and conversion call the base step first and then add
 * the view data. The sun is an object owned by the record, so copying and conversion treat it
 * separately.
 */
#include "DbAbstractViewTable.h"

#include "Module/ClassTable.h"
#include "DbAbstractViewTableRecordImpl.h"
#include "DbDxfFiler.h"
#include "DbSun.h"
#include "DbVisualStyle.h"
#include "Filers/DwgFields.h"
#include "Objects/Conversion.h"
#include "Objects/ObjectAudit.h"
#include "Tables/DbSymbolTableImpl.h"
#include "ToneOperator.h"

KV_DB_DEFINE_OBJECT(KvDbAbstractViewTable, KvDbSymbolTable);
KV_DB_DEFINE_ABSTRACT_OBJECT(KvDbAbstractViewTableRecord, KvDbSymbolTableRecord);

using Record = KvDbAbstractViewTableRecord;

namespace {

// The condition is negated so that NaN is refused too: every comparison with NaN is false, and a
// plain size < 0 would let it through. Zero passes.
void checkSize(double size) {
  if (!(size >= 0)) throw KvError(eInvalidInput);
}

// Where the UCS is optional, hasUcs depends on m_ucsFlag, so storing a UCS must set it. Elsewhere
// the flag has another meaning and keeps its value, since or-ing with false changes nothing.
void storeUcs(Record* record, const KvUCSInfo& ucs) {
  KvDbAbstractViewTableRecordImpl* impl = writing<KvDbAbstractViewTableRecordImpl>(record);
  impl->setUcs(ucs);
  impl->m_ucsFlag |= impl->isUcsOptional();
}

// A record that is already in a drawing uses that drawing, whatever the caller passes. The
// argument counts only for a record that is not yet in one.
const KvDbDatabase* drawingOf(const Record* record, const KvDbDatabase* given) {
  return record->isDBRO() || !given ? record->database() : given;
}

} // namespace

// --- camera

KvGePoint2d Record::centerPoint() const { return reading<Impl>(this)->m_centerPoint; }
void Record::setCenterPoint(const KvGePoint2d& center) { writing<Impl>(this)->m_centerPoint = center; }
double Record::height() const { return reading<Impl>(this)->m_viewHeight; }
double Record::width() const { return reading<Impl>(this)->m_viewWidth; }
KvGePoint3d Record::target() const { return reading<Impl>(this)->m_target; }
void Record::setTarget(const KvGePoint3d& target) { writing<Impl>(this)->m_target = target; }
KvGeVector3d Record::viewDirection() const { return reading<Impl>(this)->m_viewDirection; }
void Record::setViewDirection(const KvGeVector3d& direction) { writing<Impl>(this)->m_viewDirection = direction; }
double Record::viewTwist() const { return reading<Impl>(this)->m_viewTwist; }
void Record::setViewTwist(double angle) { writing<Impl>(this)->m_viewTwist = angle; }
// Perspective and the clip switches are modes, kept apart from the distances. Setting a clip
// distance therefore does not switch clipping on; a caller who wants a clipped view has to set
// both.
bool Record::perspectiveEnabled() const { return reading<Impl>(this)->hasMode(Impl::kPerspective); }
void Record::setPerspectiveEnabled(bool on) { writing<Impl>(this)->setMode(Impl::kPerspective, on); }
double Record::lensLength() const { return reading<Impl>(this)->m_lensLength; }
void Record::setLensLength(double length) { writing<Impl>(this)->m_lensLength = length; }
bool Record::frontClipEnabled() const { return reading<Impl>(this)->hasMode(Impl::kFrontClip); }
void Record::setFrontClipEnabled(bool on) { writing<Impl>(this)->setMode(Impl::kFrontClip, on); }
bool Record::frontClipAtEye() const { return reading<Impl>(this)->hasMode(Impl::kFrontClipAtEye); }
void Record::setFrontClipAtEye(bool atEye) { writing<Impl>(this)->setMode(Impl::kFrontClipAtEye, atEye); }
double Record::frontClipDistance() const { return reading<Impl>(this)->m_frontClip; }
void Record::setFrontClipDistance(double distance) { writing<Impl>(this)->m_frontClip = distance; }
bool Record::backClipEnabled() const { return reading<Impl>(this)->hasMode(Impl::kBackClip); }
void Record::setBackClipEnabled(bool on) { writing<Impl>(this)->setMode(Impl::kBackClip, on); }
double Record::backClipDistance() const { return reading<Impl>(this)->m_backClip; }
void Record::setBackClipDistance(double distance) { writing<Impl>(this)->m_backClip = distance; }

// The check comes before write access is requested, so a refused value leaves the record as it
// was. The same holds for setWidth.
void Record::setHeight(double height) {
  checkSize(height);
  writing<Impl>(this)->m_viewHeight = height;
}

void Record::setWidth(double width) {
  checkSize(width);
  writing<Impl>(this)->m_viewWidth = width;
}

// --- UCS

void Record::getUcs(KvGePoint3d& origin, KvGeVector3d& xAxis, KvGeVector3d& yAxis) const {
  const Impl* impl = reading<Impl>(this);
  // Thrown before the first assignment, so the caller's three variables are unchanged if there is
  // no UCS.
  if (!impl->hasUcs()) throw KvError(eNoUcs);
  origin = impl->m_ucsOrigin;
  xAxis = impl->m_ucsXAxis;
  yAxis = impl->m_ucsYAxis;
}

// The new UCS is worked out under read access as an argument, before storeUcs asks for write
// access. If that calculation throws, the record is unchanged.
void Record::setUcs(const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis) {
  storeUcs(this, reading<Impl>(this)->withAxes(origin, xAxis, yAxis));
}

void Record::setUcs(KvDb::OrthographicView view, const KvDbDatabase* database) {
  const Impl* impl = reading<Impl>(this);
  storeUcs(this, impl->withOrthographic(view, drawingOf(this, database), impl->ucsSpace()));
}

void Record::setUcs(const KvDbObjectId& ucsId) {
  storeUcs(this, reading<Impl>(this)->withRecord(kvdbCheckedReference(this, ucsId, KvDbObject::desc())));
}
// The world UCS is stored like every other one. Where the UCS is optional, the record therefore
// has a UCS afterwards, which is not the same as having none.
void Record::setUcsToWorld() { setUcs(KvGePoint3d(), KvGeVector3d::kXAxis, KvGeVector3d::kYAxis); }

// The view is assigned even if the result is false, so callers must look at the result before they
// use it.
bool Record::isUcsOrthographic(KvDb::OrthographicView& view, const KvDbDatabase* database) const {
  const Impl* impl = reading<Impl>(this);
  view = impl->m_orthoView;
  return impl->hasUcs() && impl->isOrthographic(drawingOf(this, database), impl->ucsSpace());
}

// The stored id can be set while an optional UCS is switched off; a null id is returned in that
// case.
KvDbObjectId Record::ucsName() const {
  const Impl* impl = reading<Impl>(this);
  return impl->hasUcs() ? KvDbObjectId(impl->m_namedUcsId) : KvDbObjectId();
}

double Record::elevation() const { return reading<Impl>(this)->m_elevation; }
void Record::setElevation(double elevation) { writing<Impl>(this)->setElevation(elevation); }

// --- style and lighting

KvDbObjectId Record::visualStyle() const { return reading<Impl>(this)->m_visualStyleId; }
void Record::setVisualStyle(const KvDbObjectId& style) {
  // The reference is checked before write access is requested, so a refused id changes nothing.
  // setBackground keeps the same order.
  const KvDbObjectId own = kvdbCheckedReference(this, style, KvDbVisualStyle::desc());
  writing<Impl>(this)->m_visualStyleId = own;
}
KvDb::RenderMode Record::renderMode() const { return reading<Impl>(this)->m_renderMode; }
void Record::setRenderMode(KvDb::RenderMode mode) { writing<Impl>(this)->setRenderMode(mode); }
KvDbObjectId Record::background() const { return reading<Impl>(this)->m_backgroundId; }
void Record::setBackground(const KvDbObjectId& background) {
  const KvDbObjectId own = kvdbCheckedReference(this, background, kClassOfOtherModule);
  writing<Impl>(this)->m_backgroundId = own;
}
bool Record::isDefaultLightingOn() const { return reading<Impl>(this)->m_isDefaultLightingOn; }
void Record::setDefaultLightingOn(bool on) { writing<Impl>(this)->m_isDefaultLightingOn = on; }
KvGiViewportTraits::DefaultLightingType Record::defaultLightingType() const {
  return reading<Impl>(this)->m_defaultLightingType;
}
void Record::setDefaultLightingType(KvGiViewportTraits::DefaultLightingType type) {
  writing<Impl>(this)->m_defaultLightingType = type;
}
double Record::brightness() const { return reading<Impl>(this)->m_brightness; }
void Record::setBrightness(double brightness) { writing<Impl>(this)->m_brightness = brightness; }
double Record::contrast() const { return reading<Impl>(this)->m_contrast; }
void Record::setContrast(double contrast) { writing<Impl>(this)->m_contrast = contrast; }
KvCmColor Record::ambientLightColor() const { return reading<Impl>(this)->m_ambientColor; }
void Record::setAmbientLightColor(const KvCmColor& color) { writing<Impl>(this)->m_ambientColor = color; }
KvDbObjectId Record::sunId() const { return reading<Impl>(this)->m_sunId; }

KvDbObjectId Record::setSun(KvDbSun* sun) { return implOf<Impl>(this)->setSun(this, sun); }

void Record::toneOperatorParameters(KvGiToneOperatorParameters& parameters) const {
  parameters.assign(*kvdbToneOperatorParameters(this));
}

void Record::setToneOperatorParameters(const KvGiToneOperatorParameters& parameters) {
  // The other setters get write access through writing. This one hands the record to a helper
  // without touching the Impl, so it asks for access itself.
  assertWriteEnabled();
  kvdbSetToneOperatorParameters(this, parameters);
}

// The flags come from the base class unchanged; the view only adds its viewport traits as a side
// effect.
KvUInt32 Record::subSetAttributes(KvGiDrawableTraits* traits) const {
  const KvUInt32 flags = KvDbSymbolTableRecord::subSetAttributes(traits);
  reading<Impl>(this)->setViewportTraits(this, traits);
  return flags;
}

// --- copying, writing and reading

void Record::copyFrom(const KvRxObject* source) {
  // The sun belongs to one record. Its id is kept across the base copy and put back, as this
  // record would otherwise point to the sun of the source. A record without a sun still has none
  // after the copy.
  const KvDbObjectId ownSun = sunId();
  KvDbSymbolTableRecord::copyFrom(source);
  implOf<Impl>(this)->m_sunId = ownSun;
}

void Record::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  Impl* impl = implOf<Impl>(this);
  // Height and width are written by hand ahead of the shared fields, and dwgInFields has to read
  // them in the same order.
  filer->wrDouble(impl->m_viewHeight);
  filer->wrDouble(impl->m_viewWidth);
  impl->fileFields(KvDwgFields::writer(filer));
}

KvResult Record::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_viewHeight = filer->rdDouble();
  impl->m_viewWidth = filer->rdDouble();
  // The same fileFields serves reading and writing, so a field added there stays in step on both
  // sides. Only the height and width above have to be matched by hand.
  impl->fileFields(KvDwgFields::reader(filer));
  return eOk;
}

// Group 41 is left to the caller, because in DXF it is the width of a named view but the aspect
// ratio of a viewport. When false is returned, the caller still has to deal with the group.
bool KvDbAbstractViewTableRecordImpl::dxfInCamera(KvDbDxfFiler* filer, int code) {
  switch (code) {
  case 40: m_viewHeight = filer->rdDouble(); break;
  case 42: m_lensLength = filer->rdDouble(); break;
  case 43: m_frontClip = filer->rdDouble(); break;
  case 44: m_backClip = filer->rdDouble(); break;
  case 71: setDxfViewMode(filer->rdInt16()); break;
  default: return dxfInNameOrFlags(filer, code);
  }
  return true;
}

// --- audit and conversion

void KvDbAbstractViewTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbSymbolTableRecordImpl::audit(audit);
  KvViInfo::audit(audit);
  // The width is a member of this class and not of KvViInfo, so it needs its own check here. The 1
  // equals the member's initial value.
  audit.checkPositive(m_viewWidth, msgViewWidth, 1);
}

void KvDbAbstractViewTableRecordImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type,
                                                       KvDb::DwgVersion version) {
  KvDbSymbolTableRecordImpl::decomposeForSave(object, type, version);
  KvViInfo::decomposeForSave(object, version);
  // The sun is a separate object, so the conversion has to be passed on to it. composeForLoad does
  // the reverse after loading.
  kvdbConvertOwned(m_sunId, type, version);
}

void KvDbAbstractViewTableRecordImpl::composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                                                     KvDbAuditInfo* auditInfo) {
  KvDbSymbolTableRecordImpl::composeForLoad(object, type, version, auditInfo);
  kvdbComposeOwned(m_sunId, type, version);
}
