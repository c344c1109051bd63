// KvDbLayerTable: the layers of a drawing. It always contains layer "0".
#pragma once

#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"

class KvDbLayerTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayerTable, KvDbLayerTableImpl);

  void generateUsageData(); // updates KvDbLayerTableRecord::isInUse; not a change of the drawing

  // --- layers that the user has not yet accepted (see KvDbLayerTableRecord::isReconciled)
  bool hasUnreconciledLayers() const;
  KvResult getUnreconciledLayers(KvDbObjectIdArray& ids) const; // replaces the contents of `ids`
};

using KvDbLayerTablePtr = KvSmartPtr<KvDbLayerTable>;
