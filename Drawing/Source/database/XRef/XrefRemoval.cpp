// Unloading, detaching and purging external references.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneSteps.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingXrefs.h"
#include "DbLinetypeTableRecord.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "Filers/IdFiler.h"
#include "LayerStates/XrefLayerStates.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Undo/DatabaseRecords.h"
#include "XRefMan.h"
#include "XrefSubCommand.h"
#include "XrefSteps.h"
#include <algorithm>
#include <optional>
#include <unordered_set>

namespace {
// Passes over the blocks of loaded drawings that the table lists.
template<class Visit> void forEachOwnDependent(const KvDbObjectId& tableId, Visit visit) {
  const KvDbSymbolTablePtr table = tableId.openObject();
  if (table.isNull()) return;
  for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items()) {
    // Ids that come from another database stand for records of loaded drawings. What remains are
    // records stored in this drawing itself, and of these the dependent ones reach the visitor.
    if (id.isNull() || id.originalDatabase() != table->database()) continue;
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    if (!record.isNull() && record->isDependent()) visit(record.get());
  }
}
} // namespace

// Returns a list of its own, so callers can erase or rename the records without disturbing a pass
// over the table.
KvDbObjectIdArray kvdbDependentRecords(const KvDbObjectId& tableId, const KvDbObjectId& block) {
  KvDbObjectIdArray ids;
  forEachOwnDependent(tableId, [&](const KvDbSymbolTableRecord* record) {
    if (KvDbSymbolTableRecordImpl::xRefBlockId(record) == block) ids.append(record->objectId());
  });
  return ids;
}

// Sorts the records of a table by xref in a single pass, where kvdbDependentRecords would need one
// pass for each xref.
std::unordered_map<KvDbStub*, KvDbObjectIdArray> kvdbDependentRecordsByXref(const KvDbObjectId& tableId) {
  std::unordered_map<KvDbStub*, KvDbObjectIdArray> records;
  forEachOwnDependent(tableId, [&](const KvDbSymbolTableRecord* record) {
    records[KvDbSymbolTableRecordImpl::xRefBlockId(record)].append(record->objectId());
  });
  return records;
}

// The block table is part of this list. Callers that collect blocks in another way compare with
// getBlockTableId() to leave it out.
KvDbObjectIdArray kvdbDependentTables(const KvDbDatabase* database) {
  return {database->getBlockTableId(), database->getLayerTableId(), database->getDimStyleTableId(),
          database->getLinetypeTableId(), database->getTextStyleTableId()};
}

KvDbObjectIdArray kvdbDependentRecords(const KvDbDatabase* host, const KvDbObjectId& block) {
  KvDbObjectIdArray ids;
  for (const KvDbObjectId& table : kvdbDependentTables(host)) ids.append(kvdbDependentRecords(table, block));
  return ids;
}

// Differs from kvdbDependentRecords(host, block) in how it finds blocks: kvdbCopiedXrefBlocks
// starts from names and follows needs instead of passing over the whole block table.
KvDbObjectIdArray kvdbCopiedXrefRecords(const KvDbBlockTableRecord* block) {
  const KvDbDatabase* const host = block->database();
  KvDbObjectIdArray ids = kvdbCopiedXrefBlocks(block);
  for (const KvDbObjectId& table : kvdbDependentTables(host))
    if (table != host->getBlockTableId()) ids.append(kvdbDependentRecords(table, block->objectId()));
  return ids;
}

// The block must have its new name already, while formerName is the old one without the bar. If
// xref A became B, "A|Walls" becomes "B|Walls".
void kvdbRenameDependentRecords(const KvDbObjectId& block, const KvString& formerName) {
  const KvString former = formerName + L"|", present = KvDbSymUtil::getSymbolName(block) + L"|";
  kvdbStoreNamedArrowsById(block.database(), block);
  for (const KvDbObjectId& id : kvdbDependentRecords(block.database(), block)) {
    const KvDbSymbolTableRecordPtr record = id.safeOpenObject(KvDb::kForWrite);
    const KvString name = record->getName();
    // Records that do not carry the former prefix keep their names. The comparison ignores case,
    // and for xref A it covers the two characters "A|".
    if (name.left(former.getLength()).iCompare(former) != 0) continue;
    const KvString renamed = present + name.mid(former.getLength());
    // If the table already has a record of the new name, this one keeps its former name, so that
    // no duplicate arises.
    if (const auto table = KvDbSymbolTable::cast(record->ownerId().openObject());
        table.isNull() || !table->has(renamed))
      writing<KvDbSymbolTableRecordImpl>(record)->setName(renamed);
  }
  // A loaded drawing also holds names with the old prefix. The undo record is written before they
  // change.
  if (const KvDbBlockTableRecordPtr opened = block.safeOpenObject(); kvdbHasOwnXrefDatabase(opened)) {
    kvdbWriteXrefLinkUndo(block.database(), opened->xrefDatabase(), kUndoXrefTables);
    KvDbDrawingXrefs::of(opened->xrefDatabase()).renameLoans(former, present);
  }
  kvdbRenameXrefLayerStates(block, formerName);
}

