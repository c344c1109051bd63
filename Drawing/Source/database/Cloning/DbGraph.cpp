/*
 * Keeps a directed graph in which each edge is listed at both of its ends, by raw pointers; the
 * graph itself holds its nodes by smart pointers. Each node has a second pair of lists, m_cycle,
 * which findCycles fills with a copy of the edges and then strips of nodes that lack incoming or
 * outgoing ones. What remains are the cycles and the paths between them. m_isDirty tells that
 * these lists may be out of date, so that the next findCycles rebuilds them.
 */
#include "DbGraph.h"

#include "Module/ClassTable.h"
#include <algorithm>
#include <unordered_set>

KV_DEFINE_CLASS(KvDbGraphNode, KvRxObject, KvRxObjectImpl<KvDbGraphNode>);

namespace {

[[noreturn]] void refuseNode(KvResult code) {
  KV_FAIL();
  throw KvError(code);
}

// The graph maintains kNodeFromRoot itself when edges of the root come and go, so callers may
// neither set nor clear it.
void checkCallersMarks(KvUInt8 bits) {
  if (bits & KvDbGraphNode::kNodeFromRoot) throw KvError(eInvalidInput);
}

KvDbGraphNode* popNode(KvDbGraphNodeArray& stack) {
  KvDbGraphNode* const top = stack.last();
  stack.removeLast();
  return top;
}

} // namespace

// --- nodes

KvDbGraph& KvDbGraphNode::graph() const {
  // m_pOwner is not reset on removal and may then point to a graph that is gone, so m_isRemoved
  // must be tested before it is used.
  if (!m_pOwner || m_isRemoved) refuseNode(eInvalidOwner);
  return *m_pOwner;
}

void KvDbGraphNode::addRefTo(KvDbGraphNode* node) { graph().addEdge(this, node); }

void KvDbGraphNode::removeRefTo(KvDbGraphNode* node) {
  graph().checkOwn(node);
  KvDbGraph::unlink(&KvDbGraphNode::m_edges, this, node);
  // An edge with an end outside m_cycle is not part of those lists, so removing it leaves them
  // valid.
  m_pOwner->m_isDirty |= isCycleNode() && node->isCycleNode();
  if (this == m_pOwner->rootNode()) node->m_marks &= KvUInt8(~kNodeFromRoot);
}

void KvDbGraphNode::disconnectAll() {
  graph().m_isDirty |= isCycleNode();
  KvDbGraph::isolate(&KvDbGraphNode::m_edges, this);
}

void KvDbGraphNode::markAs(KvUInt8 bits) {
  checkCallersMarks(bits);
  m_marks |= bits;
}

void KvDbGraphNode::clear(KvUInt8 bits) {
  checkCallersMarks(bits);
  m_marks &= KvUInt8(~bits);
}

void KvDbGraphNode::markTree(KvUInt8 bits, KvDbGraphNodeArray* marked) {
  checkCallersMarks(bits);
  if (bits > 0x2F) throw KvError(eInvalidInput);
  // An explicit stack replaces recursion, so long chains do no harm. Nodes that already have the
  // marks are passed over, which also ends the walk on cycles.
  for (KvDbGraphNodeArray waiting = {this}; !waiting.isEmpty();) {
    KvDbGraphNode* const node = popNode(waiting);
    if (node->isMarkedAs(bits)) continue;
    node->m_marks |= bits;
    if (marked) marked->append(node);
    // Pushed in reverse, so that the first successor is popped first: with edges from A to B and
    // C, the order is A, B, C.
    for (int i = node->numOut(); i-- > 0;) waiting.append(node->out(i));
  }
}

// --- the graph

KvDbGraph::~KvDbGraph() { reset(); }

void KvDbGraph::checkOwn(const KvDbGraphNode* node) const {
  if (!node) refuseNode(eNullObject);
  if (node->owner() != this || node->m_isRemoved) refuseNode(eInvalidOwner);
}

void KvDbGraph::addNode(KvDbGraphNode* node) {
  if (!node) refuseNode(eNullObject);
  if (node->owner()) refuseNode(eInvalidOwner);
  m_nodes.append(node);
  node->m_pOwner = this;
}

void KvDbGraph::delNode(KvDbGraphNode* node) {
  if (!node) refuseNode(eNullObject);
  const auto place = std::find_if(m_nodes.begin(), m_nodes.end(), [=](const auto& each) { return each.get() == node; });
  if (place == m_nodes.end()) refuseNode(eInvalidOwner);
  // This must precede m_isRemoved, because graph() refuses a removed node. The flag in turn is set
  // before removeAt, which may release the last reference to the node.
  node->disconnectAll();
  isolate(&KvDbGraphNode::m_cycle, node);
  node->m_isRemoved = true;
  m_nodes.removeAt(static_cast<KvUInt32>(place - m_nodes.begin()));
}

