#include "DrawingAudit.h"

#include "Database/DbDatabaseImpl.h"
#include "DbDictionary.h"
#include "DbRoot/KvHandleTree.h"
#include "Entities/DbEntityImpl.h"
#include "Objects/ObjectAudit.h"
#include <unordered_map>
#include <vector>

namespace {

// Notes whether an object has anything to report.
class Look : public KvDbAuditInfo {
public:
  void errorsFound(int) override { m_hasFound = true; }
  void reportError(const KvString&, const KvString&, const KvString&, const KvString&) override { m_hasFound = true; }
  void reportError(const KvRxObject*, const KvString&, const KvString&, const KvString&) override { m_hasFound = true; }
  void reportInfo(const KvString&) override { m_hasFound = true; }
  bool takeFound() { return std::exchange(m_hasFound, false); }

private:
  bool m_hasFound = false;
};

// Audits each object of the drawing that has not been erased with its owner or removed from it.
class DrawingAudit {
public:
  DrawingAudit(KvDbDatabase* database, KvDbAuditInfo* auditInfo) : m_pDatabase(database), m_pInfo(auditInfo) {}

  void auditObjects() {
    const KvDbObjectId own = m_pDatabase->objectId();
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(m_pDatabase)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectId id = it.getCurrentObjectId();
      // The objects of an xref belong to its own drawing.
      if (id == own || id.isErased() || id->flags(kRedirected)) continue;
      isInUse(id->ownerId(), id) ? auditObject(id) : m_unused.push_back(id);
    }
    while (m_pInfo->fixErrors() && auditRestoredObjects()) {
    }
  }

private:
  // Repairs can restore the owner of an object, such as the block of a line. Returns false if there is none.
  bool auditRestoredObjects() {
    m_lastOwner.setNull();
    m_areOwnersInUse.clear();
    std::vector<KvDbObjectId> restored;
    std::erase_if(m_unused, [&](const KvDbObjectId& id) {
      const bool isRestored = !id.isErased() && isInUse(id->ownerId(), id);
      if (isRestored) restored.push_back(id);
      return isRestored;
    });
    for (const KvDbObjectId& id : restored) auditObject(id);
    return !restored.empty();
  }

  // Consecutive objects mostly have the same owner.
  bool isInUse(const KvDbObjectId& owner, const KvDbObjectId& id) {
    if (owner.isNull()) return true;
    if (owner != m_lastOwner) {
      m_lastOwner = owner;
      m_isOwnerInUse = isOwnerInUse(owner);
      m_pLastDictionary = KvDbDictionary::cast(owner.openObject());
    }
    return m_isOwnerInUse && (m_pLastDictionary.isNull() || m_pLastDictionary->has(id));
  }

  // Owners in a damaged drawing can form a cycle: those are not in use.
  bool isOwnerInUse(const KvDbObjectId& owner) {
    const auto [known, isNew] = m_areOwnersInUse.try_emplace(owner, false);
    if (!isNew) return known->second;
    std::vector<KvDbStub*> chain;
    bool isUsed = true;
    for (KvDbObjectId id = owner; !id.isNull(); id = id->ownerId()) {
      const auto found = m_areOwnersInUse.find(id);
      if (id != owner && found != m_areOwnersInUse.end()) {
        isUsed = found->second;
        break;
      }
      m_areOwnersInUse[id] = false;
      chain.push_back(id);
      if (!(isUsed = !id.isErased())) break;
    }
    for (KvDbStub* id : chain) m_areOwnersInUse[id] = isUsed;
    return isUsed;
  }

  // An object without errors is only read. One that refuses to be opened is passed over, and the errors of one that
  // refuses to be changed are only reported.
  void auditObject(const KvDbObjectId& id) {
    KvDbObjectPtr object = id.openObject();
    if (object.isNull()) return;
    const bool isEntity = KvDbSystemInternals::getImpl(object)->isEntity();
    if (isEntity) m_pInfo->entitiesChecked(1);
    if (!m_pInfo->fixErrors()) return object->audit(m_pInfo);
    object->audit(&m_look);
    if (!m_look.takeFound()) return;
    object.release();
    try {
      object = isEntity ? KvDbObjectPtr(KvDbEntityImpl::openDespiteLock(id)) : id.safeOpenObject(KvDb::kForWrite);
    } catch (const KvError&) {
      object = id.openObject();
    }
    if (!object.isNull()) report(object);
  }

  void report(KvDbObject* object) {
    if (object->isWriteEnabled()) return object->audit(m_pInfo);
    m_pInfo->setFixErrors(false);
    const struct Restore {
      KvDbAuditInfo* info;
      ~Restore() { info->setFixErrors(true); }
    } restore{m_pInfo};
    object->audit(m_pInfo);
  }

  KvDbDatabase* m_pDatabase;
  KvDbAuditInfo* m_pInfo;
  Look m_look;
  std::vector<KvDbObjectId> m_unused; // met so far
  KvDbObjectId m_lastOwner;
  KvDbDictionaryPtr m_pLastDictionary;
  bool m_isOwnerInUse = false;
  std::unordered_map<KvDbStub*, bool> m_areOwnersInUse;
};

} // namespace

void kvdbAuditDrawing(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  const int errorsBefore = auditInfo->numErrors();
  try {
    KvDbDatabaseImpl::getImpl(database)->audit(auditInfo);
  } catch (const KvError& error) {
    // A missing table has been reported. Until it is repaired, nothing else can be examined.
    if (error.code() == eNoDefaultTables && auditInfo->numErrors() > errorsBefore) return;
    throw;
  }
  DrawingAudit(database, auditInfo).auditObjects();
}
