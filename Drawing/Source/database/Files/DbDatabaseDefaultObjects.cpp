// Tables, records and dictionaries that every drawing must have, even if they are missing in its file.
#include "Database/DbDatabaseImpl.h"
#include "DbDictionary.h"
#include "DbMlineStyle.h"
#include "DbNames.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "DbUtils.h"
#include "DbViewportTable.h"
#include "Host/HostReports.h"
#include "Layers/DbLayerTableImpl.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "Styles/DbTextStyleTableImpl.h"
#include "Tables/DbRegAppTableImpl.h"
#include "Tables/StandardRecordAudit.h"
#include "Undo/DatabaseRecords.h"
#include "Views/DbViewportTableRecordImpl.h"
#include <algorithm>

namespace {

bool makesDefaults(const KvDbAuditInfo* pAuditInfo, bool bFixErrors) {
  KV_ASSERT(pAuditInfo || bFixErrors);
  return !pAuditInfo || pAuditInfo->fixErrors();
}

// Reports an error and, if `fixes` is true, runs the steps of the repair. Returns false if the error remains.
bool repairDefault(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvString& what,
                   const KvObjectAudit::Steps& steps, KvMessage repair = msgCreated) {
  if (audit) {
    KvDbBaseHostAppServices& host = kvdbHostOf(database);
    audit->errorsFound(1);
    audit->reportError(host.formatMessage(msgDefaultTables), what, KvString(), host.formatMessage(repair));
  }
  if (!fixes || !kvdbTryRepair(database, steps)) return false;
  if (audit) audit->errorsFixed(1);
  return true;
}

// Whether this is a new drawing or one that is being read, and not an audit, which changes sound drawings in no way,
// and checks the variables later.
bool completesDrawing(const KvDbDatabase* database, const KvDbAuditInfo* audit, bool fixes) {
  return fixes && (!audit || database->isDatabaseLoading());
}

// The tables and the named-object dictionary belong to the drawing itself. Everything else is in use if its owner is.
void checkHasNoOwner(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvDbObjectId& id) {
  if (id.isNull() || id->ownerId().isNull()) return;
  const KvString owner = kvdbHostOf(database).formatMessage(msgOwnerIs, kvDbGetObjectIdName(id->ownerId()));
  repairDefault(
      database, audit, fixes, kvDbGetObjectIdName(id) + L": " + owner,
      [&] { KvDbObjectImpl::changeOwner(id, KvDbObjectId()); }, msgSetToNull);
}

void checkDefaultTable(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvDbDrawingTables::Slot& slot) {
  if (kvdbRefersTo(*slot.id, slot.cls)) return checkHasNoOwner(database, audit, fixes, *slot.id);
  const auto create = [&] {
    kvdbSetPlainValue(database, slot.className, database->addKvDbObject(KvDbObjectPtr(slot.cls->create())));
  };
  const bool isOptional = slot.id == &KvDbDrawingTables::of(database).vxTableId(); // missing in most files
  if (isOptional) return completesDrawing(database, audit, fixes) ? create() : void();
  if (!repairDefault(database, audit, fixes, kvdbHostOf(database).formatMessage(msgBadTable, slot.cls->name()), create))
    throw KvError(eNoDefaultTables);
}

void auditActiveViewport(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(database->getViewportTableId(), auditInfo);
  // The active viewport may be one that refuses to be opened.
  const auto refuses = [](const KvDbObjectId& id) { return !id.isErased() && id.openObject().isNull(); };
  if (!KvDbViewportTablePtr(audit.table())->getActiveViewportId().isNull() ||
      std::ranges::any_of(implOf<KvDbSymbolTableImpl>(audit.table())->items(), refuses))
    return;
  audit.repairMissing(audit.text(msgActiveViewportMissing),
                      [&] { kvdbAddActiveViewport(database, database->getMEASUREMENT()); });
}

// Any dimension style is sufficient, but the standard one is preferred.
void auditDimStyle(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(database->getDimStyleTableId(), auditInfo);
  KvDbObjectId style = KvDbSymUtil::dimStyleStandardId(database);
  if (style.isNull()) style = database->getDimStyleStandardId();
  if (style.isNull())
    audit.repairMissing(audit.text(msgNoDimStyle),
                        [&] { style = kvdbAddStandardDimStyle(database, database->getMEASUREMENT()); });
  if (completesDrawing(database, auditInfo, audit.fixes()) && database->getDIMSTYLE().isErased())
    KvDbDrawingSettings::of(database).setDIMSTYLE(style);
}

void pointAtStandardRecords(KvDbDatabase* database) {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  const KvDbObjectId standard = KvDbSymUtil::textStyleStandardId(database);
  if (settings.getTEXTSTYLE().isErased()) settings.setTEXTSTYLE(standard);
  if (settings.dimtxsty().isErased()) settings.setDimtxsty(standard);
  if (settings.getCLAYER().isErased()) settings.setCLAYER(database->getLayerZeroId());
  if (settings.getCELTYPE().isErased()) settings.setCELTYPE(database->getLinetypeByLayerId());
}

KvDbDictionaryPtr namedObjects(const KvDbDatabase* database, KvDb::OpenMode mode = KvDb::kForRead) {
  return database->getNamedObjectsDictionaryId().safeOpenObject(mode);
}

// A missing dictionary is created when it is needed. An entry of another class is removed.
void auditOptionalDictionary(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvString& key) {
  const KvDbObjectId entry = namedObjects(database)->getAt(key);
  if (entry.isErased() || kvdbRefersTo(entry, KvDbDictionary::desc())) return;
  const auto remove = [&] {
    namedObjects(database, KvDb::kForWrite)->remove(key);
    KvDbDrawingDictionaries::of(database).forgetStandardDictionaries();
  };
  repairDefault(database, audit, fixes, kvdbHostOf(database).formatMessage(msgEntry, key), remove, msgRemoved);
}

// Returns true if the entry is a dictionary, or has been replaced by one.
bool auditDictionaryAt(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvString& key) {
  if (kvdbRefersTo(namedObjects(database)->getAt(key), KvDbDictionary::desc())) return true;
  return repairDefault(database, audit, fixes, kvdbHostOf(database).formatMessage(msgEntry, key), [&] {
    const KvDbDictionaryPtr root = namedObjects(database, KvDb::kForWrite);
    root->remove(key); // does not erase the object, which may belong to another owner
    root->setAt(key, KvDbDictionary::createObject());
  });
}

void auditMlineStyles(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes) {
  if (!auditDictionaryAt(database, audit, fixes, ACAD_MLINESTYLE)) return;
  const KvDbObjectId stylesId = namedObjects(database)->getAt(ACAD_MLINESTYLE);
  const KvDbDictionaryPtr styles = KvDbDictionary::cast(stylesId.openObject());
  if (styles.isNull()) return; // it refuses to be opened
  if (!kvdbRefersTo(styles->getAt(standardStr), KvDbMlineStyle::desc()))
    repairDefault(database, audit, fixes, kvdbHostOf(database).formatMessage(msgStandardMlineStyleMissing), [&] {
      KvDbDictionaryPtr(stylesId.safeOpenObject(KvDb::kForWrite))
          ->setAt(standardStr, KvDbUtils::createDefaultMlineStyle(database->getLinetypeByLayerId()));
    });
  if (completesDrawing(database, audit, fixes) && database->getCMLSTYLE().isErased())
    KvDbDrawingSettings::of(database).setCMLSTYLE(styles->getAt(standardStr));
}

bool hasModuleStyles(const KvDbDatabase* database) { return !database->usingCoreOnly() && KvDbDimStyleTable::desc(); }

} // namespace

