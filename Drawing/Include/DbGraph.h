// KvDbGraph: nodes and the edges between them, in memory and for one thread. It tells what can be reached from where,
// and what lies on a cycle. Add the root first, then the other nodes, then the edges.
//
// Refusals assert and throw: eNullObject for a null node, eInvalidOwner for one of another graph or of none,
// KvError_InvalidIndex outside a list.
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
  void* data() const { return m_pData; } // the caller's
  void setData(void* data) { m_pData = data; }
  KvDbGraph* owner() const { return m_pOwner; } // it stays when the node is deleted

  // --- edges, in the order in which they were added; each is there once
  int numOut() const { return static_cast<int>(m_edges.out.size()); }
  KvDbGraphNode* out(int index) const { return m_edges.out[static_cast<KvUInt32>(index)]; }
  int numIn() const { return static_cast<int>(m_edges.in.size()); }
  KvDbGraphNode* in(int index) const { return m_edges.in[static_cast<KvUInt32>(index)]; }
  void addRefTo(KvDbGraphNode* node);
  void removeRefTo(KvDbGraphNode* node);
  void disconnectAll();

  // --- after findCycles: the edges on cycles, and on the ways from one cycle to another
  bool isCycleNode() const { return !m_cycle.out.isEmpty() || !m_cycle.in.isEmpty(); }
  int numCycleOut() const { return static_cast<int>(m_cycle.out.size()); }
  KvDbGraphNode* cycleOut(int index) const { return m_cycle.out[static_cast<KvUInt32>(index)]; }
  int numCycleIn() const { return static_cast<int>(m_cycle.in.size()); }
  KvDbGraphNode* cycleIn(int index) const { return m_cycle.in[static_cast<KvUInt32>(index)]; }
  KvDbGraphNode* nextCycleNode() const { return cycleOut(0); }

  // --- marks. 0x01, 0x02 and 0x20 are the caller's; kNodeFromRoot is the graph's alone: eInvalidInput
  enum Marks : KvUInt8 { kNodeDone = 0x04, kNodeQueued = 0x08, kNodeFromRoot = 0x10 };
  bool isMarkedAs(KvUInt8 bits) const { return (m_marks & bits) == bits; }
  void markAs(KvUInt8 bits);
  void clear(KvUInt8 bits);
  // This node and all that it leads to, depth first, but not past a node that has the bits. They are at most 0x2F.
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
  friend class KvDbGraph;
};
using KvDbGraphNodePtr = KvSmartPtr<KvDbGraphNode>;

class KvDbGraph {
public:
  KvDbGraph() = default;
  KvDbGraph(const KvDbGraph&) = delete;
  KvDbGraph& operator=(const KvDbGraph&) = delete;
  virtual ~KvDbGraph();

  // --- nodes; the graph holds them
  int numNodes() const { return static_cast<int>(m_nodes.size()); }
  bool isEmpty() const { return m_nodes.isEmpty(); }
  KvDbGraphNode* node(int index) const { return m_nodes[static_cast<KvUInt32>(index)].get(); }
  KvDbGraphNode* rootNode() const { return isEmpty() ? nullptr : node(0); }
  void addNode(KvDbGraphNode* node); // a node joins one graph, once
  void delNode(KvDbGraphNode* node);
  void delNodes(const std::function<bool(const KvDbGraphNode*)>& goes); // many in one pass
  void reset();                                                         // all

  void addEdge(KvDbGraphNode* from, KvDbGraphNode* to);
  void clearAll(KvUInt8 bits);
  // Marks the nodes of the list kNodeDone, and appends as kNodeQueued those that they lead to and that have neither
  // mark.
  void getOutgoing(KvDbGraphNodeArray& nodes);

  virtual bool findCycles(KvDbGraphNode* start = nullptr);     // whether there are any
  void breakCycleEdge(KvDbGraphNode* from, KvDbGraphNode* to); // removes it; what findCycles found stays right

protected:
  void clearAllCycles();

private:
  using Edges = KvDbGraphNode::Edges;
  void checkOwn(const KvDbGraphNode* node) const;
  static void unlink(Edges KvDbGraphNode::*lists, KvDbGraphNode* from, KvDbGraphNode* to);
  static void isolate(Edges KvDbGraphNode::*lists, KvDbGraphNode* node);
  static void removeLeaves(KvDbGraphNodeArray suspects);

  KvArray<KvDbGraphNodePtr> m_nodes;
  bool m_isDirty = false; // the cycle edges no longer fit the edges
  friend class KvDbGraphNode;
};
