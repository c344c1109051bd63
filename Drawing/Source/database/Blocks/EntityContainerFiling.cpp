// Filing a list of entities: their number and ids, or in files up to AC1015 the first and the last one.
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "EntityContainer.h"
#include "Host/HostReports.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgClassMap.h"
#include "DbEntityExtensions.h"
#include "Ge/KvGeMatrix3d.h"
#include "Objects/ObjectAudit.h"
#include <optional>
#include <unordered_set>

namespace {
bool isAc15Form(const KvDbDwgFiler* filer) { return filer->isFile() && filer->dwgVersion() <= KvDb::vAC15; }
// With these filers the same object reads the list back, and undo may still need its erased entities. Purge ignores
// erased entities itself.
bool getsAllEntries(const KvDbDwgFiler* filer) {
  const KvDbFiler::FilerType type = filer->filerType();
  return type == KvDbFiler::kXlateFiler || type == KvDbFiler::kPageFiler || type == KvDbFiler::kPurgeFiler;
}
} // namespace

// --- binary

void KvEntityContainer::dwgOutFields(KvDbDwgFiler* filer) const {
  if (filer->filerType() == KvDbFiler::kUndoFiler) { // changes of the list have undo records of their own
    if (!filer->isPersistentMode()) return;
    filer->wrBool(true);
  }
  verifyContent();
  if (isAc15Form(filer)) return saveAc15List(filer);
  if (getsAllEntries(filer) || filer->filerType() == KvDbFiler::kUndoFiler) return writePartialUndo(filer);
  const auto isFiled = [](KvDbStub* entry) { return !KvDbObjectId(entry).isErased(); };
  if (!filer->isFile()) filer->wrInt32(static_cast<KvInt32>(std::ranges::count_if(entries(), isFiled)));
  KvInt32 count = 0;
  for (KvDbStub* id : entries())
    if (isFiled(id)) {
      filer->wrHardOwnershipId(id);
      ++count;
    }
  // Files store ids apart from other values, so the count is still read first.
  if (filer->isFile()) filer->wrInt32(count);
}

void KvEntityContainer::dwgInFields(KvDbDwgFiler* filer) {
  if (filer->filerType() == KvDbFiler::kUndoFiler) {
    if (filer->isPersistentMode() && filer->rdBool()) readPartialUndo(filer);
  } else if (filer->filerType() == KvDbFiler::kCopyFiler) { // the entities remain those of the source
    for (KvInt32 n = filer->rdInt32(); n > 0; --n) filer->rdHardOwnershipId();
  } else if (isAc15Form(filer)) {
    clearEntityList();
    m_firstAc15Id = filer->rdSoftPointerId();
    m_lastAc15Id = filer->rdSoftPointerId();
    loadAc15Content(filer);
  } else {
    clearAc15List();
    readPartialUndo(filer);
    if (filer->isFile()) removeDuplicates(filer);
  }
}

bool KvEntityContainer::isInHandleOrder() const {
  const auto isOutOfOrder = [](const KvDbStub* a, const KvDbStub* b) {
    return !a || !b || !(a->handle() < b->handle());
  };
  return std::ranges::adjacent_find(entries(), isOutOfOrder) == entries().end();
}

// Removes duplicates: with an entity listed twice, an iteration by kvdbEntNext would never end.
void KvEntityContainer::removeDuplicates(const KvDbDwgFiler* filer) {
  if (isInHandleOrder()) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  std::unordered_set<KvDbStub*> met(entries().size());
  for (size_t i = 0; i < entries().size(); ++i) {
    const KvDbObjectId id = entries()[i];
    if (id.isNull() || met.insert(id).second) continue;
    vacate(i);
    kvdbReportRepair(filer, dbObjectImpl()->getObject(),
                     host.formatMessage(msgEntityListedTwice, kvDbGetObjectIdName(id)),
                     host.formatMessage(msgIsInvalid), host.formatMessage(msgRemoved));
  }
}

