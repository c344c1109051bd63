/*
 * Ties graph nodes to object ids: a node is created for an id and found again by a linear search.
 */
#include "DbObjectIdGraph.h"

#include "Module/ClassTable.h"

KV_DEFINE_CLASS(KvDbObjectIdGraphNode, KvDbGraphNode, KvRxObjectImpl<KvDbObjectIdGraphNode>);

KvDbObjectIdGraphNodePtr KvDbObjectIdGraphNode::createObject(const KvDbObjectId& id) {
  KvDbObjectIdGraphNodePtr node = createObject();
  node->setId(id);
  return node;
}

KvDbObjectIdGraphNode* KvDbObjectIdGraph::idNode(int index) const {
  // The graph still holds the node when the temporary smart pointer is gone.
  return KvDbObjectIdGraphNodePtr(KvRxObjectPtr(node(index))).get();
}

// Returns the first match, or null.
KvDbObjectIdGraphNode* KvDbObjectIdGraph::findNode(const KvDbObjectId& id) const {
  for (int i = 0; i < numNodes(); ++i)
    if (idNode(i)->id() == id) return idNode(i);
  return nullptr;
}
