// Xrefs in a loaded drawing become nested xrefs of the host drawing, or are replaced by an empty block.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneSteps.h"
#include "DbBlockReference.h"
#include "DbDrawingXrefs.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "Host/HostReports.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Undo/DatabaseRecords.h"
#include "XrefSteps.h"
#include <algorithm>
#include <optional>
#include <set>
#include <unordered_set>

KvDbObjectIdArray kvdbXrefBlocks(const KvDbDatabase* host) {
  KvDbObjectIdArray blocks;
  const KvDbSymbolTablePtr table = host->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& id : table->ids()) {
    if (id.originalDatabase() != host) continue; // a block of a loaded drawing
    const auto block = KvDbBlockTableRecord::cast(id.openObject());
    if (!block.isNull() && block->isFromExternalReference()) blocks.append(id);
  }
  return blocks;
}

bool kvdbMayContainAnyXref(const KvDbBlockTableRecord* block) {
  KvDbObjectIdArray nested;
  KvDbBlockTableRecordImpl::getNestedXrefIds(block, nested);
  return nested.isEmpty() && block->isFromExternalReference() && !block->xrefDatabase() &&
         block->database()->originalFileVersion() <= KvDb::vAC14 && KvDbBlockTableRecordImpl::hasReferenceIds(block);
}

std::unordered_multimap<KvDbStub*, KvDbObjectId> kvdbEnclosingXrefsByBlock(const KvDbDatabase* host) {
  std::unordered_multimap<KvDbStub*, KvDbObjectId> around;
  for (const KvDbObjectId& id : kvdbXrefBlocks(host)) {
    KvDbObjectIdArray nested;
    KvDbBlockTableRecordImpl::getNestedXrefIds(KvDbBlockTableRecordPtr(id.safeOpenObject()), nested);
    for (const KvDbObjectId& each : nested) around.emplace(each, id);
  }
  return around;
}

// --- records of nested xrefs

namespace {

// Calls `visit` with each record that the loaded drawing itself has in the table, whatever its id leads to.
template<class Visit> void forEachOwnRecord(const KvDbObjectId& tableId, Visit visit) {
  const KvDbSymbolTablePtr table = tableId.openObject();
  if (table.isNull()) return;
  for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items()) {
    KvDbObjectPtr object;
    if (id.isNull() || id.openOwnObject(object) != eOk) continue;
    if (const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object); !record.isNull())
      visit(id, record.get());
  }
}

// The counterparts in the host drawing for the records of one table of an xref, by their names in that. Records of an
// xref that this one contains have other names in drawings that do not follow it.
KvDbDrawingXrefs::RecordsByName counterpartsByName(const KvDbIdMapping& idMap, const KvDbObjectId& table) {
  KvDbDrawingXrefs::RecordsByName counterparts;
  forEachOwnRecord(table, [&](const KvDbObjectId& id, const KvDbSymbolTableRecord* record) {
    counterparts.emplace(kvdbBoundName(record->getName()), kvdbPairOf(idMap, id).value());
  });
  return counterparts;
}

// The counterparts in the host drawing for the records of one table of a nested xref, by their names without that of
// the xref. Empty unless the xref is loaded or has been bound.
class NestedRecords {
public:
  NestedRecords(const KvDbObjectId& block, KvUInt32 table) : m_block(block), m_table(table) {
    const KvDbBlockTableRecordPtr opened = block.safeOpenObject();
    m_isBound = !opened->isFromExternalReference();
    if (m_isBound) {
      const auto& bound = KvDbDrawingXrefs::of(block.database()).boundRecords;
      if (const auto found = bound.find(block); found != bound.end()) m_records = found->second[table];
    } else if (kvdbHasOwnXrefDatabase(opened)) {
      const KvDbDatabase* const xref = opened->xrefDatabase();
      if (const KvDbIdMappingPtr idMap = KvDbDrawingXrefs::of(xref).link().mapping; !idMap.isNull())
        m_records = counterpartsByName(*idMap, kvdbDependentTables(xref)[table]);
    }
  }

