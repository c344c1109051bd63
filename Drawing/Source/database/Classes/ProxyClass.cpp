/*
 * Describes a class by plain data, read from a file or copied from another class, so that a
 * drawing can list it while its application is absent. The setters fill the shared implementation
 * object, from which the base class answers too. create() makes a real object if the class is
 * registered, else a proxy that refers back to this description.
 */
#include "ProxyClass.h"

#include "Module/ClassTable.h"
#include "DbClassList.h"
#include "Objects/DbObjectImpl.h"
#include "DwgProxyFiler.h"
#include "KvError.h"
#include "KvRxClassImpl.h"

class KvProxyClassImpl : public KvRxClassImpl {
public:
  // A placeholder for the real parent, which is unknown. isDerivedFrom() goes by m_isAnEntity
  // instead.
  KvProxyClassImpl() { m_pParent = KvRxObject::desc(); }
  // Class entries up to AC1015 state no count. With 1, loading on demand treats such a class as
  // having objects.
  KvUInt32 m_numObjects = 1;
  bool m_wasAProxy = true;
  bool m_isAnEntity = false;
};

using ProxyClassObject = KvRxObjectImpl<KvObjectWithImpl<KvProxyClass, KvProxyClassImpl>>;
KV_DEFINE_CLASS(KvProxyClass, KvRxClass, ProxyClassObject);

KvProxyClass::KvProxyClass(KvProxyClassImpl* impl) : KvRxClass(impl) {}
KvProxyClassImpl* KvProxyClass::impl() const { return static_cast<KvProxyClassImpl*>(m_pImpl); }

void KvProxyClass::setName(const KvString& name) { m_pImpl->m_name = name; }
void KvProxyClass::setDxfName(const KvString& name) { m_pImpl->m_dxfName = name; }
void KvProxyClass::setAppName(const KvString& name) { m_pImpl->m_appName = name; }
// A negative number from rdInt16() is sign-extended: -1 arrives as 0xFFFFFFFF and is cut to
// 0xFFFF.
void KvProxyClass::setProxyFlags(KvUInt32 flags) { m_pImpl->m_proxyFlags = flags & 0xFFFF; }
void KvProxyClass::setClassVersion(int dwgVersion, int maintRelease) {
  m_pImpl->m_dwgVersion = static_cast<KvInt16>(dwgVersion);
  m_pImpl->m_maintRelease = static_cast<KvInt16>(maintRelease);
}

KvUInt16 KvProxyClass::getItemClassId() const { return isAnEntity() ? kEntityItem : kObjectItem; }
void KvProxyClass::setItemClassId(KvUInt16 id) { setAnEntity(id == kEntityItem); }
bool KvProxyClass::isAnEntity() const { return impl()->m_isAnEntity; }
void KvProxyClass::setAnEntity(bool entity) { impl()->m_isAnEntity = entity; }
bool KvProxyClass::wasAProxy() const { return impl()->m_wasAProxy; }
void KvProxyClass::setWasAProxy(bool proxy) { impl()->m_wasAProxy = proxy; }
KvUInt32 KvProxyClass::numObjects() const { return impl()->m_numObjects; }
void KvProxyClass::setNumObjects(KvUInt32 count) { impl()->m_numObjects = count; }

// Leaves the object count and the proxy mark alone; newDescriptionOf() copies them between
// descriptions.
void KvProxyClass::copyFrom(const KvRxObject* source) {
  const KvSmartPtr<KvRxClass> cls = KvRxClass::cast(source);
  if (cls.isNull()) {
    KV_FAIL();
    throw KvError(eNotThatKindOfClass);
  }
  setName(cls->name());
  setAppName(cls->appName());
  setDxfName(cls->dxfName());
  setProxyFlags(cls->proxyFlags());
  setItemClassId(classItemClassId(cls));
  KvDb::MaintReleaseVer maintRelease;
  const KvDb::DwgVersion version = cls->getClassVersion(&maintRelease);
  setClassVersion(version, maintRelease);
}

KvRxObjectPtr KvProxyClass::create() const {
  // Looked up at each call, so a description yields real objects as soon as the application has
  // registered the class.
  if (KvRxObjectPtr object = kvrxCreateObject(name()); !object.isNull()) return object;
  KvRxObjectPtr proxy = kvrxCreateObject(isAnEntity() ? L"AcDbProxyEntity" : L"AcDbProxyObject");
  if (const KvDbObjectPtr object = KvDbObject::cast(proxy); !object.isNull())
    if (KvProxyStuff* stuff = KvDbSystemInternals::getImpl(object)->getProxyStuff())
      stuff->representedClass = const_cast<KvProxyClass*>(this);
  return proxy;
}

// Answers for the nearest known base: the entity class, or KvDbObject if this is no entity or the
// entity class is not registered.
bool KvProxyClass::isDerivedFrom(const KvRxClass* cls) const {
  const KvRxClass* entity = isAnEntity() ? kvdbEntityClass() : nullptr;
  return (entity ? entity : KvDbObject::desc())->isDerivedFrom(cls);
}
