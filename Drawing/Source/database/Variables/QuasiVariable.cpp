#include "QuasiVariable.h"

#include "VariableChange.h"

void kvdbRegisterQuasiVars() {
  KvByName::registerViewVars();
  KvByName::registerDrawingVars();
  KvByName::registerFrameVars();
  KvByName::registerVisualStyleVars();
}

void KvByName::beginQuasiChange(KvDbDatabase* database, const KvChar* name) {
  KvDbDatabaseReactors::fire_headerSysVarWillChange(database, name);
  kvdbTellApplicationBeforeChange(database, name);
  kvdbWriteSysVarGroupUndo(database, name, true);
}

void KvByName::endQuasiChange(KvDbDatabase* database, const KvChar* name) {
  KvDbDatabaseReactors::fire_headerSysVarChanged(database, name);
  kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged);
  kvdbWriteSysVarGroupUndo(database, name, false);
}
