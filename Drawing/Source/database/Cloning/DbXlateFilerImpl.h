// KvDbXlateFilerImpl: replaces ids in an object by writing its fields and reading them back. An id that the mapping
// contains is replaced by its value. Any other id is kept if it belongs to the destination, and becomes null otherwise.
// A derived filer may override rdId for some kinds of reference.
//
//   KvStaticRxObject<KvDbXlateFilerImpl> filer(&idMap);
//   filer.setInFluxOnly(false);
//   filer.translateObjectIds(object);
#pragma once

#include "DbCopyFiler.h"
#include "DbIdMapping.h"
#include "DbObject.h"

class KvDbBlockTableRecord;

class KvDbXlateFilerImpl : public KvDbMemoryCopyFiler {
public:
  KV_DECLARE_MEMBERS(KvDbXlateFilerImpl);
  explicit KvDbXlateFilerImpl(KvDbIdMapping* idMap = nullptr) : m_pIdMap(idMap) {}
  void setIdMapping(KvDbIdMapping* idMap) { m_pIdMap = idMap; } // does not keep the mapping alive
  // By default only objects whose ids have not been translated yet are changed, and extended data is included.
  void setInFluxOnly(bool on) { m_isInFluxOnly = on; }
  void setTranslatesXData(bool on) { m_translatesXData = on; }

  // The object must be open for write, or may be null. Throws eNullPointer without a mapping.
  void translateObjectIds(KvDbObject* object);
  // Translates all copies of the mapping, then notifies the reactors of the originals.
  void translateClonedObjects(KvDbIdMapping& idMap);

  FilerType filerType() const override { return kXlateFiler; }
  bool usesReferences() const override { return false; }

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;

private:
  KvDbIdMapping* m_pIdMap;
  bool m_isInFluxOnly = true, m_translatesXData = true;
};

// Translates the ids in the references to a block and to its dynamic variants, and in all objects that they own, but
// not in extended data.
void kvdbTranslateBlockReferenceIds(KvDbBlockTableRecord* block, KvDbIdMapping& idMap);
