// The common properties of entities. See also DbEntityColor.cpp and DbEntityMapper.cpp.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbLinetypeTableRecord.h"
#include "DbMaterial.h"
#include "DbPlaceHolder.h"
#include "DbVisualStyle.h"
#include "Objects/ReferenceCheck.h"
#include "Visuals/DefaultMaterials.h"
#include "DbDwgFiler.h"
#include "Blocks/EntityContainer.h"
#include "DbEntityImpl.h"
#include "DbLayerTableRecord.h"
#include "DbUtils.h"
#include "Gi/KvGiMapper.h"

using Impl = KvDbEntityImpl;

// --- layer

KvDbObjectId KvDbEntityImpl::layerId() const {
  // A null id stands for layer zero of the drawing. An entity outside a drawing has no such layer
  // to name and returns the null id itself.
  const KvDbDatabase* drawing = m_layerId.isNull() ? database() : nullptr;
  return drawing ? drawing->getLayerZeroId() : m_layerId;
}

void KvDbEntityImpl::setLayer(const KvDbObjectId& id, bool doSubents) {
  // An entity that is not yet in a drawing takes over the drawing of its layer.
  if (!database()) setDatabase(id.originalDatabase());
  m_layerId = id;
  // Sub-entities may go to a hidden layer here, because the public setLayer() has already decided
  // that for the whole entity.
  applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setLayer(id, false, true); });
}

KvDbObjectId KvDbEntity::layerId() const { return reading<Impl>(this)->layerId(); }
KvString KvDbEntity::layer() const { return reading<Impl>(this)->layerName(); }

KvResult KvDbEntity::setLayer(KvDbObjectId id, bool doSubents, bool allowHiddenLayer) {
  // The checks come before the announcement and the write, so a refused call leaves the entity
  // unchanged.
  if (const KvResult refused = kvdbCheckReference(this, id, KvDbLayerTableRecord::desc()); refused != eOk)
    return refused;
  const auto isHidden = [](const KvDbObjectId& layerId) {
    // An id that does not open as a layer counts as not hidden.
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(layerId.openObject());
    return !layer.isNull() && layer->isHidden();
  };
  // Both directions are refused: taking an entity off a hidden layer and putting it on one.
  if (!allowHiddenLayer && (isHidden(implOf<Impl>(this)->m_layerId) || isHidden(id))) return eHiddenLayer;
  const KvDbAnnouncedParts parts(this, doSubents);
  writing<Impl>(this)->setLayer(id, doSubents);
  return eOk;
}

KvResult KvDbEntity::setLayer(const KvString& name, bool doSubents, bool allowHiddenLayer) {
  const KvDbDatabase* drawing = database();
  if (!drawing) return eNoDatabase;
  const KvDbObjectId id = KvDbSymUtil::getLayerId(name, drawing);
  // A null id would stand for layer zero, so an unknown name has to be stopped here.
  return id.isNull() ? eKeyNotFound : setLayer(id, doSubents, allowHiddenLayer);
}

// --- lines

KvDbObjectId KvDbEntityImpl::linetypeId() const {
  // As with layers, a null id stands for a default, here the linetype ByLayer of the drawing.
  const KvDbDatabase* drawing = m_linetypeId.isNull() ? database() : nullptr;
  return drawing ? drawing->getLinetypeByLayerId() : m_linetypeId;
}

Impl::LinetypeCode KvDbEntityImpl::linetypeCode() const {
  // The drawing is taken from the linetype id, not from the entity. A null id has none and so
  // counts as ByLayer, in agreement with linetypeId().
  const KvDbDatabase* drawing = m_linetypeId.database();
  if (!drawing || m_linetypeId == drawing->getLinetypeByLayerId()) return kLinetypeByLayer;
  if (m_linetypeId == drawing->getLinetypeContinuousId()) return kLinetypeContinuous;
  return m_linetypeId == drawing->getLinetypeByBlockId() ? kLinetypeByBlock : kLinetypeById;
}

KvDbObjectId KvDbEntity::linetypeId() const { return reading<Impl>(this)->linetypeId(); }
KvString KvDbEntity::linetype() const { return reading<Impl>(this)->linetypeName(); }

KvResult KvDbEntity::setLinetype(KvDbObjectId id, bool doSubents) {
  if (const KvResult refused = kvdbCheckReference(this, id, KvDbLinetypeTableRecord::desc()); refused != eOk)
    return refused;
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  impl->setLinetype(id);
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setLinetype(id, false); });
  return eOk;
}

