// Drawing blocks and block references, their extents, and selection of entities in them.
#include "DbAttribute.h"
#include "DbBlockReferenceImpl.h"
#include "Annotation/ShownSpace.h"
#include "Entities/EntityChecks.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbIndexFilterManager.h"
#include "DbSubentId.h"
#include "Ge/KvGeExtents3d.h"
#include "Gi/KvGiContext.h"
#include "Gi/KvGiPathNode.h"
#include "Gi/KvGiViewportDraw.h"
#include "Gi/KvGiWorldDraw.h"
#include "Indexes/DbSpatialFilterImpl.h"
#include "NestedBlocks.h"
#include "XRefMan.h"
#include <optional>

// --- a block

namespace {

// The path belongs to `draw`, so several threads may draw the same block at once.
bool isOnDrawingPath(const KvDbBlockTableRecord* block, const KvGiPathNode* current) {
  // Begins with the parent, because the current node stands for the block that is being drawn and
  // would match at once. A block without an id can only be recognized by its address.
  for (const KvGiPathNode* node = current ? current->parent() : nullptr; node; node = node->parent())
    if (block->id() ? node->persistentDrawableId() == block->id() : node->transientDrawable() == block) return true;
  return false;
}

// Returns false for an entity that is not in memory yet and should be skipped.
bool readyForDrawing(const KvDbObjectId& entity, const KvDbStub* block, KvUInt32 absent) {
  if (entity.isNull()) return false;
  // The block's mark that no mutex is needed is passed on to its entities. A redirected id leads
  // to another stub, and that one has to carry the mark.
  if (block->flags(kNoMutex)) {
    KvDbObjectId reached = entity;
    reached.convertToRedirectedId();
    reached->setFlags(kNoMutex, kNoMutex);
  }
  return !entity->flags(absent);
}

// For an xref that is drawn by itself. A reference to an xref that is not loaded draws a placeholder instead. No file
// is loaded while several threads use the drawing, because this changes its tables.
void loadFileOnce(const KvDbBlockTableRecord* block) {
  using Impl = KvDbBlockTableRecordImpl;
  const Impl* impl = reading<Impl>(block);
  // The three states keep a file that is unloaded, missing or broken from being tried again at
  // each draw.
  if (impl->isXref() && !block->xrefDatabase() &&
      !impl->hasState(Impl::kXrefUnloaded | Impl::kXrefLoadFailed | Impl::kXrefFileNotFound) && block->database() &&
      !block->database()->isMultiThreadedMode())
    (void)KvDbXRefMan::load(const_cast<KvDbBlockTableRecord*>(block)); // the placeholder shows a failure
}

} // namespace

KvUInt32 KvDbBlockTableRecord::subSetAttributes(KvGiDrawableTraits* traits) const {
  return KvDbSymbolTableRecord::subSetAttributes(traits) | kDrawableIsCompoundObject;
}

// Draws the entities of the block one by one, in its own coordinates; the caller has pushed the
// transform. If the block is already on the drawing path, it contains itself, and returning true
// without drawing ends the recursion.
bool KvDbBlockTableRecord::subWorldDraw(KvGiWorldDraw* draw) const {
  assertReadEnabled();
  if (isOnDrawingPath(this, draw->currentGiPath())) return true;
  // Lives until the end of the function, so it also covers the nested references drawn in the
  // loop. An ordinary draw leaves it empty.
  std::optional<KvBlockMeasuring> measuring;
  if (draw->isMeasuring() || KvBlockMeasuring::isGoing()) measuring.emplace(nullptr);
  if (!draw->isMeasuring()) loadFileOnce(this);
  // Draw order costs a sort. It is left out for exploding and for blocks outside a database,
  // unless the context insists on it.
  const bool sorted = (database() && draw->regenType() != kRegenForExplode) || draw->context()->forceSortents();
  const KvDbHostAppServices* host = database() ? database()->appServices() : nullptr;
  // Entities still being loaded are skipped in any case, those left on disk only in partial
  // viewing mode.
  const KvUInt32 absent = kObjectLoading | (host && host->getPartialViewingMode() ? KvUInt32(kObjectLeftOnDisk) : 0u);
  const KvDbStub* const own = id();
  for (const KvDbObjectIteratorPtr it = newIterator(true, true, sorted); !it->done() && !draw->regenAbort();
       it->step()) {
    // Looks only at the id, so a skipped entity is not opened. In a block without an id this test
    // does not apply.
    if (own && !readyForDrawing(it->objectId(), own, absent)) continue;
    const KvDbEntityPtr entity = it->entity();
    // Attribute definitions are left out only if the block is not in a database.
    if (own || KvDbAttributeDefinition::cast(entity).isNull()) draw->geometry().draw(entity);
  }
  return true;
}

