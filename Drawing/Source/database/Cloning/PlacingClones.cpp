// Placing transformed copies of entities in a block, for inserting and for exploding block references.
#include "Blocks/DbBlockReferenceImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "CloneEvents.h"
#include "CloneSteps.h"
#include "DbBlockTable.h"
#include "DbDwgClassMap.h"
#include "DbDynamicBlockPE.h"
#include "DbIdMappingImpl.h"
#include "DbSpatialFilter.h"
#include "Host/ApplicationEvents.h"
#include "ResBuf.h"
#include "XRef/XrefSteps.h"
#include <span>
#include <unordered_set>

namespace {

class ClonePlacer {
public:
  ClonePlacer(KvDbBlockTableRecord* target, const KvGeMatrix3d& transform, const KvGeVector3d* normal,
              KvDbObjectIdArray* placed)
      : m_pTarget(target), m_transform(transform), m_pNormal(normal), m_pPlaced(placed),
        m_keepsShapes(transform.isUniScaledOrtho()), m_mirrors(transform.det() <= 0) {}

  void place(KvDbEntity* copy) {
    if (const KvDbEntityPtr moved = transformOrCopy(copy); !moved.isNull()) return placeAs(copy, {&moved, 1});
    const std::vector<KvDbEntityPtr> forms = transformedReplacements(copy);
    forms.empty() ? placeInAnonymousBlock(copy) : placeAs(copy, forms);
  }

  // References to anonymous blocks, and most pieces, are newer than the copies, so a draw order table would put them on
  // top.
  void keepDrawOrder() const { kvdbOrderNewEntities(m_pTarget, m_inOrder); }

  bool hasPlaced() const { return m_hasPlaced; }

private:
  void placeAs(KvDbEntity* copy, std::span<const KvDbEntityPtr> moved) {
    m_hasPlaced = true;
    m_pAnonymousBlock.release(); // what follows is drawn on top of this
    if (moved.front().get() != copy) giveIdTo(moved.front(), copy);
    for (const KvDbEntityPtr& entity : moved) append(entity);
  }

  void append(KvDbEntity* entity) {
    const KvDbObjectId id = m_pTarget->appendKvDbEntity(entity);
    m_inOrder.append(id);
    if (m_pPlaced) m_pPlaced->append(id);
  }

  // Returns the entity itself or a transformed copy, or null if it cannot be transformed. Only block references can be
  // mirrored in place.
  KvDbEntityPtr transformOrCopy(KvDbEntity* entity) const {
    constexpr KvUInt16 kGridClass = 8;
    const bool isReference =
        entity->isA() == KvDbBlockReference::desc() || entity->isA() == kvDbDwgClassMap().getDesc(kGridClass);
    if (m_keepsShapes && (!m_mirrors || isReference)) return entity->transformBy(m_transform) == eOk ? entity : nullptr;
    KvDbEntityPtr moved;
    return entity->getTransformedCopy(m_transform, moved) == eOk ? moved : nullptr;
  }

  std::vector<KvDbEntityPtr> transformedReplacements(KvDbEntity* copy) const {
    if (const KvDbBlockReferencePtr nested = KvDbBlockReference::cast(copy); !nested.isNull()) {
      if (m_pNormal && !m_pNormal->isParallelTo(nested->normal())) return {};
      KvDbBlockReferenceImpl* const impl = implOf<KvDbBlockReferenceImpl>(nested);
      KvDbEntityPtr moved;
      if (impl->getTransformedCopy(nested, m_transform, moved) == eOk) return {moved};
      // Its pieces would lack the values of the attributes, and show what the clip hides.
      if (impl->hasAttributes() || !KvDbSpatialFilter::getFilter(nested).isNull()) return {};
    }
    return movedPieces(copy);
  }

