// KvDbLayerTable: the layers of a drawing. Layer "0" is always among them.
#pragma once

#include "DbLayerTableRecord.h"
#include "DbSymbolTable.h"

class KvDbLayerTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbLayerTable, KvDbLayerTableImpl);

  void generateUsageData(); // finds out what KvDbLayerTableRecord::isInUse answers; no change of the drawing

  // --- layers that nobody has looked at since they came (see KvDbLayerTableRecord::isReconciled)
  bool hasUnreconciledLayers() const;
  KvResult getUnreconciledLayers(KvDbObjectIdArray& ids) const; // replaces the list
};

using KvDbLayerTablePtr = KvSmartPtr<KvDbLayerTable>;
