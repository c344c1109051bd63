/*
 * Keeps the values of a scale object and reports their changes to the drawing's index of scales.
 * Setters, undo and both readers change m_values first and then call updateCollections(), which
 * passes the new values on under the object's id. Erasing takes a second path: setErased() drops
 * or restores the index entry, while subErase() looks after the scale list dictionary. When a
 * drawing is saved for an old version, the scale is erased or becomes a proxy, depending on
 * version and file type.
 */
#include "DbScaleImpl.h"

#include "Annotation/ScaleUsers.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbDrawingScales.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "Filers/FileChecks.h"
#include "Objects/Conversion.h"

KV_DB_DEFINE_OBJECT(KvDbScale, KvDbObject);

namespace {

// Marks the partial undo record of a name. applyPartialUndo() compares it with the first number it
// reads, so both must use the same constant.
constexpr int kUndoScaleName = 0;

// Sets one value through a member pointer and reports it, so that no setter can omit the report.
// Unlike setScaleName(), it does not skip a value that is equal to the old one.
template<class T> void storeInScale(KvDbScale* scale, T KvScaleValues::*field, T value) {
  KvDbScaleImpl* impl = writing<KvDbScaleImpl>(scale);
  impl->m_values.*field = value;
  impl->updateCollections();
}

} // namespace

KvString KvDbScale::scaleName() const { return reading<Impl>(this)->m_values.name; }
double KvDbScale::paperUnits() const { return reading<Impl>(this)->m_values.paperUnits; }
void KvDbScale::setPaperUnits(double units) { storeInScale(this, &KvScaleValues::paperUnits, units); }
double KvDbScale::drawingUnits() const { return reading<Impl>(this)->m_values.drawingUnits; }
void KvDbScale::setDrawingUnits(double units) { storeInScale(this, &KvScaleValues::drawingUnits, units); }
bool KvDbScale::isTemporaryScale() const { return reading<Impl>(this)->m_values.isTemporary; }
void KvDbScale::setIsTemporaryScale(bool on) { storeInScale(this, &KvScaleValues::isTemporary, on); }
bool KvDbScale::isUnitScale() const { return reading<Impl>(this)->m_values.isUnitScale; }
void KvDbScale::setIsUnitScale(bool on) { storeInScale(this, &KvScaleValues::isUnitScale, on); }

// 1 paper unit for 50 drawing units gives 0.02. Values without a usable ratio give 0 instead of a
// division.
double KvDbScale::scale() const {
  const KvScaleValues& values = reading<Impl>(this)->m_values;
  return values.hasRatio() ? values.paperUnits / values.drawingUnits : 0;
}

void KvDbScale::setScaleName(const KvString& name) {
  Impl* impl = implOf<Impl>(this);
  // An unchanged name must leave before the undo record is begun. The record then takes the old
  // name, so it has to be written before the assignment.
  if (name == impl->m_values.name) return;
  if (const KvPartialRecord undo = beginUndoRecord(desc(), kUndoScaleName)) undo->wrString(impl->m_values.name);
  impl->m_values.name = name;
  impl->updateCollections();
}

void KvDbScale::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  // Records of other classes belong to a base class. For its own record the old name goes back
  // through setScaleName(), so undo also reaches the index of scales.
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  if (filer->rdInt16() == kUndoScaleName) return setScaleName(filer->rdString());
  KV_FAIL_ONCE();
}

// --- scale collections

void KvDbScaleImpl::updateCollections() {
  // A scale that is not in a drawing has no index to report to.
  if (isDBRO()) KvDbDrawingScales::of(database()).updateScale(objectId(), m_values);
}

// The values stay in the erased object, so restoreScale() can enter the scale again with its name
// and units.
void KvDbScaleImpl::setErased(bool erased) {
  KvDbObjectImpl::setErased(erased);
  KvDbDrawingScales& scales = KvDbDrawingScales::of(database());
  if (erased)
    scales.dropScale(objectId());
  else
    scales.restoreScale(objectId(), m_values);
}

