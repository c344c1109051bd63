// Walks through blocks inside blocks. Thirty blocks that each place the next one twice are a small file, and a billion
// places: nothing that the host cannot stop may go to all of them.
#pragma once

#include "DbBlockTableRecord.h"
#include "Ge/KvGeExtents3d.h"
#include <map>
#include <unordered_set>

class KvDbEntityImpl;

// How often a walk may still enter a reference. Each one that it meets for the first time adds to that, so the work
// grows with the size of the drawing, and no faster.
class KvNestingBudget {
public:
  bool mayEnter(const KvDbEntityImpl* reference) {
    if (m_met.insert(reference).second) m_left += kForEachReference;
    if (m_left == 0) return false;
    --m_left;
    return true;
  }

private:
  static constexpr size_t kAtFirst = 10000, kForEachReference = 1000;
  size_t m_left = kAtFirst;
  std::unordered_set<const KvDbEntityImpl*> m_met;
};

// One step on the way of this thread's measurement, which references lead from block to block.
class KvBlockMeasuring {
public:
  // Null for a block that is measured by drawing it: the drawing path ends its rings.
  explicit KvBlockMeasuring(const KvDbBlockTableRecord* block);
  ~KvBlockMeasuring();
  KvBlockMeasuring(const KvBlockMeasuring&) = delete;
  KvBlockMeasuring& operator=(const KvBlockMeasuring&) = delete;

  bool mustStop() const; // the block is being measured further up, or lies deeper than a stack can follow
  static bool isAmong(const KvDbObjectId& block);
  // False: the reference counts with its box, which holds all that is inside and costs one visit of each block.
  static bool mayEnter(const KvDbEntityImpl* reference);

  // A block is placed many times, and its box is measured once. Also in a ring, whose ways are too many to go.
  const KvGeExtents3d* known(int layerFlags) const;
  void remember(int layerFlags, const KvGeExtents3d& extents);

private:
  const KvDbBlockTableRecord* m_pBlock;
  KvBlockMeasuring *m_pOuter, *m_pFirst;
  std::map<std::pair<KvDbStub*, int>, KvGeExtents3d> m_known; // of the first, as the next
  KvNestingBudget m_budget;
};
