/*
 * Gathers the copied viewports and layouts of an id mapping once, then settles step by step what
 * plain id translation leaves open for them. kvdbTranslateClonedIds runs the steps. Frozen layers
 * are paired before the translation, which can then use the pairs. Overrides, missing blocks and
 * overall viewports follow after it. Layers are matched through the mapping first and by name
 * second.
 */
#include "ClonedSheets.h"

#include "Blocks/DbDrawingSpaces.h"
#include "CloneSteps.h"
#include "DbBlockTableRecord.h"
#include "DbIdMappingImpl.h"
#include "DbLayerTable.h"
#include "DbNames.h"
#include "DbSymUtl.h"
#include "DbViewport.h"
#include "Layers/DbLayerTableRecordImpl.h"
#include "Layouts/DbLayoutImpl.h"
#include "Viewports/DbViewportImpl.h"
#include <algorithm>
#include <map>

// Pairs are kept by value, so later changes to the mapping do not reach these lists. Erased copies
// are left out.
KvClonedSheets::KvClonedSheets(KvDbIdMapping& idMap) : m_idMap(idMap) {
  kvdbForEachPair(idMap, [this](const KvDbIdPair& pair) {
    if (!pair.isCloned() || pair.value().isErased()) return;
    const KvRxClass* cls = pair.key().objectClass();
    if (cls->isDerivedFrom(KvDbViewport::desc())) m_viewports.push_back(pair);
    if (cls->isDerivedFrom(KvDbLayout::desc())) m_layouts.push_back(pair);
  });
}

KvDbObjectId KvClonedSheets::counterpartOf(const KvDbObjectId& layer) const {
  // Within one database a layer is its own counterpart.
  if (m_idMap.origDb() == m_idMap.destDb()) return layer;
  if (const KvDbObjectId copy = kvdbPairOf(m_idMap, layer).value(); !copy.isNull()) return copy;
  const KvDbLayerTablePtr table = m_idMap.destDb()->getLayerTableId().safeOpenObject();
  return table->isKvDbObjectIdsInFlux() ? KvDbObjectId() // it is a copy itself, and so is all that it lists
                                        : table->getAt(KvDbSymUtil::getSymbolName(layer));
}

void KvClonedSheets::pairFrozenLayers() {
  if (m_idMap.origDb() == m_idMap.destDb()) return;
  for (const KvDbIdPair& pair : m_viewports) {
    KvDbObjectIdArray frozen;
    KvDbViewportPtr(pair.key().safeOpenObject())->getFrozenLayerList(frozen);
    // Layers that already have a counterpart keep it. One that the destination lacks gives null
    // here, and kvdbAssignCounterpart then does nothing.
    for (const KvDbObjectId& layer : frozen)
      if (kvdbPairOf(m_idMap, layer).value().isNull()) kvdbAssignCounterpart(m_idMap, layer, counterpartOf(layer));
  }
}

void KvClonedSheets::copyLayerOverrides() {
  if (m_viewports.empty()) return;
  for (const KvDbObjectId& id : KvDbLayerTablePtr(m_idMap.origDb()->getLayerTableId().safeOpenObject())->ids()) {
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(id.openObject());
    if (layer.isNull() || !layer->hasAnyOverrides()) continue;
    const KvDbLayerTableRecordPtr target = KvDbLayerTableRecord::cast(counterpartOf(id).openObject());
    for (const KvDbIdPair& pair : m_viewports) {
      // Overrides that the target layer already has for the copied viewport are kept. The layer is
      // opened for write only once there is something to copy.
      if (target.isNull() || !layer->hasOverrides(pair.key()) || target->hasOverrides(pair.value())) continue;
      kvThrowIfFailed(target->upgradeOpen());
      KvDbLayerTableRecordImpl::copyOverrides(layer, pair.key(), target, pair.value());
    }
  }
}

void KvClonedSheets::giveMissingBlocks() {
  for (const KvDbIdPair& pair : m_layouts) {
    const KvDbLayoutPtr copy = pair.isPrimary() ? KvDbLayout::cast(pair.value().openObject()) : nullptr;
    if (copy.isNull() || !copy->getBlockTableRecordId().isErased()) continue;
    const KvDbObjectId block = KvDbDrawingSpaces::of(m_idMap.destDb()).addSpace(paperSpaceStr);
    kvThrowIfFailed(copy->upgradeOpen());
    copy->setBlockTableRecordId(block);
    copy->setModelType(false);
    // Layout and block refer to each other, so both directions are set.
    KvDbBlockTableRecordPtr(block.safeOpenObject(KvDb::kForWrite))->setLayoutId(copy->objectId());
  }
}

void KvClonedSheets::keepViewportsFloating() {
  std::map<KvDbObjectId, KvDbObjectId> sheets; // with the copy of an overall viewport, or null
  for (const KvDbIdPair& pair : m_viewports) {
    const KvDbViewportPtr original = pair.key().openObject(), copy = pair.value().openObject();
    if (original.isNull() || copy.isNull()) continue;
    const KvDbLayoutPtr sheet = KvDbLayout::cast(KvDbViewportImpl::getLayoutId(copy).openObject());
    if (sheet.isNull() || sheet->modelType()) continue;
    // A copied layout may still list the viewports of the original.
    if (const KvDbObjectId first = sheet->overallVportId(); first.isNull() || first->ownerId() != copy->ownerId())
      kvdbInvalidateLayoutViewports(sheet);
    // This creates a null entry even if no overall viewport was copied, so that the loop below
    // visits the sheet as well.
    KvDbObjectId& overall = sheets[sheet->objectId()];
    if (overall.isNull() && KvDbViewportImpl::isOverallVport(original)) overall = copy->objectId();
  }
  for (const auto& [id, overall] : sheets) {
    const KvDbLayoutPtr sheet = id.safeOpenObject();
    const auto isFirst = [&](const KvDbIdPair& pair) { return pair.value() == sheet->overallVportId(); };
    // Acts only if a copy has become the first viewport. If only a floating viewport was copied to
    // an empty sheet, its copy is first and `overall` is null, so the sheet gets null. A sheet
    // whose first viewport is not one of the copies stays as it is.
    if (sheet->overallVportId() != overall && std::ranges::any_of(m_viewports, isFirst))
      KvDbLayoutImpl::setOverallViewport(sheet, overall);
  }
}