  KvDbObjectId find(const KvString& name) const { // null if there is none
    if (const auto found = m_records.find(kvdbBoundName(name)); found != m_records.end() && !found->second.isErased())
      return found->second;
    if (!m_isBound) return KvDbObjectId();
    // files do not contain what was bound, so this is the name that binding gives if it is free
    const KvDbSymbolTablePtr table = kvdbDependentTables(m_block.database())[m_table].safeOpenObject();
    return table->getAt(kvdbBoundName(KvDbSymUtil::getSymbolName(m_block) + L"|" + name));
  }

private:
  const KvDbObjectId m_block;
  const KvUInt32 m_table;
  bool m_isBound = false;
  KvDbDrawingXrefs::RecordsByName m_records;
};

// The records that a loaded drawing has of its xref, which has the block in the host drawing. Each has the record of
// the host drawing that is used instead; null if there is none.
std::vector<KvXrefLink::Bound> recordsOfNested(const KvDbDatabase* reference, const KvDbIdMapping& idMap,
                                               const KvDbObjectId& block) {
  std::vector<KvXrefLink::Bound> found;
  const KvDbObjectIdArray tables = kvdbDependentTables(reference);
  for (KvUInt32 i = 0; i < tables.size(); ++i) {
    std::optional<NestedRecords> nested;
    forEachOwnRecord(tables[i], [&](const KvDbObjectId& id, const KvDbSymbolTableRecord* record) {
      if (!record->isDependent() || kvdbPairOf(idMap, KvDbSymbolTableRecordImpl::xRefBlockId(record)).value() != block)
        return;
      if (!nested) nested.emplace(block, i);
      const KvString name = record->getName();
      found.push_back({id, nested->find(name.mid(name.find(L'|') + 1))});
    });
  }
  return found;
}

// Calls `visit` with each loaded drawing that contains the xref, and with its records of the xref.
template<class Visit> void forEachEnclosing(KvDbDatabase* host, const KvDbObjectId& block, Visit visit) {
  for (const KvDbDatabasePtr& reference : KvDbDrawingXrefs::of(host).loadedXrefs()) {
    const KvDbIdMappingPtr idMap = KvDbDrawingXrefs::of(reference).link().mapping;
    if (!static_cast<const KvDbIdMappingImpl*>(idMap.get())->hasValue(block)) continue;
    std::vector<KvXrefLink::Bound> records = recordsOfNested(reference, *idMap, block);
    if (!records.empty()) visit(reference.get(), records);
  }
}

} // namespace

void kvdbKeepBoundRecords(KvDbIdMapping& idMap) {
  std::vector<KvDbDrawingXrefs::RecordsByName> records;
  for (const KvDbObjectId& table : kvdbDependentTables(idMap.origDb()))
    records.push_back(counterpartsByName(idMap, table));
  KvDbDrawingXrefs::of(idMap.destDb()).boundRecords[idMap.insertingXrefBlockId()] = std::move(records);
}

// --- inner xrefs: those that a loaded drawing has only because its own xrefs contain them

