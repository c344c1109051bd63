// Finding unused objects. The header and all owned objects of the database are written to a filer that examines the
// ids: hard pointers and hard ownership mark an object as used. Records that depend on an xref contain hard pointers to
// its block, but it is the block that uses them, also while the xref is not loaded: they have the properties that the
// user has given them. What belongs to an object may point back to it, as data in the extension dictionary of a dynamic
// block do. That is no use either.
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbFilerController.h"
#include "DbObjectIdGraph.h"
#include "DbSymUtl.h"
#include "DbViewportTable.h"
#include "Filers/IdFiler.h"
#include "KvScopedValue.h"
#include "Scales/DbAnnotationScaleImpl.h"
#include "Styles/DimensionValues.h"
#include "XRef/XrefSteps.h"
#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>

namespace {

class KvDbPurgeFiler : public KvIdFiler {
public:
  explicit KvDbPurgeFiler(const KvDbDatabase* database, bool countsPointers = false)
      : m_pDatabase(const_cast<KvDbDatabase*>(database)), m_countsPointers(countsPointers) {
    m_pDatabase->closeInput();
    KvDbFilerController::clearOwnershipCheckFlags(m_pDatabase);
  }
  ~KvDbPurgeFiler() override { KvDbFilerController::clearOwnershipCheckFlags(m_pDatabase); }

  void walkDatabase() {
    m_pDatabase->dwgOutFields(this);
    for (; !m_waiting.empty(); m_waiting.pop_front()) file(m_waiting.front());
  }
  void keepActiveTiles() { // nothing refers to them
    const KvDbViewportTablePtr tiles = KvDbViewportTable::cast(m_pDatabase->getViewportTableId().openObject());
    if (tiles.isNull()) return;
    for (const KvDbObjectId& id : tiles->ids())
      if (KvDbSymUtil::isViewportActiveName(KvDbSymUtil::getSymbolName(id))) KvDbPurgeFiler::needs(id);
  }
  // The drawing knows it by its name only. Asking for it would fill an empty list of scales, and would read the list of
  // the host drawing while this drawing is loaded as an xref.
  void keepCurrentScale() {
    if (!hasScales()) return;
    const KvDbAnnotationScalePtr current = m_pDatabase->cannoscale();
    const KvDbObjectId id = current.isNull() ? KvDbObjectId() : KvDbAnnotationScaleImpl::of(current).scaleId();
    for (const KvDbObjectId& needed : {id, m_pDatabase->getScaleListDictionaryId(false)}) // which owns it
      if (isOwn(needed)) KvDbPurgeFiler::needs(needed);
  }
  // Erasing an xref also erases its records. So one that nothing inserts stays while the drawing has, for example, a
  // line on one of its layers.
  void keepXrefsWithUsedRecords() {
    KvDbObjectIdArray notInserted;
    for (const KvDbObjectId& id : kvdbXrefBlocks(m_pDatabase))
      if (isPurgeable(id)) notInserted.append(id);
    for (const KvDbObjectId& id : kvdbXrefsWithNeededRecords(m_pDatabase, notInserted)) KvDbPurgeFiler::needs(id);
  }
  // An id that leads to another object, such as the host drawing's copy of a layer, counts as used.
  bool isPurgeable(const KvDbObjectId& id) const { return isOwn(id) && !id->flags(kReferencedMark | kRedirected); }

