// KvDbSymbolTableRecord: a named record of a symbol table. Its name may be any while it is in no table; in one it is
// unique among the living records, without regard to case.
#pragma once

#include "DbObject.h"

class KvDbSymbolTableRecord : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSymbolTableRecord, KvDbSymbolTableRecordImpl);

  virtual KvString getName() const;
  // The name is unchanged when it throws: eInvalidName for characters that names may not have, eEmptyName for a record
  // in a table, KvError_DuplicateRecordName when another living record of the table has it. "\U+XXXX" stands for a
  // character.
  virtual void setName(const KvString& name);

  // --- records that come from the drawing behind an external reference
  bool isDependent() const;
  bool isResolved() const; // that drawing is loaded

  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  // eDuplicateRecordName: a living record has the name of the one to come back
  KvResult subErase(bool erasing) override;
  void subSwapIdWith(const KvDbObjectId& otherId, bool swapXData, bool swapExtDict) override;
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
};

using KvDbSymbolTableRecordPtr = KvSmartPtr<KvDbSymbolTableRecord>;
