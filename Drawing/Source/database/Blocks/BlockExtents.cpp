// The extents of a block, and the tight ones of a reference to it.
#include "DbAttribute.h"
#include "DbBlockReferenceImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbLayerTableRecord.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include <algorithm>
#include <map>
#include <unordered_map>

using Impl = KvDbBlockTableRecordImpl;

namespace {

// Opens each layer once.
class ExtentsLayerFilter {
public:
  explicit ExtentsLayerFilter(int flags) : m_flags(flags) {}
  bool accepts(const KvDbEntity* entity) {
    if (!entity || m_flags == 0) return entity != nullptr;
    const auto [known, isNew] = m_isShown.try_emplace(entity->layerId(), true);
    if (const KvDbLayerTableRecordPtr layer =
            isNew ? KvDbLayerTableRecord::cast(entity->layerId().openObject()) : nullptr;
        !layer.isNull())
      known->second =
          !(m_flags & Impl::kWithoutFrozen && layer->isFrozen()) && !(m_flags & Impl::kWithoutOff && layer->isOff());
    return known->second;
  }

private:
  int m_flags;
  std::unordered_map<KvDbStub*, bool> m_isShown;
};

// One block on the way of this thread's measurement, which references lead from block to block.
class Measuring {
public:
  explicit Measuring(const KvDbBlockTableRecord* block)
      : m_pBlock(block), m_pOuter(std::exchange(t_pInnermost, this)), m_pFirst(m_pOuter ? m_pOuter->m_pFirst : this) {}
  ~Measuring() { t_pInnermost = m_pOuter; }
  Measuring(const Measuring&) = delete;
  Measuring& operator=(const Measuring&) = delete;

  // The block is being measured further up, or lies deeper than a stack can follow.
  bool mustStop() const {
    constexpr int kDeepest = 500;
    int depth = 0;
    const Measuring* same = m_pOuter;
    for (; same && same->m_pBlock != m_pBlock && depth < kDeepest; same = same->m_pOuter) ++depth;
    return same != nullptr;
  }

  static bool isAmong(const KvDbObjectId& block) {
    const Measuring* same = t_pInnermost;
    while (same && block != same->m_pBlock->id()) same = same->m_pOuter;
    return same != nullptr;
  }

  // A block is placed many times, and measured once. Also in a ring of blocks, whose ways are too many to go.
  const KvGeExtents3d* known(int layerFlags) const {
    const auto found = m_pFirst->m_known.find({m_pBlock->id(), layerFlags});
    return found == m_pFirst->m_known.end() ? nullptr : &found->second;
  }
  void remember(int layerFlags, const KvGeExtents3d& extents) {
    if (m_pOuter && m_pBlock->id()) m_pFirst->m_known[{m_pBlock->id(), layerFlags}] = extents;
  }

private:
  static inline thread_local Measuring* t_pInnermost = nullptr;
  const KvDbBlockTableRecord* m_pBlock;
  Measuring *m_pOuter, *m_pFirst;
  std::map<std::pair<KvDbStub*, int>, KvGeExtents3d> m_known; // of the first
};

template<class Measure> KvGeExtents3d unite(const KvDbBlockTableRecord* block, int layerFlags, Measure measure) {
  ExtentsLayerFilter filter(layerFlags);
  KvGeExtents3d all;
  for (const KvDbEntityPtr entity : block->entities())
    if (KvGeExtents3d own; filter.accepts(entity) && measure(entity.get(), own) == eOk && own.isValidExtents())
      all.addExt(own);
  const KvGeVector3d origin = block->origin().asVector();
  return all.isValidExtents() ? KvGeExtents3d(all.minPoint() - origin, all.maxPoint() - origin) : all;
}

KvResult resultOf(const KvGeExtents3d& extents) { return extents.isValidExtents() ? eOk : eInvalidExtents; }

} // namespace

bool KvDbBlockTableRecordImpl::isBeingMeasured(const KvDbObjectId& block) { return Measuring::isAmong(block); }

KvResult KvDbBlockTableRecordImpl::getGeomExtents(const KvDbBlockTableRecord* block, KvGeExtents3d& extents,
                                                  int layerFlags) {
  Measuring measuring(block);
  if (measuring.mustStop()) return eInvalidExtents;
  if (const KvGeExtents3d* known = measuring.known(layerFlags)) return resultOf(extents = *known);
  extents = unite(block, layerFlags,
                  [](const KvDbEntity* entity, KvGeExtents3d& own) { return entity->getGeomExtents(own); });
  measuring.remember(layerFlags, extents);
  return resultOf(extents);
}

KvResult KvDbBlockTableRecordImpl::geomExtentsBestFit(const KvDbBlockTableRecord* block, KvGeExtents3d& extents,
                                                      int layerFlags, const KvGeMatrix3d& transform) {
  Measuring measuring(block);
  if (measuring.mustStop()) return eInvalidExtents;
  extents = unite(block, layerFlags, [&](const KvDbEntity* entity, KvGeExtents3d& own) {
    return implOf<KvDbEntityImpl>(entity)->bestFitExtents(entity, own, transform);
  });
  return resultOf(extents);
}

KvResult KvDbEntityImpl::bestFitExtents(const KvDbEntity* entity, KvGeExtents3d& extents,
                                        const KvGeMatrix3d& transform) const {
  if (transform.isEqualTo(KvGeMatrix3d::kIdentity)) return entity->getGeomExtents(extents);
  KvDbEntityPtr copy;
  const KvResult result = entity->getTransformedCopy(transform, copy);
  return result == eOk ? copy->getGeomExtents(extents) : result;
}

// The box of an entity that cannot follow the matrix follows it.
static void addBestFit(KvGeExtents3d& all, const KvDbEntity* entity, const KvGeMatrix3d& transform) {
  if (!entity || !KvDbAttributeDefinition::cast(entity).isNull()) return;
  KvGeExtents3d own;
  const KvResult result = implOf<KvDbEntityImpl>(entity)->bestFitExtents(entity, own, transform);
  if (result == eOk) return static_cast<void>(all.addExt(own));
  if (result == eInvalidExtents || entity->getGeomExtents(own) != eOk) return;
  own.transformBy(transform);
  all.addExt(own);
}

KvResult KvDbBlockReferenceImpl::bestFitExtents(const KvDbEntity* reference, KvGeExtents3d& extents,
                                                const KvGeMatrix3d& transform) const {
  const KvDbBlockTableRecordPtr block = getBlock();
  if (block.isNull()) return eInvalidExtents;
  Measuring measuring(block);
  if (measuring.mustStop()) return eInvalidExtents;
  KvGeExtents3d all;
  if (!showsPlaceholder(block))
    forEachCell(kCornerCells, [&](const KvGeVector3d& offset) {
      const KvGeMatrix3d matrix = transform * KvGeMatrix3d::translation(offset) * blockTransform(block->origin());
      for (const KvDbEntityPtr entity : block->entities()) addBestFit(all, entity, matrix);
      return true;
    });
  else if (reference->getGeomExtents(all) == eOk)
    all.transformBy(transform);
  if (all.isValidExtents()) extents = all;
  return resultOf(all);
}

KvResult KvDbBlockTableRecord::getGeomExtents(KvGeExtents3d& extents) const {
  return Impl::getGeomExtents(this, extents, 0);
}

KvResult KvDbBlockTableRecord::geomExtentsBestFit(KvGeExtents3d& extents, const KvGeMatrix3d& transform) const {
  return Impl::geomExtentsBestFit(this, extents, 0, transform);
}
