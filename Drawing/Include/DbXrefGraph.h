// KvDbXrefGraph: a drawing, as the root, and its external references. An edge says that one shows the other. It is a
// snapshot: nothing keeps it up to date, and it does not hold the drawings.
#pragma once

#include "DbBlockTableRecord.h"
#include "DbGraph.h"

class KvDbXrefGraphNode : public KvDbGraphNode {
public:
  KV_DECLARE_MEMBERS(KvDbXrefGraphNode);
  const KvString& name() const { return m_name; } // of the block; of the root, that of its file
  void setName(const KvString& name) { m_name = name; }
  KvDbObjectId blockId() const { return m_blockId; } // null for the root
  void setBlockId(const KvDbObjectId& block) { m_blockId = block; }
  KvDbDatabase* database() const { return static_cast<KvDbDatabase*>(data()); } // null unless it is loaded
  void setDatabase(KvDbDatabase* database) { setData(database); }
  KvDb::XrefStatus xrefStatus() const { return m_status; }
  void setXrefStatus(KvDb::XrefStatus status) { m_status = status; }
  bool isNested() const { return m_status != KvDb::kXrfNotAnXref && !isMarkedAs(kNodeFromRoot); } // and only that

private:
  KvString m_name;
  KvDbObjectId m_blockId;
  KvDb::XrefStatus m_status = KvDb::kXrfNotAnXref;
};
using KvDbXrefGraphNodePtr = KvSmartPtr<KvDbXrefGraphNode>;

class KvDbXrefGraph : public KvDbGraph {
public:
  // In place of what the graph had. keepInput: a drawing that is partly in its file stays so. eNoDatabase.
  static void getFrom(KvDbDatabase* host, KvDbXrefGraph& graph, bool keepInput = false);

  KvDbXrefGraphNode* hostDwg() const { return isEmpty() ? nullptr : xrefNode(0); }
  KvDbXrefGraphNode* xrefNode(int index) const;
  // The last that fits, or null; these look at them all.
  KvDbXrefGraphNode* xrefNode(const KvString& name) const; // exactly
  KvDbXrefGraphNode* xrefNode(const KvDbObjectId& block) const;
  KvDbXrefGraphNode* xrefNode(const KvDbDatabase* database) const;
  bool markUnresolvedTrees(); // no mark is set aside for it: asserts once and answers false
};

KvString kvFileNameFromPath(const KvString& path); // without drive, folder and extension