KvResult KvDbEntity::setLinetype(const KvString& name, bool doSubents) {
  if (!database()) throw KvError(eNoDatabase);
  const KvDbObjectId id = KvDbSymUtil::getLinetypeId(name, database());
  // Unlike setLayer() by name, this reports errors by throwing. An unknown name must not get
  // through as a null id, which would mean ByLayer.
  if (id.isNull()) throw KvError(eInvalidName, name);
  return setLinetype(id, doSubents);
}

double KvDbEntity::linetypeScale() const { return reading<Impl>(this)->m_linetypeScale; }

KvResult KvDbEntity::setLinetypeScale(double scale, bool doSubents) {
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  // The mark is set even if the new scale equals the old one: it tells that a value was given, not
  // that it changed.
  impl->markGiven(Impl::kLinetypeScaleGiven);
  impl->m_linetypeScale = scale;
  impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { (void)subent->setLinetypeScale(scale, false); });
  return eOk;
}

void KvDbEntityImpl::setLineWeight(KvDb::LineWeight weight) {
  const KvInt8 index = KvDbUtils::lineWeightIndex(weight);
  // The weight is kept as an index. One that is not in the table has a negative index and becomes
  // ByLayer, so lineWeight() may return another weight than the one that was set.
  m_lineWeightIndex = index < 0 ? kLineWeightIndexByLayer : index;
}

KvDb::LineWeight KvDbEntity::lineWeight() const {
  return KvDbUtils::lineWeightByIndex(reading<Impl>(this)->m_lineWeightIndex);
}

KvResult KvDbEntity::setLineWeight(KvDb::LineWeight weight, bool doSubents) {
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  impl->markGiven(Impl::kLineWeightGiven);
  impl->setLineWeight(weight);
  impl->applyToSubents(doSubents, [=](KvDbEntity* subent) { (void)subent->setLineWeight(weight, false); });
  return eOk;
}

// --- plot style

void KvDbEntityImpl::setPlotStyleNameType(KvDb::PlotStyleNameType type) {
  // A type out of range becomes 0 instead of being cut to its lowest two bits, which would turn 5
  // into 1, a different valid type.
  markGiven(kPlotStyleNameTypeGiven);
  // It is stored in two bits in files.
  m_plotStyleNameType = type >= 0 && type <= KvDb::kPlotStyleById ? KvUInt8(type) : 0;
}

KvString KvDbEntity::plotStyleName() const {
  const Impl* impl = reading<Impl>(this);
  // These names apply only in drawings with named plot styles. If styles depend on colors, or
  // there is no drawing, the name is derived below with the help of the color index.
  if (const KvDbDatabase* drawing = impl->database(); drawing && !drawing->getPSTYLEMODE()) {
    if (impl->plotStyleNameType() == KvDb::kPlotStyleByLayer) return byLayerNameStr;
    if (impl->plotStyleNameType() == KvDb::kPlotStyleByBlock) return byBlockNameStr;
    if (impl->plotStyleNameType() == KvDb::kPlotStyleDefault) return kvdbGetPlotStyleNameById(drawing, {}, 0);
  }
  return impl->plotStyleName(static_cast<KvInt16>(impl->colorIndex()));
}

KvDb::PlotStyleNameType KvDbEntity::getPlotStyleNameId(KvDbObjectId& id) const {
  const Impl* impl = reading<Impl>(this);
  // Changing to another type leaves the old style id stored, so the id is handed out only if the
  // type refers to it.
  id = impl->plotStyleNameType() == KvDb::kPlotStyleById ? impl->plotStyleId() : KvDbObjectId();
  return impl->plotStyleNameType();
}

KvResult KvDbEntity::setPlotStyleName(const KvString& name, bool doSubents) {
  assertWriteEnabled(false, false);
  const KvDbDatabase* drawing = database();
  if (!drawing) throw KvError(eNoDatabase);
  // The two special names are compared without regard to case and are never looked up in the
  // drawing.
  if (name.iCompare(byLayerNameStr) == 0) return setPlotStyleName(KvDb::kPlotStyleByLayer, {}, doSubents);
  if (name.iCompare(byBlockNameStr) == 0) return setPlotStyleName(KvDb::kPlotStyleByBlock, {}, doSubents);
  KvDbObjectId id;
  const KvResult found = kvdbGetPlotStyleNameId(drawing, name, id);
  // eKeyNotFound is accepted like eOk, with the id as the lookup left it. Other errors are
  // returned and change nothing.
  return found == eOk || found == eKeyNotFound ? setPlotStyleName(KvDb::kPlotStyleById, id, doSubents) : found;
}