  std::vector<KvDbEntityPtr> movedPieces(const KvDbEntity* copy) const { // none if one of them cannot be transformed
    KvArray<KvRxObjectPtr> pieces;
    if (copy->explode(pieces) != eOk) return {};
    const KvResBufPtr data = copy->xData();
    std::vector<KvDbEntityPtr> moved;
    for (const KvDbEntityPtr piece : pieces) {
      if (piece.isNull()) continue; // from a class of the application
      if (moved.emplace_back(transformOrCopy(piece)).isNull()) return {};
      if (!data.isNull()) moved.back()->setXData(data);
      if (copy->visibility() == KvDb::kInvisible) kvThrowIfFailed(moved.back()->setVisibility(KvDb::kInvisible));
    }
    return moved;
  }

  // Other copies may refer to the id. The successor has vertices and attributes of its own.
  static void giveIdTo(KvDbEntity* successor, KvDbEntity* copy) {
    KvDbObjectIdArray parts = kvdbOwnedIds(copy);
    parts.remove(copy->extensionDictionary());
    copy->handOverTo(successor, false, true);
    for (const KvDbObjectId& part : parts) kvdbDiscardCopy(part);
  }

  void placeInAnonymousBlock(KvDbEntity* copy) {
    if (m_pAnonymousBlock.isNull()) {
      m_pAnonymousBlock = KvDbBlockTableRecord::createObject();
      m_pAnonymousBlock->setName(L"*E");
      const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
      reference->setBlockTableRecord(
          KvDbBlockTablePtr(m_pTarget->database()->getBlockTableId().safeOpenObject(KvDb::kForWrite))
              ->add(m_pAnonymousBlock));
      if (reference->setBlockTransform(m_transform) != eOk) throw KvError(eCannotExplode);
      append(reference);
    }
    if (copy->ownerId() != m_pTarget->objectId())
      m_pAnonymousBlock->appendKvDbEntity(copy);
    else
      kvThrowIfFailed(m_pAnonymousBlock->assumeOwnershipOf({copy->objectId()}));
  }

  KvDbBlockTableRecord* const m_pTarget;
  const KvGeMatrix3d m_transform;
  const KvGeVector3d* const m_pNormal;
  KvDbObjectIdArray* const m_pPlaced; // null if the caller does not need the ids
  const bool m_keepsShapes, m_mirrors;
  KvDbBlockTableRecordPtr m_pAnonymousBlock; // for consecutive copies that cannot be transformed
  KvDbObjectIdArray m_inOrder;
  bool m_hasPlaced = false;
};

// A dynamic block reference may show only some of the entities.
KvDbObjectIdArray entitiesShownBy(const KvDbBlockReference* reference, const KvDbBlockTableRecord* block, bool sorted) {
  const KvSmartPtr<KvDbDynamicBlockReferencePE> dynamic = KvDbDynamicBlockReferencePE::cast(reference);
  KvDbObjectIdArray visible, ids;
  const bool showsAll = dynamic.isNull() || dynamic->getVisibleEntities(reference, visible) != eOk;
  const std::unordered_set<KvDbStub*> isVisible(visible.begin(), visible.end());
  for (const KvDbObjectId& id : block->ids(true, true, sorted))
    if (showsAll || isVisible.contains(id)) ids.append(id);
  return ids;
}

// Returns the ids of the entities that were added to the target.
KvDbObjectIdArray explodeInto(KvDbBlockTableRecord* target, const KvGeMatrix3d& transform, const KvGeVector3d& normal,
                              const KvDbObjectIdArray& entities, KvDbIdMapping& idMap) {
  kvdbAssignStandardIds(idMap);
  kvdbCloneInOrder(idMap, [&] {
    const bool isWithin = idMap.origDb() == idMap.destDb();
    for (const KvDbObjectId& id : entities)
      isWithin ? id.safeOpenObject()->deepClone(idMap, target) : id.safeOpenObject()->wblockClone(idMap, target);
  });
  const KvDbObjectIdArray copies = kvdbDetachCopiesFromOwner(idMap, entities);
  kvdbAnnounceAndTranslate(idMap);
  kvdbUpdateClonedBlocksDrawOrder(idMap);
  if (transform.isEqualTo(KvGeMatrix3d(), KvGeContext::gZeroTol)) {
    for (const KvDbObjectId& id : copies) target->appendKvDbEntity(KvDbEntityImpl::openDespiteLock(id));
    return copies;
  }
  KvDbObjectIdArray placed;
  if (!placeTransformedClones(copies, target, transform, &placed, &normal)) throw KvError(eCannotExplode);
  kvdbTransformAssocNetCloneCtx(idMap.destDb(), transform);
  return placed;
}

} // namespace

