// KvDbSymbolTableRecord: base class of the named records of symbol tables. Within a table, the names of the records
// that are not erased are unique, ignoring case.
#pragma once

#include "DbObject.h"

class KvDbSymbolTableRecord : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbSymbolTableRecord, KvDbSymbolTableRecordImpl);

  virtual KvString getName() const;
  // Sets the name, in which "\U+XXXX" represents the character with this hexadecimal code. The name is unchanged if the
  // function throws: eInvalidName if it contains invalid characters, eEmptyName if it is empty and the record is in a
  // table, and KvError_DuplicateRecordName if another record of the table has this name and is not erased. A record of
  // an xref, such as "Site|Walls", becomes an ordinary one if the new name contains no "|". Names with "|" are not
  // refused for ordinary records, but audits report them; KvDbSymUtil::validateSymbolName finds them before.
  virtual void setName(const KvString& name);

  // --- external references (xrefs)
  bool isDependent() const; // true if the record comes from the drawing of an xref
  bool isResolved() const;  // true if that drawing is loaded

  void appendToOwner(KvDbIdPair& pair, KvDbObject* owner, KvDbIdMapping& idMap) override;
  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

protected:
  // Returns eDuplicateRecordName when unerasing if the name is now used by another record.
  KvResult subErase(bool erasing) override;
  KvDbObjectPtr subWblockClone(KvDbIdMapping& idMap, KvDbObject* owner, bool isPrimary) const override;
};

using KvDbSymbolTableRecordPtr = KvSmartPtr<KvDbSymbolTableRecord>;
