// External references: a block that shows another drawing without holding it.
//
//   KvDbBlockTableRecordPtr site = KvDbXRefManExt::addNewXRefDefBlock(plan, L"site.dwg", L"Site");
//   if (KvDbXRefMan::load(site) == eOk) ...   // walking the block now walks that drawing's model space
//
// Loading reads the file into a drawing of its own and brings its layers, styles and blocks into the host's tables
// under names like "Site|Walls". Ids of that drawing then lead to the host's records. To read a file again, unload and
// load.
//
// Objects and variables of the host may name those records. When one goes they get its bound copy, or else the host's
// standard record of the kind. A loaded drawing is saved and copied under its own names; only who copies from it into
// its host in several calls has to call restoreOriginalXrefSymbols first.
//
// An operation on one reference does all or nothing, and is undone with its step. Application events tell of it
// (RxEvents.def); a veto throws eVetoed. What a reactor throws when all is done comes out after the last event. All
// refuse with eNoDatabase, eTraceMode while the host's TRACEMODE is 2, and eLongTransactionActive.
#pragma once

#include "DbBlockTableRecord.h"

class KvDbLayerTableRecord;
class KvDbLinetypeTableRecord;
class KvDbTextStyleTableRecord;

class KvDbXRefMan {
public:
  // --- loading. A block without a path is looked for by its name. References within the drawing become blocks of the
  // host, but for overlays and those that lead in a ring, of which the host is warned.
  // eOk also when it is loaded already. eNotXref; eFileNotFound, and the block shows its path; or why reading or
  // merging failed. The block may be open for read.
  static KvResult load(KvDbBlockTableRecord* block);
  static KvResult load(KvDbDatabase* host, const KvString& blockName); // throws when there is no such block
  static KvResult load(const KvDbObjectIdArray& blocks);               // goes on after a failure, and answers the last
  // Likewise all that are inserted, and those within them. skipSettled: not those that are unloaded or have failed.
  static KvResult loadAll(KvDbDatabase* host, bool skipSettled = true);

  // --- unloading: the block and its inserts stay and show nothing. Its layers, linetypes and text styles stay while
  // VISRETAIN is on. Refusals are thrown. The block is open for write, as in all that follow.
  static void unload(KvDbBlockTableRecord* block);
  static void unload(const KvDbObjectIdArray& blocks); // up to the first failure
  static void unloadAll(KvDbDatabase* host);

  // Erases the block, its inserts, its records and the references that only it has needed. eNotXref; eNestedXref while
  // another loaded reference inserts it.
  static KvResult detach(KvDbBlockTableRecord* block);
  // The block becomes an ordinary one with copies of the entities, and then so do the references within it, as far as
  // they can. Its records get names like "Site$0$Walls"; with insertBind their plain names, and where the host has one
  // of these its own record serves. eNotXref, eFileNotFound unless it is loaded, or why copying failed: the host is
  // warned of these.
  static KvResult bind(KvDbBlockTableRecord* block, bool insertBind = false);
  // An overlay does not come along into drawings that show the host. Throws eNotXref, eTraceMode.
  static void setOverlaid(KvDbBlockTableRecord* block, bool overlaid = true);
};

class KvDbXRefManExt {
public:
  // --- references made by hand. While TRACEMODE is 2 these answer null, and the two for nested ids throw eTraceMode.
  // A reference of that name that is loaded is answered as it is; one that is not gives its id to the new block.
  // KvError_DuplicateRecordName for the name of an ordinary block. The password joins the host's cache.
  static KvDbBlockTableRecordPtr addNewXRefDefBlock(KvDbDatabase* host, const KvString& path, const KvString& blockName,
                                                    bool overlaid = false, const KvString& password = KvString(),
                                                    KvDbHandle handle = 0);
  // Records named "block|name", open for write. eNullObject, eNotXref, eNoDatabase, eReservedLayer, eReservedLinetype.
  // A text style without a name is a file of shapes.
  static KvSmartPtr<KvDbLayerTableRecord> addNewXRefDependentLayer(const KvDbBlockTableRecord* block,
                                                                   const KvString& name);
  static KvSmartPtr<KvDbLayerTableRecord> addNewXRefDependentLayer(KvDbObjectId block, const KvString& name);
  static KvSmartPtr<KvDbLinetypeTableRecord> addNewXRefDependentLinetype(const KvDbBlockTableRecord* block,
                                                                         const KvString& name);
  static KvSmartPtr<KvDbLinetypeTableRecord> addNewXRefDependentLinetype(KvDbObjectId block, const KvString& name);
  static KvSmartPtr<KvDbTextStyleTableRecord> addNewXRefDependentTextStyle(const KvDbBlockTableRecord* block,
                                                                           const KvString& name);
  static KvSmartPtr<KvDbTextStyleTableRecord> addNewXRefDependentTextStyle(KvDbObjectId block, const KvString& name);
  static void addNestedXRefId(KvDbBlockTableRecord* block, KvDbObjectId nested);            // eNotXref, as the next
  static void getNestedXRefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids);  // appends the living ones
  static KvDbObjectId getSymbolTableRecordXrefBlockId(const KvDbSymbolTableRecord* record); // null: it depends on none

  // These records of loaded references, and all that they need, become the host's own under names like "Site$0$Walls";
  // the references go on using them. eInvalidInput for what is no record, eViewInXref for one that depends on no
  // reference: then nothing has happened. Else the first failure of a reference; those before it are bound.
  static KvResult bindRecords(const KvDbObjectIdArray& ids, KvDbDatabase* host);
  // Erases the references that nothing inserts, with their records; not those with "|" in their names.
  static void purgeUnreferencedXrefs(KvDbDatabase* host);
};
