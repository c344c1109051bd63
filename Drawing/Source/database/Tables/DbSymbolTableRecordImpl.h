// KvDbSymbolTableRecordImpl: the data that all records of symbol tables share.
#pragma once

#include "DbIdMapping.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "Objects/DbObjectImpl.h"

class KvDbSymbolTableImpl;

class KvDbSymbolTableRecordImpl : public KvDbObjectImpl {
public:
  // --- flags. The lower four bits belong to the derived records.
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
  virtual void setFlags(KvUInt16 flags);                // as stored in files
  bool dxfInNameOrFlags(KvDbDxfFiler* filer, int code); // reads groups 2 and 70; returns false for others
  // Files may contain any name. A list of values renames the record as KvDbSymbolTableRecord::setName does.
  virtual void takeListedName(const KvString& name);

  // --- xrefs. The block is that of the xref whose drawing contains the record.
  static KvDbObjectId xRefBlockId(const KvDbSymbolTableRecord* record);
  // A null block means that the record does not depend on an xref.
  static void setXrefBlockId(KvDbSymbolTableRecord* record, const KvDbObjectId& block);
  static void setXrefResolved(KvDbSymbolTableRecord* record, bool resolved);
  virtual void setXrefBlockId(const KvDbObjectId& block, KvDbSymbolTableRecord* record);
  void setDependence(const KvDbObjectId& block); // sets a loaded xref, or none if null; no undo, no notification
  virtual void becomeOrdinary() { setDependence(KvDbObjectId()); } // for a record that does not belong to the xref
  // What happens if the host drawing has the record from an earlier load: the definition in the file of the xref
  // replaces it.
  virtual KvDb::DuplicateRecordCloning mergeRule(const KvDbIdMapping&) const { return KvDb::kDrcReplace; }
  // What filers write: null unless the record is dependent, and for a copy that becomes an ordinary record.
  KvDbObjectId xrefBlockFor(const KvDbFiler* filer) const;
  // --- call these after reading a DXF file, which only contains the flag and the name "block|record"
  virtual void adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable); // finds the block of a dependent record
  void verifyXrefDepFlagFromDXF(); // clears the flag if the name has another form

  // --- name
  virtual KvString getName() const { return m_Name; }
  void setName(const KvString& name); // like KvDbSymbolTableRecord::setName, but does not check the characters
  KvString checkedName(const KvString& name) const;      // decoded; throws eInvalidName for invalid characters
  virtual void checkNewName(const KvString& name) const; // throws the same errors as this setName, and changes nothing
  KvDbSymbolTablePtr openTableToRename(const KvString& name) const; // null if the table will not change
  virtual void setKeyName(const KvString& name) { m_Name = name; }  // does not update the index of the table
  // For reading and undo. Also updates the index of the table, even if another record has the name.
  void restoreName(const KvString& name);
  void setErased(bool erased) override;                // also updates the index of the table
  void beforeHandOver(KvDbObject* successor) override; // throws KvError_DuplicateRecordName if its name is in use
  // The name as DWG filers store it. Blocks store their number separately, and in DXF files also their flags.
  virtual const KvString& baseName() const { return m_Name; }
  virtual void restoreBaseName(const KvString& name) { restoreName(name); }
  virtual bool hasDxfFlags() const { return true; }
  virtual KvString getDxfName() const { return getName(); }
  virtual bool needsName() const { return true; }
  // Returns the position of the first invalid character, or -1.
  virtual int verifyName(const KvString& name, bool allowLeadingAsterisk) const;
  // Gives a copy that is not in a table yet a new name, depending on the rule. Returns false if the copy keeps its
  // name.
  virtual bool mangleName(KvDb::DeepCloneType context, KvDb::DuplicateRecordCloning rule, const KvString& name,
                          unsigned index, const KvString& prefix);

  bool hasXData(KvDb::DwgVersion version, int filerType) const override;

  // --- audit
  void audit(KvObjectAudit& audit) override;
  // The flag, the block and the name "block|record" must agree about whether the record depends on an xref.
  virtual void verifyXrefDependence(KvObjectAudit& audit);
  virtual void verifyName(KvObjectAudit& audit);

  // --- conversion. Up to AC1014, a name has at most 31 characters, and only capital letters.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  // DXF files have no place for a record in the table of another class, as damaged drawings may contain.
  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  // If the name of the record is too long, its xref must be saved with a short name: sets kXrefNameTruncated for its
  // block, and adds the block to `marked`.
  void truncateXRefName(KvDbObjectIdArray& marked) const;

protected:
  virtual void storeName(const KvString& name); // after checkNewName; also updates the index of the table
  void dropStandardsExemption(KvDb::SaveType type, KvDb::DwgVersion version); // old DXF files do not support it

private:
  bool isRestoredByUndo() const;                      // for a record with an owner
  bool takesNameOfSource(const KvString& name) const; // for a record in a database
  void auditListing(KvObjectAudit& audit);
  KvString shortenedName(const KvString& name) const;
  void restoreLongName();
  void dwgInFlags(KvDbDwgFiler* filer);
  void dwgOutFlags(KvDbDwgFiler* filer) const;

  KvUInt8 m_recordFlags = 0;
  KvDbHardPointerId m_xrefBlockId;
  KvString m_Name;
  friend class KvDbSymbolTableRecord;
};
