#include "GiFilteredContextForDbDatabase.h"

#include "DbDatabase.h"
#include "Gi/KvGiPathNode.h"

static constexpr KvUInt32 kSelectedOnly = 0x80000000; // not a filter of the base class

bool KvGiFilteredContextForDbDatabase::isFiltered(KvDbStub* block) const {
  const KvDbDatabase* drawing = getDatabase();
  if (!drawing || !block) return false;
  return block == drawing->getPaperSpaceId() || (!m_isPaperSpace && block == drawing->getModelSpaceId());
}

KvUInt32 KvGiFilteredContextForDbDatabase::drawableFilterFunctionId(KvDbStub* id) const {
  return KvGiContextForDbDatabase::drawableFilterFunctionId(id) | (isFiltered(id) ? kSelectedOnly : 0);
}

// The filter also applies to what is nested more deeply, which belongs to its selected entity.
KvUInt32 KvGiFilteredContextForDbDatabase::drawableFilterFunction(KvUInt32 filter, const KvGiPathNode* node,
                                                                  KvUInt32 flags) {
  const KvGiPathNode* owner = node->parent();
  if (filter & kSelectedOnly && owner && isFiltered(owner->persistentDrawableId()) &&
      !m_selected.isMember(node->persistentDrawableId()))
    return kSkipDrawable;
  return KvGiContextForDbDatabase::drawableFilterFunction(filter & ~kSelectedOnly, node, flags);
}
