#include "DrawingAudit.h"

#include "Database/DbDatabaseImpl.h"
#include "DbDictionary.h"
#include "DbObjectName.h"
#include "DbRoot/KvHandleTree.h"
#include "Entities/DbEntityImpl.h"
#include "Objects/ObjectAudit.h"
#include "Tables/OwnerListing.h"
#include <set>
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

// Passes on the results of an audit that is repeated. Further rounds report only what is repaired in them, and count an
// error that was refused before only as fixed.
class RepeatedAudit : public KvDbAuditInfo {
public:
  explicit RepeatedAudit(KvDbAuditInfo* target) : m_pTarget(target) { setFixErrors(true); }
  bool startFurtherRound() { // returns false if nothing was repaired in the last one
    if (m_isFirstRound)
      for (const Report& error : m_found) m_refused.emplace(error.name, error.value);
    m_found.clear();
    m_isFirstRound = false;
    return std::exchange(m_hasFixed, false);
  }

  void errorsFound(int n) override {
    KvDbAuditInfo::errorsFound(n);
    m_found.resize(m_found.size() + static_cast<size_t>(n));
    if (m_isFirstRound) m_pTarget->errorsFound(n);
  }
  void errorsFixed(int n) override {
    if (m_isFirstRound) m_pTarget->errorsFixed(n); // objects of an application may count errors after repairing them
    for (; n > 0 && !m_found.empty(); --n) {
      if (!m_isFirstRound) {
        passOn(m_found.back());
        m_pTarget->errorsFixed(1);
      }
      m_found.pop_back();
    }
    m_hasFixed = true;
  }
  void entitiesChecked(int n) override {
    if (m_isFirstRound) m_pTarget->entitiesChecked(n);
  }
  void requestRegen() override { m_pTarget->requestRegen(); }
  void reportError(const KvString& name, const KvString& value, const KvString& validation,
                   const KvString& repair) override {
    if (!m_found.empty()) m_found.back() = {name, value, validation, repair, true};
    if (m_isFirstRound) m_pTarget->reportError(name, value, validation, repair);
  }
  void reportError(const KvRxObject* object, const KvString& value, const KvString& validation,
                   const KvString& repair) override {
    const KvString name = kvDbGetObjectName(static_cast<const KvDbObject*>(object));
    if (!m_found.empty()) m_found.back() = {name, value, validation, repair, true};
    if (m_isFirstRound) m_pTarget->reportError(object, value, validation, repair);
  }
  void reportInfo(const KvString& text) override {
    if (m_isFirstRound) m_pTarget->reportInfo(text);
  }

private:
  void passOn(const Report& error) {
    if (m_refused.erase({error.name, error.value})) return;
    m_pTarget->errorsFound(1);
    if (error.isError) m_pTarget->reportError(error.name, error.value, error.validation, error.defaultValue);
  }

  KvDbAuditInfo* m_pTarget;
  std::vector<Report> m_found;                       // in this round, and not repaired
  std::set<std::pair<KvString, KvString>> m_refused; // the names and values of such errors in the first round
  bool m_isFirstRound = true, m_hasFixed = false;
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
      if (isInUse(id->ownerId(), id)) auditObject(id);
    }
  }

private:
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
    std::vector<KvDbStub*> chain;
    bool isUsed = true;
    for (KvDbObjectId id = owner; !id.isNull(); id = id->ownerId()) {
      const auto [known, isNew] = m_areOwnersInUse.try_emplace(id, false);
      if (!isNew) {
        isUsed = known->second;
        break;
      }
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
    if (!m_pInfo->fixErrors()) return audit(object, m_pInfo);
    audit(object, &m_look);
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
    if (object->isWriteEnabled()) return audit(object, m_pInfo);
    m_pInfo->setFixErrors(false);
    const struct Restore {
      KvDbAuditInfo* info;
      ~Restore() { info->setFixErrors(true); }
    } restore{m_pInfo};
    audit(object, m_pInfo);
  }

  static void audit(KvDbObject* object, KvDbAuditInfo* auditInfo) {
    kvdbPassOverRefusals([&] { object->audit(auditInfo); });
  }

  KvDbDatabase* m_pDatabase;
  KvDbAuditInfo* m_pInfo;
  Look m_look;
  KvDbObjectId m_lastOwner;
  KvDbDictionaryPtr m_pLastDictionary;
  bool m_isOwnerInUse = false;
  std::unordered_map<KvDbStub*, bool> m_areOwnersInUse;
  const KvDbKnownOwners m_knownOwners;
};

void auditOnce(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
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

} // namespace

// A repair can bring other objects back into use, such as the lines of a block, or take away what a setting refers to.
// So the audit is repeated until nothing is left to repair.
void kvdbAuditDrawing(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  if (!auditInfo->fixErrors()) return auditOnce(database, auditInfo);
  constexpr int kMostRounds = 10; // repairs that an application always reverses would never end
  RepeatedAudit repeated(auditInfo);
  for (int round = 0; round < kMostRounds; ++round) {
    auditOnce(database, &repeated);
    if (!repeated.startFurtherRound()) return;
  }
}