namespace {

// Xrefs share the shape files of the host drawing, whichever xref has added them.
std::unordered_set<KvDbStub*> stylesOfLinetypes(const KvDbDatabase* host, const KvDbObjectIdArray& without) {
  // Linetypes that are about to be erased themselves must not keep their styles alive.
  const std::unordered_set<KvDbStub*> skipped(without.begin(), without.end());
  std::unordered_set<KvDbStub*> styles;
  const KvDbSymbolTablePtr table = host->getLinetypeTableId().safeOpenObject();
  for (const KvDbLinetypeTableRecordPtr linetype : table->records()) {
    if (linetype.isNull() || skipped.contains(linetype->objectId())) continue;
    for (int dash = 0; dash < linetype->numDashes(); ++dash) {
      KvDbObjectId style = linetype->shapeStyleAt(dash);
      style.convertToRedirectedId();
      styles.insert(style);
    }
  }
  return styles;
}

} // namespace

// Splits the records in two. Shape file styles that a remaining linetype still uses become the
// host drawing's own; the others are replaced in their users and erased.
void kvdbEraseXrefDependentRecords(KvDbDatabase* host, const KvDbObjectIdArray& records, KvDbIdMapping* successors) {
  if (records.isEmpty()) return;
  // This has to be known before anything is erased, and it leaves out the linetypes among the
  // records.
  const std::unordered_set<KvDbStub*> needed = stylesOfLinetypes(host, records);
  KvDbObjectIdArray going;
  for (const KvDbObjectId& id : records) {
    if (!needed.contains(id) || !kvdbIsShapeFileStyle(id.openObject())) {
      going.append(id);
      continue;
    }
    const KvDbSymbolTableRecordPtr shapes = id.safeOpenObject(KvDb::kForWrite);
    // With a null block as its dependence the style no longer belongs to the xref, so a later
    // search for that xref's records passes it by.
    writing<KvDbSymbolTableRecordImpl>(shapes)->setDependence(KvDbObjectId());
    implOf<KvDbSymbolTableRecordImpl>(shapes)->restoreName(KvString());
  }
  // Users are repointed while the records still exist. Erasing first would leave them with
  // references to erased records in between.
  kvdbRepointUsersOfRecords(host, going, successors);
  // The second argument also opens records that are already erased, so one that went in the
  // meantime does not stop the loop. A refused erasure throws.
  for (const KvDbObjectId& id : going) kvThrowIfFailed(id.safeOpenObject(KvDb::kForWrite, true)->erase());
}

namespace {

// Finds the dependent records of the host drawing that others need, directly or through other objects.
class DependentNeeds : public KvStaticRxObject<KvIdFiler> {
public:
  // The records go through wrId like any other reference, so erased ones and those of other
  // drawings drop out at once. Objects then write their fields into this filer, which collects the
  // ids they refer to.
  DependentNeeds(const KvDbDatabase* host, const KvDbObjectIdArray& records) : m_pHost(host) {
    for (const KvDbObjectId& id : records) wrId(KvDb::kHardPointerRef, id);
    // m_met is both the result and the queue, and it grows while dwgOutFields runs. Hence the loop
    // uses an index and asks for the size again in each round.
    for (KvUInt32 i = 0; i < m_met.size(); ++i) {
      const KvDbObjectPtr object = m_met[i].openObject();
      const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
      // A symbol table record of the host drawing itself is listed but not followed further.
      // Dependent records and objects that are no table records are followed.
      if (!object.isNull() && (record.isNull() || record->isDependent())) object->dwgOutFields(this);
    }
  }
  const KvDbObjectIdArray& objects() const { return m_met; }
  bool contains(const KvDbObjectId& id) const { return m_known.contains(id); }

private:
  KvDbDatabase* database() const override { return const_cast<KvDbDatabase*>(m_pHost); }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    // Hard references count as needs and soft ones do not. An id enters once, which ends the
    // search where two objects need each other.
    const bool isNeed = kind == KvDb::kHardPointerRef || kind == KvDb::kHardOwnershipRef;
    if (isNeed && id.originalDatabase() == m_pHost && !id.isErased() && m_known.insert(id).second) m_met.append(id);
  }

