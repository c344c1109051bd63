#include "ProxyConversion.h"

#include "Blocks/EntityContainer.h"
#include "Classes/UnreadData.h"
#include "DbClassList.h"
#include "Database/DbDatabaseState.h"
#include "DbDwgClassMap.h"
#include "DbEntitiesModule.h"
#include "DbFilerController.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"
#include "Dxf/DxfTextFiler.h"
#include "Entities/DbEntityImpl.h"
#include "KvMemoryStream.h"
#include "ProxyClass.h"
#include "ResBuf.h"

namespace {

// A proxy stores the common data of objects and entities itself, so this filer leaves them out.
class OwnFieldsFiler : public KvDwgProxyFiler {
public:
  using KvDwgProxyFiler::KvDwgProxyFiler;
  bool filesCommonData() const override { return false; }
  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { namedInBytes.push_back({id, kind}); }

  KvArray<KvDbTypedId> namedInBytes; // the proxy must also refer to these
};

KvResult readFromBits(KvDbObject* object, const KvProxyStuff& stuff) {
  OwnFieldsFiler filer(object->database(), &stuff);
  filer.setIds(stuff.ids);
  filer.openR(&stuff.data, &stuff.strings);
  return object->dwgInFields(&filer);
}

// Its filer first writes groups as DXF text, and then reads them.
struct GroupsAsText {
  GroupsAsText(const KvDbObject* object, const KvProxyStuff& stuff) {
    controller.drawing = object->database();
    controller.setDwgVer(static_cast<KvDb::DwgVersion>(stuff.dwgVersion));
    controller.setMaintVer(static_cast<KvDb::MaintReleaseVer>(stuff.maintRelease));
    filer.openW(output);
  }
  void beginReading() {
    filer.wrString(0, L"EOF");
    const KvSmartPtr<KvMemoryStream> text = KvMemoryStream::createNew();
    output.moveTo(text);
    lines.load(text);
    filer.openR(lines, {lines.begin(), lines.end()}, "EOF");
  }

  struct Controller : KvStaticRxObject<KvDbFilerController> {
    KvDbDatabase* database() const override { return drawing; }
    KvDbDatabase* drawing = nullptr; // without setDatabase, which would affect the marks on its objects
  } controller;
  KvDxfOutput output;
  KvDxfLines lines;
  KvDxfTextFiler filer{&controller};
};

KvResult readFromGroups(KvDbObject* object, const KvProxyStuff& stuff) {
  GroupsAsText text(object, stuff);
  for (const KvUnreadGroup& group : kvdbUnreadGroupsFor(&text.filer, stuff)) group.dxfOut(&text.filer);
  text.beginReading();
  return object->dxfInFields(&text.filer);
}

// Returns false if the form of a value is not known, or if the data do not end with the groups. docs/dwg-format.md
// describes the form.
bool copyGroupsInBits(const KvProxyStuff& stuff, KvDxfTextFiler& text) {
  KvDwgProxyFiler bits(text.database(), &stuff);
  bits.openR(&stuff.data, &stuff.strings);
  if (bits.rdInt32() != KvProxyClass::kObjectItem) return false;
  (void)bits.rdInt32(); // the number of the class
  auto reference = stuff.ids.begin();
  while (const int code = bits.rdInt16()) {
    switch (KvDxfCode::_getType(code)) {
    case KvDxfCode::Name:
    case KvDxfCode::String:
    case KvDxfCode::LayerName: text.wrString(code, bits.rdString()); break;
    case KvDxfCode::Bool:
    case KvDxfCode::Integer8:
    case KvDxfCode::Integer16: text.wrInt16(code, bits.rdInt16()); break;
    case KvDxfCode::Integer32: text.wrInt32(code, bits.rdInt32()); break;
    case KvDxfCode::Double: text.wrDouble(code, bits.rdDouble()); break;
    case KvDxfCode::ObjectId:
    case KvDxfCode::SoftPointerId:
    case KvDxfCode::HardPointerId:
    case KvDxfCode::SoftOwnershipId:
    case KvDxfCode::HardOwnershipId:
      if (reference == stuff.ids.end()) return false;
      text.wrObjectId(code, (reference++)->id);
      break;
    default: return false;
    }
  }
  return bits.isEof() && reference == stuff.ids.end();
}

KvResult readFromGroupsInBits(KvDbObject* object, const KvProxyStuff& stuff) {
  GroupsAsText text(object, stuff);
  if (!copyGroupsInBits(stuff, text.filer)) return eNotImplemented;
  text.beginReading();
  if (const KvResult failed = object->dxfInFields(&text.filer); failed != eOk) return failed;
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (impl->getProxyStuff()) return eUnknownObjectType; // the class is not interpreted
  if (!text.filer.atEndOfObject() && !text.filer.atExtendedData()) return eNotImplemented; // groups would be lost
  impl->dxfInXData(&text.filer, true);
  return eOk;
}

// From a DXF file, the proxy has the attributes or vertices that followed it. Returns null if the object has none.
KvEntitySeqEndContainer* takeParts(KvDbObject* object, const KvProxyStuff& stuff) {
  auto* list = dynamic_cast<KvEntitySeqEndContainer*>(KvDbSystemInternals::getImpl(object)->entContainer());
  const std::vector<KvDbObjectId> parts = list ? kvdbUnreadParts(stuff) : std::vector<KvDbObjectId>();
  for (const KvDbObjectId& part : parts)
    if (part.objectClass() == KvDbSequenceEnd::desc())
      list->seqEndId() = part;
    else if (list->isValidSubentityClass(part.objectClass()))
      list->appendId(part);
  return parts.empty() ? nullptr : list;
}

KvResult readOwnFields(KvDbObject* object, const KvProxyStuff& stuff) {
  if (stuff.hasDxfGroups) return readFromGroupsInBits(object, stuff);
  if (stuff.format == KvDb::kDwg) return readFromBits(object, stuff);
  if (!stuff.proxyFileVersion) return readFromGroups(object, stuff);
  const std::optional<KvProxyStuff> bits = kvdbUnwrapped(stuff);
  return bits ? readFromBits(object, *bits) : eNotImplemented;
}

void copyEntityProperties(const KvDbEntity* from, KvDbEntity* to) {
  const KvSmartPtr<KvDbDwgFiler> filer = kvdbCreateCopyFiler(from->database(), 0);
  from->KvDbEntity::dwgOutFields(filer);
  filer->seek(0, KvDb::kSeekFromStart);
  kvThrowIfFailed(to->KvDbEntity::dwgInFields(filer));
  implOf<KvDbEntityImpl>(to)->setGrData(
      KvBinaryData()); // the object draws itself, so the stored graphics are not needed
}

// Returns null if the class cannot be created, or must not be created for a file: a file can contain any class name.
KvDbObjectPtr newObjectFor(const KvDbObject* proxy, const KvRxClass* described) {
  const KvRxClass* cls = described ? kvdbClassByName(described->name()) : nullptr;
  if (!cls || !cls->isDerivedFrom(KvDbObject::desc())) return nullptr;
  for (const KvRxClass* never : {KvDbDatabase::desc(), KvDbSymbolTable::desc(), KvDbSymbolTableRecord::desc()})
    if (cls->isDerivedFrom(never)) return nullptr;
  const bool isEntity = cls->isDerivedFrom(KvDbEntity::desc());
  if (isEntity != proxy->isKindOf(KvDbEntity::desc()) || (isEntity && kvDbDwgClassMap().has(cls))) return nullptr;
  return cls->create();
}

} // namespace

