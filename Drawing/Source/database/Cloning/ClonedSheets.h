// What copies of viewports and layouts need besides the objects to which they refer. It is prepared before the
// translation of ids, and finished after it.
#pragma once

#include "DbIdMapping.h"
#include <vector>

class KvClonedSheets {
public:
  explicit KvClonedSheets(KvDbIdMapping& idMap); // when each copy has its owner
  // No viewport needs the layers that it freezes. Pairs them with those of the same names.
  void pairFrozenLayers();
  // The properties that layers have in single viewports are stored with the layers.
  void copyLayerOverrides();
  void giveMissingBlocks(); // empty ones, to layouts that were chosen without their blocks
  // The first viewport of a layout is its overall one. A copied floating viewport must not become that, because the
  // original's overall viewport was erased or not copied.
  void keepViewportsFloating();

private:
  KvDbObjectId counterpartOf(const KvDbObjectId& layer) const; // null if the destination has no such layer

  KvDbIdMapping& m_idMap;
  std::vector<KvDbIdPair> m_viewports, m_layouts;
};