  const KvDbDatabase* const m_pHost;
  KvDbObjectIdArray m_met;
  std::unordered_set<KvDbStub*> m_known;
};

} // namespace

// Starts from the blocks named with the prefix, such as "A|Door", and follows their needs to
// blocks of the same xref that have other names.
KvDbObjectIdArray kvdbCopiedXrefBlocks(const KvDbBlockTableRecord* block) {
  const KvDbSymbolTablePtr table = block->database()->getBlockTableId().safeOpenObject();
  const auto isCopy = [&](const KvDbObjectId& id) {
    if (id.originalDatabase() != block->database()) return false;
    const KvDbBlockTableRecordPtr copy = KvDbBlockTableRecord::cast(id.openObject());
    // The stored xref block decides here, not the name, so a block that merely begins with the
    // same prefix is dropped.
    return !copy.isNull() && KvDbSymbolTableRecordImpl::xRefBlockId(copy) == block->objectId();
  };
  KvDbObjectIdArray named, all;
  for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->idsBeginningWith(block->getName() + L"|"))
    if (isCopy(id)) named.append(id);
  // Without a named block there is nothing to start from, and the result is empty.
  if (named.isEmpty()) return named;
  const DependentNeeds needs(block->database(), named);
  for (const KvDbObjectId& id : needs.objects())
    if (isCopy(id)) all.append(id);
  return all;
}

// Keeps back the records that loaded xrefs need, judged from what their records refer to.
KvDbObjectIdArray kvdbRecordsUnneededByXrefs(const KvDbDatabase* host, const KvDbObjectIdArray& records) {
  if (records.isEmpty()) return records;
  const std::unordered_set<KvDbStub*> going(records.begin(), records.end());
  KvDbObjectIdArray loaded, unneeded;
  const auto addLoaded = [&](const KvDbSymbolTableRecord* record) {
    // The records in question must not become starting points: DependentNeeds contains its own
    // starting points, so each of them would seem to be needed.
    if (record->isResolved() && !going.contains(record->objectId())) loaded.append(record->objectId());
  };
  for (const KvDbObjectId& table : kvdbDependentTables(host))
    if (table != host->getBlockTableId()) forEachOwnDependent(table, addLoaded);
  // Blocks are collected for each loaded xref instead of from the block table, which the loop
  // above leaves out.
  for (const KvDbDatabasePtr& reference : KvDbDrawingXrefs::of(host).loadedXrefs())
    for (const KvDbObjectId& id :
         kvdbCopiedXrefBlocks(KvDbBlockTableRecordPtr(reference->xrefBlockId().safeOpenObject())))
      addLoaded(KvDbSymbolTableRecordPtr(id.safeOpenObject()));
  const DependentNeeds needs(host, loaded);
  for (const KvDbObjectId& id : records)
    if (!needs.contains(id)) unneeded.append(id);
  return unneeded;
}

void kvdbEraseUnsavedXrefRecords(KvDbDatabase* host) {
  KvDbDrawingXrefs::of(host).eraseUnusedDeadend();
  // VISRETAIN asks for the dependent records to be kept with the drawing, so nothing more is
  // erased.
  if (host->getVISRETAIN()) return;
  KvDbObjectIdArray records;
  for (const KvDbObjectId& tableId : kvdbDependentTables(host))
    forEachOwnDependent(tableId, [&](const KvDbSymbolTableRecord* record) { records.append(record->objectId()); });
  // The tables are gathered into one list first, so the check sees a layer and the linetype it
  // uses together.
  for (const KvDbObjectId& id : kvdbUnneededDependentRecords(host, records))
    (void)id.safeOpenObject(KvDb::kForWrite)->erase(); // an overrule may refuse this
}

