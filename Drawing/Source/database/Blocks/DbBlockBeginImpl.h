#pragma once

#include "DbBlockBegin.h"
#include "Entities/DbEntityImpl.h"

class KvDbAuditInfo;

class KvDbBlockBeginImpl : public KvDbEntityImpl {
public:
  // In files, the number of an anonymous block is stored only in its begin marker. Gives the block this name.
  void nameBlock(const KvString& name, KvDb::DwgVersion version, const KvDbAuditInfo* audit);
  void endMTLoading(KvDbObject* marker, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void audit(KvObjectAudit& audit) override;

  KvString m_nameForBlock; // read by a worker thread, which cannot open the block
};