namespace {

KvDbBlockTableRecordPtr openOwnBlock(const KvDbObjectId& id) { // whatever the id leads to
  KvDbObjectPtr object;
  (void)id.openOwnObject(object);
  return KvDbBlockTableRecord::cast(object);
}

KvDbObjectIdArray innerXrefsOf(const KvDbObjectId& outer) {
  KvDbObjectIdArray listed, inner, inserts;
  if (const KvDbBlockTableRecordPtr block = openOwnBlock(outer); !block.isNull())
    KvDbBlockTableRecordImpl::getNestedXrefIds(block, listed);
  for (const KvDbObjectId& id : listed) {
    const KvDbBlockTableRecordPtr block = openOwnBlock(id);
    if (block.isNull() || !block->isFromExternalReference() || block->isFromOverlayReference()) continue;
    block->getBlockReferenceIds(inserts);
    if (inserts.isEmpty()) inner.append(id);
  }
  return inner;
}

KvDbObjectId findSameXref(const KvDbBlockTableRecord* wanted, const KvDbObjectIdArray& blocks) { // null if none
  for (const KvDbObjectId& id : blocks)
    if (const auto block = KvDbBlockTableRecord::cast(id.openObject());
        !block.isNull() && kvdbIsSameXref(block, wanted))
      return id;
  return KvDbObjectId();
}

// Returns the block of the host drawing for an inner xref, among those that `outer` contains there. The host drawing
// may have renamed it. Null if there is none.
KvDbObjectId findInnerBlock(const KvDbObjectId& inner, const KvDbObjectId& outer) {
  const KvDbBlockTableRecordPtr wanted = openOwnBlock(inner), around = KvDbBlockTableRecord::cast(outer.openObject());
  KvDbObjectIdArray listed;
  if (!around.isNull()) KvDbBlockTableRecordImpl::getNestedXrefIds(around, listed);
  for (const KvDbObjectId& id : listed)
    if (!id.isErased() && KvDbSymUtil::getSymbolName(id).iCompare(wanted->getName()) == 0) return id;
  return findSameXref(wanted, listed);
}

// Called when the xrefs are known that the block contains. Loaded drawings that contain it use the same blocks for
// them.
void linkInnerXrefs(KvDbDatabase* host, const KvDbObjectId& block) {
  for (const KvDbDatabasePtr& reference : KvDbDrawingXrefs::of(host).loadedXrefs()) {
    KvDbDrawingXrefs& xrefs = KvDbDrawingXrefs::of(reference);
    const KvDbIdMappingPtr idMap = xrefs.link().mapping;
    if (!static_cast<const KvDbIdMappingImpl*>(idMap.get())->hasValue(block)) continue;
    std::vector<KvXrefLink::Bound> known, changed; // xrefs of the loaded drawing with their blocks in the host drawing
    kvdbForEachPair(*idMap, [&](const KvDbIdPair& pair) {
      if (pair.value() == block) known.push_back({pair.key(), block});
    });
    std::unordered_set<KvDbStub*> met;
    for (size_t i = 0; i < known.size(); ++i)
      for (const KvDbObjectId& id : innerXrefsOf(known[i].id)) {
        const KvXrefLink::Bound inner{id, findInnerBlock(id, known[i].hostId)};
        if (inner.hostId.isNull() || !met.insert(id).second) continue;
        known.push_back(inner);
        if (kvdbPairOf(*idMap, id).value() != inner.hostId) changed.push_back(inner);
      }
    if (changed.empty()) continue;
    kvdbWriteXrefLinkUndo(host, reference, kUndoXrefTables);
    xrefs.forwardRecords(changed);
    for (const KvXrefLink::Bound& inner : changed)
      xrefs.forwardRecords(recordsOfNested(reference, *idMap, inner.hostId));
  }
}

} // namespace

void kvdbForwardNestedRecords(KvDbDatabase* host, const KvDbObjectId& block) {
  linkInnerXrefs(host, block);
  forEachEnclosing(host, block, [host](KvDbDatabase* reference, const std::vector<KvXrefLink::Bound>& records) {
    kvdbWriteXrefLinkUndo(host, reference, kUndoXrefTables);
    KvDbDrawingXrefs::of(reference).forwardRecords(records);
  });
}

void kvdbForwardErasedXrefs(KvDbDatabase* host, const std::unordered_set<KvDbStub*>& blocks) {
  for (const KvDbDatabasePtr& reference : KvDbDrawingXrefs::of(host).loadedXrefs()) {
    KvDbDrawingXrefs& xrefs = KvDbDrawingXrefs::of(reference);
    std::vector<KvXrefLink::Bound> left;
    kvdbForEachPair(*xrefs.link().mapping, [&](const KvDbIdPair& pair) {
      if (blocks.contains(pair.value())) left.push_back({pair.key(), KvDbObjectId()});
    });
    if (left.empty()) continue;
    for (KvXrefLink::Bound& xref : left) xref.hostId = KvDbDrawingXrefs::of(host).deadendXrefBlock();
    kvdbWriteXrefLinkUndo(host, reference, kUndoXrefTables);
    xrefs.forwardRecords(left);
  }
}