namespace {

// The records that only unloaded xrefs need, though they belong to another one that is not loaded either.
KvDbObjectIdArray leftByOtherXrefs(const KvDbDatabase* host, const KvDbObjectIdArray& records) {
  KvDbObjectIdArray left;
  const std::unordered_set<KvDbStub*> own(records.begin(), records.end());
  const DependentNeeds needs(host, records);
  // If a layer of A uses a linetype that belongs to the unloaded xref B, that linetype is reported
  // here. Resolved records are still in use by a loaded xref, and A's own are the caller's
  // business.
  for (const KvDbObjectId& id : needs.objects())
    if (const auto record = KvDbSymbolTableRecord::cast(id.openObject());
        !record.isNull() && record->isDependent() && !record->isResolved() && !own.contains(id))
      left.append(id);
  return left;
}

// Detaching passes true and erases the xref's records even if they are needed. Unloading passes
// false: it erases those nobody needs, and none while VISRETAIN is on.
void retireXrefDependentRecords(const KvDbBlockTableRecord* block, bool erasesNeeded) {
  KvDbDatabase* const host = block->database();
  const KvDbObjectIdArray records =
      erasesNeeded ? kvdbDependentRecords(host, block->objectId()) : kvdbCopiedXrefRecords(block);
  // The flag must go before kvdbRecordsUnneededByXrefs runs, which takes resolved records for
  // those of loaded xrefs. Records open for writing only if the flag has to change.
  for (const KvDbObjectId& id : records)
    if (KvDbSymbolTableRecordPtr(id.safeOpenObject())->isResolved())
      KvDbSymbolTableRecordImpl::setXrefResolved(KvDbSymbolTableRecordPtr(id.safeOpenObject(KvDb::kForWrite)), false);
  // The search starts from the xref's records, and DependentNeeds skips erased ones, so it must
  // come before they are erased.
  KvDbObjectIdArray unneeded = host->getVISRETAIN() ? KvDbObjectIdArray() : leftByOtherXrefs(host, records);
  if (erasesNeeded)
    kvdbEraseXrefDependentRecords(host, records);
  else if (!host->getVISRETAIN())
    unneeded.append(records);
  // A record has to pass both checks to go: first the needs of the host drawing, then those of the
  // xrefs that are still loaded.
  unneeded = kvdbRecordsUnneededByXrefs(host, kvdbUnneededDependentRecords(host, unneeded));
  kvdbEraseXrefDependentRecords(host, unneeded);
}

void releaseDrawing(KvDbBlockTableRecord* block) {
  if (!kvdbHasOwnXrefDatabase(block)) return kvdbSetXrefDatabase(block, nullptr);
  // This pointer holds the drawing after the block lets go of it, because the last step still
  // works with it.
  const KvDbDatabasePtr reference(block->xrefDatabase());
  // The mapping of the load is fetched while the drawing is still linked;
  // kvdbRepointUsersOfDrawing uses it after the link is gone.
  const KvDbIdMappingPtr ofLoad = KvDbDrawingXrefs::of(reference).link().mapping;
  kvdbEraseXrefLayerStates(block->database(), block->objectId());
  kvdbUnlinkXref(reference, kUndoXrefSymbolsRestored);
  kvdbSetXrefDatabase(block, nullptr);
  kvdbForwardNestedRecords(block->database(), block->objectId());
  kvdbRepointUsersOfDrawing(block->database(), reference, ofLoad);
}

KvDbObjectIdArray insertsOf(KvDbBlockTableRecord* block) {
  KvDbObjectIdArray inserts;
  block->getBlockReferenceIds(inserts);
  return inserts;
}

// Erases xrefs. Before each xref, erases those nested in it that nothing else needs. Call finish() at the end.
class Detacher {
public:
  Detacher(KvDbDatabase* host, bool tells) : m_pHost(host), m_tells(tells) {
    host->closeInput(); // block references are not known before they are read
    // Maps an xref to those that enclose it. The map is taken once, and m_going tells which of
    // them have gone since.
    m_around = kvdbEnclosingXrefsByBlock(host);
  }

  bool isUnused(const KvDbObjectId& id) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    // An xref that is already going does not count as unused, so it is not begun twice, even if
    // xrefs contain each other in a circle.
    if (block.isNull() || !block->isFromExternalReference() || m_going.contains(id) || !insertsOf(block).isEmpty())
      return false;
    const auto [first, last] = m_around.equal_range(id);
    // An xref C inside both A and B stays while only A goes, and becomes unused once B is in
    // m_going too. Without enclosing xrefs this test passes. The costly search for needed records
    // comes last.
    return std::all_of(first, last, [this](const auto& outer) { return m_going.contains(outer.second); }) &&
           !hasNeededRecords(id);
  }

