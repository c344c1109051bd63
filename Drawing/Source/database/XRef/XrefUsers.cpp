// Objects and variables of the host drawing may refer to records of an xref, for example a line on the layer
// "Site|Walls". Before these records are removed, the references to them are replaced.
#include "Cloning/CloneSteps.h"
#include "Cloning/DbXlateFilerImpl.h"
#include "Database/DbDatabaseState.h"
#include "DbDimStyleTable.h"
#include "DbDrawingXrefs.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTable.h"
#include "Entities/DbEntityImpl.h"
#include "Filers/IdFiler.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Styles/DimensionValues.h"
#include "Tables/StandIns.h"
#include "XData/XDataBase.h"
#include "XrefSteps.h"
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace {

using XrefStubs = std::unordered_set<KvDbStub*>;

// The objects that are removed from the host drawing: all objects of an unlinked drawing, or some records of the host
// drawing itself.
struct RemovedXrefObjects {
  KvDbDatabase* host;
  const KvDbDatabase* reference;
  XrefStubs records;
  KvDbIdMapping* successors;

  bool isOfReference(const KvDbObjectId& id) const { // or of a drawing that does not exist any more
    return !id.isNull() && (id.originalDatabase() == reference || !id.originalDatabase());
  }
  bool leaves(const KvDbObjectId& id) const { return isOfReference(id) || records.contains(id); }

  KvDbObjectId mappedTo(const KvDbObjectId& id) const { // null if no mapping contains a successor
    const KvDbObjectId mapped = successors ? kvdbPairOf(*successors, id).value() : KvDbObjectId();
    return mapped.isErased() ? KvDbObjectId() : mapped;
  }
  KvDbObjectId successorOf(const KvDbObjectId& id) const {
    const KvDbObjectId mapped = mappedTo(id);
    if (!mapped.isNull()) return mapped;
    const KvDbObjectId standIn =
        kvdbStandInFor(id, host, [this](const KvDbObjectId& record) { return leaves(record); });
    const bool isLastStyle = standIn.isNull() && id.objectClass()->isDerivedFrom(KvDbDimStyleTableRecord::desc());
    return isLastStyle ? kvdbAddStandardDimStyle(host, host->getMEASUREMENT()) : standIn;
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
class XrefUserScan : public KvStaticRxObject<KvIdFiler> {
public:
  KvDbDatabase* database() const override { return m_pHost; }

protected:
  explicit XrefUserScan(KvDbDatabase* host) : m_pHost(host) {}

  void scan(bool readsAll) { // of a partially opened drawing; what is not read cannot refer to another drawing
    if (readsAll) m_pHost->closeInput();
    bool& areMarksValid = KvDbDrawingXrefs::of(m_pHost).areUserMarksValid;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(m_pHost)->handleTree()); !it.done(); it.next()) {
      const KvDbObjectId id = it.getCurrentObjectId();
      if (!(areMarksValid && isMarked(id))) examine(id);
    }
    areMarksValid = true;
  }

  // Called for each reference to another drawing, and for each pointer to a dependent record of the host drawing. Only
  // hard pointers are needs.
  virtual void visit(const KvDbObjectId& user, const KvDbObjectId& id, bool isNeed) = 0;
  virtual bool isOfXref(const KvDbObjectId& id) { // for objects of the host drawing
    if (!id.objectClass()->isDerivedFrom(KvDbSymbolTableRecord::desc())) return false;
    const auto [known, isNew] = m_dependence.try_emplace(id, false);
    if (const auto record = KvDbSymbolTableRecord::cast(isNew ? id.openObject(KvDb::kForRead, true) : nullptr);
        !record.isNull())
      known->second = record->isDependent();
    return known->second;
  }

private:
  static bool isMarked(const KvDbObjectId& id) { // the flag is not removed before a changed object is closed
    if (!id->flags(kRefersToNoXref)) return false;
    const KvDbObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
    return !object || !object->isModified();
  }

  // Tables and blocks are skipped: their lists contain records and block references of the xref, which unlinking
  // removes.
  void examine(const KvDbObjectId& id) {
    KvDbObjectPtr object;
    if (!id.isValid() || id->flags(kObjectLeftOnDisk | kDatabaseStub) ||
        id.openOwnObject(object, KvDb::kForRead, true) != eOk || object->isKvDbObjectIdsInFlux())
      return;
    m_user = id;
    m_refersToXref = false;
    if (!object->isKindOf(KvDbSymbolTable::desc()) && !object->isKindOf(KvDbBlockTableRecord::desc()))
      object->dwgOutFields(this);
    KvDbSystemInternals::getImpl(object)->addXDataReferences(this, true);
    for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(object))
      if (each.isByName) wrId(KvDb::kHardPointerRef, each.id);
    id->setFlags(m_refersToXref ? 0u : KvUInt32(kRefersToNoXref), kRefersToNoXref);
  }

  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { wrId(kind, id); }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    const bool isNeed = kind == KvDb::kHardPointerRef, isPointer = isNeed || kind == KvDb::kSoftPointerRef;
    if (id.isNull() || (id.originalDatabase() == m_pHost && !(isPointer && isOfXref(id)))) return;
    m_refersToXref = true;
    visit(m_user, id, isNeed);
  }

  KvDbDatabase* const m_pHost;
  std::unordered_map<KvDbStub*, bool> m_dependence;
  KvDbObjectId m_user;
  bool m_refersToXref = false;
};

