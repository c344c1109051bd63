/*
 * Registers the quasi-variables by group, and surrounds each change of one with its notifications
 * and undo records. Reactors and the application hear of the change before it is made and again
 * afterwards.
 */
#include "QuasiVariable.h"

#include "Undo/DbTransactImpl.h"
#include "VariableChange.h"

void kvdbRegisterQuasiVars() {
  KvByName::registerViewVars();
  KvByName::registerDrawingVars();
  KvByName::registerFrameVars();
  KvByName::registerVisualStyleVars();
}

void KvByName::changeQuasi(KvDbDatabase* database, const KvChar* name, const std::function<void()>& change) {
  // Holds a reference until the end, so the database outlives a reactor that releases it.
  const KvDbDatabasePtr kept(database);
  KvDbDatabaseReactors::fire_headerSysVarWillChange(database, name);
  kvdbTellApplicationBeforeChange(database, name);
  KvDbTransactImpl::getImpl(database)->recordUnlessRefused([&] { kvdbWriteSysVarGroupUndo(database, name, true); },
                                                           change);
  KvDbDatabaseReactors::fire_headerSysVarChanged(database, name);
  kvdbTellApplication(database, name, &KvRxEventImpl::fire_sysVarChanged);
  kvdbWriteSysVarGroupUndo(database, name, false);
}
