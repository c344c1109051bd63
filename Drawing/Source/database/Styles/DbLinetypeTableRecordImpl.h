#pragma once

#include "DbLinetypeTableRecord.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "Gi/KvGiLinetype.h"

class KvDbLinetypeTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvGiLinetype {
public:
  enum Alignment : char { kNormal = 'A', kScaledToFit = 'S' }; // files may contain other values
  static constexpr int kMostDashes = 127;
  static constexpr KvUInt32 kMostInDxf = 12; // other programs do not read more

  // Throws eInvalidInput if a standard linetype would get another name, except for upper and lower case.
  void setName(const KvString& name) override;

  void audit(ObjectAudit& audit) override;
  void adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) override; // also of the shape files of its dashes
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvString m_comments;
  char m_alignment = kNormal;
};
