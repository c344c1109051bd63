// Tables, records and dictionaries that every drawing must have, even if they are missing in its file.
#include "Database/DbDatabaseImpl.h"
#include "DbDictionary.h"
#include "DbMlineStyle.h"
#include "DbNames.h"
#include "DbRoot/KvAuditInfo.h"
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
#include "Views/DbViewportTableRecordImpl.h"

namespace {

bool makesDefaults(const KvDbAuditInfo* pAuditInfo, bool bFixErrors) {
  KV_ASSERT(pAuditInfo || bFixErrors);
  return !pAuditInfo || pAuditInfo->fixErrors();
}

void reportMissingDefault(const KvDbDatabase* database, KvDbAuditInfo* audit, const KvString& what) {
  if (!audit) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database);
  audit->reportError(host.formatMessage(msgDefaultTables), what, KvString(), host.formatMessage(msgCreated));
  audit->errorsFound(1);
  if (audit->fixErrors()) audit->errorsFixed(1);
}

void checkDefaultTable(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvDbDrawingTables::Slot& slot) {
  if (const KvDbObjectPtr table = slot.id->openObject(); !table.isNull() && table->isKindOf(slot.cls)) return;
  const bool isOptional = slot.id == &KvDbDrawingTables::of(database).vxTableId(); // missing in most files
  if (!isOptional)
    reportMissingDefault(database, audit, kvdbHostOf(database).formatMessage(msgBadTable, slot.cls->name()));
  if (!fixes && !isOptional) throw KvError(eNoDefaultTables);
  if (fixes) *slot.id = database->addKvDbObject(KvDbObjectPtr(slot.cls->create()));
}

void auditActiveViewport(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  StandardRecordAudit audit(database->getViewportTableId(), auditInfo);
  if (!KvDbViewportTablePtr(audit.table())->getActiveViewportId().isNull()) return;
  audit.reportMissing(audit.text(msgActiveViewportMissing));
  if (audit.fixes()) kvdbAddActiveViewport(database, database->getMEASUREMENT());
}

// Any dimension style is sufficient, but the standard one is preferred.
void auditDimStyle(KvDbDatabase* database, KvDbAuditInfo* auditInfo) {
  StandardRecordAudit audit(database->getDimStyleTableId(), auditInfo);
  KvDbObjectId style = KvDbSymUtil::dimStyleStandardId(database);
  if (style.isNull()) style = database->getDimStyleStandardId();
  if (style.isNull()) audit.reportMissing(audit.text(msgNoDimStyle));
  if (!audit.fixes()) return;
  if (style.isNull()) style = kvdbAddStandardDimStyle(database, database->getMEASUREMENT());
  if (database->getDIMSTYLE().isErased()) KvDbDrawingSettings::of(database).setDIMSTYLE(style);
}

void pointAtStandardRecords(KvDbDatabase* database) {
  KvDbDrawingSettings& settings = KvDbDrawingSettings::of(database);
  const KvDbObjectId standard = KvDbSymUtil::textStyleStandardId(database);
  if (settings.getTEXTSTYLE().isErased()) settings.setTEXTSTYLE(standard);
  if (settings.dimtxsty().isErased()) settings.setDimtxsty(standard);
  if (settings.getCLAYER().isErased()) settings.setCLAYER(database->getLayerZeroId());
  if (settings.getCELTYPE().isErased()) settings.setCELTYPE(database->getLinetypeByLayerId());
}

// A missing dictionary is created when it is needed. An entry of another class is removed.
void auditOptionalDictionary(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvString& key) {
  const KvDbDictionaryPtr root = database->getNamedObjectsDictionaryId().safeOpenObject();
  const KvDbObjectPtr entry = root->getAt(key, KvDb::kForRead);
  if (entry.isNull() || entry->isKindOf(KvDbDictionary::desc())) return;
  reportMissingDefault(database, audit, kvdbHostOf(database).formatMessage(msgEntry, key));
  if (!fixes) return;
  KvDbDictionaryPtr(root->objectId().safeOpenObject(KvDb::kForWrite))->remove(key);
  KvDbDrawingDictionaries::of(database).forgetStandardDictionaries();
}