void kvdbBindNestedRecords(KvDbDatabase* host, const KvDbObjectId& block, const KvDbIdMapping& successors) {
  forEachEnclosing(host, block, [&](KvDbDatabase* reference, std::vector<KvXrefLink::Bound>& records) {
    KvDbDrawingXrefs& xrefs = KvDbDrawingXrefs::of(reference);
    for (KvXrefLink::Bound& record : records) {
      record.hostId = kvdbPairOf(*xrefs.link().mapping, record.id).value();
      if (const KvDbObjectId successor = kvdbPairOf(successors, record.hostId).value(); !successor.isNull())
        record.hostId = successor;
    }
    std::erase_if(records, [](const KvXrefLink::Bound& record) { return record.hostId.isErased(); });
    kvdbWriteXrefLinkUndo(host, reference, kUndoXrefTables);
    for (const KvXrefLink::Bound& record : records) xrefs.addBoundRecord(record.id, record.hostId);
    xrefs.forwardRecords(records);
  });
}

namespace {

// --- processing nested xrefs

class NestedXrefs {
public:
  NestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, KvDbObjectIdArray* outdated)
      : m_idMap(idMap), m_pHost(idMap.destDb()), m_pBlock(block), m_pOutdated(outdated) {}

  void run() {
    KvDbObjectIdArray before;
    KvDbBlockTableRecordImpl::getNestedXrefIds(m_pBlock, before);
    const KvDbObjectIdArray within = kvdbXrefBlocks(m_idMap.origDb());
    if (before.isEmpty() && within.isEmpty()) return;
    m_nestedBefore.insert(before.begin(), before.end());
    for (const KvDbObjectId& id : before)
      if (!id.isErased() && !KvDbSymUtil::getBlockId(KvDbSymUtil::getSymbolName(id), m_idMap.origDb()).isValid())
        m_renamed.append(id);
    KvDbBlockTableRecordImpl::clearNestedXrefIds(m_pBlock);
    collectEnclosingXrefs();
    followAll(within);
    for (const KvDbObjectId& id : within) {
      const KvDbObjectId hosts = m_followed[id];
      m_idMap.assign(
          {id, hosts.isNull() ? KvDbDrawingXrefs::of(m_pHost).deadendXrefBlock() : hosts, false, true, false});
      if (!hosts.isNull())
        for (const KvXrefLink::Bound& record : recordsOfNested(m_idMap.origDb(), m_idMap, hosts))
          kvdbAssignCounterpart(m_idMap, record.id, record.hostId);
    }
    KvDbObjectIdArray left;
    for (const KvDbObjectId& id : before)
      if (m_nestedBefore.contains(id) && !m_around.contains(id)) left.append(id);
    kvdbDropUnusedXrefs(m_pHost, left);
  }

private:
  // Collects the block itself, and all xrefs that contain it directly or indirectly. Nesting one of these would create
  // a cycle.
  void collectEnclosingXrefs() {
    const std::unordered_multimap<KvDbStub*, KvDbObjectId> enclosing = kvdbEnclosingXrefsByBlock(m_pHost);
    std::vector<KvDbStub*> waiting{m_pBlock->objectId()};
    for (m_around.insert(waiting.back()); !waiting.empty();) {
      const auto [first, last] = enclosing.equal_range(waiting.back());
      waiting.pop_back();
      for (auto each = first; each != last; ++each)
        if (m_around.insert(each->second).second) waiting.push_back(each->second);
    }
    m_filesAround.insert(kvdbFileKeyOf(m_idMap.origDb()->getFilename()));
    for (const KvDbObjectId id : m_around)
      if (const KvDbBlockTableRecordPtr block = id.safeOpenObject(); block->xrefDatabase())
        m_filesAround.insert(kvdbFileKeyOf(block->xrefDatabase()->getFilename()));
  }

  KvDbObjectId cutCircle(const KvString& from, const KvString& to) const {
    kvdbHostOf(m_pHost).warning(kvdbHostOf(m_pHost).formatMessage(msgCircularXref, from, to));
    return KvDbObjectId();
  }

  // Returns the block in the host drawing that has the name of the nested xref. The host drawing may have renamed the
  // block since the last load.
  KvDbObjectId findBlockOf(const KvDbBlockTableRecord* nested) const {
    const KvDbObjectId named = KvDbSymUtil::getBlockId(nested->getName(), m_pHost);
    if (m_nestedBefore.contains(named)) return named;
    for (const KvDbObjectId& id : m_renamed)
      if (m_nestedBefore.contains(id) && kvdbIsSameXref(KvDbBlockTableRecordPtr(id.safeOpenObject()), nested))
        return id;
    return named;
  }

