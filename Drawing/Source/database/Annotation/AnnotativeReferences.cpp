// Block references with a placement of their own for each annotation scale. The reference itself has the placement of
// the default scale, and the attributes are stored where they belong at that scale.
#include "Blocks/DbBlockReferenceImpl.h"
#include "Database/DbDatabaseState.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbAttribute.h"
#include "DbDatabase.h"
#include "DbLayout.h"
#include "DbObjectContextDataImpl.h"
#include "DbObjectContextDataManager.h"
#include "DbObjectContextPE.h"
#include "Gi/KvGiViewportDraw.h"
#include "Objects/ReferenceCheck.h"
#include "Scales/DbDrawingScales.h"
#include "Viewports/DbViewportImpl.h"
#include "ShownSpace.h"
#include "XrefScales.h"
#include <cmath>

using Impl = KvDbBlockReferenceImpl;
using ScaleData = KvDbBlkRefObjectContextData;
using ScaleDataImpl = KvDbBlkRefObjectContextDataImpl;

// --- placements at the scales

bool KvBlockPlacement::isSameAs(const KvBlockPlacement& other) const {
  return position.x == other.position.x && position.y == other.position.y && position.z == other.position.z &&
         scale.sx == other.scale.sx && scale.sy == other.scale.sy && scale.sz == other.scale.sz &&
         rotation == other.rotation;
}

bool Impl::isAnnotative() const {
  const KvDbBlockTableRecordPtr block = getBlock();
  return !block.isNull() && implOf<KvDbObjectImpl>(block)->isAnnotative();
}

KvBlockPlacement Impl::placementOf(const ScaleData& data) const {
  const auto* values = implOf<ScaleDataImpl>(&data);
  return {KvGeMatrix3d::planeToWorld(m_normal) * values->m_position, values->m_scale, values->m_rotation};
}

void Impl::storePlacement(const KvBlockPlacement& placement, const KvGeVector3d& normal, ScaleData& data) {
  auto* values = implOf<ScaleDataImpl>(&data);
  values->m_position = KvGeMatrix3d::worldToPlane(normal) * placement.position;
  values->m_scale = placement.scale;
  values->m_rotation = placement.rotation;
}

void Impl::copyPlacementTo(ScaleData& data) const { storePlacement(m_placement, m_normal, data); }

KvDbBlkRefObjectContextDataPtr Impl::currentScaleData() const {
  return annotationScales() && isAnnotative() ? ScaleData::cast(getCurrentContextData()) : nullptr;
}

KvBlockPlacement Impl::placement() const {
  const KvDbBlkRefObjectContextDataPtr data = currentScaleData();
  return data.isNull() || data->isDefaultContextData() ? m_placement : placementOf(*data);
}

void Impl::setPlacement(const KvBlockPlacement& placement) {
  const KvDbBlkRefObjectContextDataPtr data = currentScaleData();
  if (data.isNull() || data->isDefaultContextData()) m_placement = placement;
  if (!data.isNull()) storePlacement(placement, m_normal, *data);
}

void Impl::forEachScale(const std::function<void(ScaleData&)>& change) const {
  for (KvDbObjectContextDataIterator it(annotationScales()); !it.done(); it.next())
    if (const KvDbBlkRefObjectContextDataPtr data = ScaleData::cast(it.contextData()); !data.isNull()) change(*data);
}

void Impl::setPaperScale(const KvGeScale3d& scale) {
  const auto atScale = [&](const KvDbObjectContextData* data) {
    const double size = relativeSize(data, nullptr);
    return KvGeScale3d(scale.sx * size, scale.sy * size, scale.sz * size);
  };
  const bool hasScales = annotationScales() && isAnnotative();
  m_placement.scale = hasScales ? atScale(annotationScales()->defaultOrFirst()) : scale;
  if (hasScales) forEachScale([&](ScaleData& data) { implOf<ScaleDataImpl>(&data)->m_scale = atScale(&data); });
}

void Impl::copyFromContextData(KvDbObject* reference, const KvDbObjectContextData* data,
                               const KvDbObjectContextData* previous) {
  const KvDbBlkRefObjectContextDataPtr source = ScaleData::cast(data);
  if (source.isNull()) return;
  const KvDbBlockTableRecordPtr block = getBlock();
  const KvGePoint3d basePoint = block.isNull() ? KvGePoint3d::kOrigin : block->origin();
  const KvGeMatrix3d moved = attributeTransform(placementOf(*source), basePoint);
  m_placement = placementOf(*source);
  if (previous && previous != data && reference->isWriteEnabled())
    forEachAttribute([&](KvDbAttribute* attribute) {
      (void)attribute->distortBy(moved); // one that would be sheared stays where it is
    });
}

