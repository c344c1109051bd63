/*
 * Writes one entity into a list of result buffers, then adds visibility and linetype if the common
 * entity data lacks them. Without a KvDbEntity marker there is no place for them, and the list is
 * returned as written.
 */
#include "DxfEntityData.h"

#include "DbEntity.h"
#include "DbRbDxfFiler.h"

namespace {

class EntityGroups : public KvStaticRxObject<KvDbRbDxfFiler> {
public:
  using KvStaticRxObject<KvDbRbDxfFiler>::KvStaticRxObject;
  FilerType filerType() const override { return kBagFiler; }
  bool includesDefaultValues() const override { return true; }
};

} // namespace

// Entities leave out the linetype "ByLayer", and write their visibility only if they are invisible.
KvResBufPtr kvdxfEntityData(const KvDbEntity& entity) {
  EntityGroups filer(entity.database());
  filer.wrString(0, entity.isA()->dxfName());
  entity.dxfOutFields(&filer);
  const KvResBufPtr groups = filer.takeWritten();
  KvResBuf* marker = groups;
  while (marker && !(marker->restype() == 100 && marker->getString() == KvDbEntity::desc()->name()))
    marker = marker->next();
  if (!marker) return groups;
  const auto hasGroup = [&](int code) {
    // The search ends at the next subclass marker, since a group 60 or 6 further on belongs to
    // another class and says nothing about visibility or linetype.
    const KvResBuf* group = marker->next();
    while (group && group->restype() != code && group->restype() != 100) group = group->next();
    return group && group->restype() == code;
  };
  if (!hasGroup(60)) marker->insert(KvResBuf::newRb(60, KvInt16(entity.visibility())));
  if (!hasGroup(6)) marker->insert(KvResBuf::newRb(6, entity.linetype()));
  return groups;
}
