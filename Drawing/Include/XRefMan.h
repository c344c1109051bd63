// External references (xrefs): blocks that show another drawing file without copying it. The drawing that contains the
// xref is called the host drawing.
//
//   KvDbBlockTableRecordPtr site = KvDbXRefManExt::addNewXRefDefBlock(plan, L"site.dwg", L"Site");
//   if (KvDbXRefMan::load(site) == eOk) ...   // walking the block now walks that drawing's model space
//
// Loading reads the file into a separate database, and copies its layers, linetypes, text styles and dimension styles
// to the host drawing under names like "Site|Walls". The ids of these records in the loaded database then open the
// copies. Each load takes their definitions from the file, but with VISRETAIN, layers keep the properties that they
// have in the host drawing. Extended data and entries of extension dictionaries that applications have attached to
// the copies are kept, also those that came from the file and are no longer in it. To reload an xref, unload it and
// load it again. Then get the ids of its blocks, such as "Site|Door", from the block table anew: the former ones may
// open nothing, or a block that is not shown any more.
//
// The records of a nested xref are shared by all loaded drawings that contain it. While it is not loaded, or if it is
// an overlay, these drawings use their own records of it, to which the host drawing cannot refer.
//
// Objects and system variables of the host drawing may refer to these copies as to records of its own. Only layers of
// the host drawing cannot have a linetype of an xref. Copies that an application makes of them within the host drawing
// belong to that drawing. When such a record is removed, its users refer to its bound copy if there is one, and
// otherwise to a standard record of the host drawing. Blocks of an xref are only listed in the host drawing, which
// cannot refer to them, except for the arrowheads of dimension styles, which are copied. When a loaded database is
// saved, audited or copied, its records have their original names.
//
// In the loaded database itself, the ids of layers and the like open the copies in the host drawing, so that "Walls" is
// not found there, and changes of such a record change the host drawing. Before you find, create, change or erase
// records in it, or copy from it into the host drawing in several calls, give it its own records back, and merge it
// again afterwards:
//
//   KvDbDatabase* reference = site->xrefDatabase();
//   reference->restoreOriginalXrefSymbols();
//   ... // KvDbSymUtil::getLayerId(L"Walls", reference)
//   reference->restoreForwardingXrefSymbols();
//
// An operation on one xref either succeeds completely or changes nothing, and can be undone. Reactors are notified of
// it (RxEvents.def) and can prevent it; the operation then throws eVetoed. If a reactor throws when the operation has
// already been completed, the exception is rethrown after the last notification.
//
// Operations fail with eNoDatabase if there is no database, with eTraceMode while TRACEMODE of the host drawing is 2,
// and with eLongTransactionActive during a long transaction. Functions that return a KvResult return these errors, and
// the others throw them. bindRecords and purgeUnreferencedXrefs do not check TRACEMODE, and setOverlaid and
// purgeUnreferencedXrefs are also possible during a long transaction.
#pragma once

#include "DbBlockTableRecord.h"

class KvDbLayerTableRecord;
class KvDbLinetypeTableRecord;
class KvDbTextStyleTableRecord;

class KvDbXRefMan {
public:
  // --- loading. The file is searched for by the path of the block, or by the block's name if it has no path. Xrefs in
  // the loaded drawing become nested xrefs of the host drawing. Overlays are omitted, and so are circular xrefs, which
  // are reported to the application as warnings. If the host drawing has an xref with the name of a nested one, that is
  // used, and the application gets a warning if it shows another file. But if a drawing now refers to another file than
  // before for a nested xref, that is shown from then on, unless the host drawing itself or another loaded drawing
  // still needs the former one. The nested xref is reloaded for this if necessary.

  // Loads the xref; the block may be open for read. Returns eOk also if it is already loaded, and eNotXref if the block
  // is not an xref. Returns eFileNotFound if the file is missing; the block then shows a text with the path. Otherwise
  // returns the error that occurred while reading or merging the drawing. The application also gets a warning that
  // names the xref.
  static KvResult load(KvDbBlockTableRecord* block);
  static KvResult load(KvDbDatabase* host, const KvString& blockName); // throws if there is no block of this name
  static KvResult load(const KvDbObjectIdArray& blocks); // continues after failures, and returns the last error
  // Loads all xrefs that are inserted in the drawing, and their nested xrefs. Continues after failures, and returns the
  // last error. skipSettled omits xrefs that have been unloaded, and those whose file could not be read before, even if
  // only because the application cancelled that; files that were missing are searched for again. So after a cancelled
  // loadAll, the next one returns eOk without loading these xrefs. loadAll(host, false) loads them. Those that it does
  // not reach, such as xrefs that are not inserted, do not count as unloaded afterwards, unless redo is possible.
  static KvResult loadAll(KvDbDatabase* host, bool skipSettled = true);

  // --- The following functions require the block to be open for write.

  // Unloads the xref. The block and its inserts remain, but show nothing. The copied records remain if VISRETAIN is on.
  // Otherwise, only those remain that the host drawing uses. The same applies to saved files. If the file changes
  // before the xref is loaded again, the former drawing stays in memory for undo, until KvDbDatabase::clearUndo is
  // called.
  static void unload(KvDbBlockTableRecord* block);
  static void unload(const KvDbObjectIdArray& blocks); // stops at the first failure
  static void unloadAll(KvDbDatabase* host);

