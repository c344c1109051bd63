#include "DbProxyObject.h"

#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbIOModule.h"
#include "ProxyClass.h"
#include "Tables/OwnerListing.h"
#include "Unread.h"

namespace {

KvSmartPtr<KvProxyClass> originalClassOf(const KvDbObject* proxy) {
  proxy->assertReadEnabled();
  return KvProxyClass::cast(KvDbSystemInternals::getImpl(proxy)->getProxyStuff()->representedClass);
}

// Whether the proxy has its place in the drawing. The library takes it out of a block that it replaces, and then erases
// it. Applications keep some objects without an owner.
bool isInPlace(const KvDbObject* proxy) { return proxy->ownerId().isNull() || kvdbIsListedByOwner(proxy->objectId()); }

// If false, DXF files contain the groups under the name of the original class.
bool isWrappedInDxf(const KvProxyStuff& stuff) { return stuff.format != KvDb::kDxf || stuff.proxyFileVersion != 0; }

template<class Base> class ProxyImpl : public Base {
public:
  ProxyImpl() {
    this->setAProxy(true);
    this->ownStuff();
  }

  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override {
    if (original().isNull() || (type != KvDb::kDwg && original()->dxfName().isEmpty())) return false;
    const bool fitsUnchanged = Base::fitsFile(type, version);
    if (fitsUnchanged || this->isEntity()) return fitsUnchanged;
    const KvProxyStuff& stuff = *this->m_stuff;
    if (type == KvDb::kDxf) return kvdbCanBeWrapped(stuff, version);
    // DWG files state the version of the data only if these are wrapped
    return stuff.format == KvDb::kDwg && stuff.proxyFileVersion && version >= stuff.proxyFileVersion;
  }
  KvRxClass* saveAsClass(KvRxClass* cls) const override {
    return isWrappedInDxf(*this->m_stuff) ? cls : original().get();
  }

  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override {
    const bool isKnown = !original().isNull() && kvdbClassByName(original()->name());
    if (isKnown && kvdbIOModule()->resurrect(object) == eOk) return;
    Base::composeForLoad(object, type, version, auditInfo);
    if (this->isEntity())
      kvdbFindNamedRecords(this->database(), *this->m_stuff);
    else
      unwrap();
  }

private:
  // Afterwards, the data also fit DWG files. Those of AC1018 have no place for separate texts.
  void unwrap() {
    if (this->m_stuff->format != KvDb::kDxf || !this->m_stuff->proxyFileVersion) return;
    const std::optional<KvProxyStuff> bits = kvdbUnwrapped(*this->m_stuff);
    if (bits && (bits->strings.isEmpty() || bits->proxyFileVersion > KvDb::vAC18)) this->m_stuff = bits;
  }
  const KvSmartPtr<KvRxClass>& original() const { return this->m_stuff->representedClass; }
};

template<class Unread> class Proxy : public Unread {
  KvResult subErase(bool erasing) override {
    const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(this->database());
    const bool isApplicationRequest =
        !this->isUndoing() && !drawing->isDatabaseLoading() && !drawing->isDatabaseConverting();
    const KvSmartPtr<KvProxyClass> cls = originalClassOf(this);
    const bool isForbidden = erasing && isApplicationRequest && !cls.isNull() && !cls->eraseAllowed();
    return isForbidden && isInPlace(this) ? eCannotBeErased : Unread::subErase(erasing);
  }
  void dxfOutUnread(KvDbDxfFiler* filer, const KvProxyStuff& stuff) const override {
    if (isWrappedInDxf(stuff)) return kvdbDxfOutWrapped(filer, stuff);
    // the original file did not contain a marker
    if (stuff.dwgVersion <= KvDb::vAC12) filer->wrSubclassMarker(stuff.representedClass->name());
    for (const KvUnreadGroup& group : kvdbUnreadGroupsFor(filer, stuff)) group.dxfOut(filer);
  }
  void dxfOut(KvDbDxfFiler* filer) const override {
    Unread::dxfOut(filer);
    if (!filer->isFile()) return;
    for (const KvDbObjectId& part : kvdbUnreadParts(*this->record()->m_stuff)) part.safeOpenObject()->dxfOut(filer);
  }
};

using ProxyOfObject = Proxy<KvDbUnread<KvDbProxyObject, ProxyImpl<KvDbUnreadImpl<KvDbObjectImpl>>>>;
using ProxyOfEntity = Proxy<KvDbUnreadEntity<KvDbProxyEntity, ProxyImpl<KvDbUnreadEntityImpl>>>;

} // namespace

KV_DEFINE_DESCRIPTOR(KvDbProxyObject);
KV_DEFINE_CLASS_MEMBERS(KvDbProxyObject, KvDbObject, new ProxyOfObject, KvDbProxyObject::pseudoConstructor);
KV_DEFINE_DESCRIPTOR(KvDbProxyEntity);
KV_DEFINE_CLASS_MEMBERS(KvDbProxyEntity, KvDbEntity, new ProxyOfEntity, KvDbProxyEntity::pseudoConstructor);

KvSmartPtr<KvProxyClass> KvDbProxyObject::originalClass() const { return originalClassOf(this); }
KvSmartPtr<KvProxyClass> KvDbProxyEntity::originalClass() const { return originalClassOf(this); }