// Returns true if the entry is a dictionary, or has been replaced by one.
bool auditDictionaryAt(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes, const KvString& key) {
  const KvDbDictionaryPtr root = database->getNamedObjectsDictionaryId().safeOpenObject();
  if (!KvDbDictionary::cast(root->getAt(key, KvDb::kForRead)).isNull()) return true;
  reportMissingDefault(database, audit, kvdbHostOf(database).formatMessage(msgEntry, key));
  if (!fixes) return false;
  const KvDbDictionaryPtr changed = root->objectId().safeOpenObject(KvDb::kForWrite);
  changed->remove(key); // does not erase the object, which may belong to another owner
  changed->setAt(key, KvDbDictionary::createObject());
  return true;
}

void auditMlineStyles(KvDbDatabase* database, KvDbAuditInfo* audit, bool fixes) {
  if (!auditDictionaryAt(database, audit, fixes, ACAD_MLINESTYLE)) return;
  const KvDbObjectId styles =
      KvDbDictionaryPtr(database->getNamedObjectsDictionaryId().safeOpenObject())->getAt(ACAD_MLINESTYLE);
  KvDbObjectId standard = KvDbDictionaryPtr(styles.safeOpenObject())->getAt(standardStr);
  const bool isMissing = KvDbMlineStyle::cast(standard.openObject()).isNull();
  if (isMissing)
    reportMissingDefault(database, audit, kvdbHostOf(database).formatMessage(msgStandardMlineStyleMissing));
  if (!fixes) return;
  if (isMissing)
    standard = KvDbDictionaryPtr(styles.safeOpenObject(KvDb::kForWrite))
                   ->setAt(standardStr, KvDbUtils::createDefaultMlineStyle(database->getLinetypeByLayerId()));
  if (database->getCMLSTYLE().isErased()) KvDbDrawingSettings::of(database).setCMLSTYLE(standard);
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
    if (slot.id == &dimStyleTableId() ? hasModuleStyles(drawing) : slot.id != &blockTableId())
      checkDefaultTable(drawing, audit, fixes, slot);
  implOf<KvDbRegAppTableImpl>(regAppTableId().safeOpenObject())->auditAcadRegApp(audit);
  implOf<KvDbLinetypeTableImpl>(linetypeTableId().safeOpenObject())->auditStandardLinetypes(audit);
  implOf<KvDbTextStyleTableImpl>(styleTableId().safeOpenObject())->auditStandardStyle(audit);
  implOf<KvDbLayerTableImpl>(layerTableId().safeOpenObject())->auditLayerZero(audit);
  if (hasModuleStyles(drawing)) auditDimStyle(drawing, audit);
  auditActiveViewport(drawing, audit);
  if (fixes) pointAtStandardRecords(drawing);
}

void KvDbDatabaseImpl::auditDefaultDictionaries(KvDbAuditInfo* audit, bool fix) {
  const bool fixes = makesDefaults(audit, fix);
  KvDbDatabase* drawing = database();
  if (KvDbDictionary::cast(namedObjectsDictionaryId().openObject()).isNull()) {
    reportMissingDefault(drawing, audit, kvdbHostOf(drawing).formatMessage(msgNamedObjectsDictionary));
    if (!fixes) throw KvError(eNoDefaultTables);
    createNamedObjectsDictionary();
  }
  auditDictionaryAt(drawing, audit, fixes, ACAD_GROUP);
  for (const KvString& key : {
#define KV_STANDARD_DICTIONARY(Name, key, ...) KvString(key),
#include "StandardDictionaries.def"
       })
    if (key != ACAD_GROUP && key != ACAD_MLINESTYLE) auditOptionalDictionary(drawing, audit, fixes, key);
  if (hasModuleStyles(drawing)) auditMlineStyles(drawing, audit, fixes);
  if (!fixes) return;
  drawing->getPlotSettingsDictionaryId(true);
  drawing->getPlotStyleNameDictionaryId(true);
}