  // Returns the block in the host drawing for an xref of the loaded drawing; null if it is not followed.
  KvDbObjectId follow(KvDbBlockTableRecord* nested) {
    const KvDbObjectId named = findBlockOf(nested);
    KvDbBlockTableRecordPtr hosts = KvDbBlockTableRecord::cast(named.openObject());
    // a block that was bound after the last load is still used for it
    if (!hosts.isNull() && !hosts->isFromExternalReference() && !m_nestedBefore.contains(named)) hosts.release();
    KvDbObjectIdArray inserts;
    nested->getBlockReferenceIds(inserts);
    if (nested->isFromOverlayReference() || (hosts.isNull() && inserts.isEmpty())) return KvDbObjectId();

    const auto [path, found] = kvdbXrefPathIn(m_pHost, nested);
    if (!found.isEmpty() && kvdbFileKeyOf(found) == kvdbFileKeyOf(m_pHost->getFilename()))
      return cutCircle(L"current drawing", nested->getName());
    if (!hosts.isNull() && m_around.contains(named)) return cutCircle(m_pBlock->getName(), hosts->getName());
    // This also applies if the block has another name: a file that contains itself under n names would be read n times,
    // each time with n names.
    if (!found.isEmpty() && m_filesAround.contains(kvdbFileKeyOf(found)))
      return cutCircle(m_pBlock->getName(), nested->getName());

    const bool isNew = hosts.isNull();
    hosts = isNew ? addBlockFor(nested) : KvDbBlockTableRecordPtr(named.safeOpenObject(KvDb::kForWrite));
    const bool takes = isNew || takesPath(hosts, nested, path);
    m_nestedBefore.erase(hosts->objectId());
    if (takes && hosts->xrefDatabase()) m_pOutdated->append(hosts->objectId());
    if (takes)
      hosts->setPathName(path);
    else
      kvdbWarnIfXrefShowsOther(hosts, nested);
    if (!inserts.isEmpty()) KvDbBlockTableRecordImpl::addNestedXrefId(m_pBlock, hosts->objectId());
    for (const KvDbObjectId& insert : inserts) KvDbBlockTableRecordImpl::addReferenceId(hosts, insert);
    return hosts->objectId();
  }

