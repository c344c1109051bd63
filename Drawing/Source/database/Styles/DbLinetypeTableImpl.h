#pragma once

#include "DbLinetypeTable.h"
#include "Tables/DbSymbolTableImpl.h"

class KvDbAuditInfo;
class StandardRecordAudit;

class KvDbLinetypeTableImpl : public KvDbSymbolTableImpl {
public:
  KvString dxfTableName() const override { return L"LTYPE"; }
  bool isValidRecordClass(const KvRxClass* cls) const override;
  KvDbObjectId idForFile(const KvDbObjectId& id, bool visretain) const override;

  // --- ByBlock and ByLayer stand outside the list of records, at the last positions that 16 bits hold. A null id means
  // ByLayer.
  enum Special : int { kByBlock, kByLayer, kNotSpecial };
  static Special specialNamed(const KvString& name);
  KvDbHardOwnershipId& special(Special which) { return m_special[which]; }
  const KvDbHardOwnershipId& special(Special which) const { return m_special[which]; }
  std::span<const KvDbHardOwnershipId> leadingRecords() const override { return m_special; }
  KvDbObjectId getByIndex(long index) const override;
  KvString getNameByIndex(long index) const override;
  long getIndexById(const KvDbObjectId& id) const override;
  long getIndexByName(const KvString& name) const override;
  void forgetIds() override {
    KvDbSymbolTableImpl::forgetIds();
    for (KvDbHardOwnershipId& id : m_special) id.setNull();
  }

  // The table has ByBlock, ByLayer and Continuous, the last as the first of its list. Without a context what is missing
  // is made silently, as for a new drawing.
  void auditStandardLinetypes(KvDbAuditInfo* auditInfo);

private:
  void auditSpecialLinetypes(StandardRecordAudit& audit);
  KvDbHardOwnershipId m_special[kNotSpecial];
};
