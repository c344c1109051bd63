// KvDbGraph: a directed graph in memory. It finds the nodes that can be reached from a node, and cycles. Add the root
// node first, then the other nodes, then the edges. Not thread-safe.
//
// Errors in the arguments fail an assertion and throw: eNullObject for a null node, eInvalidOwner for a node that is in
// another graph or in none any more, KvError_InvalidIndex for an index out of range.
#pragma once

#include "KvArray.h"
#include "KvRxDefs.h"
#include <functional>

class KvDbGraph;
class KvDbGraphNode;
using KvDbGraphNodeArray = KvArray<KvDbGraphNode*, KvMemoryAllocator<KvDbGraphNode*>>;

class KvDbGraphNode : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbGraphNode);
  void* data() const { return m_pData; } // for the caller's use
  void setData(void* data) { m_pData = data; }
  KvDbGraph* owner() const { return m_pOwner; } // stays set when the node is removed from the graph

  // --- edges in the order in which they were added. Adding an edge twice has no effect.
  int numOut() const { return static_cast<int>(m_edges.out.size()); }
  KvDbGraphNode* out(int index) const { return m_edges.out[static_cast<KvUInt32>(index)]; }
  int numIn() const { return static_cast<int>(m_edges.in.size()); }
  KvDbGraphNode* in(int index) const { return m_edges.in[static_cast<KvUInt32>(index)]; }
  void addRefTo(KvDbGraphNode* node);
  void removeRefTo(KvDbGraphNode* node);
  void disconnectAll();

  // --- results of findCycles: the edges that are part of a cycle or of a path from one cycle to another
  bool isCycleNode() const { return !m_cycle.out.isEmpty() || !m_cycle.in.isEmpty(); }
  int numCycleOut() const { return static_cast<int>(m_cycle.out.size()); }
  KvDbGraphNode* cycleOut(int index) const { return m_cycle.out[static_cast<KvUInt32>(index)]; }
  int numCycleIn() const { return static_cast<int>(m_cycle.in.size()); }
  KvDbGraphNode* cycleIn(int index) const { return m_cycle.in[static_cast<KvUInt32>(index)]; }
  KvDbGraphNode* nextCycleNode() const { return cycleOut(0); }

  // --- marks. The caller may use 0x01, 0x02 and 0x20. Passing kNodeFromRoot, which the graph sets itself, throws
  // eInvalidInput.
  enum Marks : KvUInt8 { kNodeDone = 0x04, kNodeQueued = 0x08, kNodeFromRoot = 0x10 };
  bool isMarkedAs(KvUInt8 bits) const { return (m_marks & bits) == bits; }
  void markAs(KvUInt8 bits);
  void clear(KvUInt8 bits);
  // Marks this node and all nodes that can be reached from it, depth first, and appends them to `marked`. Nodes that
  // already have all of the bits are skipped together with what lies behind them. Throws eInvalidInput if `bits`
  // exceeds 0x2F.
  void markTree(KvUInt8 bits, KvDbGraphNodeArray* marked = nullptr);

private:
  struct Edges {
    KvDbGraphNodeArray out, in;
  };
  KvDbGraph& graph() const;

  void* m_pData = nullptr;
  KvDbGraph* m_pOwner = nullptr;
  Edges m_edges, m_cycle;
  KvUInt8 m_marks = 0;
  bool m_isRemoved = false; // from its graph, which may not exist any more
  friend class KvDbGraph;
};
using KvDbGraphNodePtr = KvSmartPtr<KvDbGraphNode>;

class KvDbGraph {
public:
  KvDbGraph() = default;
  KvDbGraph(const KvDbGraph&) = delete;
  KvDbGraph& operator=(const KvDbGraph&) = delete;
  virtual ~KvDbGraph();

  // --- nodes, which the graph holds
  int numNodes() const { return static_cast<int>(m_nodes.size()); }
  bool isEmpty() const { return m_nodes.isEmpty(); }
  KvDbGraphNode* node(int index) const { return m_nodes[static_cast<KvUInt32>(index)].get(); }
  KvDbGraphNode* rootNode() const { return isEmpty() ? nullptr : node(0); }
  void addNode(KvDbGraphNode* node); // throws eInvalidOwner if the node is or was in a graph
  void delNode(KvDbGraphNode* node);
  // Removes all nodes for which `goes` returns true, in one pass.
  void delNodes(const std::function<bool(const KvDbGraphNode*)>& goes);
  void reset(); // removes all nodes

  void addEdge(KvDbGraphNode* from, KvDbGraphNode* to);
  void clearAll(KvUInt8 bits);
  // Marks the given nodes as kNodeDone. Appends the targets of their edges that are neither done nor queued, and marks
  // them as kNodeQueued.
  void getOutgoing(KvDbGraphNodeArray& nodes);

  // Returns true if there are cycles; always searches the whole graph.
  virtual bool findCycles(KvDbGraphNode* start = nullptr);
  void breakCycleEdge(KvDbGraphNode* from, KvDbGraphNode* to); // removes the edge and updates the results of findCycles

protected:
  void clearAllCycles();

private:
  using Edges = KvDbGraphNode::Edges;
  void checkOwn(const KvDbGraphNode* node) const;
  static void unlink(Edges KvDbGraphNode::*lists, KvDbGraphNode* from, KvDbGraphNode* to);
  static void isolate(Edges KvDbGraphNode::*lists, KvDbGraphNode* node);
  static void removeLeaves(KvDbGraphNodeArray suspects);

  KvArray<KvDbGraphNodePtr> m_nodes;
  bool m_isDirty = false; // edges have changed since findCycles
  friend class KvDbGraphNode;
};