// --- a reference

bool kvdbShowsPlaceholder(const KvDbBlockTableRecord* block) { return block->xrefStatus() >= KvDb::kXrfFileNotFound; }

KvUInt32 KvDbBlockReference::subSetAttributes(KvGiDrawableTraits* traits) const {
  const KvUInt32 flags = KvDbEntity::subSetAttributes(traits) | kDrawableUsesNesting;
  const KvDbBlockTableRecordPtr block = reading<Impl>(this)->getBlock();
  // Without a block, or with an erased one, neither of the two other flags is set.
  if (block.isNull()) return flags;
  return flags | (block->isFromExternalReference() ? KvUInt32(kDrawableIsExternal) : 0u) |
         (implOf<Impl>(this)->hasAttributes() ? KvUInt32(kDrawableHasAttributes) : 0u);
}

namespace {

// Entities of an xref that is not loaded are not clipped.
bool isClippable(const KvDbBlockTableRecord* block) {
  return block->xrefStatus() == KvDb::kXrfNotAnXref || block->xrefStatus() == KvDb::kXrfResolved;
}

void drawPlacedBlock(const KvDbBlockTableRecord* block, const KvGeMatrix3d& transform, KvGiCommonDraw* draw) {
  KvGiGeometry& geometry = draw->rawGeometry();
  // The guard removes the transform at each of the returns below.
  const KvGiModelTransformGuard placed(geometry, transform);
  if (!kvdbShowsPlaceholder(block)) return geometry.draw(block);
  // Neither an exploded reference nor saved graphics should contain the placeholder.
  if (draw->regenType() == kRegenForExplode || draw->regenType() == kRegenForSavedGraphics) return;
  const KvDbEntityPtr first = block->newIterator()->entity();
  // Skips block references: the block is not on the drawing path, so they could recurse endlessly.
  if (KvDbBlockReference::cast(first).isNull()) geometry.draw(first);
}

// While one lives, what is drawn can only be selected.
class SelectionGeometry {
public:
  // The former state is kept, so that a nested use does not switch the mode off too early.
  explicit SelectionGeometry(KvGiSubEntityTraits& traits) : m_traits(traits), m_wasOn(traits.selectionGeom()) {
    traits.setSelectionGeom(true);
  }
  ~SelectionGeometry() { m_traits.setSelectionGeom(m_wasOn); }
  SelectionGeometry(const SelectionGeometry&) = delete;
  SelectionGeometry& operator=(const SelectionGeometry&) = delete;

private:
  KvGiSubEntityTraits& m_traits;
  const bool m_wasOn;
};

} // namespace

