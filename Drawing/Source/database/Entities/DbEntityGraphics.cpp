// Entities and the graphics system: drawing properties, extents, highlighting and notifications.
#include "DbEntityExtensions.h"
#include "DbEntityImpl.h"
#include "DbSubentId.h"
#include "DbUtils.h"
#include "Gi/KvGiFastExtCalc.h"
#include "Gi/KvGiPathNode.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsCache.h"
#include <vector>

// --- drawing

KvUInt32 KvDbEntity::subSetAttributes(KvGiDrawableTraits* traits) const {
  // The flags are returned even if there are no traits to fill, so a caller can pass null just to
  // learn them.
  const KvUInt32 flags = KvDbObject::subSetAttributes(traits) | kDrawableIsAnEntity;
  if (KvGiSubEntityTraits* wanted = traits ? traits->entityTraits() : nullptr)
    reading<Impl>(this)->setTraits(this, *wanted);
  return visibility() == KvDb::kVisible ? flags : flags | kDrawableIsInvisible;
}

void KvDbEntityImpl::setTraits(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const {
  using Traits = KvGiSubEntityTraits;
  // The result tells which costly properties the receiver wants; material, shadows and plot style
  // are only looked up if their bits are set.
  const KvUInt32 wanted = traits.setupForEntity();
  traits.setLayer(layerId());
  traits.setTrueColor(m_entityColor);
  traits.setLineType(linetypeId());
  traits.setLineTypeScale(m_linetypeScale);
  if (xDataBytes()) setDgnLSModifiers(entity, traits);
  if (wanted & Traits::kWantsMaterialAndShadows) {
    traits.setMaterial(materialId());
    traits.setMapper(materialMapper());
    // The stored bits are translated one by one: a value of 2 gives only kDoesNotCast, and 3 gives
    // both flags.
    traits.setShadowFlags(Traits::ShadowFlags((m_entFlags & kNoCastShadows ? Traits::kDoesNotCast : 0) |
                                              (m_entFlags & kNoReceiveShadows ? Traits::kDoesNotReceive : 0)));
  }
  traits.setLineWeight(KvDbUtils::lineWeightByIndex(m_lineWeightIndex));
  traits.setThickness(thickness());
  traits.setTransparency(m_transparency);
  if (wanted & Traits::kWantsPlotStyle)
    traits.setPlotStyleName(plotStyleNameType(),
                            plotStyleNameType() == KvDb::kPlotStyleById ? plotStyleId() : KvDbObjectId());
  // A null style is not passed on, so the receiver keeps its own visual style.
  if (const KvDbObjectId style = visualStyleId(KvDbEntity::kFullVisualStyle); !style.isNull())
    traits.setVisualStyle(style);
}

void KvDbEntityImpl::setDgnLSModifiers(const KvDbEntity* entity, KvGiSubEntityTraits& traits) const {
  // Once a search has found no modifiers, the cached bit saves repeating it at each drawing.
  // Relaxed order is enough because the bit protects no other data; a thread that misses it merely
  // searches again.
  if (!hasXData(nullptr) || m_caches.load(std::memory_order_relaxed) & kHasNoDgnLSModifiers) return;
  const KvSmartPtr<KvDbDgnLSModifiersPE> modifiers = KvDbDgnLSModifiersPE::cast(entity);
  if (modifiers.isNull() || !modifiers->setModifiers(entity, &traits))
    m_caches.fetch_or(kHasNoDgnLSModifiers, std::memory_order_relaxed);
}

bool KvDbEntity::subWorldDraw(KvGiWorldDraw* draw) const {
  // Stored graphics, if the class supports them, take the place of drawing; this is the fallback
  // for classes without their own subWorldDraw.
  if (const auto stored = KvDbEntityWithGrDataPE::cast(this); !stored.isNull()) return stored->worldDraw(this, draw);
  if (draw->regenType() != kRegenForExplode) KV_FAIL_ONCE(); // otherwise it merely has no pieces
  return true;
}

// Measures the entity by drawing it into a calculator that only collects extents, so the result
// covers what the entity draws. If it draws nothing, the extents stay invalid and the result is
// eNoExtents.
KvResult KvDbEntity::subGetGeomExtents(KvGeExtents3d& extents) const {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database(), false);
  KvStaticRxObject<KvGiFastExtCalc> calculator;
  calculator.setContext(&context);
  calculator.draw(this);
  calculator.getExtents(extents);
  return extents.isValidExtents() ? eOk : eNoExtents;
}

