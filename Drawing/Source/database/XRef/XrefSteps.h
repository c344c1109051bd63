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
// For copying from a drawing that may be a loaded reference.
void kvdbWithOwnXrefSymbols(KvDbDatabase* source, KvDbDatabase* destination, const std::function<void()>& work);

// --- objects and variables of the host that name what goes. They get the successor, where the mapping has one; else
// the host's record of that name, its standard record of the kind, or null. What is still in its file is not read.

// unlinked
void kvdbRepointUsersOfDrawing(KvDbDatabase* host, const KvDbDatabase* reference, KvDbIdMapping* successors);
void kvdbRepointUsersOfRecords(KvDbDatabase* host, const KvDbObjectIdArray& records, KvDbIdMapping* successors);
// After their users. A file of shapes that other linetypes need becomes the host's own; one that refuses stays.
void kvdbEraseXrefDependentRecords(KvDbDatabase* host, const KvDbObjectIdArray& records);

// --- the host's side

bool kvdbHasOwnXrefDatabase(const KvDbBlockTableRecord* block); // a copy of a block only shares the drawing
bool kvdbIsShapeFileStyle(const KvDbObject* record);
// Before a block gives up its id or its life, outside undo: unloads its drawing, if it has one. Throws as unloading.
void kvdbUnloadLeavingBlock(KvDbBlockTableRecord* block);
KvDbObjectIdArray kvdbXrefBlocks(const KvDbDatabase* host);          // living ones, in the order of the table
KvDbObjectIdArray kvdbDependentTables(const KvDbDatabase* database); // whose records may depend; users before the used
// The living records of the host's own that depend on the block: of one table, or of all.
KvDbObjectIdArray kvdbDependentRecords(const KvDbObjectId& table, const KvDbObjectId& block);
KvDbObjectIdArray kvdbDependentRecords(const KvDbDatabase* host, const KvDbObjectId& block);
// For each block, the references that list it as nested.
std::unordered_multimap<KvDbStub*, KvDbObjectId> kvdbXrefsAround(const KvDbDatabase* host);
// Erases those of these references that nothing inserts or nests any more, as detaching does, but without its events.
void kvdbDropUnusedXrefs(KvDbDatabase* host, const KvDbObjectIdArray& blocks);
