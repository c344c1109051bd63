// The symbol tables of a drawing.
#include "../DbDatabaseImpl.h"
#include "DbNames.h"
#include "DbRegAppTable.h"

#define KV_SYMBOL_TABLE(Class, getter, id)                                                                             \
  KvDbObjectId KvDbDatabase::getter() const { return m_pDatabaseImpl->m_##id; }
#include "SymbolTables.def"

void KvDbDatabaseImpl::createTables() {
#define KV_SYMBOL_TABLE(Class, getter, id) m_##id = database()->addKvDbObject(Class::createObject());
#include "SymbolTables.def"
}

KvDbObjectId KvDbDatabase::getRegAppAcadId() const {
  KvDbHardPointerId& acad = m_pDatabaseImpl->m_regAppAcadId;
  if (acad.isErased()) acad = KvDbSymbolTablePtr(getRegAppTableId().safeOpenObject())->getAt(regAppAcadName);
  return acad;
}

bool KvDbDatabase::newRegApp(const KvString& name) {
  const KvDbSymbolTablePtr table = getRegAppTableId().safeOpenObject(KvDb::kForWrite);
  if (table->has(name)) return false;
  const KvDbRegAppTableRecordPtr record = KvDbRegAppTableRecord::createObject();
  record->setName(name);
  table->add(record);
  return true;
}