  KvDbBlockTableRecordPtr addBlockFor(const KvDbBlockTableRecord* nested) const {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    implOf<KvDbBlockTableRecordImpl>(block)->setKeyName(nested->getName());
    implOf<KvDbBlockTableRecordImpl>(block)->setFlag(KvDbBlockTableRecordImpl::kFromXref, true);
    block->setIsUnloaded(nested->isUnloaded());
    KvDbSymbolTablePtr(m_pHost->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(block);
    return block;
  }

  // The loaded drawing may refer to another file than before, for example to a new survey. If the path of the host
  // drawing leads to a file, it only changes while nothing needs that one. While the file of the nested xref is
  // missing, the path of the host drawing may be the better one.
  bool takesPath(KvDbBlockTableRecord* block, const KvDbBlockTableRecord* nested, const KvString& path) const {
    if (block->pathName() == path || !block->isFromExternalReference()) return false;
    if (block->xrefDatabase() && (!m_pOutdated || kvdbIsSameXref(block, nested))) return false;
    const bool isFound = block->xrefDatabase() || !kvdbFindXrefFile(block).isEmpty();
    if ((isFound || kvdbHasSamePlace(block, nested)) && kvdbFindXrefFile(nested).isEmpty()) return false;
    return !isFound || (m_nestedBefore.contains(block->objectId()) && !isNeeded(block));
  }

  // Whether the host drawing itself inserts the xref, or a loaded one that refers to the same file.
  static bool isNeeded(KvDbBlockTableRecord* block) {
    KvDbObjectIdArray inserts;
    if (KvDbBlockTableRecordImpl::hasReferenceIds(block)) // reads the rest of a partially opened drawing if necessary
      block->getBlockReferenceIds(inserts);
    std::unordered_set<const KvDbDatabase*> met{nullptr};
    return std::any_of(inserts.begin(), inserts.end(), [&](const KvDbObjectId& id) {
      if (!met.insert(id.originalDatabase()).second) return false;
      const KvDbBlockReferencePtr insert = KvDbBlockReference::cast(id.openObject());
      const KvDbBlockTableRecordPtr own = insert.isNull() ? nullptr : openOwnBlock(insert->blockTableRecord());
      return own.isNull() || kvdbIsSameXref(own, block);
    });
  }

  // Inner xrefs come last: they are found by those that contain them.
  void followAll(const KvDbObjectIdArray& within) {
    std::unordered_set<KvDbStub*> isInner;
    for (const KvDbObjectId& id : within)
      for (const KvDbObjectId& inner : innerXrefsOf(id)) isInner.insert(inner);
    const auto followOthers = [&](const KvDbObjectId& id) {
      if (!m_followed.contains(id)) m_followed[id] = follow(KvDbBlockTableRecordPtr(id.safeOpenObject()));
    };
    KvDbObjectIdArray known;
    for (const KvDbObjectId& id : within)
      if (!isInner.contains(id)) {
        followOthers(id);
        known.append(id);
      }
    for (KvUInt32 i = 0; i < known.size(); ++i)
      if (const KvDbObjectId outer = m_followed[known[i]]; !outer.isNull())
        for (const KvDbObjectId& id : innerXrefsOf(known[i]))
          if (!m_followed.contains(id)) {
            m_followed[id] = followInner(id, outer);
            known.append(id);
          }
    for (const KvDbObjectId& id : within) followOthers(id);
  }

  // The loaded drawing may use records of its inner xrefs, so the host drawing gets their blocks now, and not with the
  // xrefs that contain them. Returns null if the name is in use.
  KvDbObjectId followInner(const KvDbObjectId& id, const KvDbObjectId& outer) {
    const KvDbBlockTableRecordPtr inner = id.safeOpenObject();
    KvDbObjectId hosts = findInnerBlock(id, outer);
    if (hosts.isNull()) hosts = findSameXref(inner, kvdbXrefBlocks(m_pHost));
    if (hosts.isNull()) {
      hosts = KvDbSymUtil::getBlockId(inner->getName(), m_pHost);
      if (hosts.isNull()) return addInnerBlock(inner, outer);
      const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(hosts.openObject());
      if (block.isNull() || !block->isFromExternalReference()) return KvDbObjectId();
    }
    m_nestedBefore.erase(hosts);
    return m_around.contains(hosts) ? KvDbObjectId() : hosts;
  }

  KvDbObjectId addInnerBlock(const KvDbBlockTableRecord* inner, const KvDbObjectId& outer) const {
    const KvDbBlockTableRecordPtr around = outer.safeOpenObject(KvDb::kForWrite);
    const auto [path, found] = kvdbXrefPathIn(m_pHost, inner);
    const KvString key = kvdbFileKeyOf(found);
    const bool isCircle =
        !found.isEmpty() && (m_filesAround.contains(key) || key == kvdbFileKeyOf(m_pHost->getFilename()));
    if (isCircle || !around->isFromExternalReference() || around->xrefDatabase()) return KvDbObjectId();
    const KvDbBlockTableRecordPtr block = addBlockFor(inner);
    block->setPathName(path);
    KvDbBlockTableRecordImpl::addNestedXrefId(around, block->objectId());
    return block->objectId();
  }

  KvDbIdMapping& m_idMap;
  KvDbDatabase* const m_pHost;
  KvDbBlockTableRecord* const m_pBlock;
  KvDbObjectIdArray* const m_pOutdated;
  std::unordered_set<KvDbStub*> m_nestedBefore, m_around;
  // by xref of the loaded drawing: the block in the host drawing; null if it is not followed
  std::unordered_map<KvDbStub*, KvDbObjectId> m_followed;
  KvDbObjectIdArray m_renamed; // of those nested before: the ones whose names the loaded drawing does not have
  std::set<KvString> m_filesAround;
};

} // namespace

void processNestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block, KvDbObjectIdArray* outdated) {
  NestedXrefs(idMap, block, outdated).run();
}
