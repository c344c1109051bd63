#include "DbObjectOverrule.h"

#include "Module/ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbPropertiesOverrule, KvRxOverrule);

KvResult KvDbObjectOverrule::open(KvDbObject* object, KvDb::OpenMode mode) {
  if (const auto after = next(this, object, KvRx::kObjectOverrule)) return after->open(object, mode);
  return object->subOpen(mode);
}

KvResult KvDbObjectOverrule::close(KvDbObject* object) {
  if (const auto after = next(this, object, KvRx::kObjectOverrule)) return after->close(object);
  object->subClose();
  return eOk;
}

KvResult KvDbObjectOverrule::erase(KvDbObject* object, bool erasing) {
  if (const auto after = next(this, object, KvRx::kObjectOverrule)) return after->erase(object, erasing);
  return object->subErase(erasing);
}

KvDbObjectPtr KvDbObjectOverrule::deepClone(const KvDbObject* object, KvDbIdMapping& idMap, KvDbObject* owner,
                                            bool isPrimary) {
  if (const auto after = next(this, object, KvRx::kObjectOverrule))
    return after->deepClone(object, idMap, owner, isPrimary);
  return object->subDeepClone(idMap, owner, isPrimary);
}

KvDbObjectPtr KvDbObjectOverrule::wblockClone(const KvDbObject* object, KvDbIdMapping& idMap, KvDbObject* owner,
                                              bool isPrimary) {
  if (const auto after = next(this, object, KvRx::kObjectOverrule))
    return after->wblockClone(object, idMap, owner, isPrimary);
  return object->subWblockClone(idMap, owner, isPrimary);
}

KvResult KvDbPropertiesOverrule::getClassID(const KvDbObject* object, void* classId) {
  if (const auto after = next(this, object, KvRx::kPropertiesOverrule)) return after->getClassID(object, classId);
  return object->subGetClassID(classId);
}
