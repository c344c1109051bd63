// The extents of a block, the tight extents of a block reference, and those of the drawing.
#include "DbAttribute.h"
#include "DbBlockReferenceImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "NestedBlocks.h"
#include "Variables/SysVarValidator.h"
#include <unordered_map>

using Impl = KvDbBlockTableRecordImpl;

namespace {

// Opens each layer once.
class ExtentsLayerFilter {
public:
  // Masks with neither layer flag leave the filter with 0, and then no layer is opened at all.
  explicit ExtentsLayerFilter(int flags) : m_flags(flags) {}
  bool accepts(const KvDbEntity* entity) {
    if (!entity || m_flags == 0) return entity != nullptr;
    // The entry starts as true and is changed only by a layer that could be opened, so an entity
    // whose layer cannot be opened counts as shown.
    const auto [known, isNew] = m_isShown.try_emplace(entity->layerId(), true);
    // For a layer met before, the pointer stays null and the stored answer is returned as it is.
    if (const KvDbLayerTableRecordPtr layer =
            isNew ? KvDbLayerTableRecord::cast(entity->layerId().openObject()) : nullptr;
        !layer.isNull())
      known->second =
          !(m_flags & Impl::kWithoutFrozen && layer->isFrozen()) && !(m_flags & Impl::kWithoutOff && layer->isOff());
    return known->second;
  }

private:
  int m_flags;
  // The answers are kept only as long as the filter, which unite() creates anew for each pass, so
  // a layer frozen between two passes is noticed.
  std::unordered_map<KvDbStub*, bool> m_isShown;
};

// Returns what a block reference displays of an entity of its block: for an attribute definition its text if it is
// constant, otherwise nothing.
KvDbEntityPtr displayedByReference(const KvDbEntity* entity) {
  const KvDbAttributeDefinitionPtr definition = KvDbAttributeDefinition::cast(entity);
  if (definition.isNull()) return entity;
  if (!definition->isConstant()) return nullptr;
  const KvDbAttributePtr text = KV_CREATE_OF_MODULE(KvDbAttribute);
  // With the identity matrix the text stays in the coordinates of the block, like the other
  // entities. The callers apply their own transformation afterwards.
  text->setAttributeFromBlock(definition, KvGeMatrix3d());
  return text.get();
}

// Joins the boxes that the functor measures for the accepted entities and returns them relative to
// the origin of the block. Entities that fail or have no valid box are passed over, so one of them
// does not spoil the whole. With the origin (10,0,0), a box from (12,1,0) to (15,4,0) becomes
// (2,1,0) to (5,4,0).
template<class Measure> KvGeExtents3d unite(const KvDbBlockTableRecord* block, int flags, Measure measure) {
  // The other flags, such as kInReference, are masked out because the filter takes any value but 0
  // as a reason to open layers.
  ExtentsLayerFilter filter(flags & (Impl::kWithoutFrozen | Impl::kWithoutOff));
  KvGeExtents3d all;
  for (const KvDbEntityPtr entity : block->entities())
    if (KvGeExtents3d own; filter.accepts(entity) && measure(entity.get(), own) == eOk && own.isValidExtents())
      all.addExt(own);
  const KvGeVector3d origin = block->origin().asVector();
  // An invalid box is returned unshifted, so that the callers still recognise it as empty.
  return all.isValidExtents() ? KvGeExtents3d(all.minPoint() - origin, all.maxPoint() - origin) : all;
}

KvResult resultOf(const KvGeExtents3d& extents) { return extents.isValidExtents() ? eOk : eInvalidExtents; }

} // namespace

KvResult KvDbBlockTableRecordImpl::getGeomExtents(const KvDbBlockTableRecord* block, KvGeExtents3d& extents,
                                                  int flags) {
  KvBlockMeasuring measuring(block);
  if (measuring.mustStop()) return eInvalidExtents;
  // The assignment fills the caller's box, and the test on it gives the same result as the first
  // measurement, also for a block without extents.
  if (const KvGeExtents3d* known = measuring.known(flags)) return resultOf(extents = *known);
  // With kInReference an attribute definition counts by its constant text or not at all. Without
  // it, the definition itself is measured.
  extents = unite(block, flags, [flags](const KvDbEntity* entity, KvGeExtents3d& own) {
    if (!(flags & kInReference)) return entity->getGeomExtents(own);
    const KvDbEntityPtr displayed = displayedByReference(entity);
    return displayed.isNull() ? eInvalidExtents : displayed->getGeomExtents(own);
  });
  // The flags go with the box because they decide which entities are counted.
  measuring.remember(flags, extents);
  return resultOf(extents);
}

// Unlike getGeomExtents(), this neither looks up nor remembers a box: the result also depends on
// the transformation, and boxes are remembered by flags alone.
KvResult KvDbBlockTableRecordImpl::geomExtentsBestFit(const KvDbBlockTableRecord* block, KvGeExtents3d& extents,
                                                      int layerFlags, const KvGeMatrix3d& transform) {
  KvBlockMeasuring measuring(block);
  if (measuring.mustStop()) return eInvalidExtents;
  extents = unite(block, layerFlags, [&](const KvDbEntity* entity, KvGeExtents3d& own) {
    return implOf<KvDbEntityImpl>(entity)->bestFitExtents(entity, own, transform);
  });
  return resultOf(extents);
}

