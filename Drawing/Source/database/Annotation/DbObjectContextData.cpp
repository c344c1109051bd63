/*
 * Stores the values an object has in one context, such as the placement of a block reference at
 * one annotation scale, and reads and writes them as DWG and DXF. The public classes forward to
 * implementation objects that hold the fields. Down the chain of three classes, each reader and
 * writer runs its parent's part first, so a DWG stream holds the base fields, then the scale ID,
 * then the placement. The DWG fields sit in separate methods because the manager of an entity's
 * data calls these directly, without the general object fields. Readers and writers must change
 * together, since nothing in a DWG stream labels a field.
 */
#include "DbObjectContextDataImpl.h"

#include "Blocks/DbBlockReferenceImpl.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Files/DbFileFacts.h"
#include "Scales/DbDrawingScales.h"
#include "Scales/DbScaleImpl.h"

KV_DB_DEFINE_ABSTRACT_OBJECT(KvDbObjectContextData, KvDbObject);
KV_DB_DEFINE_OBJECT(KvDbAnnotScaleObjectContextData, KvDbObjectContextData);
KV_DB_DEFINE_OBJECT(KvDbBlkRefObjectContextData, KvDbAnnotScaleObjectContextData);

// --- the context

const KvDbObjectContext* KvDbObjectContextData::context() const { return implOf<Impl>(this)->m_pContext; }
void KvDbObjectContextData::setContext(const KvDbObjectContext& context) { implOf<Impl>(this)->m_pContext = &context; }
void KvDbObjectContextData::setContextToNull() { implOf<Impl>(this)->m_pContext.release(); }

// Compares identifiers, not addresses, so two objects that stand for the same context match. Data
// without a context match nothing.
bool KvDbObjectContextData::matchesContext(const KvDbObjectContext& other) const {
  const KvDbObjectContext* own = context();
  return own && own->uniqueIdentifier() == other.uniqueIdentifier();
}

// A stored pointer would be wrong after undo of a change of the scale list.
const KvDbObjectContext* KvDbAnnotScaleObjectContextData::context() const {
  const Impl* impl = reading<Impl>(this);
  // The stored pointer counts only while there is no ID, for example after setContext with a
  // context whose identifier is 0.
  if (impl->m_scaleId.isNull()) return KvDbObjectContextData::context();
  // An erased scale gives a null context, but m_scaleId keeps its value. If the scale is restored,
  // the same ID finds it again.
  const KvDbDatabase* drawing = impl->m_scaleId.isErased() ? nullptr : impl->m_scaleId.database();
  return drawing ? KvDbDrawingScales::of(drawing).scaleOfObject(impl->m_scaleId).get() : nullptr;
}

void KvDbAnnotScaleObjectContextData::setContext(const KvDbObjectContext& context) {
  KvDbObjectContextData::setContext(context);
  // The unique identifier is taken to be the address of the scale object's stub, from which an ID
  // can be made. A context whose identifier is formed in another way must not be passed here.
  implOf<Impl>(this)->m_scaleId = KvDbObjectId(reinterpret_cast<KvDbStub*>(context.uniqueIdentifier()));
}

KvResult KvDbAnnotScaleObjectContextData::getScale(double& scale) const {
  const KvDbObjectPtr object = reading<Impl>(this)->m_scaleId.openObject();
  // On failure the caller's variable keeps its old value.
  if (object.isNull()) return eNullObject;
  scale = KvSmartPtr<KvDbScale>(object)->scale();
  return eOk;
}

// --- values

bool KvDbObjectContextData::isDefaultContextData() const { return reading<Impl>(this)->m_isDefault; }
// Marks these data alone. That the others of a collection lose the mark is the work of
// KvDbContextDataSubManager::setDefaultContext.
void KvDbObjectContextData::setIsDefault(bool isDefault) { writing<Impl>(this)->m_isDefault = isDefault; }
bool KvDbObjectContextData::fileToExtensionDictionary() const {
  return reading<Impl>(this)->m_belongsToExtensionDictionary;
}
void KvDbObjectContextData::setFileToExtensionDictionary(bool on) {
  writing<Impl>(this)->m_belongsToExtensionDictionary = on;
}
bool KvDbObjectContextData::isModified() const { return reading<Impl>(this)->m_isUserModified; }
// This flag is neither filed nor compared by isEqualTo, so setting it alone does not cause the
// copy in the dictionary to be written again.
void KvDbObjectContextData::setModified(bool isModified) { writing<Impl>(this)->m_isUserModified = isModified; }

