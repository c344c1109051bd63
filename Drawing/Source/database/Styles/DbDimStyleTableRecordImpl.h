// KvDbDimStyleTableRecordImpl: the data of a dimension style. The database reads and assigns its values as one block;
// the entity module has the bodies of its operations.
#pragma once

#include "DbDimStyleTable.h"
#include "DimensionInfo.h"
#include "Tables/DbSymbolTableRecordImpl.h"

class DwgFields;

class KvDbDimStyleTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvDimensionInfo {
public:
  int dxfHandleCode() const override { return 105; } // old files have an arrowhead under 5
  // What a version has no place for travels in the round-trip record.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  void fileFields(DwgFields file);
  void dxfOutValues(KvDbDxfFiler* filer) const;
  bool dxfInValue(KvDbDxfFiler* filer, int code); // false: no variable has the code
};

// "Standard" or "ISO-25", with the defaults of the measurement. The drawing has its table, and no style of that name.
KvDbObjectId kvdbAddStandardDimStyle(KvDbDatabase* database, KvDb::MeasurementValue measurement);
