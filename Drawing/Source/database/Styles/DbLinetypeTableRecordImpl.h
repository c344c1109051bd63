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
  void checkNewName(const KvString& name) const override;

  void audit(KvObjectAudit& audit) override;
  void adjustXrefDependenceFromDXF(const KvDbSymbolTable* blockTable) override; // also of the shape files of its dashes
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  // The pattern for the graphics layer. One without dashes has the length 0.
  static KvGiLinetype pattern(const KvDbLinetypeTableRecord* record);
  // The factor by which patterns in model space are enlarged to keep their size on paper (MSLTSCALE).
  static double currentFactor(const KvDbDatabase* drawing); // 1 on a layout
  static double modelFactor(const KvDbDatabase* drawing);   // whichever tab is current

  KvString m_comments;
  char m_alignment = kNormal;
};
