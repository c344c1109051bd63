/*
 * Holds text styles and shape files in one table. Text styles take the way of the base class, with
 * unique names. Shape files are told apart by their file names and may share a name with each
 * other, but not with a text style.
 */
#include "DbTextStyleTable.h"

#include "Database/DbDatabaseState.h"
#include "DbDatabase.h"
#include "DbNames.h"
#include "DbTextStyleTableImpl.h"
#include "DbTextStyleTableRecordImpl.h"
#include "Tables/StandardRecordAudit.h"

KV_DB_DEFINE_OBJECT(KvDbTextStyleTable, KvDbSymbolTable);

bool KvDbTextStyleTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbTextStyleTableRecord::desc());
}

namespace {
bool isShapeFile(const KvDbSymbolTableRecord* record) {
  const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(record);
  return !style.isNull() && style->isShapeFile();
}

// Expects a text style record, so callers test isShapeFile() first. A null result means that the
// name is free.
KvDbObjectId textStyleNamedAs(const KvDbSymbolTableRecord* shapeFile, const KvDbObjectId& table) {
  const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::cast(shapeFile);
  return reading<KvDbTextStyleTableRecordImpl>(style)->findNameConflict(style->getName(), true, table);
}
} // namespace

// A shape file needs a unique name only if a text style in this table already has that name.
bool KvDbTextStyleTableImpl::needNameUnicity(const KvDbSymbolTableRecord* record) const {
  return !isShapeFile(record) || !textStyleNamedAs(record, objectId()).isNull();
}

KvDbObjectId KvDbTextStyleTable::add(KvDbSymbolTableRecord* record) {
  if (!isShapeFile(record)) return KvDbSymbolTable::add(record);
  Impl* impl = implOf<Impl>(this);
  impl->checkNew(record);
  assertWriteEnabled(false, false);
  const KvString fileName = static_cast<KvDbTextStyleTableRecord*>(record)->fileName();
  // While a drawing is loading, a second shape file with the same file name is accepted. Otherwise
  // the error carries the id of the record that already uses the file.
  if (!KvDbDatabaseState::getImpl(database())->isDatabaseLoading())
    for (const KvDbTextStyleTableRecordPtr other : records())
      if (!other.isNull() && other->isShapeFile() && other->fileName() == fileName)
        throw KvError_DuplicateRecordName(other->objectId());
  // Applies during loading too, since a shape file with the name of a text style would make a
  // lookup by name ambiguous.
  if (const KvDbObjectId rival = textStyleNamedAs(record, objectId()); !rival.isNull())
    throw KvError_DuplicateRecordName(rival);
  assertWriteEnabled(false, true);
  impl->adopt(record);
  impl->append(this, record->objectId());
  return record->objectId();
}

void KvDbTextStyleTableImpl::auditStandardStyle(KvDbAuditInfo* auditInfo) {
  KvStandardRecordAudit audit(objectId(), auditInfo);
  // If the style is there, its values are not examined here.
  if (audit.table()->has(standardStr)) return;
  audit.repairMissing(audit.text(msgStandardTextStyleMissing), [&] {
    const KvDbTextStyleTableRecordPtr style = KvDbTextStyleTableRecord::createObject();
    style->setName(standardStr);
    KvDbTextStyleTableRecordImpl::setDefaultVar(style, database()->getMEASUREMENT());
    style->setFileName(L"txt");
    audit.table()->add(style);
  });
}