KvGePoint3d KvDbBlkRefObjectContextData::positionInEcs() const { return reading<Impl>(this)->m_position; }
double KvDbBlkRefObjectContextData::rotation() const { return reading<Impl>(this)->m_rotation; }
KvGeScale3d KvDbBlkRefObjectContextData::scaleFactors() const { return reading<Impl>(this)->m_scale; }
void KvDbBlkRefObjectContextData::setPositionInEcs(const KvGePoint3d& position) {
  writing<Impl>(this)->m_position = position;
}
void KvDbBlkRefObjectContextData::setRotation(double angle) { writing<Impl>(this)->m_rotation = angle; }
void KvDbBlkRefObjectContextData::setScaleFactors(const KvGeScale3d& scale) { writing<Impl>(this)->m_scale = scale; }

void KvDbBlkRefObjectContextData::copyFrom(const KvRxObject* source) {
  // The classes must be identical, not just related. KvDbContextDataSubManager::updateCopies
  // refreshes a copy through this branch.
  if (source && source->isA() == isA()) return KvDbAnnotScaleObjectContextData::copyFrom(source);
  // From a block reference only the placement is taken; the scale to which these data belong
  // stays. Sources of other kinds change nothing.
  if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(source); !reference.isNull())
    implOf<KvDbBlockReferenceImpl>(reference)->copyPlacementTo(*this);
}

// --- comparing

bool KvDbObjectContextDataImpl::isEqualTo(const KvDbObjectContextDataImpl* other) const {
  // The context pointer and m_isUserModified are left out, as they are not filed either.
  return m_version == other->m_version && m_isDefault == other->m_isDefault &&
         m_belongsToExtensionDictionary == other->m_belongsToExtensionDictionary;
}

bool KvDbAnnotScaleObjectContextDataImpl::isEqualTo(const KvDbObjectContextDataImpl* other) const {
  // The cast relies on both objects being of the same class, which callers check before they
  // compare.
  return KvDbObjectContextDataImpl::isEqualTo(other) &&
         m_scaleId == static_cast<const KvDbAnnotScaleObjectContextDataImpl*>(other)->m_scaleId;
}

bool KvDbBlkRefObjectContextDataImpl::isEqualTo(const KvDbObjectContextDataImpl* other) const {
  const auto* data = static_cast<const KvDbBlkRefObjectContextDataImpl*>(other);
  const auto placement = [](const KvDbBlkRefObjectContextDataImpl* from) {
    return KvBlockPlacement{from->m_position, from->m_scale, from->m_rotation};
  };
  return KvDbAnnotScaleObjectContextDataImpl::isEqualTo(other) && placement(this).isSameAs(placement(data));
}

// --- DWG

KvResult KvDbObjectContextData::dwgInContextData(KvDbDwgFiler* filer) {
  return implOf<Impl>(this)->dwgInContextData(filer);
}
void KvDbObjectContextData::dwgOutContextData(KvDbDwgFiler* filer) const {
  implOf<Impl>(this)->dwgOutContextData(filer);
}

KvResult KvDbObjectContextData::dwgInFields(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObject::dwgInFields(filer);
  // The call ends in a virtual method of the implementation object, so the fields of derived
  // classes are read here too.
  return result == eOk ? dwgInContextData(filer) : result;
}

void KvDbObjectContextData::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  dwgOutContextData(filer);
}

KvResult KvDbObjectContextDataImpl::dwgInContextData(KvDbDwgFiler* filer) {
  m_version = filer->rdInt16();
  m_isDefault = filer->rdBool();
  // Files do not contain this flag, so after reading one the member keeps its value, which is true
  // in a new object. The condition must be the same as in dwgOutContextData, or every later field
  // would be read from the wrong place.
  if (!filer->isFile()) m_belongsToExtensionDictionary = filer->rdBool();
  return eOk;
}

void KvDbObjectContextDataImpl::dwgOutContextData(KvDbDwgFiler* filer) const {
  // The version goes out as it is. Only DXF adapts it, through versionFor.
  filer->wrInt16(m_version);
  filer->wrBool(m_isDefault);
  if (!filer->isFile()) filer->wrBool(m_belongsToExtensionDictionary);
}

KvResult KvDbAnnotScaleObjectContextDataImpl::dwgInContextData(KvDbDwgFiler* filer) {
  const KvResult result = KvDbObjectContextDataImpl::dwgInContextData(filer);
  // Being a hard pointer, the reference protects the scale from being purged while these data use
  // it.
  if (result == eOk) m_scaleId = filer->rdHardPointerId();
  return result;
}

void KvDbAnnotScaleObjectContextDataImpl::dwgOutContextData(KvDbDwgFiler* filer) const {
  KvDbObjectContextDataImpl::dwgOutContextData(filer);
  filer->wrHardPointerId(m_scaleId);
}

KvResult KvDbBlkRefObjectContextDataImpl::dwgInContextData(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbAnnotScaleObjectContextDataImpl::dwgInContextData(filer); failed != eOk)
    return failed;
  // The order is rotation, position, factors, which is not the order in which the members are
  // declared.
  m_rotation = filer->rdDouble();
  m_position = filer->rdPoint3d();
  for (double* factor : {&m_scale.sx, &m_scale.sy, &m_scale.sz}) *factor = filer->rdDouble();
  return eOk;
}

