// KvDbObjectIdGraph: a graph whose nodes stand for objects of a drawing; see KvDbDatabase::purge.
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
  KvDbObjectIdGraphNode* idNode(int index) const; // KvError_NotThatKindOfClass for a node of another kind
  KvDbObjectIdGraphNode* findNode(const KvDbObjectId& id) const; // the first, or null; it looks at them all
};