class XrefUserFinder : public XrefUserScan {
public:
  explicit XrefUserFinder(const RemovedXrefObjects& departure) : XrefUserScan(departure.host), m_departure(departure) {}
  KvDbObjectIdArray findUsers() {
    scan(!m_departure.records.empty());
    return std::move(m_users);
  }

private:
  bool isOfXref(const KvDbObjectId& id) override { return m_departure.leaves(id) || XrefUserScan::isOfXref(id); }
  void visit(const KvDbObjectId& user, const KvDbObjectId& id, bool isNeed) override {
    const bool isFound =
        m_departure.isOfReference(id) || (m_departure.records.contains(id) && !user.isErased() &&
                                          !m_departure.leaves(user) && (isNeed || !m_departure.mappedTo(id).isNull()));
    if (isFound && (m_users.isEmpty() || m_users.last() != user)) m_users.append(user);
  }

  const RemovedXrefObjects& m_departure;
  KvDbObjectIdArray m_users;
};

// Finds the dependent records that the host drawing itself needs. A record that only another dependent record needs is
// needed if that one is.
class NeededDependentRecords : public XrefUserScan {
public:
  explicit NeededDependentRecords(KvDbDatabase* host) : XrefUserScan(host) {
    scan(true);
    m_isHeader = true;
    host->dwgOutFields(this);
    while (!m_waiting.empty()) {
      const auto [first, last] = m_needsOfRecords.equal_range(m_waiting.back());
      m_waiting.pop_back();
      for (auto need = first; need != last; ++need) add(need->second);
    }
  }
  bool contains(const KvDbObjectId& id) const { return m_needed.contains(id); }
  const XrefStubs& ids() const { return m_needed; }

private:
  void add(KvDbStub* id) {
    if (m_needed.insert(id).second) m_waiting.push_back(id);
  }

  void visit(const KvDbObjectId& user, const KvDbObjectId& given, bool isNeed) override {
    if (!isNeed && given.originalDatabase() == database()) return;
    KvDbObjectId id = given;
    id.convertToRedirectedId();
    if (id.originalDatabase() != database()) return;
    if (m_isHeader) return add(id);
    if (user->isObjectEffectivelyErased()) return;
    const KvDbObjectId record = recordAround(user);
    record.isNull() ? add(id) : void(m_needsOfRecords.emplace(record, id));
  }

  // The dependent record to which the object belongs, such as the block of an arrowhead; null if there is none.
  KvDbObjectId recordAround(KvDbObjectId id) {
    constexpr int kDeepest = 100; // ownership in damaged files can be cyclic
    for (int level = 0; level < kDeepest && !id.isNull(); ++level, id = id->ownerId())
      if (isOfXref(id)) return id;
    return KvDbObjectId();
  }