KvResult KvDbEntity::setPlotStyleName(KvDb::PlotStyleNameType type, KvDbObjectId id, bool doSubents) {
  assertWriteEnabled(false, false);
  // Plot styles cannot be assigned while they follow from colors. An entity outside a drawing has
  // no such mode and is not refused.
  if (database() && database()->getPSTYLEMODE()) return eColorDependentMode;
  if (const KvResult refused = kvdbCheckReference(this, id, KvDbPlaceHolder::desc()); refused != eOk) return refused;
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  // The id is checked above for any type but stored only for this one.
  if (type == KvDb::kPlotStyleById) impl->setPlotStyleId(id);
  impl->setPlotStyleNameType(type);
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setPlotStyleName(type, id, false); });
  return eOk;
}

// --- rendering

using Defaults = KvDbDefaultMaterials;
// Material codes are cast to Defaults::Which below. If the numbers drifted apart, the casts would
// silently select another default material.
static_assert(int{Impl::kMaterialByBlock} == Defaults::kByBlock && int{Impl::kMaterialGlobal} == Defaults::kGlobal);

Impl::MaterialCode KvDbEntityImpl::materialCode() const {
  // Without an id, the code comes from its bits in the entity flags, shifted down to start at
  // zero.
  if (m_materialId.isNull()) return MaterialCode((m_entFlags & kMaterialFlagsMask) >> kMaterialFlagsShift);
  if (database())
    for (const MaterialCode code : {kMaterialByLayer, kMaterialByBlock, kMaterialGlobal})
      if (m_materialId == Defaults::of(database()).find(Defaults::Which(code))) return code;
  return kMaterialById;
}

KvDbObjectId KvDbEntityImpl::materialId() const {
  if (!m_materialId.isNull() || !database() || materialCode() == kMaterialById) return m_materialId;
  // This lookup may give null; the public materialId() then goes on to get().
  return Defaults::of(database()).find(Defaults::Which(materialCode()));
}

void KvDbEntityImpl::setMaterial(const KvDbObjectId& id, bool doSubents) {
  if (!database()) setDatabase(id.originalDatabase());
  m_materialId = id;
  // A null id means ByLayer. The flags must say so, because materialCode() relies on them once
  // there is no id.
  setMaterialFlags(id.isNull() ? kMaterialByLayer : kMaterialById);
  applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setMaterial(id, false); });
}

KvDbObjectId KvDbEntity::materialId() const {
  const Impl* impl = reading<Impl>(this);
  const KvDbObjectId id = impl->materialId();
  // kMaterialById has no default material to ask for, so a null id is final there.
  if (!id.isNull() || !database() || impl->materialCode() == Impl::kMaterialById) return id;
  return Defaults::of(database()).get(Defaults::Which(impl->materialCode()));
}

KvString KvDbEntity::material() const {
  const KvDbMaterialPtr material = KvDbMaterial::cast(materialId().openObject());
  return material.isNull() ? KvString() : material->name();
}

KvResult KvDbEntity::setMaterial(const KvString& name, bool doSubents) {
  if (!database()) throw KvError(eNoDatabase);
  const KvDbObjectId id = KvDbDictionaryPtr(database()->getMaterialDictionaryId(true).safeOpenObject())->getAt(name);
  // setMaterial() would take the null id of an unknown name as ByLayer.
  if (id.isNull()) throw KvError(eInvalidName, name);
  return setMaterial(id, doSubents);
}

KvResult KvDbEntity::setMaterial(KvDbObjectId id, bool doSubents) {
  if (const KvResult refused = kvdbCheckReference(this, id, KvDbMaterial::desc()); refused != eOk) return refused;
  const KvDbAnnouncedParts parts(this, doSubents);
  writing<Impl>(this)->setMaterial(id, doSubents);
  return eOk;
}

static bool isVisualStyleType(KvDbEntity::VisualStyleType type) {
  return type >= KvDbEntity::kFullVisualStyle && type <= KvDbEntity::kEdgeVisualStyle;
}

KvDbObjectId KvDbEntity::visualStyleId(VisualStyleType type) const {
  const Impl* impl = reading<Impl>(this);
  // Reading with a wrong type throws, while setVisualStyle() returns eInvalidIndex for it.
  if (!isVisualStyleType(type)) throw KvError_InvalidIndex();
  return impl->visualStyleId(type);
}

