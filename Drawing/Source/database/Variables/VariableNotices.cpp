/*
 * Announces a change of a variable before and after the new value is stored. Both announcing
 * functions hand the transaction object a callback that runs announce() with the matching pair of
 * notices. Layouts are updated last before the change and first after it, so their updates enclose
 * the store most closely.
 */
#include "Undo/DbTransactImpl.h"
#include "VariableChange.h"

void kvdbTellApplication(KvDbDatabase* database, const KvString& name, ApplicationNotice notice) {
  if (KvDbDatabaseState::getImpl(database)->isHidden()) return;
  // Held because a listener may release the last other reference to the drawing.
  const KvDbDatabasePtr kept(database);
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent())
    KvDbTransactImpl::callApplication(KvDbTransactImpl::getImpl(database), [&] { (events->*notice)(database, name); });
}

namespace {

// Notifies first the reactors of the database, then those of the application.
void announce(const KvDbDatabase* database, const KvVariable& variable,
              void (*fireNamed)(const KvDbDatabase*, const KvString&), KvDbDatabaseReactors::VariableCallback own,
              ApplicationNotice fireToApplication) {
  // Spares the upper-case copy of the name when nobody listens.
  if (!KvRxEventImpl::hasListeners() && !KvDbDatabaseReactors::of(database).hasReactors()) return;
  const KvString name = KvString(variable.name).makeUpper();
  fireNamed(database, name);
  KvDbDatabaseReactors::fireVariable(database, own);
  kvdbTellApplication(const_cast<KvDbDatabase*>(database), name, fireToApplication);
}

} // namespace

void kvdbAnnounceWillChange(const KvDbDatabase* database, const KvVariable& variable) {
  KvDbTransactImpl::getImpl(database)->notifyBeforeChange(variable.name, [=] {
    announce(database, variable, KvDbDatabaseReactors::fire_headerSysVarWillChange, variable.willChange,
             &KvRxEventImpl::fire_sysVarWillChange);
  });
  KvDbDatabaseReactors::updateLayouts(database, variable.willChange);
}

void kvdbAnnounceChanged(const KvDbDatabase* database, const KvVariable& variable) {
  KvDbDatabaseReactors::updateLayouts(database, variable.changed);
  KvDbTransactImpl::getImpl(database)->notifyOfChange([=] {
    announce(database, variable, KvDbDatabaseReactors::fire_headerSysVarChanged, variable.changed,
             &KvRxEventImpl::fire_sysVarChanged);
  });
}