KvGeMatrix3d Impl::attributeTransform(const KvBlockPlacement& shown, const KvGePoint3d& basePoint) const {
  if (shown.isSameAs(m_placement)) return KvGeMatrix3d(); // not even rounding errors
  return blockTransform(shown, basePoint) * blockTransform(m_placement, basePoint).inverse();
}

KvGeMatrix3d Impl::displayedToStored() const {
  const KvDbBlockTableRecordPtr block = getBlock();
  return block.isNull() ? KvGeMatrix3d() : attributeTransform(displayedPlacement(block), block->origin()).inverse();
}

void Impl::storeAsDisplayed(KvDbAttribute* attribute) const {
  if (const KvGeMatrix3d moved = displayedToStored(); moved != KvGeMatrix3d())
    (void)attribute->distortBy(moved); // unless it would be sheared
}

// Only one scale remains the default. In DXF files its data count, and in DWG files the placement of the reference.
// The block may not be annotative any more: then a reference on a layout is displayed as for the current scale of the
// file.
void Impl::composeAnnotationScales(KvDbObject* reference, KvDb::SaveType type) {
  KvDbContextDataSubManager& scales = *annotationScales();
  if (!isAnnotative()) {
    const KvDbAnnotationScalePtr current = KvDbDrawingScales::of(database()).scaleOfFile();
    const KvDbObjectContextDataPtr data = current.isNull() ? nullptr : scales.getContextData(*current);
    const KvDbBlockTableRecordPtr owner = KvDbBlockTableRecord::cast(ownerId().openObject());
    if (!data.isNull() && !owner.isNull() && kvdbIsPaperSpaceName(owner->getName()))
      copyFromContextData(reference, data, nullptr);
    return;
  }
  int defaults = 0;
  for (KvDbObjectContextDataIterator it(&scales); !it.done(); it.next())
    defaults += it.contextData()->isDefaultContextData();
  const KvDbObjectContextDataPtr first = scales.defaultOrFirst();
  if (defaults != 1) kvThrowIfFailed(scales.setDefaultContext(*first->context()));
  if (type != KvDb::kDwg || defaults != 1)
    copyFromContextData(reference, first, first);
  else if (const KvDbBlkRefObjectContextDataPtr data = ScaleData::cast(first); !data.isNull())
    copyPlacementTo(*data);
}

// Readers take the placement from the data of the scales. While the block is not annotative, changes of the reference
// leave these data as they are.
void Impl::decomposeAnnotationScales() {
  const KvDbObjectContextDataPtr own = isAnnotative() ? annotationScales()->defaultOrFirst() : nullptr;
  forEachScale([&](ScaleData& data) {
    if (own.isNull() || own.get() == &data) copyPlacementTo(data);
  });
  annotationScales()->updateCopies(database());
}

// Called when the reference has joined a database, and when it is closed after a change.
void Impl::ensureAnnotationScale(KvDbBlockReference* reference) {
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(database());
  if (annotationScales() || !isAnnotative() || isUndoing()) return;
  if (drawing->isRollingBack() || drawing->isDatabaseConverting()) return;
  const KvDbAnnotationScalePtr current = database()->getCANNOSCALE();
  if (!current.isNull())
    kvThrowIfFailed(kvdbContextsOf(reference)->KvDbObjectContextPE::addContext(reference, current));
}

void Impl::extensionAttached(KvDbObject* reference) {
  applyNestedXDictAfterExplode(reference);
  KvDbComplexEntityImpl::extensionAttached(reference);
  const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(database());
  if (!isKvDbObjectIdsInFlux() && !drawing->isDatabaseLoading() && !drawing->isPerformingDbUndo())
    ensureAnnotationScale(static_cast<KvDbBlockReference*>(reference));
}

// --- what a view displays

namespace {

// The rotation at which the Y axis of the block has the direction `up`, as far as the plane allows.
double uprightRotation(const KvGeVector3d& normal, const KvGeVector3d& up) {
  const KvGeVector3d x = normal.perpVector(), y = normal.crossProduct(x);
  return std::atan2(-up.dotProduct(x), up.dotProduct(y));
}

bool showsLayout(const KvDbDatabase* drawing) {
  return drawing && !drawing->getTILEMODE() && !KvDbDatabaseState::getImpl(drawing)->isDatabaseLoading();
}

// Of the view in which the user works; empty on a layout without viewports.
std::optional<KvGeVector3d> currentUpVector(const KvDbDatabase* drawing) {
  if (!showsLayout(drawing)) return KvGeVector3d::kYAxis;
  const KvDbLayoutPtr layout = KvDbLayout::cast(drawing->currentLayoutId().openObject());
  const KvDbViewportPtr viewport =
      layout.isNull() ? nullptr : KvDbViewport::cast(layout->activeViewportId().openObject());
  if (viewport.isNull()) return std::nullopt;
  return implOf<KvDbViewportImpl>(viewport)->camera().upVector();
}

} // namespace

