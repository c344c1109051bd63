// KvDbTextStyleTable: contains the text styles of a drawing and its shape files. A shape file is identified by its file
// name: the record needs no name, and several shape files can have the same one.
#pragma once

#include "DbSymbolTable.h"
#include "DbTextStyleTableRecord.h"

class KvDbTextStyleTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbTextStyleTable, KvDbTextStyleTableImpl);
  // Also throws KvError_DuplicateRecordName if the table already contains this shape file. Files may have several
  // records for one, such as that of an xref beside the drawing's own, so all are accepted while the drawing is loaded.
  KvDbObjectId add(KvDbSymbolTableRecord* record) override;
};

using KvDbTextStyleTablePtr = KvSmartPtr<KvDbTextStyleTable>;
