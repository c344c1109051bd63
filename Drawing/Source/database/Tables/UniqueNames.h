// Names that no record of a table has yet.
#pragma once

#include "KvCodePage.h"
#include "KvString.h"

class KvDbSymbolTableRecord;

// Leaves a name that is free in the record's table. Another gets the first suffix that makes it so: behind it, or in
// place of its last characters when it would come to 26.
void kvdbMakeUniqueRecordName(const KvDbSymbolTableRecord* record, KvString& name, KvCodePageId codePage);