  bool m_isHeader = false;
  std::unordered_set<KvDbStub*> m_needed;
  std::unordered_multimap<KvDbStub*, KvDbStub*> m_needsOfRecords;
  std::vector<KvDbStub*> m_waiting;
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
    const KvDbEntityPtr entity =
        id.objectClass()->isDerivedFrom(KvDbEntity::desc()) ? KvDbEntityImpl::openDespiteLock(id, true) : nullptr;
    const KvDbObjectPtr object = entity.isNull() ? id.safeOpenObject(KvDb::kForWrite, true) : KvDbObjectPtr(entity);
    m_owner = object->ownerId();
    translateObjectIds(object);
    repointXData(object);
    for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(object))
      if (m_departure.leaves(each.id)) kvdbReplaceInDimOverrides(object, each, m_departure.successorOf(each.id));
    if (!entity.isNull()) entity->recordGraphicsModified(true);
  }

private:
  // A soft pointer to a removed record is only replaced by what the record has become.
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    if (m_departure.isOfReference(id) || (kind == KvDb::kHardPointerRef && m_departure.leaves(id)))
      return m_departure.successorOf(id);
    const bool follows = kind == KvDb::kSoftPointerRef && id != m_owner && m_departure.leaves(id);
    const KvDbObjectId mapped = follows ? m_departure.mappedTo(id) : KvDbObjectId();
    return mapped.isNull() ? id : mapped;
  }

  void repointXData(KvDbObject* object) const {
    KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    if (!impl->xDataBytes()) return;
    object->assertWriteEnabled(true, true);
    const bool hasChanged = impl->xDataBytes() && impl->xDataBytes()->replaceHandles([this](const KvDbHandle& handle) {
      const KvDbObjectId id = m_departure.host->getKvDbObjectId(handle);
      const KvDbObjectId mapped = m_departure.leaves(id) ? m_departure.mappedTo(id) : KvDbObjectId();
      return mapped.isNull() ? handle : mapped.getHandle();
    });
    if (!hasChanged) return;
    impl->setModifiedXData(true);
    impl->setModified(true);
  }

  const RemovedXrefObjects& m_departure;
  const KvDbIdMappingPtr m_pNoPairs;
  KvDbObjectId m_owner; // of the object that is being read
};

void repointUsers(const RemovedXrefObjects& departure) {
  repointVariables(departure);
  XrefRepointer repointer(departure);
  for (const KvDbObjectId& id : XrefUserFinder(departure).findUsers()) repointer.repoint(id);
}

} // namespace

void kvdbStoreNamedArrowsById(KvDbDatabase* host, const KvDbObjectId& block) {
  const KvDbObjectIdArray arrows = kvdbDependentRecords(host->getBlockTableId(), block);
  if (arrows.isEmpty()) return;
  const RemovedXrefObjects renamed{host, nullptr, XrefStubs(arrows.begin(), arrows.end()), nullptr};
  for (const KvDbObjectId& id : XrefUserFinder(renamed).findUsers())
    for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(id.safeOpenObject()))
      if (each.isByName && renamed.leaves(each.id)) kvdbReplaceInDimOverrides(kvdbOpenDespiteLock(id), each, each.id);
}

KvDbObjectIdArray kvdbUnneededDependentRecords(KvDbDatabase* host, const KvDbObjectIdArray& records) {
  KvDbObjectIdArray unneeded;
  if (records.isEmpty()) return unneeded;
  const NeededDependentRecords needed(host);
  for (const KvDbObjectId& id : records)
    if (!needed.contains(id)) unneeded.append(id);
  return unneeded;
}

KvDbObjectIdArray kvdbXrefsWithNeededRecords(KvDbDatabase* host, const KvDbObjectIdArray& blocks) {
  KvDbObjectIdArray needed;
  if (blocks.isEmpty()) return needed;
  const NeededDependentRecords records(host);
  XrefStubs xrefs; // those of the needed records
  for (const KvDbObjectId id : records.ids())
    if (const auto record = KvDbSymbolTableRecord::cast(id.openObject()); !record.isNull() && record->isDependent())
      xrefs.insert(KvDbSymbolTableRecordImpl::xRefBlockId(record));
  for (const KvDbObjectId& id : blocks)
    if (xrefs.contains(id)) needed.append(id);
  return needed;
}

void kvdbRepointUsersOfDrawing(KvDbDatabase* host, const KvDbDatabase* reference, KvDbIdMapping* successors) {
  repointUsers({host, reference, {}, successors});
}

void kvdbRepointUsersOfRecords(KvDbDatabase* host, const KvDbObjectIdArray& records, KvDbIdMapping* successors) {
  if (!records.isEmpty()) repointUsers({host, nullptr, XrefStubs(records.begin(), records.end()), successors});
}
