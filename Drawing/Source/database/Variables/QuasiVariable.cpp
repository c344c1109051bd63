#include "QuasiVariable.h"

#include "VariableChange.h"

void kvdbRegisterQuasiVars() {
  KvByName::registerViewVars();
  KvByName::registerDrawingVars();
  KvByName::registerFrameVars();
  KvByName::registerVisualStyleVars();
}

void KvByName::beginQuasiChange(KvDbDatabase* database, const KvChar* name) {
  kvdbWriteSysVarGroupUndo(database, name, true);
  KvDbDatabaseReactors::fire_headerSysVarWillChange(database, name);
  tellApplicationBeforeChange(database, name);
}

void KvByName::endQuasiChange(KvDbDatabase* database, const KvChar* name) {
  KvDbDatabaseReactors::fire_headerSysVarChanged(database, name);
  tellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged);
  kvdbWriteSysVarGroupUndo(database, name, false);
}