void KvDbDatabaseImpl::auditDefaultObjects(KvDbAuditInfo* audit, bool fix) {
  if (database()->getBlockTableId().isNull()) throw KvError(eNoDefaultTables);
  auditDefaultSymbolTables(audit, fix);
  auditDefaultDictionaries(audit, fix);
}

// Each table creates and reports its own standard records.
void KvDbDatabaseImpl::auditDefaultSymbolTables(KvDbAuditInfo* audit, bool fix) {
  const bool fixes = makesDefaults(audit, fix);
  KvDbDatabase* drawing = database();
  for (const Slot& slot : slots())
    if (slot.id == &blockTableId())
      checkHasNoOwner(drawing, audit, fixes, blockTableId());
    else if (slot.id != &dimStyleTableId() || hasModuleStyles(drawing))
      checkDefaultTable(drawing, audit, fixes, slot);
  // A table that refuses to be opened is passed over.
  const auto isOpen = [](const KvDbObjectId& table) { return !table.openObject().isNull(); };
  if (isOpen(regAppTableId()))
    implOf<KvDbRegAppTableImpl>(KvDbRegAppTablePtr(regAppTableId().safeOpenObject()))->auditAcadRegApp(audit);
  if (isOpen(linetypeTableId()))
    implOf<KvDbLinetypeTableImpl>(KvDbLinetypeTablePtr(linetypeTableId().safeOpenObject()))
        ->auditStandardLinetypes(audit);
  if (isOpen(styleTableId()))
    implOf<KvDbTextStyleTableImpl>(KvDbTextStyleTablePtr(styleTableId().safeOpenObject()))->auditStandardStyle(audit);
  if (isOpen(layerTableId()))
    implOf<KvDbLayerTableImpl>(KvDbLayerTablePtr(layerTableId().safeOpenObject()))->auditLayerZero(audit);
  if (hasModuleStyles(drawing) && isOpen(dimStyleTableId())) auditDimStyle(drawing, audit);
  if (isOpen(viewportTableId())) auditActiveViewport(drawing, audit);
  if (completesDrawing(drawing, audit, fixes)) pointAtStandardRecords(drawing);
}

void KvDbDatabaseImpl::auditDefaultDictionaries(KvDbAuditInfo* audit, bool fix) {
  const bool fixes = makesDefaults(audit, fix);
  KvDbDatabase* drawing = database();
  if (!kvdbRefersTo(namedObjectsDictionaryId(), KvDbDictionary::desc()) &&
      !repairDefault(drawing, audit, fixes, kvdbHostOf(drawing).formatMessage(msgNamedObjectsDictionary), [&] {
        kvdbSetPlainValue(drawing, L"KvDbDictionary", drawing->addKvDbObject(KvDbDictionary::createObject()));
      }))
    throw KvError(eNoDefaultTables);
  checkHasNoOwner(drawing, audit, fixes, namedObjectsDictionaryId());
  if (namedObjectsDictionaryId().openObject().isNull()) return; // it refuses to be opened
  auditDictionaryAt(drawing, audit, fixes, ACAD_GROUP);
  for (const KvString& key : {
#define KV_STANDARD_DICTIONARY(Name, key, ...) KvString(key),
#include "StandardDictionaries.def"
       })
    if (key != ACAD_GROUP && key != ACAD_MLINESTYLE) auditOptionalDictionary(drawing, audit, fixes, key);
  if (hasModuleStyles(drawing)) auditMlineStyles(drawing, audit, fixes);
  if (!completesDrawing(drawing, audit, fixes)) return;
  drawing->getPlotSettingsDictionaryId(true);
  drawing->getPlotStyleNameDictionaryId(true);
}