  // Does not ask whether the outermost xref is unused; that is up to the caller. If A contains the
  // unused B, the order is begin A, begin B, end B, end A.
  void detach(const KvDbObjectId& outermost) {
    for (begin(outermost); !m_open.empty();) {
      if (Visit& visit = m_open.back(); visit.next < visit.nested.size()) {
        // The id is copied because begin() appends to m_open, which may move the visits and leave
        // the reference invalid. It must not be used after that call.
        if (const KvDbObjectId nested = visit.nested[visit.next++]; isUnused(nested)) begin(nested);
        continue;
      }
      end(m_open.back().block);
      m_open.pop_back();
    }
  }

  // Forwards the erased xrefs together, after the last detach(), and does nothing if none went.
  void finish() const {
    if (!m_going.empty()) kvdbForwardErasedXrefs(m_pHost, m_going);
  }

private:
  // Detaching does not change what the objects of the host drawing need, so one search is enough for all xrefs.
  bool hasNeededRecords(const KvDbObjectId& id) {
    // An empty set is a valid answer, so the optional tells "not searched yet" from "none needed".
    if (!m_needed) {
      const KvDbObjectIdArray needed = kvdbXrefsWithNeededRecords(m_pHost, kvdbXrefBlocks(m_pHost));
      m_needed.emplace(needed.begin(), needed.end());
    }
    return m_needed->contains(id);
  }

  // An xref waiting on the stack until its nested ones are dealt with; next is the index of the
  // nested one to look at.
  struct Visit {
    KvDbBlockTableRecordPtr block;
    KvDbObjectIdArray nested;
    KvUInt32 next = 0;
  };

  void tell(int activity, const KvDbObjectId& id) const {
    if (m_tells) kvdbNotifyReactors([&](KvRxEventImpl& events) { events.fire_xrefSubcommandDetachItem(activity, id); });
  }

  void begin(const KvDbObjectId& id) {
    // Must come before the nested xrefs are tested, since isUnused() asks whether those around
    // them are going.
    m_going.insert(id);
    tell(0, id);
    Visit visit{id.safeOpenObject(KvDb::kForWrite), {}};
    releaseDrawing(visit.block);
    KvDbBlockTableRecordImpl::getNestedXrefIds(visit.block, visit.nested);
    m_open.push_back(std::move(visit));
  }

  void end(KvDbBlockTableRecord* block) const {
    const KvDbObjectId id = block->objectId();
    tell(2, id);
    retireXrefDependentRecords(block, true);
    block->setIsUnloaded(true);
    // The inserts go before the block they show, and the records were dealt with above while the
    // block still existed.
    kvdbEraseReplaced(insertsOf(block));
    kvdbEraseReplaced({id});
    tell(3, id);
    tell(4, id);
  }

  KvDbDatabase* const m_pHost;
  const bool m_tells;
  std::unordered_multimap<KvDbStub*, KvDbObjectId> m_around;
  std::unordered_set<KvDbStub*> m_going;
  std::optional<std::unordered_set<KvDbStub*>> m_needed; // xrefs of which the host drawing needs records
  std::vector<Visit> m_open;
};

} // namespace

// --- unloading

void KvDbXRefMan::unload(KvDbBlockTableRecord* block) {
  if (!block) throw KvError(eNullObject);
  KvDbDatabase* const host = block->database();
  // A block that is no xref passes this check, as that one condition is taken out.
  kvdbRequireForXref(host, block, kNeedsAll & ~kNeedsXref);
  block->assertWriteEnabled(false, false);
  // Copies the id, so the events do not depend on the block pointer.
  const auto item = [id = block->objectId()](int activity) {
    return [=](KvRxEventImpl& events) { events.fire_xrefSubcommandUnloadItem(activity, id); };
  };
  // Activities 0 and 2 are told before the transaction. Activities 3 and 4 follow it and hand over
  // late, as the transaction does.
  kvThrowIfFailed(kvdbRunXrefSubCommand(block, kXrefUnload, [&](KvFirstException& late) {
    kvdbNotifyReactors(item(0));
    kvdbNotifyReactors(item(2));
    kvdbXrefTransaction(host, late, [&] {
      if (block->xrefDatabase()) {
        releaseDrawing(block);
        retireXrefDependentRecords(block, false);
      } else if (block->isFromExternalReference() && !block->newIterator()->done()) {
        kvdbSetXrefDatabase(block, nullptr); // erases the text about a missing file
      }
      block->setIsUnloaded(true);
    });
    kvdbNotifyReactors(late, item(3));
    kvdbNotifyReactors(late, item(4));
    return eOk;
  }));
}