KvBlockPlacement Impl::displayedPlacement(const KvDbBlockTableRecord* block) const {
  KvBlockPlacement shown = placement();
  if (kvdbIsPaperOriented(block))
    if (const auto up = currentUpVector(kvdbDisplayingDrawing(database())))
      shown.rotation = uprightRotation(m_normal, *up);
  return shown;
}

bool Impl::dependsOnView(const KvDbBlockTableRecord* block) const {
  return (annotationScales() && implOf<KvDbObjectImpl>(block)->isAnnotative()) || kvdbIsPaperOriented(block);
}

std::optional<KvBlockPlacement> Impl::placementIn(KvGiCommonDraw* draw, const KvDbBlockReference* reference,
                                                  const KvDbBlockTableRecord* block) const {
  KvBlockPlacement shown = m_placement;
  if (annotationScales() && implOf<KvDbObjectImpl>(block)->isAnnotative()) {
    KvDbAnnotScaleObjectContextDataPtr data;
    if (!kvdbGetContextDataAndScale(draw, reference, data, nullptr, false)) return std::nullopt;
    if (const KvDbBlkRefObjectContextDataPtr known = ScaleData::cast(data);
        !known.isNull() && !known->isDefaultContextData())
      shown = placementOf(*known);
  }
  if (kvdbIsPaperOriented(block)) {
    const auto* inView = dynamic_cast<const KvGiViewportDraw*>(draw);
    const KvDbDatabase* drawing = kvdbDisplayingDrawing(database());
    const bool isInLayout = drawing && kvdbShowsLayout(draw, drawing);
    shown.rotation =
        uprightRotation(m_normal, inView && isInLayout ? inView->viewport().upVector() : KvGeVector3d::kYAxis);
  }
  return shown;
}

// --- the extension

namespace {

// Whether data for this context could be added: an erased scale has none, and neither has one that the drawing lacks.
bool isUsable(const KvDbBlockReference* reference, const KvDbObjectContext* context) {
  if (KvDbAnnotationScalePtr own = KvDbAnnotationScale::cast(context); !own.isNull() && !kvdbKeepsReferences(reference))
    if (KvDbDrawingScales::of(reference->database()).replaceByOwn(own) != eOk) return false;
  const KvDbBlkRefObjectContextDataPtr data = ScaleData::createObject();
  if (context) data->setContext(*context);
  return data->context() != nullptr;
}

class ReferenceScales : public KvDbObjectContextPE {
  // A reference without scales is displayed in all views. When it gets one, it must not disappear at the current scale.
  KvResult addContext(KvDbObject* object, const KvDbObjectContext* context) const override {
    if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(object);
        !reference.isNull() && reference->isDBRO() && isUsable(reference, context))
      implOf<Impl>(reference)->ensureAnnotationScale(reference);
    return KvDbObjectContextPE::addContext(object, context);
  }
  KvDbObjectContextDataPtr deriveContextData(const KvDbObject* object, const KvDbObjectContext& context,
                                             const KvDbObjectContext& base) const override {
    const KvDbBlkRefObjectContextDataPtr data = ScaleData::createObject();
    data->setContext(context);
    auto* values = implOf<ScaleDataImpl>(data);
    const KvDbBlkRefObjectContextDataPtr first = ScaleData::cast(getContextData(object, base));
    if (first.isNull()) {
      if (const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(object); !reference.isNull())
        implOf<Impl>(reference)->copyPlacementTo(*data);
      return data;
    }
    const auto* source = implOf<ScaleDataImpl>(first);
    const double ratio = Impl::relativeSize(data, first);
    values->m_position = source->m_position;
    values->m_rotation = source->m_rotation;
    values->m_scale.set(source->m_scale.sx * ratio, source->m_scale.sy * ratio, source->m_scale.sz * ratio);
    return data;
  }
};

} // namespace

KV_DEFINE_EXTENSION(ScalesOfReferences, KvDbBlockReference, KvDbObjectContextInterface, ReferenceScales);
