#pragma once

#include "DbAbstractViewTable.h"
#include "Tables/DbSymbolTableRecordImpl.h"
#include "ViInfo.h"

class KvDbAbstractViewTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvViInfo {
public:
  virtual bool isModelSpaceView() const { return true; }
  virtual bool isUcsOptional() const { return false; } // it counts only with m_ucsFlag
  bool hasUcs() const { return m_ucsFlag || !isUcsOptional(); }
  KvUcsSpace ucsSpace() const { return isModelSpaceView() ? KvUcsSpace::kModel : KvUcsSpace::kPaper; }

  void audit(ObjectAudit& audit) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;
  bool dxfInCamera(KvDbDxfFiler* filer, int code); // name, flags, 40, 42 to 44, 71; false: another group

  bool m_ucsFlag = false; // a view has a coordinate system; a tile keeps its own
  double m_viewWidth = 1;
};