  FilerType filerType() const override { return kPurgeFiler; }
  KvDbDatabase* database() const override { return m_pDatabase; }

  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override {
    if (kind == KvDb::kSoftPointerRef || id.isErased()) return;
    const bool isOwned = kind != KvDb::kHardPointerRef;
    if (!isOwn(id)) { // objects of an xref use the host drawing's copies of their table records
      if (isOwned && m_foreign.insert(id).second) m_waiting.push_back(id);
      id.convertToRedirectedId();
      if (!isOwn(id)) return;
    }
    const bool isNeed = isOwned || (id != m_xref && !leadsBackToOwner(id));
    if (kind != KvDb::kSoftOwnershipRef && isNeed) needs(id);
    if (!isOwned || id->flags(kOwnedMark)) return;
    id->setFlags(kOwnedMark, kOwnedMark);
    // Objects are filed at once, while their ids are in the processor's cache, up to this depth of recursion.
    constexpr int kDeepest = 16;
    m_depth < kDeepest ? file(id) : m_waiting.push_back(id);
  }

protected:
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    if (!id.isNull()) KvDbPurgeFiler::addReference(id, kind);
  }
  virtual void needs(const KvDbObjectId& id) {
    if (!id->flags(kReferencedMark)) id->setFlags(kReferencedMark, kReferencedMark);
  }
  KvDbObjectId current() const { return m_current; } // the object that is being filed; null for the header

private:
  bool isOwn(const KvDbObjectId& id) const { return !id.isNull() && id->baseDatabase() == m_pDatabase; }
  bool hasScales() const {
    if (m_pDatabase->getNamedObjectsDictionaryId().isErased()) return false;
    const auto list = KvDbDictionary::cast(m_pDatabase->getScaleListDictionaryId(false).openObject());
    if (!list.isNull())
      for (const KvDbDictionaryIterator& entry : *list)
        if (const KvDbObjectId id = entry.objectId(); isOwn(id) && !id->flags(kRedirected)) return true;
    return false;
  }

  // Whether a pointer of the object that is being filed leads to one of its owners. The search is left out if the
  // answer would change nothing.
  bool leadsBackToOwner(const KvDbObjectId& id) const {
    if (m_countsPointers || m_current.isNull() || id->flags(kReferencedMark)) return false;
    constexpr int kDeepest = 100; // ownership in damaged files can be cyclic
    KvDbObjectId owner = m_current->ownerId();
    for (int level = 0; level < kDeepest && !owner.isNull() && owner != id; ++level) owner = owner->ownerId();
    return owner == id;
  }
  void isNeededBy(const KvDbObjectId& user, const KvDbObjectId& id) {
    const KvScopedValue filed(m_current, user);
    if (isOwn(id) && !id.isErased()) needs(id);
  }
  KvDbObjectIdArray nestedXrefsOf(const KvDbBlockTableRecord* block) const {
    KvDbObjectIdArray nested;
    KvDbBlockTableRecordImpl::getNestedXrefIds(block, nested);
    return kvdbMayContainAnyXref(block) ? kvdbXrefBlocks(m_pDatabase) : nested;
  }
  // Adds what the block of an xref uses, and the xref as a user of its record. Returns that xref; null for all others.
  KvDbObjectId addUsesByXref(const KvDbObject* object) {
    if (KvDbSystemInternals::getImpl(object)->isEntity()) return KvDbObjectId(); // most objects are, so this saves time
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
    if (record.isNull()) return KvDbObjectId();
    if (const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object); !block.isNull())
      for (const KvDbObjectId& id : nestedXrefsOf(block)) isNeededBy(block->objectId(), id);
    if (!record->isDependent()) return KvDbObjectId();
    const auto xref = KvDbBlockTableRecord::cast(KvDbSymbolTableRecordImpl::xRefBlockId(record).openObject());
    if (xref.isNull() || !xref->isFromExternalReference()) return KvDbObjectId();
    isNeededBy(xref->objectId(), record->objectId());
    return xref->objectId();
  }
  void file(const KvDbObjectId& id) {
    const KvScopedValue filed(m_current, id);
    const KvScopedValue deeper(m_depth, m_depth + 1);
    const KvDbObjectPtr object = id.openObject();
    if (object.isNull()) return;
    const KvScopedValue xref(m_xref, m_countsPointers ? KvDbObjectId() : addUsesByXref(object));
    object->dwgOut(this);
    for (const KvDimOverrideId& each : kvdbIdsInDimOverrides(object))
      if (each.isByName) KvDbPurgeFiler::addReference(each.id, KvDb::kHardPointerRef);
  }

  KvDbDatabase* const m_pDatabase;
  const bool m_countsPointers;    // as they are, also those from dependent records to their xref
  KvDbObjectId m_current, m_xref; // m_xref: of the dependent record that is being filed
  int m_depth = 0;
  std::deque<KvDbObjectId> m_waiting;
  std::unordered_set<KvDbStub*> m_foreign; // visited ids of other databases, since xrefs can refer to each other
};

