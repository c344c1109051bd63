// KvDbTextStyleTable: the text styles of a drawing, and with them the shape files that it loads. A shape file is known
// by its file: it needs no name, and several may have the same.
#pragma once

#include "DbSymbolTable.h"
#include "DbTextStyleTableRecord.h"

class KvDbTextStyleTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbTextStyleTable, KvDbTextStyleTableImpl);
  // KvError_DuplicateRecordName also for a shape file that is loaded already.
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
};

using KvDbTextStyleTablePtr = KvSmartPtr<KvDbTextStyleTable>;