// An inverted clip is passed with its own outline, not with the ring that files contain: the ring can only be
// determined by drawing the whole reference.
bool KvDbBlockReferenceImpl::applyClipBoundary(KvGiCommonDraw* draw, bool drawsFrame) const {
  KvDbObjectPtr original;
  // A piece or copy that has not yet joined the database has no dictionary of its own. The owner
  // of the nested one is the original reference, whose clip is used; it is opened even if it has
  // been erased.
  if (!m_nestedXDict.isNull()) original = m_nestedXDict->ownerId().openObject(KvDb::kForRead, true);
  const KvDbSpatialFilterPtr filter = KvDbSpatialFilter::getFilter(original.isNull() ? getObject() : original.get());
  if (filter.isNull()) return false;
  const auto* impl = implOf<KvDbSpatialFilterImpl>(filter);
  // False tells the caller that nothing was pushed and nothing must be popped. Fewer than two
  // points do not even give the corners of a rectangle.
  if (!impl->m_isEnabled || impl->m_clip.points.size() < 2) return false;
  KvGiClipBoundary clip = impl->clipForDrawing(draw->context()->isPlotGeneration());
  KvGiInvertedClipBoundary inverted;
  inverted.points = clip.points;

  std::optional<SelectionGeometry> hidden;
  // The old value tells whether the frame is visible, the new one whether this call draws it at
  // all. A frame that is invisible but wanted is drawn for selection only; with drawsFrame false,
  // it is not drawn at all. The mode must last until the push below, which draws the frame.
  if (!std::exchange(clip.drawBoundary, drawsFrame) && drawsFrame) hidden.emplace(draw->subEntityTraits());
  draw->rawGeometry().pushClipBoundary(&clip, impl->m_isInverted ? &inverted : nullptr);
  return true;
}

namespace {

class ClipGuard {
public:
  ClipGuard(const KvDbBlockReferenceImpl* reference, KvGiCommonDraw* draw, const KvGeMatrix3d& inBlock, bool drawsFrame)
      : m_geometry(draw->rawGeometry()) {
    // The transform is needed only while the clip is pushed, and ends with the constructor. The
    // clip stays until the destructor, so attributes can be drawn under it without the transform
    // of the block.
    const KvGiModelTransformGuard placed(m_geometry, inBlock);
    m_isClipped = reference->applyClipBoundary(draw, drawsFrame);
  }
  ~ClipGuard() {
    // An unmatched pop would remove the clip of an enclosing reference.
    if (m_isClipped) m_geometry.popClipBoundary();
  }
  ClipGuard(const ClipGuard&) = delete;
  ClipGuard& operator=(const ClipGuard&) = delete;

private:
  KvGiGeometry& m_geometry;
  bool m_isClipped;
};

} // namespace

// Attributes are drawn within the reference, which they find on the drawing path. They are clipped like the block.
void KvDbBlockReferenceImpl::draw(const KvDbBlockReference* reference, KvGiCommonDraw* draw,
                                  KvGiWorldGeometry* world) const {
  const KvDbBlockTableRecordPtr block = getBlock();
  // A world draw uses the placement common to all views. A viewport draw may find its own, or none
  // if the reference is not displayed there.
  const std::optional<KvBlockPlacement> shown = block.isNull() ? std::nullopt
                                                : world        ? displayedPlacement(block)
                                                               : placementIn(draw, reference, block);
  if (!shown) return;
  // The outermost cells determine the extents of the whole grid. For 5 columns and 3 rows,
  // measuring visits columns 0 and 4 in rows 0 and 2: 4 cells instead of 15.
  const Cells cells = draw->isMeasuring() ? kCornerCells : kAllCells;
  const KvGeMatrix3d first = blockTransform(*shown, block->origin());
  // Cells differ only in their translation, so the first transform is computed once and then
  // shifted.
  const auto placedAt = [&](const KvGeVector3d& offset) {
    KvGeMatrix3d placed = KvGeMatrix3d(first).setTranslation(first.translation() + offset);
    placed.validateZero(1e-20);
    return placed;
  };
  const auto clipAt = [&](const KvGeMatrix3d& placed, bool drawsFrame) {
    // Built in place, because the guard can be neither copied nor moved.
    return std::make_optional<ClipGuard>(this, draw, placed, drawsFrame);
  };
  const bool isClipped = (hasRefs() || !m_nestedXDict.isNull()) && isClippable(block);
  // The clip is pushed anew for each cell, since it moves with the block, and the guard pops it
  // before the next one.
  forEachCell(cells, shown->rotation, [&](const KvGeVector3d& offset) {
    const KvGeMatrix3d placed = placedAt(offset);
    const auto clip = isClipped ? clipAt(placed, true) : std::nullopt;
    drawPlacedBlock(block, placed, draw);
    return !draw->regenAbort();
  });
  if (draw->regenType() == kRegenForExplode || !hasAttributes()) return;
  // Has to come after the last cell of the block and before the first attribute, as it separates
  // the two.
  if (world) world->startAttributesSegment();
  // The attributes are stored once, for the first cell. This takes them to where they are
  // displayed, and the offset of the cell is applied after it.
  const KvGeMatrix3d inFirst = attributeTransform(*shown, block->origin());
  forEachCell(cells, shown->rotation, [&](const KvGeVector3d& offset) {
    // The same clip as in the first pass, but without its frame, which has been drawn already.
    const auto clip = isClipped ? clipAt(placedAt(offset), false) : std::nullopt;
    const KvGiModelTransformGuard inCell(draw->rawGeometry(), KvGeMatrix3d::translation(offset) * inFirst);
    // Iterates over the reference's own attributes, not over the entities of the block.
    for (const KvDbObjectIteratorPtr it = newIterator(); !it->done() && !draw->regenAbort(); it->step())
      draw->rawGeometry().draw(KvDbAttribute::cast(it->entity()));
    return !draw->regenAbort();
  });
}