KvDbProxyObjectPtr kvNewProxyOf(const KvDbObject& object, KvDb::DwgVersion version,
                                KvDb::MaintReleaseVer maintRelease) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(&object);
  if (impl->isEntity() || impl->getProxyStuff()) throw KvError(eWrongObjectType);
  kvdbEntitiesModule();
  const KvDbObjectPtr proxy = kvdbDwgClassMapDesc(kProxyObjectClass)->create();
  KvProxyStuff& stuff = *KvDbSystemInternals::getImpl(proxy)->getProxyStuff();
  stuff.representedClass =
      KvProxyClass::createObject().get(); // a copy, since the class is gone when its module is unloaded
  stuff.representedClass->copyFrom(object.saveAsClass(object.isA()));
  stuff.dwgVersion = static_cast<KvInt16>(version);
  stuff.maintRelease = static_cast<KvInt16>(maintRelease);
  OwnFieldsFiler filer(object.database(), &stuff);
  filer.openW(&stuff.data, version > KvDb::vAC18 ? &stuff.strings : nullptr);
  object.dwgOutFields(&filer);
  stuff.ids = filer.getIds();
  stuff.ids.append(filer.namedInBytes);
  filer.close();
  return static_cast<KvDbProxyObject*>(proxy.get());
}

KvResult kvReadOriginalOf(KvDbObject* proxy, KvDbObjectPtr& original) {
  const KvProxyStuff* stuff = KvDbSystemInternals::getImpl(proxy)->getProxyStuff();
  const KvDbObjectPtr object = stuff ? newObjectFor(proxy, stuff->representedClass) : nullptr;
  if (object.isNull()) return eUnknownObjectType;
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  impl->setDatabase(proxy->database());
  if (impl->isEntity()) copyEntityProperties(static_cast<KvDbEntity*>(proxy), static_cast<KvDbEntity*>(object.get()));
  try {
    if (const KvResult failed = readOwnFields(object, *stuff); failed != eOk) return failed;
    // These groups contain the extended data. The proxy itself has only those that were set since.
    if (stuff->hasDxfGroups)
      impl->setXData(KvDbSystemInternals::getImpl(proxy)->xData(nullptr, true), true, 0xFFFF, false, false);
  } catch (const KvError& error) {
    return error.code();
  }
  if (impl->getProxyStuff()) return eUnknownObjectType; // the class is not interpreted either
  KvEntitySeqEndContainer* const list = takeParts(object, *stuff);
  proxy->handOverTo(object, !stuff->hasDxfGroups, true);
  if (list) list->sequenceEndRead();
  impl->objectId()->setFlags(0, kObjectSameOnDisk);
  original = object;
  return eOk;
}

KvResult kvResurrect(KvDbObject* proxy) {
  KvDbObjectPtr original;
  if (const KvResult failed = kvReadOriginalOf(proxy, original); failed != eOk) return failed;
  KvDbDatabase* database = original->database();
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(original);
  impl->composeForLoad(original, database->originalFileType(), database->originalFileVersion(), database->auditInfo());
  // sends no notification
  if (impl->isDBRO() && KvDbDatabaseState::getImpl(database)->isDatabaseLoading()) impl->setOpenMode(KvDb::kNotOpen);
  return eOk;
}
