// The layer index. In files it consists of the name of each layer and an id buffer, which the index owns. Since the
// file does not tell whether other programs have changed the block afterwards, an index out of a file is never used.
#include "DbLayerIndex.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockChanges.h"
#include "DbBlockIterator.h"
#include "DbDatabase.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIdBuffer.h"
#include "DbIdBufferImpl.h"
#include "DbIndexImpl.h"
#include "DbLayerFilter.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include <set>
#include <unordered_map>

namespace {

struct LayerEntities {
  KvDbObjectId layer;
  KvDbObjectIdArray entities;
};

// Sets `isFinal` to false if the application has entities open for write, which may still move to another layer.
std::vector<LayerEntities> entitiesByLayer(const KvDbBlockTableRecord* block, bool& isFinal) {
  std::vector<LayerEntities> all;
  std::unordered_map<KvDbStub*, size_t> places;
  isFinal = true;
  for (const KvDbObjectIteratorPtr it = block->newIterator(); !it->done(); it->step()) {
    const KvDbEntityPtr entity = it->entity();
    if (entity.isNull()) continue;
    if (entity->isWriteEnabled()) isFinal = false;
    KvDbObjectId layer = entity->layerId();
    layer.convertToRedirectedId(); // from an xref to the host drawing
    const size_t place = places.try_emplace(layer, all.size()).first->second;
    if (place == all.size()) all.push_back({layer, {}});
    all[place].entities.append(it->objectId());
  }
  return all;
}

// Shares the lists with the index, so an update of the index does not affect it.
class KvDbLayerIndexIterator : public KvDbFilteredBlockIterator {
public:
  KvDbLayerIndexIterator(std::vector<KvDbObjectIdArray> lists, std::vector<KvDbObjectId> layers, double share)
      : m_lists(std::move(lists)), m_layers(std::move(layers)), m_share(share) {
    start();
  }
  void start() override {
    m_list = m_place = 0;
    skipErased();
  }
  KvDbObjectId nextId() override {
    if (m_list < m_lists.size()) ++m_place;
    skipErased();
    return currentId();
  }
  KvDbObjectId currentId() const override {
    return m_list < m_lists.size() ? m_lists[m_list].getAt(m_place) : KvDbObjectId();
  }
  bool seek(KvDbObjectId id) override {
    for (m_list = id.isErased() ? m_lists.size() : 0; m_list < m_lists.size(); ++m_list)
      if (m_lists[m_list].find(id, m_place)) return true;
    return false;
  }
  double hitShare() const override { return m_share; }
  bool acceptsId(KvDbObjectId id) const override {
    const KvDbEntityPtr entity = KvDbEntity::cast(id.openObject());
    if (entity.isNull()) return false;
    KvDbObjectId layer = entity->layerId();
    layer.convertToRedirectedId();
    return std::ranges::find(m_layers, layer) != m_layers.end();
  }

private:
  void skipErased() {
    for (; m_list < m_lists.size(); ++m_list, m_place = 0)
      for (; m_place < m_lists[m_list].size(); ++m_place)
        if (!m_lists[m_list].getAt(m_place).isErased()) return;
  }

  const std::vector<KvDbObjectIdArray> m_lists; // in the order of the filter
  const std::vector<KvDbObjectId> m_layers;
  const double m_share;
  size_t m_list = 0;
  KvUInt32 m_place = 0; // in that list
};

} // namespace

class KvDbLayerIndexImpl : public KvDbIndexImpl {
public:
  struct Entry {
    KvString layerName; // at the last update
    KvDbObjectId bufferId;
    KvInt32 count = 0;
    KvDbObjectId layer;      // null if the index is out of a file
    KvDbIdBufferPtr pBuffer; // of an index without a database, which has no ids
    KvDbIdBufferPtr buffer() const { return pBuffer.isNull() ? KvDbIdBuffer::cast(bufferId.openObject()) : pBuffer; }
  };
  // Whether the entries are those of the block at this moment.
  bool isCurrent() const {
    if (m_listStamp == 0) return false;
    if (!isDBRO()) return true; // it was made for a single iteration
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_blockId.openObject());
    return !block.isNull() && implOf<KvDbBlockTableRecordImpl>(block)->stamp() == m_listStamp &&
           KvDbBlockChanges::of(database()).isUnchangedSince(m_blockId, m_lastChange);
  }

  std::set<KvDbObjectId> ownBuffers() const;

  std::vector<Entry> m_entries;
  KvDbObjectId m_blockId;
  KvUInt64 m_listStamp = 0; // of the block's list of entities at the last update; 0: the index must not be used
};

KV_DB_DEFINE_OBJECT(KvDbLayerIndex, KvDbIndex);

// --- updating

// Damaged files may contain a buffer in two entries, or other objects in place of buffers.
std::set<KvDbObjectId> KvDbLayerIndexImpl::ownBuffers() const {
  std::set<KvDbObjectId> buffers;
  for (const Entry& entry : m_entries)
    if (const KvDbIdBufferPtr buffer = KvDbIdBuffer::cast(entry.bufferId.openObject());
        !buffer.isNull() && buffer->ownerId() == objectId())
      buffers.insert(entry.bufferId);
  return buffers;
}

