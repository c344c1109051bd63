// Proxies represent objects in a drawing whose class is not registered. A proxy has the object's id, owner and extended
// data and, for an entity, the common properties such as layer and colour. It keeps the remaining data as read from the
// file, without interpreting them. Data from a DXF file fit DXF files that are not older, and data from a DWG file fit
// DWG files of the same version. Saving to any other file omits the object and reports a warning to the application.
// The same applies to entities that the library does not interpret, such as hatches and dimensions, although these are
// not proxies but objects of their own classes. A proxy from a DXF file also owns the attributes or vertices that
// follow it there, and refers to the block and the text style that its data name.
//
// Objects that are not entities fit more files. Those from a DWG file also fit DXF files that are not older, where they
// are wrapped. Wrapped objects fit all DWG and DXF files that are not older than their own. In DWG files, objects are
// wrapped if they already were proxies in the program that saved the file.
//
// The two classes are implemented in the entity module. Transforming or exploding a proxy returns eNotImplemented, and
// getGeomExtents returns eInvalidExtents. Erasing returns eCannotBeErased if the original class does not permit it,
// unless the owner no longer lists the object.
#pragma once

#include "DbEntity.h"

class KvProxyClass;

class KvDbProxyObject : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(KvDbProxyObject);
  KvSmartPtr<KvProxyClass> originalClass() const; // null if the proxy does not represent an object

protected:
  explicit KvDbProxyObject(KvDbObjectImpl* impl) : KvDbObject(impl) {}
};

class KvDbProxyEntity : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(KvDbProxyEntity);
  KvSmartPtr<KvProxyClass> originalClass() const;

protected:
  explicit KvDbProxyEntity(KvDbEntityImpl* impl) : KvDbEntity(impl) {}
};

using KvDbProxyObjectPtr = KvSmartPtr<KvDbProxyObject>;
using KvDbProxyEntityPtr = KvSmartPtr<KvDbProxyEntity>;

// Returns a new proxy with the data that the object writes for this file version. KvDbObject::handOverTo can then
// replace the object by it. Throws eWrongObjectType for entities and for objects whose data have not been interpreted.
KvDbProxyObjectPtr kvObjectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                   KvDb::MaintReleaseVer maintRelease);

// Calls KvDbDatabaseReactor::proxyResurrectionCompleted for all reactors of the drawing. An application calls this
// after it has registered its classes and turned its proxies (`ids`) into objects; the library never does.
void kvdbProxyResurrectionCompleted(const KvDbDatabase* database, const KvString& appName, KvDbObjectIdArray& ids);

// Replaces a proxy by an object of its original class, which must have been registered in the meantime. This can be
// undone. Returns eOk, and does nothing, if the object is not a proxy. On failure the proxy remains, and the function
// returns the error of opening it, eUnknownObjectType if the class is not registered, or the error of reading the data.
KvResult kvdbResurrectMeNow(const KvDbObjectId& id);
