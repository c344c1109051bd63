// Converting objects to proxies and back, through the file module.
#include "Database/DbDatabaseReactors.h"
#include "DbIOModule.h"
#include "DbProxyObject.h"
#include "Objects/Conversion.h"
#include "Objects/DbObjectImpl.h"

// No conversion happens here: like the two functions below, this one throws eNotImplemented, and
// kvObjectToProxy() lets the error pass to its caller.
KvDbProxyObjectPtr KvDbIOModule::objectToProxy(const KvDbObject&, KvDb::DwgVersion, KvDb::MaintReleaseVer) {
  throw KvError(eNotImplemented);
}
KvResBufPtr KvDbIOModule::entityDxfData(const KvDbEntity&) { throw KvError(eNotImplemented); }
KvResult KvDbIOModule::resurrect(KvDbObject*) { throw KvError(eNotImplemented); }

KvDbProxyObjectPtr kvObjectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                   KvDb::MaintReleaseVer maintRelease) {
  return kvdbIOModule()->objectToProxy(object, version, maintRelease);
}

// The error of openObject() is returned as it is. An object that opens but is no proxy needs no
// work and counts as success, so the module is only asked for real proxies.
KvResult kvdbResurrectMeNow(const KvDbObjectId& id) {
  KvDbObjectPtr object;
  if (const KvResult refused = id.openObject(object, KvDb::kForWrite, false); refused != eOk) return refused;
  return object->isAProxy() ? kvdbIOModule()->resurrect(object) : eOk;
}

void kvdbProxyResurrectionCompleted(const KvDbDatabase* database, const KvString& appName, KvDbObjectIdArray& ids) {
  if (!database) throw KvError(eNoDatabase);
  KvDbDatabaseReactors::fire_proxyResurrectionCompleted(database, appName, ids);
}

// The proxy must exist before the object can hand over to it, and the decomposition comes last
// because it works on the proxy that goes into the file, not on the object.
void kvdbSaveAsProxy(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  const KvDbProxyObjectPtr proxy = kvObjectToProxy(*object, version, KvDb::kMRelease0);
  object->handOverTo(proxy, true, true);
  KvDbSystemInternals::getImpl(proxy)->decomposeForSave(proxy, type, version);
}
