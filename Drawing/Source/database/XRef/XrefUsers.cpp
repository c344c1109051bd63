// Objects and variables of the host drawing may refer to records of an xref, for example a line on the layer
// "Site|Walls". Before these records are removed, the references to them are replaced.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbXlateFilerImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingXrefs.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTable.h"
#include "Entities/DbEntityImpl.h"
#include "Filers/IdFiler.h"
#include "Tables/StandIns.h"
#include "XrefSteps.h"
#include <type_traits>
#include <unordered_map>
#include <unordered_set>

namespace {

using XrefStubs = std::unordered_set<KvDbStub*>;

// The objects that are removed from the host drawing: all objects of an unlinked drawing, or some records of the host
// drawing itself.
struct RemovedXrefObjects {
  KvDbDatabase* host;
  const KvDbDatabase* reference;
  XrefStubs records;
  KvDbIdMapping* successors;

  bool isOfReference(const KvDbObjectId& id) const { return !id.isNull() && id.originalDatabase() == reference; }
  bool leaves(const KvDbObjectId& id) const { return isOfReference(id) || records.contains(id); }

  KvDbObjectId successorOf(const KvDbObjectId& id) const {
    const KvDbObjectId mapped = successors ? kvdbPairOf(*successors, id).value() : KvDbObjectId();
    if (!mapped.isErased()) return mapped;
    return kvdbStandInFor(id, host, [this](const KvDbObjectId& record) { return leaves(record); });
  }
};

// --- variables

template<class Value, class Set>
void repointVariable(const RemovedXrefObjects& departure, const Value& value, Set set) {
  if constexpr (std::is_base_of_v<KvDbObjectId, Value>)
    if (departure.leaves(value)) set(departure.host, departure.successorOf(value));
}

void repointVariables(const RemovedXrefObjects& departure) {
#define KV_REPOINT(Type, get, set)                                                                                     \
  if constexpr (std::is_base_of_v<KvDbObjectId, Type>)                                                                 \
    repointVariable(departure, departure.host->get(), [](auto* host, auto id) { host->set(id); });
#define KV_HDR(Name, Type, ...) KV_REPOINT(Type, get##Name, set##Name)
#include "Variables/HeaderVariables.def"
#undef KV_HDR
#define KV_DIM(name, Type, ...) KV_REPOINT(Type, dim##name, setDim##name)
#include "Variables/DimensionVariables.def"
#undef KV_DIM
#undef KV_REPOINT
}

// --- objects

// Writes each object of the host drawing to this filer once. An object that does not refer to any xref gets a flag, and
// is skipped until it changes.
class XrefUserFinder : public KvStaticRxObject<KvIdFiler> {
public:
  explicit XrefUserFinder(const RemovedXrefObjects& departure) : m_departure(departure) {}

  KvDbObjectIdArray findUsers() {
    KvDbObjectIdArray users;
    bool& areMarksValid = KvDbDrawingXrefs::of(database()).areUserMarksValid;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next()) {
      const KvDbObjectId id = it.getCurrentObjectId();
      if (!(areMarksValid && isMarked(id)) && isUser(id)) users.append(id);
    }
    areMarksValid = true;
    return users;
  }

  KvDbDatabase* database() const override { return m_departure.host; }

private:
  static bool isMarked(const KvDbObjectId& id) { // the flag is not removed before a changed object is closed
    if (!id->flags(kRefersToNoXref)) return false;
    const KvDbObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
    return !object || !object->isModified();
  }

  // Tables and blocks are skipped: their lists contain records and block references of the xref, which unlinking
  // removes.
  bool isUser(const KvDbObjectId& id) {
    KvDbObjectPtr object;
    if (!id.isValid() || id->flags(kObjectLeftOnDisk | kDatabaseStub) ||
        id.openOwnObject(object, KvDb::kForRead, true) != eOk || object->isKvDbObjectIdsInFlux())
      return false;
    m_namesAny = m_namesLeaving = false;
    m_staysAlive = !id.isErased() && !m_departure.leaves(id);
    if (!object->isKindOf(KvDbSymbolTable::desc()) && !object->isKindOf(KvDbBlockTableRecord::desc()))
      object->dwgOutFields(this);
    id->setFlags(m_namesAny ? 0u : KvUInt32(kRefersToNoXref), kRefersToNoXref);
    return m_namesLeaving;
  }

  bool isDependent(const KvDbObjectId& id) {
    const auto [known, isNew] = m_dependence.try_emplace(id, false);
    if (const auto record = KvDbSymbolTableRecord::cast(isNew ? id.openObject() : nullptr); !record.isNull())
      known->second = record->isDependent();
    return known->second;
  }

  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    if (id.isNull()) return;
    if (id.originalDatabase() != database()) {
      m_namesAny = true;
      m_namesLeaving |= m_departure.isOfReference(id);
    } else if (kind == KvDb::kHardPointerRef && (m_departure.leaves(id) || isDependent(id))) {
      m_namesAny = true;
      m_namesLeaving |= m_staysAlive && m_departure.leaves(id);
    }
  }

  const RemovedXrefObjects& m_departure;
  std::unordered_map<KvDbStub*, bool> m_dependence;
  bool m_namesAny = false, m_namesLeaving = false, m_staysAlive = false;
};

class XrefRepointer : public KvStaticRxObject<KvDbXlateFilerImpl> {
public:
  explicit XrefRepointer(const RemovedXrefObjects& departure)
      : m_departure(departure),
        m_pNoPairs(KvDbIdMappingImpl::createObject(departure.host, departure.host, KvDb::kDcSymTableMerge)) {
    setIdMapping(m_pNoPairs);
    setInFluxOnly(false);
    setTranslatesXData(false);
  }

  void repoint(const KvDbObjectId& id) {
    if (!id.objectClass()->isDerivedFrom(KvDbEntity::desc()))
      return translateObjectIds(id.safeOpenObject(KvDb::kForWrite, true));
    const KvDbEntityPtr entity = KvDbEntityImpl::openDespiteLock(id, true);
    translateObjectIds(entity);
    entity->recordGraphicsModified(true);
  }

private:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    const bool isNeed = kind == KvDb::kHardPointerRef; // otherwise it may be the owner
    return (isNeed ? m_departure.leaves(id) : m_departure.isOfReference(id)) ? m_departure.successorOf(id) : id;
  }

  const RemovedXrefObjects& m_departure;
  const KvDbIdMappingPtr m_pNoPairs;
};

void repointUsers(const RemovedXrefObjects& departure) {
  repointVariables(departure);
  XrefRepointer repointer(departure);
  for (const KvDbObjectId& id : XrefUserFinder(departure).findUsers()) repointer.repoint(id);
}

} // namespace

void kvdbRepointUsersOfDrawing(KvDbDatabase* host, const KvDbDatabase* reference, KvDbIdMapping* successors) {
  repointUsers({host, reference, {}, successors});
}

void kvdbRepointUsersOfRecords(KvDbDatabase* host, const KvDbObjectIdArray& records, KvDbIdMapping* successors) {
  if (!records.isEmpty()) repointUsers({host, nullptr, XrefStubs(records.begin(), records.end()), successors});
}
