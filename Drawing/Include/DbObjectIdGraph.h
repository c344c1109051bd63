// KvDbObjectIdGraph: a graph whose nodes represent objects of a drawing; used by KvDbDatabase::purge.
#pragma once

#include "DbGraph.h"
#include "DbObjectId.h"

class KvDbObjectIdGraphNode : public KvDbGraphNode {
public:
  KV_DECLARE_MEMBERS(KvDbObjectIdGraphNode);
  static KvSmartPtr<KvDbObjectIdGraphNode> createObject(const KvDbObjectId& id);
  KvDbObjectId id() const { return m_id; }
  void setId(const KvDbObjectId& id) { m_id = id; }

private:
  KvDbObjectId m_id;
};
using KvDbObjectIdGraphNodePtr = KvSmartPtr<KvDbObjectIdGraphNode>;

class KvDbObjectIdGraph : public KvDbGraph {
public:
  // Throws KvError_NotThatKindOfClass if the node is not a KvDbObjectIdGraphNode.
  KvDbObjectIdGraphNode* idNode(int index) const;
  // Returns the first node with this id, or null. The search is linear.
  KvDbObjectIdGraphNode* findNode(const KvDbObjectId& id) const;
};
