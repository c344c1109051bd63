#include "DbRegAppTable.h"

#include "DbDatabase.h"
#include "Database/DbDatabaseState.h"
#include "DbDrawingTables.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbNames.h"
#include "DbRegAppTableImpl.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSymbolTableRecordImpl.h"
#include "StandardRecordAudit.h"

// --- the table

bool KvDbRegAppTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbRegAppTableRecord::desc());
}

KV_DB_DEFINE_OBJECT(KvDbRegAppTable, KvDbSymbolTable);

// Other programs expect "ACAD" to be the first record.
void KvDbRegAppTableImpl::auditAcadRegApp(KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(objectId(), auditInfo);
  if (!audit.table()->has(regAppAcadName))
    audit.repairMissing(audit.text(msgAcadAppMissing), [&] { database()->newRegApp(regAppAcadName); });
  audit.keepFirst(audit.table()->getAt(regAppAcadName), msgAcadAppPosition);
}

// --- the record

// An application is the same in every drawing, so its record does not depend on an xref.
class KvDbRegAppTableRecordImpl : public KvDbSymbolTableRecordImpl {
public:
  bool mangleName(KvDb::DeepCloneType, KvDb::DuplicateRecordCloning, const KvString&, unsigned,
                  const KvString&) override {
    return false; // an application finds its data by this name
  }
  // The typefaces of all text styles, for example, are its extended data.
  void checkNewName(const KvString& name) const override {
    if (isDBRO() && !isUndoing() && kvdbHasFixedName(getObject()) && name.iCompare(regAppAcadName) != 0)
      throw KvError(eInvalidInput);
    KvDbSymbolTableRecordImpl::checkNewName(name);
  }
  using KvDbSymbolTableRecordImpl::setXrefBlockId;
  void setXrefBlockId(const KvDbObjectId&, KvDbSymbolTableRecord*) override {}

  KvUInt8 m_UnkUInt8 = 0; // stored in files; its meaning is unknown
};

KV_DB_DEFINE_OBJECT(KvDbRegAppTableRecord, KvDbSymbolTableRecord);

namespace {
// Drawings may contain thousands of applications without any extended data. These can be erased without a search.
bool isUsedByExtendedData(const KvDbObjectId& app) {
  if (!app->flags(kReferredToByXData)) return false;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(app.database())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    const KvDbObjectPtr object = id == app ? KvDbObjectPtr() : id.openObject();
    if (!object.isNull() && KvDbSystemInternals::getImpl(object)->refersToApp(app) && !id.isEffectivelyErased())
      return true;
  }
  return false;
}
} // namespace

// In files, extended data refers to the records of its applications, and erased records are not saved. Therefore a
// record that is in use cannot be erased.
KvResult KvDbRegAppTableRecord::subErase(bool erasing) {
  const bool isNeeded = erasing && isDBRO() && !isUndoing() &&
                        (objectId() == database()->getRegAppAcadId() || isUsedByExtendedData(objectId()));
  return isNeeded ? eCannotBeErased : KvDbSymbolTableRecord::subErase(erasing);
}

void KvDbRegAppTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  filer->wrUInt8(implOf<Impl>(this)->m_UnkUInt8);
}

KvResult KvDbRegAppTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  implOf<Impl>(this)->m_UnkUInt8 = filer->rdUInt8();
  return eOk;
}

KvResult KvDbRegAppTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* pImpl = implOf<Impl>(this);
  bool hasName = false, hasFlags = false;
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    hasName |= code == 2;
    hasFlags |= code == 70;
    if (code == 71) {
      pImpl->m_UnkUInt8 = static_cast<KvUInt8>(filer->rdInt16());
      KV_ASSERT_ONCE(pImpl->m_UnkUInt8 == 1);
      KV_ASSERT_ONCE(pImpl->getName() == L"ADE_ENTITY_LOCK" || pImpl->getName() == L"ADE_PROJECTION");
    } else if (!pImpl->dxfInNameOrFlags(filer, code)) {
      filer->reportUnknownGroup();
    }
  }
  return !hasName ? eInvalidName : !hasFlags ? eNoFlagsGroup : eOk;
}

KvResult KvDbRegAppTableRecord::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  while (!filer->atEndOfObject() && !filer->atExtendedData()) impl->dxfInNameOrFlags(filer, filer->nextItem());
  return eOk;
}