// The scale list drops the entry of an erased scale, and only undo restores it. So unerasing a scale adds it again.
KvResult KvDbScale::subErase(bool erasing) {
  const KvResult result = KvDbObject::subErase(erasing);
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(database());
  // During undo the list gets its entry back by undo itself, so adding one here would be a second
  // change.
  if (result != eOk || isUndoing() || state->isPerformingDbUndo()) return result;
  if (erasing && !state->isDatabaseConverting()) kvdbReplaceDefaultScale(objectId());
  if (erasing) return eOk;
  // Passing false avoids creating a list just for this test. A scale with some other owner is not
  // put into the list.
  if (ownerId().isNull() || ownerId() != database()->getScaleListDictionaryId(false)) return eOk;
  const KvDbDictionaryPtr list = ownerId().safeOpenObject(KvDb::kForWrite);
  if (!list->has(objectId())) list->setAt(L"*A", this);
  return eOk;
}

// --- writing and reading

void KvDbScaleImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectImpl::decomposeForSave(object, type, version);
  kvdbDecomposeScaleObject(object, type, version);
}

void kvdbDecomposeScaleObject(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  // With round trip data, a DWG file for AC1014 meets neither branch and the scale stays as it is;
  // a DXF file gets the proxy. Without such data the scale is erased in both cases.
  if (version <= KvDb::vAC12 || (version <= KvDb::vAC14 && !kvdbSavesRoundTrip(object)))
    (void)object->erase(); // an overrule may refuse this
  else if (version <= KvDb::vAC14 && type != KvDb::kDwg)
    kvdbSaveAsProxy(object, type, version);
}

void KvDbScale::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbObject::dwgOutFields(filer);
  const KvScaleValues& values = implOf<Impl>(this)->m_values;
  // The temporary flag is written only for a filer that restores objects; otherwise the field is
  // 0. The order of the fields must match dwgInFields().
  filer->wrInt16(filer->restoresObject() && values.isTemporary);
  filer->wrString(values.name);
  filer->wrDouble(values.paperUnits);
  filer->wrDouble(values.drawingUnits);
  filer->wrBool(values.isUnitScale);
}

KvResult KvDbScale::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbObject::dwgInFields(filer); failed != eOk) return failed;
  // The values are collected here and stored together, so the index gets one report with a
  // matching name and units, not a half-read scale.
  KvScaleValues values;
  const KvInt16 nUnk = filer->rdInt16();
  KV_CHECK_FILE(nUnk == 0 || nUnk == 1);
  values.isTemporary = nUnk == 1;
  values.name = filer->rdString();
  values.paperUnits = filer->rdDouble();
  values.drawingUnits = filer->rdDouble();
  values.isUnitScale = filer->rdBool();
  implOf<Impl>(this)->m_values = values;
  implOf<Impl>(this)->updateCollections();
  return eOk;
}

void KvDbScale::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbObject::dxfOutFields(filer);
  const KvScaleValues& values = implOf<Impl>(this)->m_values;
  filer->wrSubclassMarker(desc()->name());
  // The temporary flag is not written to DXF: this group is 0 for a temporary scale, too, and
  // dxfInFields() expects 0.
  filer->wrInt16(70, 0);
  filer->wrString(300, values.name);
  filer->wrDouble(140, values.paperUnits, filer->kAllDigits);
  filer->wrDouble(141, values.drawingUnits, filer->kAllDigits);
  filer->wrBool(290, values.isUnitScale);
}

KvResult KvDbScale::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbObject::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  // Starts from the present values, so a group that is absent keeps its value. dwgInFields()
  // starts from new ones because it reads every field.
  KvScaleValues values = implOf<Impl>(this)->m_values;
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 70: {
      const KvInt16 nUnk = filer->rdInt16();
      KV_CHECK_FILE(nUnk == 0);
      break;
    }
    case 300: values.name = filer->rdString(); break;
    case 140: values.paperUnits = filer->rdDouble(); break;
    case 141: values.drawingUnits = filer->rdDouble(); break;
    case 290: values.isUnitScale = filer->rdBool(); break;
    default: filer->reportUnknownGroup();
    }
  }
  implOf<Impl>(this)->m_values = values;
  implOf<Impl>(this)->updateCollections();
  return eOk;
}
