// The steps of operations on xrefs. They must run in a transaction of the host drawing.
#pragma once

#include "Cloning/DbIdMappingImpl.h"
#include "DbBlockTableRecord.h"
#include <functional>
#include <unordered_map>
#include <unordered_set>

// --- the names of bound records

// "Site$0$Walls" for the record "Walls" of the xref "Site". An asterisk, which hides layers, is only valid at the
// beginning, as in "*Site$0$Walls".
KvString kvdbBoundName(const KvString& xref, unsigned index, const KvString& name);
KvString kvdbBoundName(const KvString& name); // the same for "Site|Walls"; returns names without "|" unchanged

// --- merging

KvDbIdMappingImplPtr kvdbNewXrefMapping(KvDbDatabase* reference, const KvDbObjectId& block);
// The loaded drawing must have its original names. Copies its layers, with everything they need, to the host drawing,
// adds its other records to the tables of the host drawing, and redirects its ids. `translate` is
// kvdbTranslateClonedIds, with or without its notification. `outdated` receives the nested xrefs that are loaded and
// got the path of another file. If it is null, loaded ones keep their paths.
void kvdbMergeXref(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, void (*translate)(KvDbIdMapping&),
                   KvDbObjectIdArray* outdated = nullptr);
void processNestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, KvDbObjectIdArray* outdated);
// Loaded drawings that contain this xref may have records of it, from their files. While it is loaded, the ids of these
// records open its records in the host drawing. Call this after loading and after unloading it.
void kvdbForwardNestedRecords(KvDbDatabase* host, const KvDbObjectId& block);
// Call this when these xrefs have been erased. The files of loaded drawings may still list them, though the xref that
// contained them does not any more. Their ids then open the same empty block as those of xrefs that are not followed.
void kvdbForwardErasedXrefs(KvDbDatabase* host, const std::unordered_set<KvDbStub*>& blocks);
// Call this when the copied records of the xref have become ordinary ones. These ids continue to open them, or those
// that have replaced them.
void kvdbBindNestedRecords(KvDbDatabase* host, const KvDbObjectId& block, const KvDbIdMapping& successors);
// Call this when the xref has been copied to the host drawing, with the mapping of the copy. Drawings that contain the
// xref, but are loaded later, will use these records.
void kvdbKeepBoundRecords(KvDbIdMapping& idMap);
// Returns true if the record, which has the wanted name in the host drawing, cannot be used for the block because it
// belongs to another xref.
bool kvdbIsOfOtherXref(const KvDbObjectId& record, const KvDbObjectId& block);

// --- files (XrefPaths.cpp)

KvString kvdbFileKeyOf(const KvString& path);                 // the same for all ways to write a path
KvString kvdbFindXrefFile(const KvDbBlockTableRecord* block); // empty if it is missing
// For blocks of different drawings: whether both are xrefs that show the same file.
bool kvdbIsSameXref(const KvDbBlockTableRecord* block, const KvDbBlockTableRecord* other);
// Whether their paths lead to the same place, even if there is no file now.
bool kvdbHasSamePlace(const KvDbBlockTableRecord* block, const KvDbBlockTableRecord* other);
// The path by which another drawing refers to the file of the block. A relative one starts at the folder of that
// drawing, also while the file is missing.
struct KvXrefPath {
  KvString path;
  KvString file; // empty if it is missing
};
KvXrefPath kvdbXrefPathIn(KvDbDatabase* drawing, const KvDbBlockTableRecord* block);
// Call this when the first xref, which has the name of the other one, is going to be shown in its place. Warns the
// application if both files exist and differ.
void kvdbWarnIfXrefShowsOther(const KvDbBlockTableRecord* used, const KvDbBlockTableRecord* wanted);

// --- reverting a merge

// Restores the original names and records of the loaded drawing, and removes it from the tables and blocks of the host
// drawing. Its link keeps the block and the bound records. For `code`, see kvdbWriteXrefLinkUndo.
void kvdbUnlinkXref(KvDbDatabase* reference, int code);
// Sets the drawing of the block. Null releases the current drawing, which must have been unlinked. Also erases the
// entities of the block itself, such as the text about a missing file.
void kvdbSetXrefDatabase(KvDbBlockTableRecord* block, KvDbDatabase* reference);
// Runs `work`, which copies from `source`. If this is a loaded xref, it has its original names meanwhile.
void kvdbWithOwnXrefSymbols(KvDbDatabase* source, KvDbDatabase* destination, const std::function<void()>& work);