// Draws the box of the reference if a selection or a measurement has entered too many nested references or cells.
static bool drawsOnlyBox(const KvDbBlockReference* reference, const KvDbBlockReferenceImpl* impl,
                         const KvDbBlockTableRecord* block, KvGiCommonDraw* draw, KvGiWorldGeometry* world) {
  const KvBlockGrid grid = impl->grid();
  // Converted before the multiplication, because the product can exceed an int: 100000 rows and
  // columns give 10000000000 cells. A measurement counts the grid as one.
  const size_t cells = draw->isMeasuring() ? 1 : size_t(grid.rows) * size_t(grid.columns);
  if (!block || kvdbShowsPlaceholder(block) || KvBlockMeasuring::mayEnter(impl, cells)) return false;
  KvGeExtents3d box;
  // True without a box means that nothing is drawn: the callers then skip the normal drawing as
  // well.
  if (reference->KvDbBlockReference::getGeomExtents(box) != eOk) return true;
  const KvGePoint3d ends[] = {box.minPoint(), box.maxPoint()};
  if (world) world->setExtents(ends);
  // A measurement needs only the extents, not the faces.
  if (draw->isMeasuring()) return true;
  // The bits of a corner number choose between minimum and maximum: bit 0 for x, bit 1 for y, bit
  // 2 for z. Corner 5 has the maximum x, minimum y and maximum z. The order 0, 1, 3, 2 follows the
  // outline; 0, 1, 2, 3 would cross it.
  constexpr int kFaces[][4] = {{0, 1, 3, 2}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 3, 7, 5}};
  for (const auto& face : kFaces) {
    KvGePoint3d corners[4];
    for (int i = 0; i < 4; ++i) corners[i] = {ends[face[i] & 1].x, ends[face[i] >> 1 & 1].y, ends[face[i] >> 2].z};
    draw->rawGeometry().polygon(4, corners);
  }
  return true;
}

bool KvDbBlockReference::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  const KvDbBlockTableRecordPtr block = impl->getBlock();
  // False makes the draw call subViewportDraw for each view, where the placement can differ.
  if (!kvdbIsForAllViews(draw) && !block.isNull() && impl->dependsOnView(block))
    return false; // draws itself in each view
  if (!drawsOnlyBox(this, impl, block, draw, &draw->geometry())) impl->draw(this, draw, &draw->geometry());
  return true;
}

void KvDbBlockReference::subViewportDraw(KvGiViewportDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  // The null stands for the missing world geometry, and makes draw() look up the placement for
  // this viewport.
  if (!drawsOnlyBox(this, impl, impl->getBlock(), draw, nullptr)) impl->draw(this, draw, nullptr);
}

// --- extents

