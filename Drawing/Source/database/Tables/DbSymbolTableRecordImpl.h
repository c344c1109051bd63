// KvDbSymbolTableRecordImpl: the data that all records of symbol tables share.
#pragma once

#include "DbIdMapping.h"
#include "DbSymbolTableRecord.h"
#include "Objects/DbObjectImpl.h"

class KvDbSymbolTable;
class KvDbSymbolTableImpl;

class KvDbSymbolTableRecordImpl : public KvDbObjectImpl {
public:
  // --- flags; the low four bits belong to the derived records
  enum RecordFlags : KvUInt8 { kDependent = 0x10, kResolved = 0x20, kReferenced = 0x40, kPurged = 0x80 };
#define KV_RECORD_FLAG(getter, setter, bit)                                                                            \
  bool getter() const { return (m_recordFlags & bit) != 0; }                                                           \
  void setter(bool on) { m_recordFlags = static_cast<KvUInt8>(on ? m_recordFlags | bit : m_recordFlags & ~bit); }
  KV_RECORD_FLAG(isDependentOnXref, setDependentOnXref, kDependent)
  KV_RECORD_FLAG(isXrefResolved, setXrefResolved, kResolved)
  KV_RECORD_FLAG(isReferenced, setReferenced, kReferenced)
  KV_RECORD_FLAG(isPurged, setPurged, kPurged)
#undef KV_RECORD_FLAG
  virtual KvUInt16 flags() const { return m_recordFlags; }
  virtual void setFlags(KvUInt16 flags);                // as files hold them
  bool dxfInNameOrFlags(KvDbDxfFiler* filer, int code); // groups 2 and 70 of every record; false: another group

  // --- external references: the block from whose drawing the record comes
  static KvDbObjectId xRefBlockId(const KvDbSymbolTableRecord* record);
  // null: the record depends on none
  static void setXrefBlockId(KvDbSymbolTableRecord* record, const KvDbObjectId& block);
  static void setXrefResolved(KvDbSymbolTableRecord* record, bool resolved);
  virtual void setXrefBlockId(const KvDbObjectId& block, KvDbSymbolTableRecord* record);
  void setDependence(const KvDbObjectId& block); // without a word: on a loaded reference, or with null on none
  // What becomes of a copy for the host whose name is taken there.
  virtual KvDb::DuplicateRecordCloning mergeRule(const KvDbIdMapping& idMap) const {
    return idMap.duplicateRecordCloning();
  }
  // After DXF reading, which knows only the flag and the name "block|record":
  virtual void adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable); // of a dependent record: finds its block
  void verifyXrefDepFlagFromDXF(); // a record without such a name depends on nothing

  // --- the name
  virtual KvString getName() const { return m_Name; }
  virtual void setName(const KvString& name); // as KvDbSymbolTableRecord::setName, without the check of its characters
  virtual void setKeyName(const KvString& name) { m_Name = name; } // behind the back of the table's index
  void restoreName(const KvString& name); // by reading or undo: the table's index follows, whoever else has the name
  void setErased(bool erased) override;   // the index of its table follows
  // What binary filers have in the place of the name. A block has its number, and in DXF its flags, elsewhere.
  virtual const KvString& baseName() const { return m_Name; }
  virtual void restoreBaseName(const KvString& name) { restoreName(name); }
  virtual bool hasDxfFlags() const { return true; }
  virtual KvString getDxfName() const { return getName(); }
  virtual bool needsName() const { return true; }
  // The position of the first character that the name may not have, or -1.
  virtual int verifyName(const KvString& name, bool allowLeadingAsterisk) const;
  // A copy that is in no table yet gets the name that the rule makes of these; false for one that keeps its own.
  virtual bool mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule, const KvString& name,
                          unsigned index, const KvString& prefix);

  bool hasXData(KvDb::DwgVersion version, int filerType) const override;

  // --- conversion. Up to AC1014 a name has 31 characters at most, all capitals.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  // When the record's name is too long, its external reference is to have a short one: the block gets
  // kXrefNameTruncated and joins `marked`.
  void truncateXRefName(KvDbObjectIdArray& marked) const;

protected:
  void dropStandardsExemption(KvDb::SaveType type, KvDb::DwgVersion version); // which old DXF files cannot hold

private:
  KvString shortenedName(const KvString& name) const;
  void restoreLongName();
  KvDbSymbolTableImpl* owningTable() const; // null when the owner is no table in memory
  void dwgInFlags(KvDbDwgFiler* filer);
  void dwgOutFlags(KvDbDwgFiler* filer) const;

  KvUInt8 m_recordFlags = 0;
  KvDbHardPointerId m_xrefBlockId;
  KvString m_Name;
  friend class KvDbSymbolTableRecord;
};
