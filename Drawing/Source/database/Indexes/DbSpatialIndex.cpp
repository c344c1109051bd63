/*
 * Carries the data of a spatial index through DWG and DXF without interpreting them, and removes
 * the index when a drawing is loaded. The extents, the bytes of the tree and the entity ids are
 * only stored and written again, and newIterator offers no iterator over them. The DWG methods
 * depend on the same order of values on both sides, while the DXF reader goes by group codes. What
 * they read from a drawing matters only until composeForLoad takes the index out of its dictionary
 * and erases it.
 */
#include "DbSpatialIndex.h"

#include "DbBlockIterator.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbIndexImpl.h"
#include "DwgStream.h"

class KvDbSpatialIndexImpl : public KvDbIndexImpl {
public:
  // Other programs would need the index to be up to date, which nobody here can do.
  void composeForLoad(KvDbObject* index, KvDb::SaveType, KvDb::DwgVersion, KvDbAuditInfo*) override {
    // The entry goes first, so that the dictionary no longer lists the index even if erasing is
    // refused.
    if (const KvDbDictionaryPtr owner = KvDbDictionary::cast(ownerId().openObject(KvDb::kForWrite)); !owner.isNull())
      owner->remove(objectId());
    (void)index->erase(); // an overrule may refuse this
  }

  double m_extents[6] = {}; // least and greatest x, then y, then z
  KvBinaryData m_tree;
  KvDbObjectIdArray m_entities;
};

KV_DB_DEFINE_OBJECT(KvDbSpatialIndex, KvDbIndex);

KvSmartPtr<KvDbFilteredBlockIterator> KvDbSpatialIndex::newIterator(const KvDbFilter*) const { return nullptr; }

// --- filing

void KvDbSpatialIndex::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbIndex::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  for (const double value : impl->m_extents) filer->wrDouble(value);
  kvdbDwgOutBytes(filer, impl->m_tree);
  kvdbDwgOutSoftPointerIds(filer, impl->m_entities);
}

KvResult KvDbSpatialIndex::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbIndex::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  for (double& value : impl->m_extents) value = filer->rdDouble();
  impl->m_tree = kvdbDwgInBytes(filer);
  kvdbDwgInSoftPointerIds(filer, impl->m_entities, false);
  // Filers in memory hold just what dwgOutFields wrote, so there is no rest to read from them.
  if (KvBitBinaryData rest; filer->isFile()) kvDwgReadEndBits(filer, rest); // is removed with the index
  return eOk;
}

static constexpr KvChar kEnd[] = L"END ACDBSPATIALINDEX BINARY DATA";

void KvDbSpatialIndex::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbIndex::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrSubclassMarker(desc()->name());
  for (const double value : impl->m_extents) filer->wrDouble(40, value);
  filer->wrInt32(90, static_cast<KvInt32>(impl->m_entities.size()));
  for (const KvDbObjectId& id : std::as_const(impl->m_entities)) filer->wrObjectId(330, id);
  // Code 90 occurs twice: first with the number of ids, here with the number of bytes.
  filer->wrInt32(90, static_cast<KvInt32>(impl->m_tree.size()));
  filer->wrBinaryChunk(310, impl->m_tree);
  filer->wrString(1, kEnd);
}

// The counts are not needed.
KvResult KvDbSpatialIndex::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbIndex::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  impl->m_tree.clear();
  impl->m_entities.clear();
  for (size_t numExtents = 0; !filer->atEOF();) {
    const int code = filer->nextItem();
    // The first six values fill the extents in the order in which they were written. More values
    // with this code are ignored.
    if (code == 40 && numExtents < std::size(impl->m_extents)) impl->m_extents[numExtents++] = filer->rdDouble();
    if (code == 330) impl->m_entities.append(filer->rdObjectId());
    // The bytes may be spread over several items, which are joined in their order. Items with
    // other codes, such as the counts and the closing string, are passed over.
    if (KvBinaryData piece; code == 310) {
      filer->rdBinaryChunk(piece);
      impl->m_tree.append(piece);
    }
  }
  return eOk;
}
