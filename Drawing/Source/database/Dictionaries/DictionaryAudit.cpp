// The audit of dictionaries and xrecords.
#include "DbDictionaryImpl.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbXrecordImpl.h"
#include "Objects/ObjectAudit.h"
#include "Tables/OwnerListing.h"
#include <unordered_set>

namespace {

void auditMergeStyle(KvObjectAudit& audit, KvDb::DuplicateRecordCloning& style) {
  constexpr int kLast = 5;
  if (style >= 0 && style <= kLast) return;
  if (audit.report(audit.text(msgMergeStyle, int(style)), audit.text(msgMustBeInIntRange, 0, kLast),
                   audit.text(msgSetToInt, int(KvDb::kDrcIgnore))))
    style = KvDb::kDrcIgnore;
}

} // namespace

// Of an object with several names, the first one is kept. An object in several dictionaries stays in that of its owner.
// Entries without an object, which some programs write, are harmless: nobody sees them, and files do not contain them
// any more.
void KvDbDictionaryImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  auditMergeStyle(audit, m_mergeStyle);
  std::unordered_set<KvDbStub*> met;
  for (size_t place = 0; place < m_items.size(); ++place) {
    const KvDbObjectId id = m_items[place].val;
    if (m_items[place].isHole() || !id.isValid()) continue;
    const bool isGone = id.isErased(), isFirst = !isGone && met.insert(id).second;
    if (isFirst && (id->ownerId() == objectId() || id.database() != database())) continue;
    const KvString name = kvDbGetObjectIdName(id);
    if (isFirst && !kvdbMayBeOwnerOf(id, objectId()) && !kvdbIsListedByOwner(id)) {
      audit.repairEntry(audit.text(msgDoesNotBelongHere, name), msgCorrected, [&] { kvdbClaimListed(objectId(), id); });
      continue;
    }
    const KvMessage fault = isGone ? msgEntityOfWrongClass : isFirst ? msgDoesNotBelongHere : msgEntityListedTwice;
    audit.repairEntry(audit.text(fault, name), msgRemoved,
                      [&] { remove(static_cast<KvDbDictionary*>(audit.object()), KvInt64(place)); });
  }
}

void KvDbXrecordImpl::audit(KvObjectAudit& audit) {
  KvDbObjectImpl::audit(audit);
  auditMergeStyle(audit, m_mergeStyle);
  KvResult status = eOk;
  (void)static_cast<const KvDbXrecord*>(audit.object())->rbChain(nullptr, &status);
  if (status == eOk) return;
  const KvString value = status == eBadTypedData ? audit.text(msgBadXrecordData) : KvError(status).description();
  if (audit.reportInvalid(value, msgRemoved)) m_items.clear();
}
