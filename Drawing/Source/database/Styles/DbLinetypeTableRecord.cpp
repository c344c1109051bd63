/*
 * Gives access to the dashes and other values of a linetype, protects the standard linetypes and
 * hands patterns to the graphics layer. Access to a dash goes through checkIndex(), which throws
 * before anything is changed. The checks for renaming and erasing compare the record with the
 * standard ids of its drawing and are left out during undo. For graphics, the standard linetypes
 * are reported as flags, while others pass on their dashes, length and a scale that may depend on
 * the annotation scale.
 */
#include "DbLinetypeTableRecord.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecordImpl.h"
#include "DbNames.h"
#include "DbTextStyleTableRecord.h"
#include "Gi/KvGiLinetypeTraits.h"
#include "Objects/ReferenceCheck.h"
#include "Scales/DbDrawingScales.h"
#include <cmath>
#include <utility>

using Impl = KvDbLinetypeTableRecordImpl;
using Dash = KvGiLinetypeDash;

KV_DB_DEFINE_OBJECT(KvDbLinetypeTableRecord, KvDbSymbolTableRecord);
KV_DEFINE_ABSTRACT_CLASS(KvDbDgnLSPE, KvRxObject);

namespace {

// Valid indexes run from 0 to numDashes() - 1. Negative values are refused before the cast, which
// would turn -1 into 4294967295.
void checkIndex(const KvDbLinetypeTableRecord* record, int dash) {
  if (dash < 0 || !implOf<Impl>(record)->dashes().isValid(static_cast<KvUInt32>(dash))) throw KvError_InvalidIndex();
}
const Dash& dashToRead(const KvDbLinetypeTableRecord* record, int dash) {
  checkIndex(record, dash);
  return reading<Impl>(record)->dashes()[static_cast<KvUInt32>(dash)];
}
// The index is checked before writing() is called, so a wrong index does not mark the record as
// changed.
Dash& dashToWrite(KvDbLinetypeTableRecord* record, int dash) {
  checkIndex(record, dash);
  return writing<Impl>(record)->dash(dash);
}

} // namespace

KvString KvDbLinetypeTableRecord::comments() const { return reading<Impl>(this)->m_comments; }
void KvDbLinetypeTableRecord::setComments(const KvString& comments) { writing<Impl>(this)->m_comments = comments; }
bool KvDbLinetypeTableRecord::isScaledToFit() const { return reading<Impl>(this)->m_alignment == Impl::kScaledToFit; }
// Files may contain other alignment values, which isScaledToFit() takes as not scaled. Passing
// false replaces such a value with 'A'.
void KvDbLinetypeTableRecord::setIsScaledToFit(bool isScaled) {
  writing<Impl>(this)->m_alignment = isScaled ? Impl::kScaledToFit : Impl::kNormal;
}

// --- pattern

double KvDbLinetypeTableRecord::patternLength() const { return reading<Impl>(this)->patternLength(); }
void KvDbLinetypeTableRecord::setPatternLength(double length) { writing<Impl>(this)->setPatternLength(length); }
int KvDbLinetypeTableRecord::numDashes() const { return static_cast<int>(reading<Impl>(this)->dashes().size()); }

// Starts from an empty array, so the old dashes are lost even if the count stays the same. Set the
// number first and then the values of the dashes. Counts from 0 to 127 are accepted.
void KvDbLinetypeTableRecord::setNumDashes(int count) {
  if (count < 0 || count > Impl::kMostDashes) throw KvError(eInvalidInput);
  KvGiLinetype::Dashes dashes;
  dashes.resize(static_cast<KvUInt32>(count));
  writing<Impl>(this)->setDashes(dashes);
}

// Generates a getter and a setter for one member of a dash. The setters check the index but store
// the value as given.
#define KV_DASH_VALUE(T, getter, setter, Parameter, member)                                                            \
  T KvDbLinetypeTableRecord::getter(int dash) const { return dashToRead(this, dash).member; }                          \
  void KvDbLinetypeTableRecord::setter(int dash, Parameter value) { dashToWrite(this, dash).member = value; }
