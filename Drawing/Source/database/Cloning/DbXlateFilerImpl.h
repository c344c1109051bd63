// KvDbXlateFilerImpl: lets an object write its fields and read them back with other ids. One that the mapping has
// becomes its value; any other stays when it is of the destination, and becomes null otherwise. A derived filer may
// override the reader of any kind of reference.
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
  void setIdMapping(KvDbIdMapping* idMap) { m_pIdMap = idMap; } // not held
  void setInFluxOnly(bool on) { m_isInFluxOnly = on; }          // at first on; as the next
  void setTranslatesXData(bool on) { m_translatesXData = on; }

  void translateObjectIds(KvDbObject* object); // open for write, or null; eNullPointer without a mapping
  // Every copy of the mapping; then the reactors of its original hear of it.
  void translateClonedObjects(KvDbIdMapping& idMap);

  FilerType filerType() const override { return kXlateFiler; }
  bool usesReferences() const override { return false; }

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;

private:
  KvDbIdMapping* m_pIdMap;
  bool m_isInFluxOnly = true, m_translatesXData = true;
};

// The references to a block and to its dynamic variants, and all that they own; not their extended data.
void kvdbTranslateBlockReferenceIds(KvDbBlockTableRecord* block, KvDbIdMapping& idMap);