// Otherwise, iterators would return null for these entries.
void KvEntityContainer::dropNonEntities(KvDbAuditInfo* auditInfo) {
  for (size_t i = 0; i < entries().size(); ++i) {
    const KvDbObjectId id = entries()[i];
    if (id.isErased() || id.objectClass()->isDerivedFrom(KvDbEntity::desc())) continue;
    if (!auditInfo) kvdbWarn(eWrongObjectType, id);
    KvObjectAudit audit(dbObjectImpl()->getObject(), auditInfo);
    if (audit.report(kvDbGetObjectIdName(id), audit.text(msgIsInvalid), audit.text(msgRemoved))) vacate(i);
  }
}

void KvEntitySeqEndContainer::dwgOutFields(KvDbDwgFiler* filer) const {
  KvEntityContainer::dwgOutFields(filer);
  filer->wrHardOwnershipId(m_seqEndId);
}

void KvEntitySeqEndContainer::dwgInFields(KvDbDwgFiler* filer) {
  KvEntityContainer::dwgInFields(filer);
  const KvDbObjectId id = filer->rdHardOwnershipId();
  if (filer->filerType() != KvDbFiler::kCopyFiler) m_seqEndId = id;
}

// --- links between neighbours

void KvEntityContainer::saveAc15List(KvDbDwgFiler* filer) const {
  Entries ids = unerasedIds();
  std::erase_if(ids, [](KvDbStub* id) { return KvDbEntity::cast(KvDbObjectId(id).openObject()).isNull(); });
  const auto at = [&](size_t index) { return KvDbObjectId(index < ids.size() ? ids[index] : nullptr); };
  filer->wrSoftPointerId(at(0));
  filer->wrSoftPointerId(at(ids.size() - 1));
  for (size_t i = 0; i < ids.size(); ++i) {
    const KvDbEntityPtr entity = at(i).safeOpenObject();
    KvDbEntityImpl* impl = implOf<KvDbEntityImpl>(entity);
    if (!impl->entityStub().isEmpty()) kvdbWarn(eBlockConflict, at(i));
    impl->attachEntityStub({at(i - 1), at(i + 1)});
    filer->addReference(at(i), KvDb::kHardOwnershipRef);
  }
}

namespace {

// Collects entities along their links. Each is visited once, because the links of a damaged file can form a cycle.
class Chain {
public:
  // kTake also removes the links from the entities; kRecover does the same, and stops at any error.
  enum Use { kLook, kTake, kRecover };
  explicit Chain(Use use) : m_use(use) {}

  KvObjectContainer::Entries forwardFrom(KvDbObjectId id) {
    KvObjectContainer::Entries ids;
    // The last entity may be one that cannot be opened.
    for (; isNew(id); id = linksOf(id).value_or(KvEntityStub()).next) ids.push_back(id);
    return ids;
  }
  KvObjectContainer::Entries backwardFrom(KvDbObjectId id) {
    KvObjectContainer::Entries ids;
    for (std::optional<KvEntityStub> links; isNew(id) && (links = linksOf(id)); id = links->previous) ids.push_back(id);
    return ids;
  }

private:
  bool isNew(const KvDbObjectId& id) { return !id.isNull() && m_met.insert(id).second; }
  std::optional<KvEntityStub> linksOf(const KvDbObjectId& id) const {
    try {
      const KvDbEntityPtr entity = KvDbEntity::cast(kvdbOpenUnlessErased(id, KvDb::kForRead, true));
      if (entity.isNull()) return std::nullopt;
      KvDbEntityImpl* impl = implOf<KvDbEntityImpl>(entity);
      return m_use == kLook ? impl->entityStub() : impl->detachEntityStub();
    } catch (const KvError&) {
      if (m_use != kRecover) throw;
      return std::nullopt;
    }
  }

  Use m_use;
  std::unordered_set<KvDbStub*> m_met;
};

} // namespace

KvObjectContainer::Entries KvEntityContainer::linkedIds() const {
  return Chain(Chain::kLook).forwardFrom(m_firstAc15Id);
}

void KvEntityContainer::loadAc15Content(KvDbDwgFiler* filer) { verifyContent(filer->getAuditInfo()); }

