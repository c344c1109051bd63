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
#include <set>
#include <unordered_set>

KvDbObjectIdArray kvdbXrefBlocks(const KvDbDatabase* host) {
  KvDbObjectIdArray blocks;
  const KvDbSymbolTablePtr table = host->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& id : table->ids())
    if (const auto block = KvDbBlockTableRecord::cast(id.openObject());
        !block.isNull() && block->isFromExternalReference())
      blocks.append(id);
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

// The records that a loaded drawing has of its xref, each with that of the same name in the host drawing, where this
// xref has the block.
std::vector<KvXrefLink::Bound> recordsOfNested(const KvDbDatabase* reference, const KvDbIdMapping& idMap,
                                               const KvDbObjectId& block) {
  std::vector<KvXrefLink::Bound> found;
  const KvDbDatabase* const host = block.database();
  const KvDbObjectIdArray own = kvdbDependentTables(reference), hosts = kvdbDependentTables(host);
  for (KvUInt32 i = 0; i < own.size(); ++i) {
    const KvDbSymbolTablePtr table = own[i].openObject(), hostTable = hosts[i].openObject();
    if (table.isNull() || hostTable.isNull()) continue;
    for (const KvDbObjectId& id : implOf<KvDbSymbolTableImpl>(table)->items()) {
      KvDbObjectPtr object;
      if (id.isNull() || id.openOwnObject(object) != eOk) continue;
      const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
      if (record.isNull() || !record->isDependent() ||
          kvdbPairOf(idMap, KvDbSymbolTableRecordImpl::xRefBlockId(record)).value() != block)
        continue;
      const KvString name = record->getName();
      const KvDbObjectId counterpart = hostTable->getAt(KvDbSymUtil::getSymbolName(block) + name.mid(name.find(L'|')));
      if (counterpart.originalDatabase() == host) found.push_back({id, counterpart});
    }
  }
  return found;
}

} // namespace

void kvdbForwardNestedRecords(KvDbDatabase* host, const KvDbObjectId& block, bool isLoaded) {
  const auto around = kvdbEnclosingXrefsByBlock(host);
  const auto [first, last] = around.equal_range(block);
  for (auto each = first; each != last; ++each) {
    const KvDbBlockTableRecordPtr outer = each->second.safeOpenObject();
    if (!kvdbHasOwnXrefDatabase(outer)) continue;
    KvDbDrawingXrefs& reference = KvDbDrawingXrefs::of(outer->xrefDatabase());
    if (reference.link().mapping.isNull()) continue;
    const auto records = recordsOfNested(outer->xrefDatabase(), *reference.link().mapping, block);
    if (records.empty()) continue;
    kvdbWriteXrefLinkUndo(host, outer->xrefDatabase(), kUndoXrefTables);
    reference.forwardRecords(records, isLoaded);
  }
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
    KvDbBlockTableRecordImpl::clearNestedXrefIds(m_pBlock);
    collectEnclosingXrefs();
    for (const KvDbObjectId& id : within) {
      const KvDbObjectId hosts = follow(KvDbBlockTableRecordPtr(id.safeOpenObject()));
      m_idMap.assign(
          {id, hosts.isNull() ? KvDbDrawingXrefs::of(m_pHost).deadendXrefBlock() : hosts, false, true, false});
      if (const KvDbBlockTableRecordPtr block = hosts.openObject(); !block.isNull() && kvdbHasOwnXrefDatabase(block))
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

  // Returns the block in the host drawing for an xref of the loaded drawing; null if it is not followed.
  KvDbObjectId follow(KvDbBlockTableRecord* nested) {
    const KvDbObjectId named = KvDbSymUtil::getBlockId(nested->getName(), m_pHost);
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
  std::set<KvString> m_filesAround;
};

} // namespace

void processNestedXrefs(KvDbIdMapping& idMap, KvDbBlockTableRecord* block) { NestedXrefs(idMap, block).run(); }
