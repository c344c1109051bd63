// Checks whether the records of symbol tables depend on an xref, and on which.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbDrawingXrefs.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbSymUtl.h"
#include "Objects/ObjectAudit.h"
#include "Tables/DbSymbolTableRecordImpl.h"

namespace {

// An empty name leads to a null id and a null result, as does a block that is neither attached nor
// overlaid.
KvDbBlockTableRecordPtr xrefNamed(const KvString& name, const KvDbDatabase* database) {
  const KvDbObjectId id = name.isEmpty() ? KvDbObjectId() : KvDbSymUtil::getBlockId(name, database);
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
  return !block.isNull() && (block->isFromExternalReference() || block->isFromOverlayReference()) ? block : nullptr;
}

} // namespace

void KvDbSymbolTableRecordImpl::verifyXrefDependence(KvObjectAudit& audit) {
  // For "SITE|WALLS", bar is 4 and the prefix is "SITE". Without a bar it is -1. For "|WALLS" it
  // is 0, the prefix stays empty, and neither rename at the end applies.
  const int bar = m_Name.find(L'|');
  const KvString prefix = bar > 0 ? m_Name.left(bar) : KvString();
  if (!isDependentOnXref() && m_xrefBlockId.isNull() && prefix.isEmpty()) return;

  const KvDbBlockTableRecordPtr named = xrefNamed(prefix, database());
  // Uses named without a check, so both calls stand in branches where it is not null.
  const auto depend = [&] {
    m_xrefBlockId = named->objectId();
    setDependentOnXref(true);
    setXrefResolved(named->isResolved());
    KvDbDrawingXrefs::of(database()).areUserMarksValid = false;
  };
  const auto isXref = [](const KvDbBlockTableRecordPtr& block) {
    return !block.isNull() && (block->isFromExternalReference() || block->isFromOverlayReference());
  };
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(m_xrefBlockId.openObject());
  // Without this return, such a block would look like one that is no xref, and the record would
  // lose its dependence below.
  if (block.isNull() && kvdbRefersTo(m_xrefBlockId, KvDbBlockTableRecord::desc())) return; // it refuses to be opened

  // Holds the state that the record ought to have, even if the audit declines a repair, so that
  // the name check at the end judges by it.
  bool isDependent = isDependentOnXref();
  if (isDependent && !isXref(block)) {
    if (isXref(named) && named->isFromExternalReference()) {
      if (audit.reportInvalid(audit.text(msgXrefBlockOfPrefix, prefix), msgCreated)) depend();
    } else {
      isDependent = false;
      if (audit.reportInvalid(audit.text(msgBlockIsNoXref, kvDbGetObjectIdName(m_xrefBlockId)), msgMadeIndependent))
        setDependence(KvDbObjectId());
    }
  } else if (!isDependent && !named.isNull()) {
    isDependent = true;
    if (audit.reportInvalid(audit.text(msgXrefBlockOfName, kvDbGetObjectName(named)), msgSetToYes)) depend();
  } else if (!isDependent && !m_xrefBlockId.isNull() &&
             audit.reportInvalid(audit.text(msgWrongXrefBlock, kvDbGetObjectIdName(m_xrefBlockId)), msgSetToNull)) {
    m_xrefBlockId.setNull();
  }

  const auto rename = [&](const KvString& value, const KvString& name) {
    audit.repair(value, audit.text(msgIsInvalid), name, [&] { setName(name); });
  };
  // A record that is still dependent and has no bar in its name belongs to a block that passed
  // isXref, because an empty prefix leaves named null. "WALLS" of the block "SITE" becomes
  // "SITE|WALLS".
  if (!isDependent && bar > 0)
    rename(audit.text(msgNameHasXrefPrefix), kvDbGenerateName(objectId(), database()->appServices()));
  else if (isDependent && bar < 0 && !block.isNull() && !m_Name.isEmpty())
    rename(audit.text(msgNameLacksPrefix, m_Name), block->getName() + L"|" + m_Name);
}
