#include "DbObjectName.h"

#include "DbObject.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "KvMessages.h"

KvString kvDbGetHandleName(const KvDbHandle& handle) { return L"(" + handle.ascii() + L")"; }
KvString kvDbGetObjectIdName(const KvDbObjectId& id) { return kvDbGetHandleName(id.getHandle()); }
KvString kvDbGetObjectName(const KvDbObject* object) {
  return object ? object->isA()->name() + kvDbGetObjectIdName(object->objectId()) : KvString(L"Null");
}

namespace {
KvString generatedNameBase(KvDbBaseHostAppServices* services) {
  return services ? services->formatMessage(msgAuditGeneratedName) : KvString(L"$QX_AUDIT_GENERATED");
}
} // namespace

KvString kvDbGenerateName(const KvDbObjectId& id, KvDbBaseHostAppServices* services) {
  return generatedNameBase(services) + L"_" + kvDbGetObjectIdName(id);
}
KvString kvDbGenerateName(KvUInt32 number, KvDbBaseHostAppServices* services) {
  return generatedNameBase(services) + KvString().format(L"_%u", number);
}