// --- notifications

namespace {

KvGsModel* modelOf(const KvDbEntity* entity) { return entity->gsNode() ? entity->gsNode()->model() : nullptr; }

// One step of a path from an entity outwards to its owner. The nodes do not own each other, so the
// outer ones must live as long as the inner ones are used.
struct PathNode final : KvGiPathNode {
  PathNode(const KvGiPathNode* outer, KvDbStub* stub, const KvGiDrawable* drawable = nullptr)
      : parentNode(outer), id(stub), transient(drawable) {}
  const KvGiPathNode* parent() const override { return parentNode; }
  KvDbStub* persistentDrawableId() const override { return id; }
  const KvGiDrawable* transientDrawable() const override { return transient; }
  KvInt32 selectionMarker() const override { return marker; }

  const KvGiPathNode* parentNode;
  KvDbStub* id;
  const KvGiDrawable* transient;
  KvInt32 marker = 0;
};

void highlightPart(const KvDbEntity* entity, const KvDbFullSubentPath& part, KvGsModel& model, bool on) {
  const KvDbObjectIdArray& ids = part.objectIds();
  if (ids.isEmpty()) throw KvError(eInvalidInput);
  std::vector<PathNode> path;
  path.reserve(ids.size() + 1); // must not reallocate, because the nodes point to each other
  // The path starts with the owner of the outermost entity. For a line in a block reference, the
  // ids are {reference, line} and the path has three nodes: owner, reference, line.
  path.emplace_back(nullptr, ids[0].safeOpenObject()->ownerId());
  for (const KvDbObjectId& id : ids) path.emplace_back(&path.back(), id);
  KvArray<int> markers;
  (void)entity->getGsMarkersAtSubentPath(part, markers); // without markers, the whole entity
  if (markers.isEmpty()) markers.append(0);
  for (const int marker : std::as_const(markers)) {
    // Only the innermost node carries a marker, so the same path serves for all of them in turn.
    path.back().marker = marker;
    model.highlight(path.back(), on);
  }
}

} // namespace

void KvDbEntity::subHighlight(bool on, const KvDbFullSubentPath* part, bool) const {
  // Closing a new entity notifies the graphics system, which creates its node.
  if (!gsNode() && isWriteEnabled() && isDBRO()) {
    // This applies only to an entity that is open for write and has no node yet. It is opened
    // again afterwards, even if it is erased or on a locked layer.
    const_cast<KvDbEntity*>(this)->downgradeOpen();
    if (isDBRO()) Impl::openDespiteLock(objectId(), true);
  }
  // The model must be fetched after the step above, which may just have created the node.
  KvGsModel* const model = modelOf(this);
  if (!model) return;
  if (part) return highlightPart(this, *part, *model, on);
  const PathNode owner(nullptr, ownerId());
  // An entity that is not persistent is also passed as a pointer, since its id alone cannot
  // identify it.
  model->highlight(PathNode(&owner, id(), isPersistent() ? nullptr : this), on);
}

void KvDbEntity::recordGraphicsModified(bool isModified) {
  // Without a node there is no model to notify, but the flag is still set.
  if (KvGsModel* model = modelOf(this)) model->onModifiedGraphics(this, ownerId());
  m_pImpl->setModifiedGraphics(isModified);
}

KvResult kvdbEntUpd(KvDbObjectId id) {
  const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject());
  // Covers both an id that cannot be opened and an object of another kind.
  if (entity.isNull()) return eNotAnEntity;
  // An entity that is not displayed has no model; this counts as success.
  if (KvGsModel* model = modelOf(entity)) model->onModified(entity.get(), static_cast<KvDbStub*>(entity->ownerId()));
  return eOk;
}
