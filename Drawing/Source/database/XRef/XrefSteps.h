// The steps of which the operations on external references are made. They run in a transaction of the host.
#pragma once

#include "Cloning/DbIdMappingImpl.h"
#include "DbBlockTableRecord.h"
#include <functional>
#include <unordered_map>

// --- merging

KvDbIdMappingImplPtr kvdbNewXrefMapping(KvDbDatabase* reference, const KvDbObjectId& block);
// The drawing has its own names. Its layers, with what they need, are copied into the host, its other records lent,
// and its ids redirected. `translate` is kvdbTranslateClonedIds, with or without its event.
void kvdbMergeXref(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, void (*translate)(KvDbIdMapping&));
void processNestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block);
// The host cannot use this record of the wanted name for the block: it is another reference's.
bool kvdbIsOfOtherXref(const KvDbObjectId& record, const KvDbObjectId& block);

// --- and back

// The drawing has its own names and records again, and the host's tables and blocks name nothing of it. Its block and
// its bound records stay noted. code: of kvdbWriteXrefLinkUndo.
void kvdbUnlinkXref(KvDbDatabase* reference, int code);
// Null: the block lets its drawing go, which has been unlinked. The text that tells of a missing file goes either way.
void kvdbSetXrefDatabase(KvDbBlockTableRecord* block, KvDbDatabase* reference);
void kvdbWithOwnXrefSymbols(KvDbDatabase* database, const std::function<void()>& work); // any drawing will do

// --- the host's side

KvDbObjectIdArray kvdbXrefBlocks(const KvDbDatabase* host);          // living ones, in the order of the table
KvDbObjectIdArray kvdbDependentTables(const KvDbDatabase* database); // whose records may depend; users before the used
// The living records of the host's own that depend on the block: of one table, or of all.
KvDbObjectIdArray kvdbDependentRecords(const KvDbObjectId& table, const KvDbObjectId& block);
KvDbObjectIdArray kvdbDependentRecords(const KvDbDatabase* host, const KvDbObjectId& block);
// For each block, the references that list it as nested.
std::unordered_multimap<KvDbStub*, KvDbObjectId> kvdbXrefsAround(const KvDbDatabase* host);
// Erases those of these references that nothing inserts or nests any more, as detaching does, but without its events.
void kvdbDropUnusedXrefs(KvDbDatabase* host, const KvDbObjectIdArray& blocks);
