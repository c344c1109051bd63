/*
 * Links the scopes of one thread from the innermost outward, so that nested measurements find each
 * other without passing anything along. The constructor puts a scope in front and the destructor
 * takes it out, so scopes must end in reverse order of creation. Budget and known extents are
 * those of the outermost scope and end with it.
 */
#include "NestedBlocks.h"

namespace {
thread_local KvBlockMeasuring* t_pInnermost = nullptr;
}

KvBlockMeasuring::KvBlockMeasuring(const KvDbBlockTableRecord* block)
    : m_pBlock(block), m_pOuter(std::exchange(t_pInnermost, this)), m_pFirst(m_pOuter ? m_pOuter->m_pFirst : this) {}

KvBlockMeasuring::~KvBlockMeasuring() { t_pInnermost = m_pOuter; }

bool KvBlockMeasuring::mustStop() const {
  constexpr int kDeepest = 100; // they fit on a stack of 256 KB
  int depth = 0;
  const KvBlockMeasuring* same = m_pOuter;
  // Ends with a scope if the block recurs or more than 100 scopes are outside this one, else with
  // null.
  for (; same && same->m_pBlock != m_pBlock && depth < kDeepest; same = same->m_pOuter) ++depth;
  return same != nullptr;
}

bool KvBlockMeasuring::isGoing() { return t_pInnermost != nullptr; }

bool KvBlockMeasuring::isAmong(const KvDbObjectId& block) {
  for (const KvBlockMeasuring* each = t_pInnermost; each; each = each->m_pOuter)
    if (each->m_pBlock && block == each->m_pBlock->id()) return true;
  return false;
}

bool KvBlockMeasuring::mayEnter(const KvDbEntityImpl* reference, size_t cells) {
  return !t_pInnermost || t_pInnermost->m_pFirst->m_budget.mayEnter(reference, cells);
}

// Needs a block that is not null.
const KvGeExtents3d* KvBlockMeasuring::known(int layerFlags) const {
  const auto found = m_pFirst->m_known.find({m_pBlock->id(), layerFlags});
  return found == m_pFirst->m_known.end() ? nullptr : &found->second;
}

void KvBlockMeasuring::remember(int layerFlags, const KvGeExtents3d& extents) {
  // The outermost block is not stored, since the map ends together with its scope.
  if (m_pOuter && m_pBlock->id()) m_pFirst->m_known[{m_pBlock->id(), layerFlags}] = extents;
}