// If one purge candidate uses another, that is an edge of the graph. It only counts if the first one is kept.
class KvDbGraphPurgeFiler : public KvDbPurgeFiler {
public:
  KvDbGraphPurgeFiler(const KvDbDatabase* database, KvDbObjectIdGraph& graph)
      : KvDbPurgeFiler(database), m_graph(graph) {
    for (int i = 0; i < graph.numNodes(); ++i)
      if (KvDbObjectIdGraphNode* node = graph.idNode(i); !node->id().isNull()) m_nodes.emplace(node->id(), node);
  }

  void deleteNeededNodes() {
    std::vector<const KvDbGraphNode*> needed;
    for (int i = 0; i < m_graph.numNodes(); ++i)
      if (!isPurgeable(idOf(m_graph.node(i)))) needed.push_back(m_graph.node(i));
    for (size_t done = 0; done < needed.size(); ++done)
      for (int i = 0; i < needed[done]->numOut(); ++i)
        if (const KvDbGraphNode* next = needed[done]->out(i); isPurgeable(idOf(next))) {
          KvDbPurgeFiler::needs(idOf(next));
          needed.push_back(next);
        }
    m_graph.delNodes([this](const KvDbGraphNode* node) { return !isPurgeable(idOf(node)); });
  }

private:
  void needs(const KvDbObjectId& id) override {
    KvDbGraphNode* const from = nodeOf(current());
    KvDbGraphNode* to = from ? nodeOf(id) : nullptr;
    // Using a part of an object uses the whole.
    if (from && !to && nodeOf(id->ownerId()) != from) to = nodeOf(id->ownerId());
    if (!to) return KvDbPurgeFiler::needs(id);
    if (to != from) m_graph.addEdge(from, to);
  }
  KvDbGraphNode* nodeOf(KvDbStub* id) const {
    const auto found = m_nodes.find(id);
    return found == m_nodes.end() ? nullptr : found->second;
  }
  static KvDbObjectId idOf(const KvDbGraphNode* node) { return static_cast<const KvDbObjectIdGraphNode*>(node)->id(); }

  KvDbObjectIdGraph& m_graph;
  std::unordered_map<KvDbStub*, KvDbGraphNode*> m_nodes;
};

class KvDbCountFiler : public KvDbPurgeFiler {
public:
  KvDbCountFiler(const KvDbDatabase* database, const KvDbObjectIdArray& ids, KvUInt32* counts)
      : KvDbPurgeFiler(database, true) {
    for (const KvDbObjectId& id : ids) m_counters[id] = counts++;
  }

private:
  void needs(const KvDbObjectId& id) override {
    if (const auto found = m_counters.find(id); found != m_counters.end()) ++*found->second;
  }
  std::unordered_map<KvDbStub*, KvUInt32*> m_counters;
};

} // namespace

void KvDbDatabase::purge(KvDbObjectIdArray& ids) const {
  if (ids.isEmpty()) return;
  const KvDbDatabasePtr kept(this); // objects of the application may release it
  KvStaticRxObject<KvDbPurgeFiler> filer(this);
  filer.walkDatabase();
  filer.keepActiveTiles();
  filer.keepCurrentScale();
  filer.keepXrefsWithUsedRecords();
  const auto end =
      std::remove_if(ids.begin(), ids.end(), [&](const KvDbObjectId& id) { return !filer.isPurgeable(id); });
  ids.resize(static_cast<KvUInt32>(end - ids.begin()));
}

void KvDbDatabase::purge(KvDbObjectIdGraph& graph) const {
  if (graph.isEmpty()) return;
  const KvDbDatabasePtr kept(this); // objects of the application may release it
  KvStaticRxObject<KvDbGraphPurgeFiler> filer(this, graph);
  filer.walkDatabase();
  filer.keepActiveTiles();
  filer.keepCurrentScale();
  filer.keepXrefsWithUsedRecords();
  filer.deleteNeededNodes();
}

void KvDbDatabase::countHardReferences(const KvDbObjectIdArray& ids, KvUInt32* counts) const {
  const KvDbDatabasePtr kept(this); // objects of the application may release it
  if (counts) KvStaticRxObject<KvDbCountFiler>(this, ids, counts).walkDatabase();
}