// Measures a transformed copy, since transforming the box would make it too large. A line from
// (0,0) to (10,10) turned by 45 degrees has a box of width 0, but its turned square box is about
// 14.14 wide.
KvResult KvDbEntityImpl::bestFitExtents(const KvDbEntity* entity, KvGeExtents3d& extents, const KvGeMatrix3d& transform,
                                        bool) const {
  if (transform.isEqualTo(KvGeMatrix3d::kIdentity)) return entity->getGeomExtents(extents);
  KvDbEntityPtr copy;
  // The error is passed on unchanged, because addBestFit() tells a failed transformation from an
  // empty entity by it.
  const KvResult result = entity->getTransformedCopy(transform, copy);
  return result == eOk ? copy->getGeomExtents(extents) : result;
}

// If the entity cannot be transformed by the matrix, its box is transformed instead.
static void addBestFit(KvGeExtents3d& all, const KvDbEntity* listed, const KvGeMatrix3d& transform,
                       bool withAttributes) {
  const KvDbEntityPtr entity = listed ? displayedByReference(listed) : nullptr;
  if (entity.isNull()) return;
  KvGeExtents3d own;
  const KvResult result = implOf<KvDbEntityImpl>(entity)->bestFitExtents(entity, own, transform, withAttributes);
  if (result == eOk) return static_cast<void>(all.addExt(own));
  // An entity without extents adds nothing. Any other error leads to the looser box, provided that
  // the untransformed entity can be measured.
  if (result == eInvalidExtents || entity->getGeomExtents(own) != eOk) return;
  own.transformBy(transform);
  all.addExt(own);
}

// Constant attributes are left out because addBestFit() already takes their text from the
// definitions in the block. They would be measured twice otherwise.
std::vector<KvDbAttributePtr> KvDbBlockReferenceImpl::measuredAttributes() const {
  std::vector<KvDbAttributePtr> measured;
  if (!hasAttributes()) return measured;
  for (const KvDbObjectIteratorPtr it = newIterator(); !it->done(); it->step())
    if (const KvDbAttributePtr attribute = KvDbAttribute::cast(it->entity());
        !attribute.isNull() && !attribute->isConstant())
      measured.push_back(attribute);
  return measured;
}

// Measures the contents of the block entity by entity instead of transforming one box for the
// whole. A nested reference comes back here through addBestFit(), with the matrices of all outer
// levels combined in its transformation.
KvResult KvDbBlockReferenceImpl::bestFitExtents(const KvDbEntity* reference, KvGeExtents3d& extents,
                                                const KvGeMatrix3d& transform, bool withAttributes) const {
  const KvDbBlockTableRecordPtr block = getBlock();
  if (block.isNull()) return eInvalidExtents;
  KvGeExtents3d all;
  // If the contents are not to be entered, the last branch transforms the reference's own box,
  // which may be looser.
  if (!kvdbShowsPlaceholder(block) && KvBlockMeasuring::mayEnter(this)) {
    const KvBlockMeasuring measuring(block);
    if (measuring.mustStop()) return eInvalidExtents;
    const KvBlockPlacement shown = displayedPlacement(block);
    const KvGeMatrix3d first = blockTransform(shown, block->origin());
    const KvGeMatrix3d attributesMoved = attributeTransform(shown, block->origin());
    const auto attributes = withAttributes ? measuredAttributes() : std::vector<KvDbAttributePtr>();
    // Cells differ only by a translation, so the outermost ones already span the box of the whole
    // array.
    forEachCell(kCornerCells, [&](const KvGeVector3d& offset) {
      // The rightmost matrix acts first: block to first cell, then the offset, then the outer
      // transformation. With an outer scale of 2, an offset of (5,0,0) moves the cell by 10.
      const KvGeMatrix3d toCell = transform * KvGeMatrix3d::translation(offset);
      for (const KvDbEntityPtr entity : block->entities()) addBestFit(all, entity, toCell * first, withAttributes);
      for (const KvDbAttributePtr& attribute : attributes) addBestFit(all, attribute, toCell * attributesMoved, true);
      return true;
    });
  } else if (reference->getGeomExtents(all) == eOk) {
    all.transformBy(transform);
  }
  // The caller's box is left untouched if nothing could be measured.
  if (all.isValidExtents()) extents = all;
  return resultOf(all);
}

// Flags of 0 count entities on frozen and switched off layers too, and measure attribute
// definitions as such.
KvResult KvDbBlockTableRecord::getGeomExtents(KvGeExtents3d& extents) const {
  return Impl::getGeomExtents(this, extents, 0);
}

KvResult KvDbBlockTableRecord::geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const {
  return Impl::geomExtentsBestFit(this, extents, 0, transform);
}

void KvDbDatabase::updateExt(bool exact) {
  const KvDbDatabasePtr kept(this); // entities of the application may release it
  KvGeExtents3d extents;
  const auto measure = [&](const KvDbObjectId& id) {
    const KvDbBlockTableRecordPtr space = id.safeOpenObject();
    // Entities on layers that are switched off still count; only frozen layers are left out.
    constexpr int kLayers = KvDbBlockTableRecordImpl::kWithoutFrozen;
    return exact ? KvDbBlockTableRecordImpl::geomExtentsBestFit(space, extents, kLayers, KvGeMatrix3d())
                 : KvDbBlockTableRecordImpl::getGeomExtents(space, extents, kLayers);
  };
  // The variables are set only after success, so an empty space keeps its former values.
  if (measure(getModelSpaceId()) == eOk) {
    setEXTMIN(kvdbFiniteOr0(extents.minPoint()));
    setEXTMAX(kvdbFiniteOr0(extents.maxPoint()));
  }
  if (measure(getPaperSpaceId()) == eOk) {
    setPEXTMIN(kvdbFiniteOr0(extents.minPoint()));
    setPEXTMAX(kvdbFiniteOr0(extents.maxPoint()));
  }
}