bool placeTransformedClones(const KvDbObjectIdArray& copies, KvDbBlockTableRecord* target,
                            const KvGeMatrix3d& transform, KvDbObjectIdArray* placed, const KvGeVector3d* normal) {
  ClonePlacer placer(target, transform, normal, placed);
  for (const KvDbObjectId& id : copies)
    if (!id.isErased()) placer.place(KvDbEntityImpl::openDespiteLock(id));
  placer.keepDrawOrder();
  return placer.hasPlaced();
}

// Explodes one cell of a multiple insert, or the only one of another reference. `offset` is its distance from the
// first.
static KvResult explodeCell(const KvDbBlockReference* reference, const KvGeVector3d& offset,
                            KvDbBlockTableRecord* target, KvDbObjectIdArray* ids) {
  const KvDbBlockTableRecordPtr block = reference->blockTableRecord().safeOpenObject();
  const KvDbDatabasePtr source(implOf<KvDbBlockTableRecordImpl>(block)->isXref() ? block->xrefDatabase()
                                                                                 : block->database());
  if (source.isNull()) throw KvError(eNoDatabase);
  const KvDbDatabasePtr destination(target->database());
  const KvDbObjectIdArray entities = entitiesShownBy(reference, block, destination->getDRAWORDERCTL() > 1);
  const KvGeMatrix3d transform = KvGeMatrix3d::translation(offset) * reference->blockTransform();

  const KvDbIdMappingPtr idMap = KvDbIdMappingImpl::createObject(source, destination, KvDb::kDcExplode);
  kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_beginDeepClone(destination, *idMap); });
  KvDbAtomicChange transaction(destination);
  KvDbObjectIdArray placed;
  const auto explode = [&] { placed = explodeInto(target, transform, reference->normal(), entities, *idMap); };
  try {
    transaction.attempt([&] { kvdbWithOwnXrefSymbols(source, destination, explode); }, kvdbNotifyCloneAborted(*idMap));
  } catch (const KvError& error) {
    return error.code();
  }
  transaction.end(kvdbNotifyCloneEnded(*idMap), kvdbNotifyCloneAborted(*idMap));
  if (ids) ids->append(placed);
  return eOk;
}

KvResult KvDbBlockReference::explodeToBlock(KvDbBlockTableRecord* target, KvDbObjectIdArray* ids) {
  if (!target) throw KvError(eNullObject);
  if (!KvDbBlockTableRecordPtr(blockTableRecord().safeOpenObject())->explodable()) return eCannotExplode;
  if (!target->isDBRO()) throw KvError(eInvalidInput);
  const Impl* impl = reading<Impl>(this);
  const KvInt64 numCells = KvInt64{impl->grid().rows} * impl->grid().columns;
  if (numCells == 1) return explodeCell(this, {}, target, ids);
  if (numCells > Impl::kMostExplodedCells) return eCannotExplode;

  // Each cell is a copy operation of its own. This transaction contains them all, so that a failure leaves none.
  KvDbAtomicChange transaction(target->database());
  KvDbObjectIdArray placed;
  try {
    transaction.attempt([&] {
      impl->forEachCell(Impl::kAllCells, [&](const KvGeVector3d& offset) {
        kvThrowIfFailed(explodeCell(this, offset, target, ids ? &placed : nullptr));
        return true;
      });
    });
  } catch (const KvError& error) {
    return error.code();
  }
  transaction.end();
  if (ids) ids->append(placed);
  return eOk;
}

KvResult KvDbBlockReference::explodeToOwnerSpace() const {
  if (!isDBRO()) return eNotInDatabase;
  if (!scaleFactors().isProportional()) return eNotImplemented;
  const KvDbBlockTableRecordPtr space = KvDbBlockTableRecord::cast(ownerId().openObject(KvDb::kForWrite));
  return space.isNull() ? eInvalidOwner : const_cast<KvDbBlockReference*>(this)->explodeToBlock(space);
}
