#pragma once

#include "DbAbstractViewTable.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "ViInfo.h"

class KvDbAbstractViewTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvViInfo {
public:
  virtual bool isModelSpaceView() const { return true; }
  virtual bool isUcsOptional() const { return false; } // if true, the UCS is only valid with m_ucsFlag
  bool hasUcs() const { return m_ucsFlag || !isUcsOptional(); }
  KvUcsSpace ucsSpace() const { return isModelSpaceView() ? KvUcsSpace::kModel : KvUcsSpace::kPaper; }

  void audit(KvObjectAudit& audit) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  bool dxfInCamera(KvDbDxfFiler* filer, int code); // reads name, flags, 40, 42 to 44 and 71; returns false for others

  // For a named view, whether it has a UCS. For a model-space viewport, whether the UCS is saved with it.
  bool m_ucsFlag = false;
  double m_viewWidth = 1;
};