KV_DASH_VALUE(double, dashLengthAt, setDashLengthAt, double, length)
KV_DASH_VALUE(KvGeVector2d, shapeOffsetAt, setShapeOffsetAt, const KvGeVector2d&, shapeOffset)
KV_DASH_VALUE(double, shapeScaleAt, setShapeScaleAt, double, shapeScale)
KV_DASH_VALUE(double, shapeRotationAt, setShapeRotationAt, double, shapeRotation)
#undef KV_DASH_VALUE
#define KV_DASH_FLAG(getter, setter, flag)                                                                             \
  bool KvDbLinetypeTableRecord::getter(int dash) const { return dashToRead(this, dash).has(flag); }                    \
  void KvDbLinetypeTableRecord::setter(int dash, bool on) { dashToWrite(this, dash).set(flag, on); }
KV_DASH_FLAG(shapeIsUcsOrientedAt, setShapeIsUcsOrientedAt, Dash::kIsUcsOriented)
KV_DASH_FLAG(shapeIsUprightAt, setShapeIsUprightAt, Dash::kIsUpright)
#undef KV_DASH_FLAG

KvDbObjectId KvDbLinetypeTableRecord::shapeStyleAt(int dash) const { return dashToRead(this, dash).styleId; }
// The index and the style are both checked before the record is opened for writing. The id that is
// stored is the one kvdbCheckedReference() returns, not the argument.
void KvDbLinetypeTableRecord::setShapeStyleAt(int dash, KvDbObjectId style) {
  checkIndex(this, dash);
  const KvDbObjectId own = kvdbCheckedReference(this, style, KvDbTextStyleTableRecord::desc());
  dashToWrite(this, dash).styleId = own;
}

// A number may remain in a dash that has since been given text. Without kHasShape it does not
// count, and the result is 0.
KvUInt16 KvDbLinetypeTableRecord::shapeNumberAt(int index) const {
  const Dash& dash = dashToRead(this, index);
  return dash.has(Dash::kHasShape) ? dash.shapeNumber : KvUInt16(0);
}

// A dash shows either a shape or a text, so setting one flag clears the other. The flag is set for
// any number, also for 0.
void KvDbLinetypeTableRecord::setShapeNumberAt(int index, KvUInt16 number) {
  Dash& dash = dashToWrite(this, index);
  dash.shapeNumber = number;
  dash.set(Dash::kHasText, false);
  dash.set(Dash::kHasShape, true);
}

KvString KvDbLinetypeTableRecord::textAt(int index) const { return dashToRead(this, index).text; }

// Empty text clears kHasText but leaves kHasShape alone, so a dash with a shape keeps it. Only
// text that is not empty takes the place of a shape.
void KvDbLinetypeTableRecord::setTextAt(int index, const KvString& text) {
  Dash& dash = dashToWrite(this, index);
  dash.text = text;
  dash.set(Dash::kHasText, !text.isEmpty());
  if (!text.isEmpty()) dash.set(Dash::kHasShape, false);
}

// --- the standard linetypes

void KvDbLinetypeTableRecordImpl::checkNewName(const KvString& name) const {
  // During undo the drawing is taken as null, which skips the rules for standard linetypes, since
  // undo has to be able to restore earlier names.
  const KvDbDatabase* drawing = isUndoing() ? nullptr : database();
  // A record without an owner, or in another table, is not compared with the standard linetypes.
  // For a new record, KvDbLinetypeTable::add() looks at the special names.
  if (drawing && !ownerId().isNull() && ownerId() == drawing->getLinetypeTableId()) {
    const std::pair<KvDbObjectId, KvString> standards[] = {
        {drawing->getLinetypeContinuousId(), linetypeContinuousNameStr},
        {drawing->getLinetypeByLayerId(), byLayerNameStr},
        {drawing->getLinetypeByBlockId(), byBlockNameStr}};
    // Continuous may become CONTINUOUS, because case is ignored, but renaming it to Dashed throws
    // eInvalidInput. Renaming Dashed to continuous throws a duplicate name error unless the
    // standard record is erased.
    for (const auto& [standard, itsName] : standards) {
      const bool isStandard = standard == objectId(), takesName = name.iCompare(itsName) == 0;
      if (isStandard && !takesName) throw KvError(eInvalidInput);
      if (!isStandard && takesName && !standard.isErased()) throw KvError_DuplicateRecordName(standard);
    }
  }
  // The general rules for names apply to standard linetypes too, and also during undo.
  KvDbSymbolTableRecordImpl::checkNewName(name);
}