KvResult KvDbBlockReference::subGetGeomExtents(KvGeExtents3d& extents) const {
  // Measures one cell, block and attributes together, and then extends the result over the grid.
  // Without a block, only the attributes count, and they stay where they are stored.
  const Impl* impl = reading<Impl>(this);
  const KvDbBlockTableRecordPtr block = impl->getBlock();
  const KvBlockPlacement shown = impl->displayedPlacement(block);
  KvGeExtents3d cell, all;
  KvGeMatrix3d attributesMoved;
  if (!block.isNull()) {
    // The block's own extents would not match the placeholder, so the base class measures what is
    // drawn.
    if (kvdbShowsPlaceholder(block)) return KvDbEntity::subGetGeomExtents(extents);
    // The extents of a block are relative to its base point.
    if (KvDbBlockTableRecordImpl::getGeomExtents(block, cell, KvDbBlockTableRecordImpl::kInReference) == eOk)
      cell.transformBy(impl->blockTransform(shown, KvGePoint3d::kOrigin));
    attributesMoved = impl->attributeTransform(shown, block->origin());
  }
  for (const KvDbAttributePtr& attribute : impl->measuredAttributes())
    if (KvGeExtents3d own; kvdbEntityImplOf(attribute)->bestFitExtents(attribute, own, attributesMoved) == eOk)
      cell.addExt(own);
  // An empty block without measurable attributes ends here, and the caller's extents stay
  // untouched.
  if (!cell.isValidExtents()) return eInvalidExtents;
  // Shifted boxes at the corners enclose all cells between them. With 3 unrotated columns at a
  // spacing of 10, a cell from x = 0 to 4 adds 0 to 4 and 20 to 24, which gives 0 to 24.
  impl->forEachCell(Impl::kCornerCells, shown.rotation, [&](const KvGeVector3d& offset) {
    all.addExt({cell.minPoint() + offset, cell.maxPoint() + offset});
    return true;
  });
  extents = all;
  return eOk;
}

KvResult KvDbBlockReference::geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const {
  return reading<Impl>(this)->bestFitExtents(this, extents, transform, false);
}

// --- selection, which is forwarded to the entity inside the block

KvResult KvDbBlockReference::subGetSubentPathsAtGsMarker(KvDb::SubentType type, int marker, const KvGePoint3d& pick,
                                                         const KvGeMatrix3d& view, KvDbFullSubentPathArray& paths,
                                                         const KvDbObjectIdArray* entityAndInserts) const {
  assertReadEnabled();
  if (!entityAndInserts) return eInvalidInput;
  const KvDbObjectId picked = entityAndInserts->at(0);
  if (picked.isNull()) return eNullObjectId;
  const KvDbEntityPtr entity = KvDbEntity::cast(picked.openObject());
  // A block reference is refused because it would forward the call with the same array, and so
  // come back here without end.
  if (entity.isNull() || entity->isKindOf(desc())) return eInvalidInput;
  return entity->getSubentPathsAtGsMarker(type, marker, pick, view, paths, entityAndInserts);
}

KvResult KvDbBlockReference::subGetGsMarkersAtSubentPath(const KvDbFullSubentPath& path, KvArray<int>& markers) const {
  assertReadEnabled();
  if (path.objectIds().isEmpty()) return eInvalidInput;
  // The last id of the path is the innermost entity, the one that owns the markers.
  if (path.objectIds().last().isNull()) return eNullObjectId;
  const KvDbEntityPtr entity = KvDbEntity::cast(path.objectIds().last().openObject());
  if (entity.isNull()) return eInvalidInput;
  if (!entity->isKindOf(desc())) return entity->getGsMarkersAtSubentPath(path, markers);
  // A path may end in a reference only if it is this one, taken as a whole and not by a face or an
  // edge.
  if (entity.get() != this || path.subentId().type() != KvDb::kNullSubentType) return eWrongObjectType;
  // Index 0 means that there is no marker, which still counts as success; index 7 gives the marker
  // 7.
  if (path.subentId().index() != 0) markers.append(static_cast<int>(path.subentId().index()));
  return eOk;
}
