// KvDbLinetypeTable: the linetypes of a drawing. "ByBlock" and "ByLayer", which stand for the linetype of the block
// reference and of the layer, are stored apart from the others. They can be found by name like all linetypes, and
// iterators return them first. "Continuous" is the first of the other linetypes.
#pragma once

#include "DbLinetypeTableRecord.h"
#include "DbSymbolTable.h"

class KvDbLinetypeTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbLinetypeTable, KvDbLinetypeTableImpl);

  const KvDbObjectId& getLinetypeByBlockId() const; // null if a damaged drawing has none
  const KvDbObjectId& getLinetypeByLayerId() const; // null if a damaged drawing has none

  using KvDbSymbolTable::getAt;
  KvDbObjectId getAt(const KvString& name, bool getErasedRecord = false) const override;
  using KvDbSymbolTable::has;
  bool has(const KvDbObjectId& id) const override;
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
  KvDbSymbolTableIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true) const override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  void dxfOut(KvDbDxfFiler* filer) const override;
};

class KvDbLinetypeTableIterator : public KvDbSymbolTableIterator {
public:
  KV_DECLARE_MEMBERS(KvDbLinetypeTableIterator);
  using KvDbSymbolTableIterator::KvDbSymbolTableIterator;
};

using KvDbLinetypeTablePtr = KvSmartPtr<KvDbLinetypeTable>;