void KvDbLayerIndex::rebuildFull(KvDbIndexUpdateData* data) {
  const KvDbBlockTableRecordPtr block = data->objectBeingIndexedId().safeOpenObject();
  if (reading<Impl>(this)->isCurrent()) return;
  Impl* impl = writing<Impl>(this);
  bool isFinal;
  const std::vector<LayerEntities> layers = entitiesByLayer(block, isFinal);
  std::set<KvDbObjectId> unused = impl->ownBuffers();
  impl->m_entries.clear();
  for (const LayerEntities& each : layers) {
    KvDbIdBufferPtr buffer;
    if (!unused.empty()) {
      buffer = unused.extract(unused.begin()).value().safeOpenObject(KvDb::kForWrite);
      buffer->removeAll();
    } else {
      buffer = KvDbIdBuffer::createObject();
      if (impl->isDBRO()) database()->addKvDbObject(buffer, objectId());
    }
    buffer->addIds(each.entities);
    const KvDbLayerTableRecordPtr layer = KvDbLayerTableRecord::cast(each.layer.openObject());
    impl->m_entries.push_back({layer.isNull() ? KvString() : layer->getName(), buffer->objectId(),
                               static_cast<KvInt32>(each.entities.size()), each.layer,
                               impl->isDBRO() ? nullptr : buffer});
  }
  for (const KvDbObjectId& id : unused) kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite)->erase());
  impl->m_blockId = block->objectId();
  const bool isUsable = !impl->isDBRO() || (isFinal && !block->isFromExternalReference());
  impl->m_listStamp = isUsable ? implOf<KvDbBlockTableRecordImpl>(block)->stamp() : 0;
}

void KvDbLayerIndex::rebuildModified(KvDbBlockChangeIterator* changes) { rebuildFull(changes->updateData()); }

// --- finding

KvSmartPtr<KvDbFilteredBlockIterator> KvDbLayerIndex::newIterator(const KvDbFilter* filter) const {
  const KvDbLayerFilterPtr wanted(filter);
  const Impl* impl = reading<Impl>(this);
  if (wanted.isNull() || !impl->isCurrent()) return nullptr;
  KvDbDatabase* drawing = impl->m_blockId.database();
  if (!wanted->isValid(drawing)) return nullptr;
  const KvDbLayerTablePtr table = drawing->getLayerTableId().safeOpenObject();
  std::vector<KvDbObjectIdArray> lists;
  std::vector<KvDbObjectId> layers;
  double numFound = 0, numAll = 0;
  for (const Impl::Entry& entry : impl->m_entries) numAll += entry.count;
  for (int i = 0; i < wanted->layerCount(); ++i) {
    layers.push_back(table->getAt(wanted->getAt(i)));
    const auto entry = std::ranges::find(impl->m_entries, layers.back(), &Impl::Entry::layer);
    if (entry == impl->m_entries.end()) continue; // there is nothing on this layer
    const KvDbIdBufferPtr buffer = entry->buffer();
    if (buffer.isNull()) return nullptr; // somebody has erased it
    lists.push_back(reading<KvDbIdBufferImpl>(buffer)->m_ids);
    numFound += entry->count;
  }
  return KvRxObjectImpl<KvDbLayerIndexIterator, KvDbFilteredBlockIterator>::createObject(
      std::move(lists), std::move(layers), numAll > 0 ? std::min(numFound / numAll, 1.0) : 0.0);
}

// --- filing. Clones have no entries, since the buffers are not cloned.

namespace {

bool isFiled(const KvDbFiler* filer) { return filer->isFile() || filer->filerType() == KvDbFiler::kIdFiler; }

} // namespace

void KvDbLayerIndex::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbIndex::dwgOutFields(filer);
  if (!isFiled(filer) && !filer->restoresObject()) return;
  const Impl* impl = implOf<Impl>(this);
  filer->wrInt32(static_cast<KvInt32>(impl->m_entries.size()));
  for (const Impl::Entry& entry : impl->m_entries) {
    filer->wrInt32(entry.count);
    filer->wrString(entry.layerName);
    filer->wrHardOwnershipId(entry.bufferId);
    if (filer->restoresObject()) filer->wrSoftPointerId(entry.layer);
  }
  if (!filer->restoresObject()) return;
  filer->wrSoftPointerId(impl->m_blockId);
  filer->wrInt64(static_cast<KvInt64>(impl->m_listStamp));
}

KvResult KvDbLayerIndex::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbIndex::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_entries.clear();
  impl->m_listStamp = 0;
  if (!isFiled(filer) && !filer->restoresObject()) return eOk;
  // reading throws at the end of the data, so a damaged count needs no check
  for (auto count = static_cast<KvUInt32>(filer->rdInt32()); count > 0; --count) {
    Impl::Entry entry;
    entry.count = filer->rdInt32();
    entry.layerName = filer->rdString();
    entry.bufferId = filer->rdHardOwnershipId();
    if (filer->restoresObject()) entry.layer = filer->rdSoftPointerId();
    impl->m_entries.push_back(entry);
  }
  if (!filer->restoresObject()) return eOk;
  impl->m_blockId = filer->rdSoftPointerId();
  impl->m_listStamp = static_cast<KvUInt64>(filer->rdInt64());
  return eOk;
}

void KvDbLayerIndex::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbIndex::dxfOutFields(filer);
  filer->wrSubclassMarker(desc()->name());
  for (const Impl::Entry& entry : implOf<Impl>(this)->m_entries) {
    filer->wrName(8, entry.layerName);
    filer->wrObjectId(360, entry.bufferId);
    filer->wrInt32(90, entry.count);
  }
}

// The count ends an entry. A group that is missing has the same value as in the entry before.
KvResult KvDbLayerIndex::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbIndex::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  impl->m_listStamp = 0;
  if (!filer->isFile()) impl->m_entries.clear();
  for (Impl::Entry entry; !filer->atEOF();) switch (filer->nextItem()) {
    case 8: entry.layerName = filer->rdName(); break;
    case 360: entry.bufferId = filer->rdObjectId(); break;
    case 90:
      entry.count = filer->rdInt32();
      impl->m_entries.push_back(entry);
      break;
    default: filer->reportUnknownGroup();
    }
  return eOk;
}
