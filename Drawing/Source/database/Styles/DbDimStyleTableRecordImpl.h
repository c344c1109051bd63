// KvDbDimStyleTableRecordImpl: the data of a dimension style. The database reads and assigns all its values at once.
// Its member functions are defined in the entity module.
#pragma once

#include "DbDimStyleTable.h"
#include "DimensionInfo.h"
#include "Tables/DbSymbolTableRecordImpl.h"

class KvDwgFields;

class KvDbDimStyleTableRecordImpl : public KvDbSymbolTableRecordImpl, public KvDimensionInfo {
public:
  int dxfHandleCode() const override { return 105; } // in old files, 5 is the code of an arrowhead
  void audit(KvObjectAudit& audit) override;
  // Values that a version does not support are stored in the round-trip record.
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  bool isAnnotative() const override { return isAnnotativeByXdata(); }

  void fileFields(KvDwgFields file);
  void dxfOutValues(KvDbDxfFiler* filer) const;
  bool dxfInValue(KvDbDxfFiler* filer, int code); // returns false if no variable has this code
};

// Creates "Standard" or "ISO-25", with the default values of the measurement system. The drawing must have a dimension
// style table without a style of that name.
KvDbObjectId kvdbAddStandardDimStyle(KvDbDatabase* database, KvDb::MeasurementValue measurement);
