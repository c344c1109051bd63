// Limits for traversing nested blocks. Thirty blocks that each contain two references to the next one make a small file
// with a billion instances. A traversal that the application cannot interrupt must not visit them all.
#pragma once

#include "DbBlockTableRecord.h"
#include "Ge/KvGeExtents3d.h"
#include <map>
#include <unordered_set>

class KvDbEntityImpl;

// Limits how often a traversal may enter block references. Each reference that is met for the first time increases the
// limit, so the work grows in proportion to the size of the drawing.
class KvNestingBudget {
public:
  // `cells` is the number of cells of the reference that the traversal visits: a single one may have a billion.
  bool mayEnter(const KvDbEntityImpl* reference, size_t cells = 1) {
    if (m_met.insert(reference).second) m_left += kForEachReference;
    const size_t cost = 1 + cells / kCellsForOne;
    if (m_left < cost) return false;
    m_left -= cost;
    return true;
  }

private:
  static constexpr size_t kAtFirst = 10000, kForEachReference = 1000, kCellsForOne = 10;
  size_t m_left = kAtFirst;
  std::unordered_set<const KvDbEntityImpl*> m_met;
};

// Scope object for measuring the extents of one block. Nested blocks are measured in nested scopes of the same thread.
// A selection without a window has one too, so that its work is limited in the same way.
class KvBlockMeasuring {
public:
  // `block` is null if it is measured by drawing it: the drawing path then detects blocks that contain themselves.
  explicit KvBlockMeasuring(const KvDbBlockTableRecord* block);
  ~KvBlockMeasuring();
  KvBlockMeasuring(const KvBlockMeasuring&) = delete;
  KvBlockMeasuring& operator=(const KvBlockMeasuring&) = delete;

  bool mustStop() const; // the block is already being measured, or is nested too deeply for the stack
  static bool isGoing(); // in this thread
  static bool isAmong(const KvDbObjectId& block);
  // If it returns false, use the extents of the referenced block as a whole instead of visiting its entities.
  static bool mayEnter(const KvDbEntityImpl* reference, size_t cells = 1);

  // The extents of the block if they were measured since the outermost scope began, else null. They are also reused for
  // blocks that contain themselves.
  const KvGeExtents3d* known(int layerFlags) const;
  void remember(int layerFlags, const KvGeExtents3d& extents);

private:
  const KvDbBlockTableRecord* m_pBlock;
  KvBlockMeasuring *m_pOuter, *m_pFirst;
  std::map<std::pair<KvDbStub*, int>, KvGeExtents3d> m_known; // this and m_budget are used only in the outermost scope
  KvNestingBudget m_budget;
};
