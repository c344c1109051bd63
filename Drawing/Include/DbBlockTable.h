// KvDbBlockTable: the blocks of a drawing. Lookup and iteration include model space and the current paper space, which
// come first but are stored separately from the other blocks.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbSymbolTable.h"

class KvDbBlockTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbBlockTable, KvDbBlockTableImpl);

  const KvDbObjectId& getModelSpaceId() const; // null in a damaged drawing without model space
  const KvDbObjectId& getPaperSpaceId() const; // of the current layout; null in a damaged drawing

  using KvDbSymbolTable::getAt;
  KvDbObjectId getAt(const KvString& name, bool getErasedRecord = false) const override;
  using KvDbSymbolTable::has;
  bool has(const KvString& name) const override;
  bool has(const KvDbObjectId& id) const override;
  // The first blocks named "*Model_Space" and "*Paper_Space" become the two spaces of the drawing; for any other name
  // that begins with "*", a number is appended. Throws eInvalidInput if `record` is null, and
  // KvError_NotThatKindOfClass if it is not a block.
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
