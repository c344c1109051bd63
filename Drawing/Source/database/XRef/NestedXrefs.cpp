// Xrefs in a loaded drawing become nested xrefs of the host drawing, or are replaced by an empty block.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Cloning/CloneSteps.h"
#include "DbDrawingXrefs.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "Host/HostReports.h"
#include "KvPath.h"
#include "Tables/DbSymbolTableImpl.h"
#include "Undo/DatabaseRecords.h"
#include "XrefSteps.h"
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

std::unordered_multimap<KvDbStub*, KvDbObjectId> kvdbEnclosingXrefsByBlock(const KvDbDatabase* host) {
  std::unordered_multimap<KvDbStub*, KvDbObjectId> around;
  for (const KvDbObjectId& id : kvdbXrefBlocks(host)) {
    KvDbObjectIdArray nested;
    KvDbBlockTableRecordImpl::getNestedXrefIds(KvDbBlockTableRecordPtr(id.safeOpenObject()), nested);
    for (const KvDbObjectId& each : nested) around.emplace(each, id);
  }
  return around;
}

// --- paths

namespace {

KvString findXrefFile(const KvString& path, KvDbDatabase* beside, const KvDbDatabase* host) {
  return kvdbHostOf(host).findFile(path, beside, KvDbBaseHostAppServices::kXRefDrawing);
}

KvString plainPath(KvString path) {
  path.replace(L'/', L'\\');
  Kvg::adjustPath(path, false);
  return path;
}

KvString fileKeyOf(const KvString& path) { return plainPath(path).makeUpper(); }

KvString folderOf(const KvString& path) { return path.left(path.reverseFind(L'\\') + 1); }

bool isRelativeXrefPath(const KvString& path) { return path.find(L':') < 0 && path.findOneOf(L"\\/") != 0; }

// Returns the path of the file; empty if it is not found. Changes a relative path, which starts at the loaded drawing,
// to one that starts at the host drawing.
KvString resolveNestedXrefPath(KvString& path, KvDbDatabase* reference, KvDbDatabase* host) {
  const KvString found = findXrefFile(path, reference, host);
  if (!isRelativeXrefPath(path)) return found;
  if (found.isEmpty()) return findXrefFile(path, host, host);
  const KvString plain = plainPath(found), folder = folderOf(plain);
  KvString way;
  const bool hasWay = Kvg::makeRelativePath(folderOf(plainPath(host->getFilename())), folder, way, false);
  path = hasWay ? way + plain.mid(folder.getLength()) : found;
  return found;
}

} // namespace

bool kvdbIsSameXref(const KvDbBlockTableRecord* block, const KvDbBlockTableRecord* other) {
  if (!block->isFromExternalReference() || !other->isFromExternalReference()) return false;
  const KvString found = findXrefFile(block->pathName(), block->database(), block->database()),
                 otherFound = findXrefFile(other->pathName(), other->database(), other->database());
  const bool areFound = !found.isEmpty() && !otherFound.isEmpty();
  return areFound ? fileKeyOf(found) == fileKeyOf(otherFound)
                  : fileKeyOf(block->pathName()) == fileKeyOf(other->pathName());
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

void kvdbForwardNestedRecords(KvDbDatabase* host, const KvDbObjectId& block) {
  forEachEnclosing(host, block, [host](KvDbDatabase* reference, const std::vector<KvXrefLink::Bound>& records) {
    kvdbWriteXrefLinkUndo(host, reference, kUndoXrefTables);
    KvDbDrawingXrefs::of(reference).forwardRecords(records);
  });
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
  NestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block)
      : m_idMap(idMap), m_pHost(idMap.destDb()), m_pBlock(block) {}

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
    for (const KvDbObjectId& id : within) {
      const KvDbObjectId hosts = follow(KvDbBlockTableRecordPtr(id.safeOpenObject()));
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
    const auto around = kvdbEnclosingXrefsByBlock(m_pHost);
    std::vector<KvDbStub*> waiting{m_pBlock->objectId()};
    for (m_around.insert(waiting.back()); !waiting.empty();) {
      const auto [first, last] = around.equal_range(waiting.back());
      waiting.pop_back();
      for (auto each = first; each != last; ++each)
        if (m_around.insert(each->second).second) waiting.push_back(each->second);
    }
    m_filesAround.insert(fileKeyOf(m_idMap.origDb()->getFilename()));
    for (const KvDbObjectId id : m_around)
      if (const KvDbBlockTableRecordPtr block = id.safeOpenObject(); block->xrefDatabase())
        m_filesAround.insert(fileKeyOf(block->xrefDatabase()->getFilename()));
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

    KvString path = nested->pathName();
    const KvString found = resolveNestedXrefPath(path, m_idMap.origDb(), m_pHost);
    if (!found.isEmpty() && fileKeyOf(found) == fileKeyOf(m_pHost->getFilename()))
      return cutCircle(L"current drawing", nested->getName());
    if (!hosts.isNull() && m_around.contains(named)) return cutCircle(m_pBlock->getName(), hosts->getName());
    // This also applies if the block has another name: a file that contains itself under n names would be read n times,
    // each time with n names.
    if (!found.isEmpty() && m_filesAround.contains(fileKeyOf(found)))
      return cutCircle(m_pBlock->getName(), nested->getName());

    hosts = hosts.isNull() ? addBlockFor(nested) : KvDbBlockTableRecordPtr(named.safeOpenObject(KvDb::kForWrite));
    m_nestedBefore.erase(hosts->objectId());
    if (takesPath(hosts, path)) hosts->setPathName(path);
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

  // A block that is in use keeps its path if that leads to a file.
  bool takesPath(const KvDbBlockTableRecord* block, const KvString& path) const {
    if (block->pathName() == path || block->xrefDatabase() || !block->isFromExternalReference()) return false;
    return !KvDbBlockTableRecordImpl::hasReferenceIds(block) ||
           findXrefFile(block->pathName(), m_pHost, m_pHost).isEmpty();
  }

  KvDbIdMapping& m_idMap;
  KvDbDatabase* const m_pHost;
  KvDbBlockTableRecord* const m_pBlock;
  std::unordered_set<KvDbStub*> m_nestedBefore, m_around;
  KvDbObjectIdArray m_renamed; // of those nested before: the ones whose names the loaded drawing does not have
  std::set<KvString> m_filesAround;
};

} // namespace

void processNestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block) { NestedXrefs(idMap, block).run(); }
