// The summary of a drawing in files up to AC1015. They have no section for it; an xrecord among the named objects
// contains it, with at most ten custom properties.
#pragma once

class KvDbDatabase;
class KvDbDatabaseSummaryInfo;

void kvdbTakeSummaryRecord(KvDbDatabase* database);
// Does nothing if the xrecord says the same as the summary, or belongs to somebody else.
void kvdbStoreSummaryRecord(KvDbDatabase* database);
bool kvdbHoldsSummaryRecord(KvDbDatabase* database); // whether nothing of the summary is missing in the xrecord
// The hyperlink base does not count, since it is also stored as a variable.
bool kvdbIsSummaryEmpty(const KvDbDatabaseSummaryInfo* summary);
