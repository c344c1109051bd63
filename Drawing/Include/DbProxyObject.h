// Proxies: what stands in a drawing for an object whose class nobody has registered. A proxy has the object's id,
// owner, extended data and, as an entity, its layer, colour and so on; all else it keeps unread. That goes back only
// into a file of the format and version that it came from (DXF: or a newer one); any other save leaves the object out
// and warns the host. The same holds for the format's own classes that the library does not interpret, such as hatches
// and dimensions, which are no proxies but objects of their own classes.
//
// The two classes belong to the entity module. A proxy cannot be moved or exploded (eNotImplemented), has no extents
// (eInvalidExtents), and is erased only when its class allows it (eCannotBeErased).
#pragma once

#include "DbEntity.h"

class KvProxyClass;

class KvDbProxyObject : public KvDbObject {
public:
  KV_DECLARE_MEMBERS(KvDbProxyObject);
  KvSmartPtr<KvProxyClass> originalClass() const; // null for a proxy that stands for nothing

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

// A new proxy with the object's fields as that version files them, for the object to hand over to. eWrongObjectType for
// an entity and for what is kept unread already.
KvDbProxyObjectPtr kvObjectToProxy(const KvDbObject& object, KvDb::DwgVersion version,
                                   KvDb::MaintReleaseVer maintRelease);

// Puts an object of the real class in the proxy's place, once that class is registered; undoable. eOk also for what is
// no proxy. Otherwise the proxy stays: what opening answers, eUnknownObjectType while the class is missing, or what the
// class answers to the data.
KvResult kvdbResurrectMeNow(const KvDbObjectId& id);