void KvEntityContainer::verifyContent(KvDbAuditInfo* audit) const {
  if (!isFullyLoaded()) const_cast<KvEntityContainer*>(this)->closeInput(audit);
}

void KvEntityContainer::closeInput(KvDbAuditInfo* audit) {
  const KvDbObjectId first = m_firstAc15Id, last = m_lastAc15Id, owner = dbObjectImpl()->objectId();
  clearAc15List(); // first, because opening an entity may read it, which may access this list
  // The links are removed only if all entities can be read. If that fails, the list must remain usable.
  if (!audit && owner.database() && owner.database()->isPartiallyOpened()) try {
      Chain(Chain::kLook).forwardFrom(first);
    } catch (...) {
      m_firstAc15Id = first;
      m_lastAc15Id = last;
      throw;
    }
  Chain chain(audit ? Chain::kRecover : Chain::kTake);
  Entries ids = chain.forwardFrom(first);
  const KvDbObjectId reached = ids.back();
  if (reached != last && audit) {
    const Entries rest = chain.backwardFrom(last);
    ids.insert(ids.end(), rest.rbegin(), rest.rend());
  }
  assign(std::move(ids));
  if (reached == last) return;
  if (!audit) return kvdbWarn(eInvalidInput, owner);
  KvDbBaseHostAppServices& host = kvdbHostOf(dbObjectImpl()->database());
  audit->reportError(owner.openObject(),
                     host.formatMessage(msgListEndsElsewhere, kvDbGetObjectIdName(reached), kvDbGetObjectIdName(last)),
                     host.formatMessage(msgIsInvalid), host.formatMessage(msgCorrected));
  audit->errorsFound(1);
  audit->errorsFixed(1);
}

void KvEntityContainer::clearAc15List() {
  m_firstAc15Id.setNull();
  m_lastAc15Id.setNull();
}

// --- after reading

void restoreSubentFromProxyData(KvDbEntity* entity) {
  if (entity->extensionDictionary().isNull() || kvDbDwgClassMap().dwgType(entity->isA()) != 0) return;
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(entity->extensionDictionary().openObject());
  if (dictionary.isNull() || kvdbIsOfDwgClass(entity->isA(), kProxyEntityClass)) return;
  KvDbObjectPtr entry = dictionary->getAt(L"ACAD_PROXY_DATA", KvDb::kForWrite);
  if (const auto* data = dynamic_cast<const KvDbProxyEntityTransform*>(entry.get())) {
    if (entity->transformBy(data->transform()) != eOk) return; // keeps the transform for a program that can apply it
    kvThrowIfFailed(entry->erase());
  }
  entry.release(); // notifies the dictionary
  entity->releaseExtensionDictionary();
}

// --- DXF

void KvEntityContainer::dxfOutFields(KvDbDxfFiler* filer) const {
  if (filer->isFile()) forEachUnerased([filer](const KvDbEntity* entity) { entity->dxfOut(filer); });
}

void KvEntitySeqEndContainer::dxfOut(KvDbDxfFiler* filer) const {
  if (!filer->isFile()) return;
  dxfOutFields(filer);
  if (const KvDbSequenceEndPtr end = openSequenceEnd(KvDb::kForRead); !end.isNull()) end->dxfOut(filer);
}

void KvEntitySeqEndContainer::dxfIn(KvDbDxfFiler* filer, const KvChar* dxfName) {
  for (bool isEnd = false; !isEnd;) {
    if (filer->nextItem() != 0) throw KvError(eBadDxfSequence);
    const KvString name = filer->rdString();
    filer->pushBackItem();
    isEnd = name == KvDbSequenceEnd::desc()->dxfName();
    if (!isEnd && name != dxfName) return;
    const KvDbEntityPtr entity = KvDbEntity::cast(filer->controller()->loadObjectAt(0));
    if (entity.isNull()) continue;
    entity->setOwnerId(dbObjectImpl()->objectId());
    if (isEnd)
      m_seqEndId = entity->objectId();
    else if (isValidSubentityClass(entity->isA()))
      append(entity);
    else // the same DXF name stands for several vertex classes
      (void)entity->erase();
  }
}