void KvDbXRefMan::unload(const KvDbObjectIdArray& blocks) {
  // Each xref is unloaded by a call of its own. If one throws, those before it stay unloaded and
  // the rest are not reached.
  for (const KvDbObjectId& id : blocks) unload(KvDbBlockTableRecordPtr(id.safeOpenObject(KvDb::kForWrite)).get());
}

void KvDbXRefMan::unloadAll(KvDbDatabase* host) {
  kvdbRequireForXref(host, nullptr, kNeedsDatabase | kNeedsNoTrace);
  unload(kvdbXrefBlocks(host));
}

namespace {
bool isEditing(const KvDbDatabase* host) { // false while undo or the end of the drawing removes blocks
  const KvDbDatabaseState* state = KvDbDatabaseState::getImpl(host);
  return !state->isRestoring() && !state->isDatabaseDestroying();
}
} // namespace

void kvdbUnloadBeforeBlockIsReplaced(KvDbBlockTableRecord* block) {
  if (kvdbHasOwnXrefDatabase(block) && isEditing(block->database())) KvDbXRefMan::unload(block);
}

void kvdbRemoveXrefOfBlock(KvDbBlockTableRecord* block) {
  // Does nothing for a block that is no xref or not in a database, nor while undo or the closing
  // of the drawing is at work.
  if (!block->isFromExternalReference() || !block->isDBRO() || !isEditing(block->database())) return;
  KvDbDatabase* const host = block->database();
  kvdbUnloadBeforeBlockIsReplaced(block);
  // Collected after unloading, which may have erased some records already. What it kept because
  // others need it is erased here.
  const KvDbObjectIdArray records = kvdbDependentRecords(host, block->objectId());
  KvDbObjectIdArray nested;
  // The list is copied before clearNestedXrefIds empties it, because the nested xrefs are looked
  // at afterwards.
  KvDbBlockTableRecordImpl::getNestedXrefIds(block, nested);
  if (records.isEmpty() && nested.isEmpty()) return;
  kvdbXrefTransaction(host, [&] {
    kvdbEraseXrefDependentRecords(host, records);
    KvDbBlockTableRecordImpl::clearNestedXrefIds(block);
    kvdbDropUnusedXrefs(host, nested);
  });
}

// --- detaching

KvResult KvDbXRefMan::detach(KvDbBlockTableRecord* block) {
  // Reports problems found up front as a result, where unload() throws.
  if (!block) return eNullObject;
  KvDbDatabase* const host = block->database();
  if (const KvResult refused = kvdbCheckXrefPreconditions(host, block, kNeedsAll); refused != eOk) return refused;
  // An insert from another drawing means that a loaded xref shows this block. It is then nested
  // and cannot be detached by itself.
  for (const KvDbObjectId& insert : insertsOf(block))
    if (insert.originalDatabase() != host) return eNestedXref;
  return kvdbRunXrefSubCommand(block, kXrefDetach, [&](KvFirstException& late) {
    Detacher detacher(host, true);
    kvdbXrefTransaction(host, late, [&] {
      detacher.detach(block->objectId());
      detacher.finish();
    });
    return eOk;
  });
}

void kvdbDropUnusedXrefs(KvDbDatabase* host, const KvDbObjectIdArray& blocks) {
  if (blocks.isEmpty()) return;
  Detacher detacher(host, false);
  // Asked anew for each xref, because detaching an earlier one may have taken this one along or
  // freed it from its last enclosing xref.
  for (const KvDbObjectId& id : blocks)
    if (detacher.isUnused(id)) detacher.detach(id);
  detacher.finish();
}

void KvDbXRefManExt::purgeUnreferencedXrefs(KvDbDatabase* host) {
  kvdbRequireForXref(host, nullptr, kNeedsDatabase);
  host->closeInput();
  KvDbObjectIdArray topLevel;
  for (const KvDbObjectId& id : kvdbXrefBlocks(host)) {
    const bool isOfHostDrawing = id->flags(kRedirected); // if this one is a loaded xref
    const KvDbBlockTableRecordPtr block = id.safeOpenObject();
    // A single such block ends the whole purge. Nothing has been erased by then, since this loop
    // only collects.
    if (kvdbMayContainAnyXref(block)) return;
    // A name with a bar, such as "A|B", marks a nested xref. The Detacher reaches it through the
    // xref around it.
    if (!isOfHostDrawing && block->getName().find(L'|') < 0) topLevel.append(id);
  }
  kvdbXrefTransaction(host, [&] { kvdbDropUnusedXrefs(host, topLevel); });
}
