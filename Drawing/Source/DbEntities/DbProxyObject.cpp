#include "DbProxyObject.h"

#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbIOModule.h"
#include "Files/IdsInFiles.h"
#include "ProxyClass.h"
#include "Unread.h"
#include <algorithm>

namespace {

KvSmartPtr<KvProxyClass> originalClassOf(const KvDbObject* proxy) {
  proxy->assertReadEnabled();
  return KvProxyClass::cast(KvDbSystemInternals::getImpl(proxy)->getProxyStuff()->representedClass);
}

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
    return Base::fitsFile(type, version) ||
           (type == KvDb::kDxf && !this->isEntity() && kvdbCanBeWrapped(*this->m_stuff, version));
  }
  KvRxClass* saveAsClass(KvRxClass* cls) const override {
    return isWrappedInDxf(*this->m_stuff) ? cls : original().get();
  }

  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override {
    const bool isKnown = !original().isNull() && kvdbClassByName(original()->name());
    if (!isKnown || kvdbIOModule()->resurrect(object) != eOk) Base::composeForLoad(object, type, version, auditInfo);
  }

private:
  const KvSmartPtr<KvRxClass>& original() const { return this->m_stuff->representedClass; }
};

// A table refers to its block by name, as a block reference does, and by handle. The name may have changed since the
// file was read.
void updateBlockNameOfTable(const KvDbDxfFiler* filer, std::vector<KvUnreadGroup>& groups) {
  const auto find = [&](int code) { return std::ranges::find(groups, code, &KvUnreadGroup::code); };
  const auto name = find(2), handle = find(343);
  if (name == groups.end() || handle == groups.end()) return;
  if (const KvString present = kvdbNameForFiler(filer, handle->id); !present.isEmpty()) name->text = present;
}

template<class Unread> class Proxy : public Unread {
  KvResult subErase(bool erasing) override {
    const KvDbDatabaseState* drawing = KvDbDatabaseState::getImpl(this->database());
    const bool isApplicationRequest =
        !this->isUndoing() && !drawing->isDatabaseLoading() && !drawing->isDatabaseConverting();
    const KvSmartPtr<KvProxyClass> cls = originalClassOf(this);
    return erasing && isApplicationRequest && !cls.isNull() && !cls->eraseAllowed() ? eCannotBeErased
                                                                                    : Unread::subErase(erasing);
  }
  void dxfOutUnread(KvDbDxfFiler* filer, const KvProxyStuff& stuff) const override {
    if (isWrappedInDxf(stuff)) return kvdbDxfOutWrapped(filer, stuff);
    // the original file did not contain a marker
    if (stuff.dwgVersion <= KvDb::vAC12) filer->wrSubclassMarker(stuff.representedClass->name());
    if (stuff.representedClass->dxfName() != L"ACAD_TABLE") return Unread::dxfOutUnread(filer, stuff);
    std::vector<KvUnreadGroup> groups = kvdbUnreadGroups(stuff);
    updateBlockNameOfTable(filer, groups);
    for (const KvUnreadGroup& group : groups) group.dxfOut(filer);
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
