/*
 * Records which entities have data for a scale, and gives those entities another default before
 * that scale goes. The users noted under the id of a scale are looked through when it is to be
 * removed, and each one whose default it is gets another of its scales. This must happen while the
 * scale still exists, since the new size is worked out from the old one.
 */
#include "ScaleUsers.h"

#include "DbBlockReference.h"
#include "DbObjectContextDataImpl.h"
#include "DbObjectContextDataManager.h"
#include "DbObjectContextPE.h"
#include "Entities/DbEntityImpl.h"
#include "Entities/EntityChecks.h"
#include "Scales/DbDrawingScales.h"
#include "Undo/AllOrNothing.h"
#include <utility>

// Data of other kinds than annotation scales are ignored.
void kvdbNoteScaleUser(const KvDbObject* entity, const KvDbObjectContextData* data) {
  // the scale may be erased, and be restored later
  if (const KvDbAnnotScaleObjectContextDataPtr known = KvDbAnnotScaleObjectContextData::cast(data); !known.isNull())
    KvDbDrawingScales::of(entity->database())
        .noteUser(implOf<KvDbAnnotScaleObjectContextDataImpl>(known)->m_scaleId, entity->objectId());
}

// Null if the default of the entity is another one, or if it has no other scale.
static KvDbObjectContextPtr otherDefault(const KvDbObject* entity, const KvDbObjectContext& removed) {
  const KvDbEntityImpl* impl = kvdbContextsOf(entity).isNull() ? nullptr : kvdbEntityImplOf(entity);
  const KvDbContextDataSubManager* scales = impl ? impl->annotationScales() : nullptr;
  if (!scales || !scales->defaultOrFirst()->matchesContext(removed)) return nullptr;
  // if its block is not annotative any more, a reference must stay where it is
  if (entity->isKindOf(KvDbBlockReference::desc()) && !impl->isAnnotative()) return nullptr;
  // Data whose context is gone cannot become the default and are skipped. The first remaining
  // scale with another identifier is taken.
  for (KvDbObjectContextDataIterator it(scales); !it.done(); it.next())
    if (const KvDbObjectContext* other = it.contextData()->context();
        other && other->uniqueIdentifier() != removed.uniqueIdentifier())
      return other;
  return nullptr;
}

void kvdbReplaceDefaultScale(const KvDbObjectId& scale) {
  KvDbDrawingScales& scales = KvDbDrawingScales::of(scale.database());
  const KvDbAnnotationScalePtr removed = scales.findScale(KvDbDrawingScales::kPlainScale, scale);
  std::vector<std::pair<KvDbObjectId, KvDbObjectContextPtr>> changes;
  // This pass only reads; entities are opened for changes once all replacements are known, and not
  // at all if there are none.
  for (const KvDbObjectId& id : scales.usersOf(scale))
    if (const KvDbObjectContextPtr next = otherDefault(id.openObject(KvDb::kForRead, true), *removed); !next.isNull())
      changes.emplace_back(id, next);
  if (changes.empty()) return;
  kvdbAllOrNothing(scale.database(), [&] {
    for (const auto& [id, next] : changes) {
      const KvDbEntityPtr entity = KvDbEntityImpl::openDespiteLock(id, true);
      // A failure is thrown, not skipped, so that no entity is silently left with the removed
      // scale as its default.
      kvThrowIfFailed(kvdbContextsOf(entity)->setDefaultContext(entity, next));
    }
  });
}
