// Purges a drawing as applications do: erases what nothing needs, until there is nothing more.
#pragma once

#include "DbDatabase.h"
#include "DbObjectIdGraph.h"
#include "DbSymbolTable.h"

// Finds the unused records with a list of ids, or with a graph.
inline void purgeAll(KvDbDatabase* drawing, bool usesGraph = false) {
  for (bool hasErased = true; hasErased;) {
    hasErased = false;
    KvDbObjectIdArray unused;
    for (const KvDbObjectId& table :
         {drawing->getBlockTableId(), drawing->getLayerTableId(), drawing->getLinetypeTableId(),
          drawing->getTextStyleTableId(), drawing->getDimStyleTableId()})
      for (const KvDbObjectId& id : KvDbSymbolTablePtr(table.safeOpenObject())->ids()) unused.append(id);
    if (usesGraph) {
      KvDbObjectIdGraph graph;
      for (const KvDbObjectId& id : unused) graph.addNode(KvDbObjectIdGraphNode::createObject(id));
      drawing->purge(graph);
      unused.clear();
      for (int i = 0; i < graph.numNodes(); ++i) unused.append(graph.idNode(i)->id());
    } else {
      drawing->purge(unused);
    }
    for (const KvDbObjectId& id : unused) // the standard records refuse
      hasErased |= !id.isErased() && id.safeOpenObject(KvDb::kForWrite)->erase() == eOk;
  }
}