// All decisions are made before anything changes, so `goes` sees the graph intact. One pass then
// cleans all lists, instead of one search per removed node.
void KvDbGraph::delNodes(const std::function<bool(const KvDbGraphNode*)>& goes) {
  std::unordered_set<const KvDbGraphNode*> gone;
  for (const KvDbGraphNodePtr& node : m_nodes)
    if (goes(node.get())) gone.insert(node.get());
  const auto weed = [&](auto& list) {
    // `&*` yields the plain address both for smart pointers in m_nodes and for raw ones in the
    // edge lists.
    const auto isGone = [&](const auto& node) { return gone.contains(&*node); };
    list.resize(static_cast<KvUInt32>(std::remove_if(list.begin(), list.end(), isGone) - list.begin()));
  };
  for (const KvDbGraphNodePtr& node : m_nodes) {
    const bool isGone = gone.contains(node.get());
    m_isDirty |= isGone && node->isCycleNode();
    node->m_isRemoved = isGone;
    for (KvDbGraphNodeArray* list : {&node->m_edges.out, &node->m_edges.in, &node->m_cycle.out, &node->m_cycle.in})
      isGone ? list->clear() : weed(*list);
  }
  weed(m_nodes);
}

void KvDbGraph::reset() {
  for (const KvDbGraphNodePtr& node : m_nodes) { // somebody may still hold the node
    node->m_edges = node->m_cycle = {};
    node->m_isRemoved = true;
  }
  m_nodes.clear();
}

void KvDbGraph::addEdge(KvDbGraphNode* from, KvDbGraphNode* to) {
  checkOwn(from);
  checkOwn(to);
  // Both lists record the same edge, so the shorter one is searched: with 1000 edges out of `from`
  // and 2 into `to`, only the 2 are compared.
  if (from->numOut() <= to->numIn() ? from->m_edges.out.contains(to) : to->m_edges.in.contains(from)) return;
  from->m_edges.out.append(to);
  to->m_edges.in.append(from);
  if (from == rootNode()) to->m_marks |= KvDbGraphNode::kNodeFromRoot;
  m_isDirty = true;
}

void KvDbGraph::unlink(Edges KvDbGraphNode::*lists, KvDbGraphNode* from, KvDbGraphNode* to) {
  (from->*lists).out.remove(to);
  (to->*lists).in.remove(from);
}

void KvDbGraph::isolate(Edges KvDbGraphNode::*lists, KvDbGraphNode* node) {
  // The lists are moved out first. Otherwise an edge from the node to itself would change a list
  // while the loop runs over it.
  const Edges edges = std::exchange(node->*lists, {});
  for (KvDbGraphNode* from : edges.in) (from->*lists).out.remove(node);
  for (KvDbGraphNode* to : edges.out) (to->*lists).in.remove(node);
}

void KvDbGraph::clearAll(KvUInt8 bits) {
  for (const KvDbGraphNodePtr& node : m_nodes) node->clear(bits);
}

void KvDbGraph::getOutgoing(KvDbGraphNodeArray& nodes) {
  // The loop runs over a copy, because `nodes` grows meanwhile. One call adds direct successors
  // only; calling again with the grown array adds the next level. Marks left from an earlier
  // search hide nodes.
  for (const KvDbGraphNodeArray given = nodes; KvDbGraphNode * node : given) {
    node->markAs(KvDbGraphNode::kNodeDone);
    for (KvDbGraphNode* next : std::as_const(node->m_edges.out)) {
      if (next->m_marks & (KvDbGraphNode::kNodeDone | KvDbGraphNode::kNodeQueued)) continue;
      next->markAs(KvDbGraphNode::kNodeQueued);
      nodes.append(next);
    }
  }
}

// --- cycles

void KvDbGraph::clearAllCycles() {
  for (const KvDbGraphNodePtr& node : m_nodes) node->m_cycle = {};
  m_isDirty = true;
}

// A node without incoming or outgoing edges is on no cycle. Removing it may leave neighbours without such edges.
void KvDbGraph::removeLeaves(KvDbGraphNodeArray suspects) {
  while (!suspects.isEmpty()) {
    KvDbGraphNode* const node = popNode(suspects);
    if (node->numCycleIn() && node->numCycleOut()) continue;
    // Neighbours are noted before isolate empties the lists. With edges A to B, B to C and C to B,
    // A goes because nothing leads to it, while B and C keep each other.
    suspects.append(node->m_cycle.in).append(node->m_cycle.out);
    isolate(&KvDbGraphNode::m_cycle, node);
  }
}

// The answer is for the whole graph, whatever `start` is. Without changes since the last call, the
// existing lists are used.
bool KvDbGraph::findCycles(KvDbGraphNode* start) {
  if (m_isDirty) {
    if (start && start->owner() != this) throw KvError(eInvalidOwner);
    KvDbGraphNodeArray all(m_nodes.size());
    for (const KvDbGraphNodePtr& node : m_nodes) {
      node->m_cycle = node->m_edges;
      all.append(node.get());
    }
    removeLeaves(std::move(all));
    m_isDirty = false;
  }
  return std::any_of(m_nodes.begin(), m_nodes.end(), [](const KvDbGraphNodePtr& node) { return node->isCycleNode(); });
}

void KvDbGraph::breakCycleEdge(KvDbGraphNode* from, KvDbGraphNode* to) {
  checkOwn(from);
  checkOwn(to);
  unlink(&KvDbGraphNode::m_edges, from, to);
  unlink(&KvDbGraphNode::m_cycle, from, to);
  // Only the two ends can have become leaves, so no rebuild is needed. Cutting A to B in the cycle
  // A, B, C removes A and B, then C. Lists that are out of date are left to findCycles.
  if (!m_isDirty) removeLeaves({from, to});
}
