// KvDbBlockTable: the blocks of a drawing. Model space and the paper space of the current sheet are found and walked
// like the others, ahead of them, but keep places of their own.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbSymbolTable.h"

class KvDbBlockTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockTable, KvDbBlockTableImpl);

  const KvDbObjectId& getModelSpaceId() const; // null when a damaged drawing has none; as the next
  const KvDbObjectId& getPaperSpaceId() const;

  using KvDbSymbolTable::getAt;
  KvDbObjectId getAt(const KvString& name, bool getErasedRecord = false) const override;
  using KvDbSymbolTable::has;
  bool has(const KvString& name) const override;
  bool has(const KvDbObjectId& id) const override;
  // The first "*Model_Space" and "*Paper_Space" become the spaces; any other name that begins with "*" gets a number.
  // eInvalidInput for null, KvError_NotThatKindOfClass for a record that is no block.
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
  KvDbSymbolTableIteratorPtr newIterator(bool atBeginning = true, bool skipDeleted = true) const override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
};

class KvDbBlockTableIterator : public KvDbSymbolTableIterator {
public:
  KV_DECLARE_MEMBERS(KvDbBlockTableIterator);
  using KvDbSymbolTableIterator::KvDbSymbolTableIterator;
};

using KvDbBlockTablePtr = KvSmartPtr<KvDbBlockTable>;
