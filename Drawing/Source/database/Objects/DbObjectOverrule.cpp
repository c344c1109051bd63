#include "DbObjectOverrule.h"

#include "ClassTable.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbObjectOverrule, KvRxOverrule);
KV_DEFINE_ABSTRACT_CLASS(KvDbPropertiesOverrule, KvRxOverrule);

KvResult KvDbObjectOverrule::open(KvDbObject* object, KvDb::OpenMode mode) {
  if (KvRxOverrule* after = next(this, object, KvRx::kObjectOverrule))
    return static_cast<KvDbObjectOverrule*>(after)->open(object, mode);
  return object->subOpen(mode);
}

KvResult KvDbObjectOverrule::close(KvDbObject* object) {
  if (KvRxOverrule* after = next(this, object, KvRx::kObjectOverrule))
    return static_cast<KvDbObjectOverrule*>(after)->close(object);
  object->subClose();
  return eOk;
}

KvResult KvDbObjectOverrule::erase(KvDbObject* object, bool erasing) {
  if (KvRxOverrule* after = next(this, object, KvRx::kObjectOverrule))
    return static_cast<KvDbObjectOverrule*>(after)->erase(object, erasing);
  return object->subErase(erasing);
}

KvResult KvDbPropertiesOverrule::getClassID(const KvDbObject* object, void* classId) {
  if (KvRxOverrule* after = next(this, object, KvRx::kPropertiesOverrule))
    return static_cast<KvDbPropertiesOverrule*>(after)->getClassID(object, classId);
  return object->subGetClassID(classId);
}
