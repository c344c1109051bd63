/*
 * Builds a graph of the xrefs of a host drawing and looks up its nodes. The root stands for the
 * host, and each xref block gets one node, with edges from whatever contains it. While the edges
 * are made, the blocks themselves are marked as referenced or not, so building a graph also
 * changes the drawing. The marks are cleared for all blocks first, then set again block by block,
 * and the marking of nested xrefs relies on those set so far.
 */
#include "DbXrefGraph.h"

#include "Blocks/DbBlockTableRecordImpl.h"
#include "Module/ClassTable.h"
#include "KvPath.h"
#include "Undo/DbTransactImpl.h"
#include "XrefSteps.h"
#include <algorithm>

KV_DEFINE_CLASS(KvDbXrefGraphNode, KvDbGraphNode, KvRxObjectImpl<KvDbXrefGraphNode>);

// Only the last dot ends the name: "C:plan.v2.dwg" gives "plan.v2". The drive counts as two
// characters, so it is dropped even if no slash follows it.
KvString kvFileNameFromPath(const KvString& path) {
  const int driveLength = path.find(L':') == 1 ? 2 : 0;
  const KvString name = path.mid(std::max(kvFileNameStart(path), driveLength));
  const int dot = name.reverseFind(L'.');
  return dot < 0 ? name : name.left(dot);
}

// --- finding

namespace {
// Searches from the highest index down, so among several nodes that fit, the last one wins. Null
// if none fits.
template<class Fits> KvDbXrefGraphNode* lastNodeThat(const KvDbXrefGraph& graph, Fits fits) {
  for (int i = graph.numNodes(); i-- > 0;)
    if (fits(graph.xrefNode(i))) return graph.xrefNode(i);
  return nullptr;
}
} // namespace

KvDbXrefGraphNode* KvDbXrefGraph::xrefNode(int index) const {
  // The smart pointers end with this statement, so the result does not keep the node alive.
  return KvDbXrefGraphNodePtr(KvRxObjectPtr(node(index))).get();
}
KvDbXrefGraphNode* KvDbXrefGraph::xrefNode(const KvString& name) const {
  return lastNodeThat(*this, [&](const KvDbXrefGraphNode* each) { return each->name() == name; });
}
KvDbXrefGraphNode* KvDbXrefGraph::xrefNode(const KvDbObjectId& block) const {
  return lastNodeThat(*this, [&](const KvDbXrefGraphNode* each) { return each->blockId() == block; });
}
// Null fits the nodes of xrefs without a loaded drawing.
KvDbXrefGraphNode* KvDbXrefGraph::xrefNode(const KvDbDatabase* database) const {
  return lastNodeThat(*this, [&](const KvDbXrefGraphNode* each) { return each->database() == database; });
}

bool KvDbXrefGraph::markUnresolvedTrees() {
  KV_ASSERT_TEXT_ONCE(false, "Invalid Execution.");
  return false;
}

// --- building

namespace {

// Not recorded for undo, as it does not count as a change of the block. When several threads begin to use a drawing,
// its blocks are marked correctly.
void markReferenced(KvDbBlockTableRecord* block, bool on) {
  KvDbBlockTableRecordImpl* impl = implOf<KvDbBlockTableRecordImpl>(block);
  if (impl->isReferenced() == on || block->database()->isMultiThreadedMode()) return;
  if (impl->isDiffSaved()) KvDbTransactImpl::getImpl(block->database())->keepDiffBases(block, false);
  impl->setReferenced(on);
}

class XrefGraphBuilder {
public:
  explicit XrefGraphBuilder(KvDbXrefGraph& graph) : m_graph(graph) {}

  void add(KvDbBlockTableRecord* block) {
    KvDbXrefGraphNode* node = nodeOf(block);
    KvDbObjectIdArray inserts, nestedIds;
    block->getBlockReferenceIds(inserts);
    // Inserts can also lie in loaded drawings; those do not count as use by the host.
    const bool isInHost = std::any_of(inserts.begin(), inserts.end(),
                                      [block](const KvDbObjectId& id) { return id.database() == block->database(); });
    if (isInHost) markReferenced(block, true);
    node->setXrefStatus(block->xrefStatus());
    const bool isListed = implOf<KvDbBlockTableRecordImpl>(block)->listsReferences();
    // A resolved xref that only another xref inserts gets no edge from the root. If the host
    // inserts A, and A contains B, the edges are host to A and A to B.
    if (isInHost || (isListed && node->xrefStatus() != KvDb::kXrfResolved)) m_graph.hostDwg()->addRefTo(node);

    KvDbBlockTableRecordImpl::getNestedXrefIds(block, nestedIds);
    for (const KvDbObjectId& id : nestedIds) {
      const KvDbBlockTableRecordPtr nested = KvDbBlockTableRecord::cast(id.openObject());
      if (nested.isNull()) continue;
      // This must be tested before nodeOf() below, which enters the nested block in the map.
      if (implOf<KvDbBlockTableRecordImpl>(block)->isReferenced() && !m_nodes.contains(id))
        markReferenced(nested, true);
      node->addRefTo(nodeOf(nested));
    }
  }

private:
  KvDbXrefGraphNode* nodeOf(const KvDbBlockTableRecord* block) {
    // A new entry starts as null and is filled through this reference at the end. An xref inside
    // two others thus has one node with two incoming edges.
    KvDbXrefGraphNode*& known = m_nodes[block->objectId()];
    if (known) return known;
    const KvDbXrefGraphNodePtr node = KvDbXrefGraphNode::createObject();
    node->setName(block->getName());
    node->setBlockId(block->objectId());
    node->setDatabase(block->xrefDatabase());
    node->setXrefStatus(block->xrefStatus());
    m_graph.addNode(node);
    return known = node.get();
  }

  KvDbXrefGraph& m_graph;
  std::unordered_map<KvDbStub*, KvDbXrefGraphNode*> m_nodes;
};

} // namespace

void KvDbXrefGraph::getFrom(KvDbDatabase* host, KvDbXrefGraph& graph, bool keepInput) {
  if (!host) throw KvError(eNoDatabase);
  if (!keepInput && !KvDbDatabaseState::getImpl(host)->isDatabaseLoading()) host->closeInput();
  graph.reset();
  const KvDbXrefGraphNodePtr root = KvDbXrefGraphNode::createObject();
  root->setName(kvFileNameFromPath(host->getFilename()));
  root->setDatabase(host);
  graph.addNode(root);
  const KvDbObjectIdArray blocks = kvdbXrefBlocks(host);
  // This needs a loop of its own: add() also marks nested blocks, and clearing them later would
  // undo that.
  for (const KvDbObjectId& id : blocks) markReferenced(KvDbBlockTableRecordPtr(id.safeOpenObject()), false);
  XrefGraphBuilder builder(graph);
  for (const KvDbObjectId& id : blocks) builder.add(KvDbBlockTableRecordPtr(id.safeOpenObject()));
}
