// Finding unused names for records.
#pragma once

#include "KvCodePage.h"
#include "KvString.h"

class KvDbSymbolTableRecord;

// Changes `name` if a record of the table has it: appends the first suffix that makes it unique. If the result would
// have more than 25 characters, the suffix replaces the last characters of the name.
void kvdbMakeUniqueRecordName(const KvDbSymbolTableRecord* record, KvString& name, KvCodePageId codePage);