// --- replacing removed records in the objects and variables of the host drawing. They get the successor in the mapping
// if there is one. Otherwise they get the record of the host drawing with the same name, its standard record of that
// class, or null. For records, the rest of a partially opened drawing is read first.

// The loaded drawing must have been unlinked.
void kvdbRepointUsersOfDrawing(KvDbDatabase* host, const KvDbDatabase* reference, KvDbIdMapping* successors);
void kvdbRepointUsersOfRecords(KvDbDatabase* host, const KvDbObjectIdArray& records, KvDbIdMapping* successors);
// Call this before arrow blocks of the xref are renamed. Dimension overrides that contain their names get their ids.
void kvdbStoreNamedArrowsById(KvDbDatabase* host, const KvDbObjectId& block);
// Returns those of the records that neither objects nor variables of the host drawing need.
KvDbObjectIdArray kvdbUnneededDependentRecords(KvDbDatabase* host, const KvDbObjectIdArray& records);
// The xrefs among these that have such a needed record, for example the layer of a line in the host drawing.
KvDbObjectIdArray kvdbXrefsWithNeededRecords(KvDbDatabase* host, const KvDbObjectIdArray& blocks);
// Returns those that no other record of a loaded xref needs, such as a layer with the linetype of a nested xref.
KvDbObjectIdArray kvdbRecordsUnneededByXrefs(const KvDbDatabase* host, const KvDbObjectIdArray& records);
// Called for the duration of a save. Without VISRETAIN, files contain only the dependent records that the host drawing
// needs.
void kvdbEraseUnsavedXrefRecords(KvDbDatabase* host);
// First replaces the records in other objects, by their successors in the mapping if there are any. A shape file that
// other linetypes need becomes part of the host drawing. Records that cannot be erased are kept.
void kvdbEraseXrefDependentRecords(KvDbDatabase* host, const KvDbObjectIdArray& records,
                                   KvDbIdMapping* successors = nullptr);

// --- the host drawing

// false for a copy of the block, which only shares the drawing
bool kvdbHasOwnXrefDatabase(const KvDbBlockTableRecord* block);
bool kvdbIsShapeFileStyle(const KvDbObject* record);
// Call this before another xref replaces the block, whose records stay, except in undo. Unloads its drawing if it has
// one, and throws the same errors as KvDbXRefMan::unload.
void kvdbUnloadBeforeBlockIsReplaced(KvDbBlockTableRecord* block);
// Call this before the block of an xref is erased, loses its id, or becomes an ordinary one. The same, and also erases
// the records of the xref. Does nothing for other blocks.
void kvdbRemoveXrefOfBlock(KvDbBlockTableRecord* block);
KvDbObjectIdArray kvdbXrefBlocks(const KvDbDatabase* host); // not erased, in the order of the table
// Whether the block is an inserted xref of which it is not known yet which xrefs it contains: files up to AC1014 do not
// say that.
bool kvdbMayContainAnyXref(const KvDbBlockTableRecord* block);
// The tables whose records may depend on xrefs. Each precedes the tables to which its records refer.
KvDbObjectIdArray kvdbDependentTables(const KvDbDatabase* database);
// The records of the host drawing itself that depend on the block and are not erased, from one table or from all.
KvDbObjectIdArray kvdbDependentRecords(const KvDbObjectId& table, const KvDbObjectId& block);
std::unordered_map<KvDbStub*, KvDbObjectIdArray> kvdbDependentRecordsByXref(const KvDbObjectId& table); // of all xrefs
KvDbObjectIdArray kvdbDependentRecords(const KvDbDatabase* host, const KvDbObjectId& block);
// The blocks of the host drawing itself that loading this xref has copied, such as "Site|Arrow", and the anonymous ones
// that these contain. Finds them by name, since a drawing can have many blocks.
KvDbObjectIdArray kvdbCopiedXrefBlocks(const KvDbBlockTableRecord* block);
KvDbObjectIdArray kvdbCopiedXrefRecords(const KvDbBlockTableRecord* block); // these, and those in the other tables
// Called after the block has been renamed. "Site|Walls" becomes "Plot|Walls", so that the next load finds the layer
// with the properties that the host drawing has given it. Also renames the layer states of the xref.
void kvdbRenameDependentRecords(const KvDbObjectId& block, const KvString& formerName);
// Maps each block to the xrefs that list it as nested.
std::unordered_multimap<KvDbStub*, KvDbObjectId> kvdbEnclosingXrefsByBlock(const KvDbDatabase* host);
// Erases those of the xrefs that are not inserted or nested anywhere. Same as detaching them, but without
// notifications.
void kvdbDropUnusedXrefs(KvDbDatabase* host, const KvDbObjectIdArray& blocks);
