/*
 * Checks the node graph by building small graphs from numbered nodes and comparing walks, refusals
 * and cycle detection with expected results. The fixture owns one graph, which make() empties and
 * refills, so node pointers from before a call must not be used after it. Fixed examples cover the
 * walks and the errors, while a long random run compares findCycles() with a plain search that
 * uses nothing but the outgoing edges.
 */
#include "DbGraph.h"

#include "KvTestHost.h"
#include <random>
#include <set>

namespace {

class Graphs : public KvTestHost {
protected:
  ~Graphs() override { graph.reset(); }
  // Nodes are numbered in the order they are added, and node 0 serves as the root.
  void make(int nodes, std::initializer_list<std::pair<int, int>> edges = {}) {
    graph.reset();
    while (nodes--) graph.addNode(KvDbGraphNode::createObject());
    for (const auto& [from, to] : edges) graph.node(from)->addRefTo(graph.node(to));
  }
  KvDbGraphNodeArray nodes(std::initializer_list<int> places) const {
    KvDbGraphNodeArray list;
    for (const int place : places) list.append(graph.node(place));
    return list;
  }
  // The start is in the result only if a cycle leads back to it. A node is queued only when it is
  // first reached, so the search ends on cyclic graphs too.
  static std::set<KvDbGraphNode*> reachedFrom(KvDbGraphNode* start) { // over at least one edge
    std::set<KvDbGraphNode*> reached;
    for (std::vector<KvDbGraphNode*> open{start}; !open.empty(); open.erase(open.begin()))
      for (int i = 0; i < open[0]->numOut(); ++i)
        if (reached.insert(open[0]->out(i)).second) open.push_back(open[0]->out(i));
    return reached;
  }
  KvDbGraph graph;
};

TEST_F(Graphs, areWalkedDepthFirstOrALevelAtATime) {
  // The edge from 0 to 1 is given twice but counts once, hence two outgoing edges at the root.
  make(5, {{0, 1}, {0, 2}, {0, 1}, {1, 3}, {3, 2}, {2, 0}});
  EXPECT_EQ(graph.rootNode()->numOut(), 2);
  EXPECT_TRUE(graph.node(2)->isMarkedAs(KvDbGraphNode::kNodeFromRoot));
  KvDbGraphNodeArray list;
  // Node 2 comes last because the walk gets to it through 1 and 3 before it tries the root's own
  // edge. The second pass finds all nodes marked and appends nothing.
  for (int twice = 0; twice < 2; ++twice) graph.rootNode()->markTree(1, &list);
  EXPECT_TRUE(list == nodes({0, 1, 3, 2}));
  // Only direct successors are appended: 0 gives 1 and 2, and 3 gives 2 again, which is already
  // listed.
  graph.getOutgoing(list = nodes({0, 3}));
  EXPECT_TRUE(list == nodes({0, 3, 1, 2}));
  // Node 2 can still be reached through 1 and 3, so the flag stands for a direct edge from the
  // root.
  graph.rootNode()->removeRefTo(graph.node(2));
  EXPECT_FALSE(graph.node(2)->isMarkedAs(KvDbGraphNode::kNodeFromRoot));

  // On a chain this long, a walk that recursed once per node could exhaust the stack.
  make(100'000);
  for (int i = 1; i < graph.numNodes(); ++i) graph.addEdge(graph.node(i - 1), graph.node(i));
  graph.rootNode()->markTree(2);
  EXPECT_TRUE(graph.node(99'999)->isMarkedAs(2));
}

TEST_F(Graphs, refuseStrangers) {
  make(2);
  KvDbGraphNode* const own = graph.rootNode();
  // The smart pointer keeps the removed node alive after delNode(), so it can be offered to the
  // graph again.
  const KvDbGraphNodePtr stranger = KvDbGraphNode::createObject(), removed = graph.node(1);
  graph.delNode(removed);
  EXPECT_EQ(errorCodeOf([&] { graph.addNode(own); }), eInvalidOwner);
  EXPECT_EQ(errorCodeOf([&] { graph.addEdge(own, nullptr); }), eNullObject);
  EXPECT_EQ(errorCodeOf([&] { own->addRefTo(stranger); }), eInvalidOwner);
  EXPECT_EQ(errorCodeOf([&] { stranger->removeRefTo(own); }), eInvalidOwner);
  EXPECT_EQ(errorCodeOf([&] { graph.delNode(stranger); }), eInvalidOwner);
  EXPECT_EQ(errorCodeOf([&] { graph.addEdge(own, removed); }), eInvalidOwner);
  EXPECT_EQ(asserted("Invalid Execution."), 6);
  EXPECT_EQ(errorCodeOf([&] { own->markAs(0x10); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { own->markTree(0x40); }), eInvalidInput);
}

TEST_F(Graphs, knowTheirCyclesThroughEveryChange) {
  // The fixed seed gives the same sequence in every run, so a failing step can be repeated.
  std::mt19937 random(1);
  make(8);
  for (int step = 0; step < 1500; ++step) {
    KvDbGraphNode* const a = graph.node(int(random() % 8));
    // Half the time an existing edge is picked, if there is one; otherwise removing and breaking
    // would mostly hit pairs without an edge.
    KvDbGraphNode* const b = a->numOut() && random() % 2 ? a->out(0) : graph.node(int(random() % 8));
    const unsigned what = random() % 12;
    if (what < 7) graph.addEdge(a, b);
    if (what == 7) a->removeRefTo(b);
    if (what == 8 || what == 9) graph.breakCycleEdge(a, b);
    if (what == 10) graph.delNode(a);
    if (what == 11) graph.delNodes([=](const KvDbGraphNode* node) { return node == a; });
    // Keeps the count at eight, so that the indices 0 to 7 stay valid.
    if (what >= 10) graph.addNode(KvDbGraphNode::createObject());
    for (int i = 0; i < 8 && what >= 10; ++i) // no list may contain a removed node
      for (int n = 0; n < graph.node(i)->numCycleOut(); ++n) ASSERT_EQ(graph.node(i)->cycleOut(n)->owner(), &graph);
    // Skipping every third step lets two changes pile up before the next findCycles().
    if (step % 3 == 0) continue;

    std::set<KvDbGraphNode*> onCycles, behindCycles;
    for (int i = 0; i < 8; ++i)
      if (auto reached = reachedFrom(graph.node(i)); reached.contains(graph.node(i))) {
        onCycles.insert(graph.node(i));
        // merge() moves nodes out of reached, which is why the sets are computed anew below.
        behindCycles.merge(reached);
      }
    ASSERT_EQ(graph.findCycles(), !onCycles.empty()) << step;
    for (int i = 0; i < 8; ++i) {
      const auto reached = reachedFrom(graph.node(i));
      // A cycle node lies on a cycle or on a path from one cycle to another. With 0 and 1 in a
      // cycle, 3 and 4 in another, and edges 1 to 2 and 2 to 3, node 2 counts; a node that only
      // leads into a cycle or only hangs behind one does not.
      const bool leadsToOne = std::ranges::any_of(reached, [&](auto* node) { return onCycles.contains(node); });
      ASSERT_EQ(graph.node(i)->isCycleNode(), leadsToOne && behindCycles.contains(graph.node(i))) << step;
    }
  }
}

} // namespace
