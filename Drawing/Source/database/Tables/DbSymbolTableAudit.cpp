// The audit of a symbol table: its list of records, and their names.
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "DbSymbolTableImpl.h"
#include "DbSymbolTableRecordImpl.h"
#include "Objects/ObjectAudit.h"
#include "OwnerListing.h"
#include <set>
#include <unordered_set>

// The list is repaired before the names are compared, so that a record listed twice is not taken
// for two records with one name.
void KvDbSymbolTableImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  auditItems(audit);
  if (needNameUnicity(nullptr)) auditUniqueNames(audit);
}

void KvDbSymbolTableImpl::auditItems(KvObjectAudit& audit) {
  std::unordered_set<KvDbStub*> met;
  for (const KvDbObjectId id : leadingRecords()) auditOwner(audit, id);
  for (size_t i = 0; i < m_items.size(); ++i) {
    KvDbObjectId id = m_items[i];
    if (id.isErased()) continue;
    const KvString name = kvDbGetObjectIdName(id);
    // The id is entered before it is redirected, so the test for duplicates concerns the items
    // themselves, not the records of xrefs they lead to.
    const bool isFirst = met.insert(id).second;
    id.convertToRedirectedId(); // the record of an xref may belong to the xref's drawing
    const bool isOfWrongClass = !id.isErased() && !isValidRecordClass(id.objectClass());
    if (!isFirst || isOfWrongClass) {
      const KvMessage fault = isFirst ? msgEntityOfWrongClass : msgEntityListedTwice;
      // For the items A, B, A, the third is reported and set to null. It is not taken out of the
      // list, so the loop index and the positions of other records stay valid.
      if (audit.reportInvalid(audit.text(fault, name), msgRemoved)) clearItem(i);
    } else if (id == m_items[i]) {
      auditOwner(audit, id);
    }
  }
}

// Repairs the owner of a listed record. Records of other drawings keep theirs, and a table that is
// not part of the drawing itself claims nothing.
void KvDbSymbolTableImpl::auditOwner(KvObjectAudit& audit, const KvDbObjectId& record) {
  if (record.isErased() || record->ownerId() == objectId() || record.database() != database()) return;
  if (!isValidRecordClass(record.objectClass()) || !isOfDrawing()) return;
  audit.repairEntry(audit.text(msgDoesNotBelongHere, kvDbGetObjectIdName(record)), msgCorrected,
                    [&] { kvdbClaimListed(objectId(), record); });
}

// The record that was added first keeps the name.
void KvDbSymbolTableImpl::auditUniqueNames(KvObjectAudit& audit) const {
  std::set<KvString, KvString::lessnocase> met;
  // Walks through a copy, since renaming notifies others, and a change of m_items would invalidate
  // the iterators.
  for (const KvDbObjectId& id : std::vector(m_items)) {
    if (id.isErased() || id.database() != database()) continue;
    const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(id.openObject());
    if (record.isNull() || !needNameUnicity(record)) continue;
    const KvString name = record->getName();
    // Names that begin with an asterisk may occur repeatedly. Others are compared without case:
    // after "Wall", a record "WALL" is renamed.
    if (name.isEmpty() || name[0] == L'*' || met.insert(name).second) continue;
    KvObjectAudit recordAudit(id, audit.info());
    // Generated before the report, because the message shows the new name as well.
    const KvString unique = kvDbGenerateName(id, database()->appServices());
    recordAudit.repair(audit.text(msgNameInUse, name), audit.text(msgIsInvalid), unique,
                       [&] { implOf<KvDbSymbolTableRecordImpl>(record)->setName(unique); });
  }
}