KvResult KvDbEntity::setVisualStyle(KvDbObjectId id, VisualStyleType type, bool doSubents) {
  assertWriteEnabled(false, false);
  if (!isVisualStyleType(type)) return eInvalidIndex;
  if (const KvResult refused = kvdbCheckReference(this, id, KvDbVisualStyle::desc()); refused != eOk) return refused;
  const KvDbAnnouncedParts parts(this, doSubents);
  Impl* impl = writing<Impl>(this);
  impl->setVisualStyle(id, type);
  impl->applyToSubents(doSubents, [&](KvDbEntity* subent) { (void)subent->setVisualStyle(id, type, false); });
  return eOk;
}

// The bits are stored inverted: an entity with neither bit set both casts and receives shadows.
bool KvDbEntity::castShadows() const { return !(reading<Impl>(this)->m_entFlags & Impl::kNoCastShadows); }
bool KvDbEntity::receiveShadows() const { return !(reading<Impl>(this)->m_entFlags & Impl::kNoReceiveShadows); }
void KvDbEntity::setCastShadows(bool cast) {
  Impl::setBits(writing<Impl>(this)->m_entFlags, Impl::kNoCastShadows, cast ? 0 : Impl::kNoCastShadows);
}
void KvDbEntity::setReceiveShadows(bool receive) {
  Impl::setBits(writing<Impl>(this)->m_entFlags, Impl::kNoReceiveShadows, receive ? 0 : Impl::kNoReceiveShadows);
}

// --- visibility. Undo records only the flag, because applications hide and show whole drawings.

namespace {

// The numbers are written to undo records and select the branch in applyPartialUndo(), so both
// sides must keep to them.
enum UndoCode : KvInt16 { kUndoVisibility = 2, kUndoTempVisibility = 3, kUndoSubentities = 4 };

KvDb::Visibility visibilityOf(bool isInvisible) { return isInvisible ? KvDb::kInvisible : KvDb::kVisible; }

void recordVisibility(KvDbEntity* entity, UndoCode code, bool wasInvisible) {
  // The old state is written, so this must be called before the flag changes. If no record is
  // started, nothing is written.
  if (const KvPartialRecord undo = entity->beginUndoRecord(KvDbEntity::desc(), code)) undo->wrBool(wasInvisible);
}

} // namespace

KvDb::Visibility KvDbEntity::subVisibility() const {
  const Impl* impl = reading<Impl>(this);
  // Either flag hides the entity. The temporary one can be read alone with tempVisibility().
  return visibilityOf(impl->isInvisible() || impl->isTempInvisible());
}

KvResult KvDbEntity::subSetVisibility(KvDb::Visibility visibility, bool doSubents) {
  Impl* impl = implOf<Impl>(this);
  const KvDbAnnouncedParts parts(this, doSubents);
  // Hiding a visible entity records the code 2 and false; undoing it reads these and makes the
  // entity visible again.
  recordVisibility(this, kUndoVisibility, impl->isInvisible());
  impl->setInvisible(visibility == KvDb::kInvisible);
  impl->applyToSubents(doSubents,
                       [=](KvDbEntity* subent) { (void)subent->KvDbEntity::setVisibility(visibility, false); });
  return eOk;
}

KvDb::Visibility KvDbEntity::tempVisibility() const { return visibilityOf(reading<Impl>(this)->isTempInvisible()); }

void KvDbEntity::setTempVisibility(KvDb::Visibility visibility) {
  Impl* impl = implOf<Impl>(this);
  // Sub-entities are not changed here, unlike with setVisibility().
  recordVisibility(this, kUndoTempVisibility, impl->isTempInvisible());
  impl->setTempInvisible(visibility == KvDb::kInvisible);
}

// Does not call overrules, which were called for the original change. Owned entities have undo records of their own.
void KvDbEntity::applyPartialUndo(KvDbDwgFiler* filer, KvRxClass* cls) {
  // The class is compared before anything is read, so the base class finds the record at its
  // start.
  if (cls != desc()) return KvDbObject::applyPartialUndo(filer, cls);
  switch (filer->rdInt16()) {
  // The change goes through the usual function, which calls recordVisibility() again with the
  // state that the undo replaces.
  case kUndoVisibility: kvThrowIfFailed(KvDbEntity::subSetVisibility(visibilityOf(filer->rdBool()), false)); break;
  case kUndoTempVisibility: setTempVisibility(visibilityOf(filer->rdBool())); break;
  // The rest of this record belongs to the container, which reads it itself.
  case kUndoSubentities: implOf<Impl>(this)->entContainer()->replayListUndo(filer); break;
  // Continuing would read the rest of this undo record as another one.
  default: KV_FAIL(); throw KvError(eNotImplemented);
  }
}
