// KvDbXrefGraph: the graph of a drawing and its xrefs. The root node is the drawing itself, and an edge leads from a
// drawing to each xref that it contains. The graph is a snapshot: it is not updated when the drawing changes, and does
// not keep the databases alive.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbGraph.h"

class KvDbXrefGraphNode : public KvDbGraphNode {
public:
  KV_DECLARE_MEMBERS(KvDbXrefGraphNode);
  const KvString& name() const { return m_name; } // the block name; for the root, the file name without extension
  void setName(const KvString& name) { m_name = name; }
  KvDbObjectId blockId() const { return m_blockId; } // null for the root
  void setBlockId(const KvDbObjectId& block) { m_blockId = block; }
  KvDbDatabase* database() const { return static_cast<KvDbDatabase*>(data()); } // null if the xref is not loaded
  void setDatabase(KvDbDatabase* database) { setData(database); }
  KvDb::XrefStatus xrefStatus() const { return m_status; }
  void setXrefStatus(KvDb::XrefStatus status) { m_status = status; }
  // true if only other xrefs refer to it, and not the drawing itself
  bool isNested() const { return m_status != KvDb::kXrfNotAnXref && !isMarkedAs(kNodeFromRoot); }

private:
  KvString m_name;
  KvDbObjectId m_blockId;
  KvDb::XrefStatus m_status = KvDb::kXrfNotAnXref;
};
using KvDbXrefGraphNodePtr = KvSmartPtr<KvDbXrefGraphNode>;

class KvDbXrefGraph : public KvDbGraph {
public:
  // Replaces the contents of `graph` by the xrefs of the drawing. Objects that are not loaded yet are read from the
  // file first, unless keepInput is true. Throws eNoDatabase if `host` is null.
  static void getFrom(KvDbDatabase* host, KvDbXrefGraph& graph, bool keepInput = false);

  KvDbXrefGraphNode* hostDwg() const { return isEmpty() ? nullptr : xrefNode(0); }
  KvDbXrefGraphNode* xrefNode(int index) const; // throws KvError_InvalidIndex
  // These return the last matching node, or null. Their time is linear in the number of nodes.
  KvDbXrefGraphNode* xrefNode(const KvString& name) const; // case-sensitive
  KvDbXrefGraphNode* xrefNode(const KvDbObjectId& block) const;
  KvDbXrefGraphNode* xrefNode(const KvDbDatabase* database) const;
  bool markUnresolvedTrees(); // not supported: asserts once and returns false
};

KvString kvFileNameFromPath(const KvString& path); // removes drive, folder and extension