void KvDbBlkRefObjectContextDataImpl::dwgOutContextData(KvDbDwgFiler* filer) const {
  KvDbAnnotScaleObjectContextDataImpl::dwgOutContextData(filer);
  filer->wrDouble(m_rotation);
  filer->wrPoint3d(m_position);
  for (const double factor : {m_scale.sx, m_scale.sy, m_scale.sz}) filer->wrDouble(factor);
}

// --- DXF. The first part begins with a subclass marker whose text depends on the program that wrote the file. It is
// written again as it was read.

KvInt16 KvDbObjectContextDataImpl::versionFor(const KvDbFiler* filer) const {
  // Depends on the version of the file being written more than on m_version. For a file newer than
  // vAC21 the result is 4 even if m_version is 3. For vAC21 or older, 4 becomes 3, while 2 stays
  // 2.
  if (filer->dwgVersion() > KvDb::vAC21) return 4;
  return m_version >= 4 ? KvInt16(3) : m_version;
}

void KvDbObjectContextData::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  const KvDbDatabase* drawing = filer->database();
  // The marker is kept once per drawing, not per object. A filer without a database, or a drawing
  // for which none was noted, gets the class name.
  const KvString known = drawing ? KvDbFileFacts::of(drawing).contextDataMarker : KvString();
  filer->wrSubclassMarker(known.isEmpty() ? desc()->name() : known);
  filer->wrInt16(70, impl->versionFor(filer));
  filer->wrBool(290, impl->m_isDefault);
}

KvResult KvDbObjectContextData::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  const KvString marker = filer->nextItem() == 100 ? filer->rdString() : KvString();
  // No marker, or already that of the scale part, means that the first part is absent. The item is
  // put back so that the derived class can still find it with enterSubclass.
  if (marker.isEmpty() || marker == KvDbAnnotScaleObjectContextData::desc()->name()) {
    filer->pushBackItem();
    return eOk;
  }
  // Noted only from real files and only if it differs from the class name, which dxfOutFields uses
  // anyway. If objects in a file differ, the last one read wins.
  if (filer->isFile() && filer->database() && marker != desc()->name())
    KvDbFileFacts::of(filer->database()).contextDataMarker = marker;
  Impl* impl = implOf<Impl>(this);
  // The groups may come in any order, and absent ones leave their members unchanged. The loop has
  // to end before the next subclass marker, because the scale part is entered after it.
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 70: impl->m_version = filer->rdInt16(); break;
    case 290: impl->m_isDefault = filer->rdBool(); break;
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}

void KvDbAnnotScaleObjectContextData::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObjectContextData::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  filer->wrObjectId(340, implOf<Impl>(this)->m_scaleId);
}

KvResult KvDbAnnotScaleObjectContextData::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObjectContextData::dxfInFields(filer); failed != eOk) return failed;
  // Data without a scale part are accepted and keep the scale ID they had. Once the part has
  // begun, however, its first group must be 340.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  if (filer->atEOF() || filer->nextItem() != 340) return eBadDxfSequence;
  implOf<Impl>(this)->m_scaleId = filer->rdObjectId();
  return eOk;
}

// The angle is written in radians, unlike other angles.
void KvDbBlkRefObjectContextData::dxfOutFields(KvDbDxfFiler* filer) const {
  // No marker is written for the placement: its groups continue the part of the parent, right
  // after group 340. For this reason dxfInFields enters no further subclass.
  KvDbAnnotScaleObjectContextData::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  // A quarter turn is written as about 1.5708, not as 90. All digits are kept so that the value
  // read back does not differ from the one in memory.
  filer->wrDouble(50, impl->m_rotation, filer->kAllDigits);
  filer->wrPoint3d(10, impl->m_position);
  filer->wrDouble(41, impl->m_scale.sx, filer->kAllDigits);
  filer->wrDouble(42, impl->m_scale.sy, filer->kAllDigits);
  filer->wrDouble(43, impl->m_scale.sz, filer->kAllDigits);
}

KvResult KvDbBlkRefObjectContextData::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbAnnotScaleObjectContextData::dxfInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  // Reads on where the parent stopped, after the scale ID. Groups that are absent keep the values
  // of the object, such as rotation 0 in a new one.
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 10: filer->rdPoint3d(impl->m_position); break;
    case 41: impl->m_scale.sx = filer->rdDouble(); break;
    case 42: impl->m_scale.sy = filer->rdDouble(); break;
    case 43: impl->m_scale.sz = filer->rdDouble(); break;
    case 50: impl->m_rotation = filer->rdDouble(); break;
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}

// --- old versions

void KvDbObjectContextDataImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  // The derived implementation classes do not override this, so it serves all three. The general
  // steps of the base class come first.
  KvDbObjectImpl::decomposeForSave(object, type, version);
  kvdbDecomposeScaleObject(object, type, version);
}