// Besides the three standard linetypes, the current linetype of the drawing (CELTYPE) cannot be
// erased. Restoring an erased record, undo and records without a drawing skip this test.
KvResult KvDbLinetypeTableRecord::subErase(bool erasing) {
  if (const KvDbDatabase* drawing = erasing && !isUndoing() ? database() : nullptr)
    for (const KvDbObjectId& needed : {drawing->getLinetypeContinuousId(), drawing->getLinetypeByLayerId(),
                                       drawing->getLinetypeByBlockId(), drawing->getCELTYPE()})
      if (needed == objectId()) return eCannotBeErased;
  return KvDbSymbolTableRecord::subErase(erasing);
}

// --- graphics

// For an xref, the size on the paper of its host drawing.
double KvDbLinetypeTableRecordImpl::currentFactor(const KvDbDatabase* drawing) {
  // The block that stands for the xref lies in the host drawing, so the database of its id is the
  // host. TILEMODE and the scale are then read there.
  if (drawing && !drawing->xrefBlockId().isNull()) drawing = drawing->xrefBlockId().database();
  return drawing && drawing->getTILEMODE() ? modelFactor(drawing) : 1;
}

// At an annotation scale of 1:50, getScale() gives 0.02 and the factor is 1 / 0.02 = 50. Without a
// usable scale, or with one so close to zero that the division would give a huge number, the
// factor is 1.
double KvDbLinetypeTableRecordImpl::modelFactor(const KvDbDatabase* drawing) {
  if (!drawing->getMSLTSCALE()) return 1;
  const KvDbAnnotationScalePtr current = KvDbDrawingScales::of(drawing).currentScale(KvDbDrawingScales::kPlainScale);
  double scale = 0;
  return !current.isNull() && current->getScale(scale) == eOk && std::abs(scale) > 1e-10 ? 1 / scale : 1;
}

// The result is a copy of the KvGiLinetype part alone. A record without dashes gives an empty
// pattern, so a length left in the record does not reach the graphics.
KvGiLinetype KvDbLinetypeTableRecordImpl::pattern(const KvDbLinetypeTableRecord* record) {
  const KvGiLinetype& own = *reading<KvDbLinetypeTableRecordImpl>(record);
  return own.dashes().isEmpty() ? KvGiLinetype() : own;
}

KvUInt32 KvDbLinetypeTableRecord::subSetAttributes(KvGiDrawableTraits* traits) const {
  assertReadEnabled();
  KvUInt32 flags = KvDbSymbolTableRecord::subSetAttributes(traits);
  // The standard linetypes are recognized by id, not by name, and return before dashes or a scale
  // are set.
  if (const KvDbDatabase* drawing = database()) {
    if (objectId() == drawing->getLinetypeContinuousId()) return flags | KvGiLinetypeTraits::kContinuous;
    if (objectId() == drawing->getLinetypeByBlockId()) return flags | KvGiLinetypeTraits::kByBlock;
    if (objectId() == drawing->getLinetypeByLayerId()) return flags | KvGiLinetypeTraits::kByLayer;
  }
  // A record may also be a KvDbDgnLSPE, which then sets the attributes itself. If the lowest bit
  // of its result is set, the ordinary dashes are not passed on.
  if (const KvSmartPtr<KvDbDgnLSPE> foreign = KvDbDgnLSPE::cast(this); !foreign.isNull())
    if (foreign->setAttributes(this, flags, traits) & 1) return flags;

  const KvSmartPtr<KvGiLinetypeTraits> linetype = KvGiLinetypeTraits::cast(traits);
  if (linetype.isNull()) return flags;
  const Impl* impl = implOf<Impl>(this);
  linetype->setDashes(impl->dashes());
  linetype->setPatternLength(impl->patternLength());
  // Multiplies the scale that is already in the traits instead of replacing it: a scale of 2 with
  // a factor of 50 becomes 100.
  if (const double factor = Impl::currentFactor(database()); factor != 1)
    linetype->setScale(linetype->scale() * factor);
  return isScaledToFit() ? flags | KvGiLinetypeTraits::kScaledToFit : flags;
}
