#pragma once

#include "DbLinetypeTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbAuditInfo;
class KvStandardRecordAudit;

class KvDbLinetypeTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"LTYPE"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;

  // --- ByBlock and ByLayer are not in the list of records. Their positions are the two highest 16-bit numbers, 32766
  // and 32767. A null id means ByLayer.
  enum Special : int { kByBlock, kByLayer, kNotSpecial };
  static Special specialNamed(const KvString& name);
  KvDbHardOwnershipId& special(Special which) { return m_special[which]; }
  const KvDbHardOwnershipId& special(Special which) const { return m_special[which]; }
  std::span<const KvDbHardOwnershipId> leadingRecords() const override { return m_special; }
  void clearLeadingRecord(const KvDbObjectId& id) override {
    for (KvDbHardOwnershipId& special : m_special)
      if (special == id) special.setNull();
  }
  KvDbObjectId getByIndex(long index) const override;
  KvString getNameByIndex(long index) const override;
  long getIndexById(const KvDbObjectId& id) const override;
  long getIndexByName(const KvString& name) const override;
  void forgetIds() override {
    KvDbSymbolTableImpl::forgetIds();
    for (KvDbHardOwnershipId& id : m_special) id.setNull();
  }

  // Ensures that the table has ByBlock, ByLayer and Continuous, and that Continuous is the first record in the list.
  // Without `auditInfo`, creates missing linetypes without a report, as for a new drawing.
  void auditStandardLinetypes(KvDbAuditInfo* auditInfo);
  void addSpecialLinetypes(); // only ByBlock and ByLayer

private:
  void auditSpecialLinetypes(KvStandardRecordAudit& audit);
  KvDbHardOwnershipId m_special[kNotSpecial];
};