  // Erases the block, its inserts, the records of the xref, and nested xrefs that are not needed otherwise. Returns
  // eNotXref if the block is not an xref, and eNestedXref if another loaded xref inserts it. The drawing of the xref
  // stays in memory for undo, until KvDbDatabase::clearUndo is called.
  static KvResult detach(KvDbBlockTableRecord* block);
  // Converts the xref to an ordinary block with copies of its entities, and then its nested xrefs as far as possible.
  // The records of the xref get names like "Site$0$Walls". So do objects in its named objects dictionary whose keys the
  // host drawing has, too, but two dictionaries are merged. With insertBind, the records keep their original names, and
  // are replaced by records of the host drawing that have the same names. Where a layer of the xref was frozen in a
  // viewport, the layer that replaces it is then frozen in that viewport, too, with all that the host drawing has on
  // it. If the host drawing has given a layer a linetype of another xref, that is bound like by
  // KvDbXRefManExt::bindRecords. Returns eNotXref if the block is not an xref, eFileNotFound if it is not loaded, or
  // the error that occurred while copying; these are also reported to the application as warnings.
  static KvResult bind(KvDbBlockTableRecord* block, bool insertBind = false);
  // An overlay is ignored if the host drawing itself is used as an xref. Throws eNotXref if the block is not an xref.
  static void setOverlaid(KvDbBlockTableRecord* block, bool overlaid = true);
};

class KvDbXRefManExt {
public:
  // --- creation of xrefs and of their records. While TRACEMODE is 2, these functions do nothing and return null, but
  // addNestedXRefId and getNestedXRefIds throw eTraceMode.

  // Adds a block for an xref and returns it open for write. If the drawing has an xref of this name, returns its block
  // if it is loaded, and otherwise replaces it by a new block with the same id. `password` is added to the
  // application's password cache. Throws eEmptyName if blockName is empty, and KvError_DuplicateRecordName if an
  // ordinary block has this name.
  static KvDbBlockTableRecordPtr addNewXRefDefBlock(KvDbDatabase* host, const KvString& path, const KvString& blockName,
                                                    bool overlaid = false, const KvString& password = KvString(),
                                                    KvDbHandle handle = 0);
  // These add a record with the name "block|name" and return it open for write. They throw eNullObject if `block` is
  // null, eNotXref if it is not an xref, and eNoDatabase if it is not in a database. They also throw eReservedLayer for
  // the layers "0" and "Defpoints", and eReservedLinetype for the linetypes "Continuous", "ByBlock" and "ByLayer". A
  // text style without a name is a shape file.
  static KvSmartPtr<KvDbLayerTableRecord> addNewXRefDependentLayer(const KvDbBlockTableRecord* block,
                                                                   const KvString& name);
  static KvSmartPtr<KvDbLayerTableRecord> addNewXRefDependentLayer(KvDbObjectId block, const KvString& name);
  static KvSmartPtr<KvDbLinetypeTableRecord> addNewXRefDependentLinetype(const KvDbBlockTableRecord* block,
                                                                         const KvString& name);
  static KvSmartPtr<KvDbLinetypeTableRecord> addNewXRefDependentLinetype(KvDbObjectId block, const KvString& name);
  static KvSmartPtr<KvDbTextStyleTableRecord> addNewXRefDependentTextStyle(const KvDbBlockTableRecord* block,
                                                                           const KvString& name);
  static KvSmartPtr<KvDbTextStyleTableRecord> addNewXRefDependentTextStyle(KvDbObjectId block, const KvString& name);
  // Both throw eNotXref if `block` is not an xref. getNestedXRefIds appends the ids, and omits erased blocks.
  static void addNestedXRefId(KvDbBlockTableRecord* block, KvDbObjectId nested);
  static void getNestedXRefIds(const KvDbBlockTableRecord* block, KvDbObjectIdArray& ids);
  // Returns the block of the xref to which the record belongs, or null if it belongs to the drawing itself.
  static KvDbObjectId getSymbolTableRecordXrefBlockId(const KvDbSymbolTableRecord* record);

  // --- binding and purging

  // Converts records of loaded xrefs, and everything that they need, to records of the host drawing itself, with names
  // like "Site$0$Walls". The xrefs use them until their files are read again: when these have changed, when the host
  // drawing is opened again, or when an xref that has been unloaded is no longer kept for undo. They then get new
  // records, as they are in the files. Returns eInvalidInput if an id is not that of a symbol table record, and
  // eViewInXref if a record does not belong to an xref; nothing has changed then. If binding fails for one of several
  // xrefs, returns the error; the records of the xrefs before it have been bound.
  static KvResult bindRecords(const KvDbObjectIdArray& ids, KvDbDatabase* host);
  // Erases all xrefs that are not inserted anywhere, and their records, except xrefs with "|" in their names.
  static void purgeUnreferencedXrefs(KvDbDatabase* host);
};
