// Splitting annotative objects for the files of older programs; see OldAnnotations.h.
#include "AnnotativeMark.h"
#include "DbAttribute.h"
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbObjectContextDataManager.h"
#include "DbObjectContextPE.h"
#include "DbXrecord.h"
#include "Entities/DbEntityImpl.h"
#include "OldAnnotations.h"
#include "ResBuf.h"
#include "Scales/DbDrawingScales.h"
#include <map>

namespace {

// The extended data of an added piece also name the original.
void markAsSplit(KvDbObject* object, const KvDbObjectId& original = {}) {
  const KvResBufPtr data = kvdbAnnotativeData(kvdbSplitMark, true);
  // The item goes at the end of the chain, where returnToOriginal looks for the first 1005.
  if (!original.isNull()) data->last()->setNext(KvResBuf::newRb(1005, original));
  KvDbObjectImpl::setXDataAddingApp(object, data);
}

// Splits one object after another and collects the ids for the list. It is meant for a single
// save: the layers it makes are shared by all objects that are split through it.
class Splitting {
public:
  explicit Splitting(KvDbDatabase* drawing) : m_pDrawing(drawing) {}

  void split(const KvDbObjectId& id) {
    const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject(KvDb::kForWrite));
    KvDbEntityImpl* impl = entity.isNull() ? nullptr : implOf<KvDbEntityImpl>(entity);
    // Objects that are not annotative or have no scales leave block null and are skipped below,
    // together with those whose owner is no block.
    const KvDbContextDataSubManager* scales = impl && impl->isAnnotative() ? impl->annotationScales() : nullptr;
    const KvDbBlockTableRecordPtr block =
        scales ? KvDbBlockTableRecord::cast(entity->ownerId().openObject(KvDb::kForWrite)) : nullptr;
    // several definitions would create several attributes
    if (block.isNull() || entity->isKindOf(KvDbAttributeDefinition::desc())) return;
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(impl->layerId().openObject());
    // No layers are derived from one that belongs to an external reference.
    if (layer.isNull() || layer->isDependent()) return;
    const KvDbObjectContextDataPtr own = scales->defaultOrFirst();
    // The former layer is remembered here, because the layers of all pieces are derived from it
    // and not from the new layer of the original.
    const KvDbObjectId base = impl->layerId(), ownLayer = layerFor(base, *own->context());
    KvDbEntityPtr plain; // a copy without the data of its scales, which each piece would copy again
    for (KvDbObjectContextDataIterator it(scales); !it.done(); it.next()) {
      const KvDbObjectContextDataPtr data = it.contextData();
      // The original itself stands for its default scale, so that one needs no piece.
      if (data == own || !data->context()) continue;
      // Made only when the first piece needs it, so an object with a single scale is never cloned.
      if (plain.isNull()) implOf<KvDbEntityImpl>(plain = entity->clone())->dropContextDataManager();
      markAsSplit(addPiece(plain, data, own, block, layerFor(base, *data->context())), id);
    }
    entity->assertWriteEnabled();
    impl->setLayer(ownLayer, true);
    // With scales A (default), B and C, the list receives the pieces for B and C and then the
    // original, which was moved to the layer for A.
    m_listed.push_back(id);
  }
  const std::vector<KvDbObjectId>& listed() const { return m_listed; }

private:
  KvDbEntityPtr addPiece(const KvDbEntity* plain, const KvDbObjectContextData* data, const KvDbObjectContextData* own,
                         KvDbBlockTableRecord* block, const KvDbObjectId& layer) {
    const KvDbEntityPtr piece = plain->clone();
    KvDbEntityImpl* impl = implOf<KvDbEntityImpl>(piece);
    impl->copyFromContextData(piece, data, own);
    // Only appending gives the piece an id, which the list needs.
    m_listed.push_back(block->appendKvDbEntity(piece));
    impl->setLayer(layer, true);
    return piece;
  }

  KvDbObjectId layerFor(const KvDbObjectId& base, const KvDbObjectContext& scale) {
    // The identifier of a scale is the address of its stub, and can therefore be turned back into
    // an object id.
    const KvDbObjectId scaleId(reinterpret_cast<KvDbStub*>(scale.uniqueIdentifier()));
    // A missing entry is inserted as a null id and filled through the reference, so objects with
    // the same former layer and scale share one layer.
    KvDbObjectId& layer = m_layers[{base, scaleId}];
    if (layer.isNull()) layer = addLayer(base, scaleId);
    return layer;
  }

  KvDbObjectId addLayer(const KvDbObjectId& base, const KvDbObjectId& scale) {
    const KvDbLayerTablePtr table = m_pDrawing->getLayerTableId().safeOpenObject(KvDb::kForWrite);
    const KvDbLayerTableRecordPtr original = base.safeOpenObject(), layer = original->clone();
    // The suffix takes 3 characters and at most 10 digits, so a name has no more than 240 + 13 =
    // 253.
    constexpr int kLongestStem = 240; // names can have 255 characters
    KvString name;
    // The number runs on over all layers of this save, as in "Walls @ 1", "Walls @ 2", "Doors @
    // 3", and skips names that are taken.
    do name = original->getName().left(kLongestStem) + KvString().format(L" @ %d", ++m_lastNumber);
    while (table->has(name));
    layer->setName(name);
    const KvDbObjectId id = table->add(layer);
    markAsSplit(layer);
    const KvResBufPtr info = KvResBuf::newRb(90, KvInt32(1));
    // The scale must come before the former layer: kvdbGetScaleFromLayer tells the two apart only
    // by their order.
    for (const KvDbObjectId& named : {scale, base}) info->last()->setNext(KvResBuf::newRb(330, named));
    kvThrowIfFailed(layer->createXrecord(kvdbScaleOfLayer, KvDb::kDrcReplace)->setFromRbChain(info));
    return id;
  }

  KvDbDatabase* m_pDrawing;
  std::map<std::pair<KvDbObjectId, KvDbObjectId>, KvDbObjectId> m_layers; // by former layer and scale
  std::vector<KvDbObjectId> m_listed;
  int m_lastNumber = 0;
};

} // namespace

void kvdbSplitAnnotativeObjects(KvDbDatabase* drawing, KvDb::DwgVersion version) {
  // Both limits are excluded, so a save as vAC14 or vAC21 itself splits nothing.
  const bool isNeeded = version > KvDb::vAC14 && version < KvDb::vAC21;
  if (!isNeeded || kvdbIsAnnotationCompositionDisabled() || !drawing->appServices() ||
      drawing->appServices()->getSAVEFIDELITY() == 0)
    return;
  Splitting splitting(drawing);
  for (const KvDbObjectId& id : KvDbDrawingScales::of(drawing).allUsers()) splitting.split(id);
  // Written once, after all objects are split, so the record is rebuilt a single time.
  kvdbListSplitObjects(drawing, splitting.listed());
}
