// The audit of a record, and of its name.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecordImpl.h"
#include "Objects/ObjectAudit.h"
#include "OwnerListing.h"

// The listing check comes last because it adds the record to the table under its name, which the
// name check may just have replaced.
void KvDbSymbolTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  verifyXrefDependence(audit);
  verifyName(audit);
  auditListing(audit);
}

// Files would not contain a record that its table does not list.
void KvDbSymbolTableRecordImpl::auditListing(KvObjectAudit& audit) {
  const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(ownerId().openObject());
  if (table.isNull() || kvdbIsListedIn(table, objectId()) ||
      !implOf<KvDbSymbolTableImpl>(table)->isValidRecordClass(getObject()->isA()))
    return;
  audit.repairInvalid(audit.text(msgIsMissing, table->isA()->name() + L": " + getName()), msgRestored, [&] {
    // If the table already has the name, the unlisted record takes a generated one before it is
    // added. setKeyName suffices, since the index has no entry for this record yet.
    if (table->has(getName())) setKeyName(kvDbGenerateName(objectId(), database()->appServices()));
    KvDbSymbolTablePtr(table->objectId().safeOpenObject(KvDb::kForWrite))
        ->add(static_cast<KvDbSymbolTableRecord*>(audit.object()));
  });
}

void KvDbSymbolTableRecordImpl::verifyName(KvObjectAudit& audit) {
  const KvString name = getName();
  if (name.isEmpty() && !needsName()) return;
  // An empty name counts as wrong at position 0, so it reaches the repair; -1 means that the name
  // is valid.
  const int wrong = name.isEmpty() ? 0 : verifyName(name, false);
  if (wrong < 0) return;
  KvDbHostAppServices* host = database()->appServices();
  KvString repaired = name.isEmpty() || !host ? kvDbGenerateName(objectId(), host)
                                              : host->fixName(static_cast<KvDbSymbolTableRecord*>(getObject()));
  const int bar = name.find(L'|');
  // Puts back the xref prefix if the repair lost it. In "xr|a*b" the bar is at 2 and the asterisk
  // at 4, so "xr|" is sound and goes in front again.
  if (bar > 0 && bar <= wrong && repaired.find(L'|') < 0) repaired = name.left(bar + 1) + repaired;
  audit.repair(audit.text(name.isEmpty() ? msgNameEmpty : msgNameInvalid), audit.text(msgIsInvalid), repaired,
               [&] { setName(repaired); });
}
