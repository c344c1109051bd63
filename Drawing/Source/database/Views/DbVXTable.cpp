/*
 * Keeps the table that pairs paper space viewports with records, each holding an on/off flag, a
 * viewport id and the id of a previous record. After a DWG file is loaded, each record passes its
 * flag on to its viewport. On saving to a DWG version that no longer has the table, table and
 * records erase themselves. auditRecords checks the records one by one and tells its caller
 * whether it found errors; rebuilding the table is left to that caller.
 */
#include "DbVXTable.h"

#include "Module/ClassTable.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbVXTableImpl.h"
#include "Viewports/DbViewportImpl.h"
#include "Objects/ObjectAudit.h"
#include "Tables/DbSymbolTableRecordImpl.h"

namespace {
// Asked by both the table and its records, so that they disappear in the same saves. DXF is never
// affected, whatever its version.
bool isUnsupportedIn(KvDb::SaveType type, KvDb::DwgVersion version) {
  return type == KvDb::kDwg && version > KvDb::vAC15;
}
} // namespace

// --- table

KV_DB_DEFINE_OBJECT(KvDbVXTable, KvDbSymbolTable);

bool KvDbVXTableImpl::isValidRecordClass(const KvRxClass* cls) const {
  return cls && cls->isDerivedFrom(KvDbVXTableRecord::desc());
}

KvDbObjectId KvDbVXTable::add(KvDbSymbolTableRecord* record) {
  Impl* impl = implOf<Impl>(this);
  impl->checkNew(record);
  assertWriteEnabled(false, false);
  // Only the second record is named here: the table holds one record at that moment. The first and
  // all after the second keep the name they came with. The name is set before the record enters
  // the table.
  if (impl->items().size() == 1) record->setName(L"1");
  return impl->addUnchecked(this, record);
}

void KvDbVXTableImpl::decomposeForSave(KvDbObject* table, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (!isUnsupportedIn(type, version)) return;
  KvDbSymbolTableImpl::decomposeForSave(table, type, version);
  (void)table->erase(); // an overrule may refuse this
}

// In a valid table, every record names an existing viewport, except for at most one free record
// without a viewport. That free record may stay only if some other record has a viewport.
bool KvDbVXTableImpl::auditRecords(KvDbAuditInfo* auditInfo) {
  KvObjectAudit audit(objectId(), auditInfo);
  const auto repair = [&](KvMessage fault, const KvObjectAudit::Steps& steps) {
    audit.repair(audit.text(msgRemoved), audit.text(msgIsInvalid), audit.text(fault), steps);
  };
  const auto erase = [&](KvMessage fault, const KvDbObjectId& record) {
    repair(fault, [&] { kvThrowIfFailed(record.safeOpenObject(KvDb::kForWrite)->erase()); });
  };
  KvDbObjectId leading;
  bool hasViewports = false;
  // Runs over a copy of the ids, because a repair can remove one from the table's own list during
  // the loop.
  for (const KvDbObjectId& id : std::vector(items())) {
    if (id.isErased()) continue;
    const KvDbVXTableRecordPtr record = KvDbVXTableRecord::cast(id.openObject());
    if (record.isNull()) {
      // There is no VX record to erase here, so only the id is taken out of the table.
      repair(msgBadViewportRecordLink, [&] { removeId(static_cast<KvDbSymbolTable*>(audit.object()), id); });
    } else if (const KvDbObjectId viewport = record->viewportEntityId(); !viewport.isNull()) {
      // A viewport id that leads nowhere is a fault, unlike a null id, which marks a free record.
      const bool isGone = viewport.isErased() || kvdbIsMissing(viewport);
      hasViewports |= !isGone;
      if (isGone) erase(msgViewportMissing, id);
    } else if (leading.isNull()) {
      leading = id;
    } else {
      erase(msgSeveralFreeRecords, id);
    }
  }
  // Can only be decided after the loop, as a later record may still have a viewport. Take a free
  // record, one with an erased viewport and another free one: the second and third are faulty in
  // the loop, and the first becomes faulty here because no viewport was found.
  if (!hasViewports && !leading.isNull()) erase(msgNoViewportRecord, leading);
  return audit.numErrors() == 0;
}

// --- record

class KvDbVXTableRecordImpl : public KvDbSymbolTableRecordImpl {
public:
  static constexpr KvUInt16 kOn = 1; // of the record's flags
  // A new record is on, and stays so if a DXF file has no group 290 for it.
  KvDbVXTableRecordImpl() { setOn(true); }
  // Changes the lowest bit alone: flags of 5 become 4 when switched off. The cast is needed
  // because the bit operations yield int.
  void setOn(bool on) { setFlags(static_cast<KvUInt16>(on ? flags() | kOn : flags() & ~kOn)); }
  bool needsName() const override { return false; }
  int verifyName(const KvString&, bool) const override { return -1; }
  void decomposeForSave(KvDbObject* record, KvDb::SaveType type, KvDb::DwgVersion version) override {
    if (isUnsupportedIn(type, version)) (void)record->erase(); // an overrule may refuse this
  }
  // The record, not the viewport, determines whether the viewport is on.
  void composeForLoad(KvDbObject* record, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override {
    KvDbSymbolTableRecordImpl::composeForLoad(record, type, version, auditInfo);
    // Only DWG files pass the flag on. With flags of 0 the viewport gets kOff; a record whose
    // viewport does not open has no effect.
    if (type != KvDb::kDwg) return;
    const KvDbViewportPtr viewport = KvDbViewport::cast(m_viewportId.openObject(KvDb::kForWrite));
    if (!viewport.isNull()) writing<KvDbViewportImpl>(viewport)->set(KvDbViewportImpl::kOff, !(flags() & kOn));
  }

  KvDbSoftPointerId m_viewportId, m_previousId;
};
KV_DB_DEFINE_OBJECT(KvDbVXTableRecord, KvDbSymbolTableRecord);

using VXRecord = KvDbVXTableRecord;

// Uses restoreName in place of the base class method; KvDbVXTable::add names the second record
// this way.
void VXRecord::setName(const KvString& name) { writing<Impl>(this)->restoreName(name); }
KvDbObjectId VXRecord::viewportEntityId() const { return reading<Impl>(this)->m_viewportId; }
void VXRecord::setViewportEntityId(const KvDbObjectId& viewport) {
  const KvDbObjectId own = kvdbCheckedReference(this, viewport, KvDbViewport::desc());
  writing<Impl>(this)->m_viewportId = own;
}
bool VXRecord::isViewportOn() const { return reading<Impl>(this)->flags() & Impl::kOn; }
void VXRecord::setViewportOn(bool on) { writing<Impl>(this)->setOn(on); }
KvDbObjectId VXRecord::prevActiveRecordId() const { return reading<Impl>(this)->m_previousId; }
void VXRecord::setPrevActiveRecordId(const KvDbObjectId& record) {
  const KvDbObjectId own = kvdbCheckedReference(this, record, KvDbVXTableRecord::desc());
  writing<Impl>(this)->m_previousId = own;
}

void VXRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  filer->wrBool(isViewportOn());
  filer->wrSoftPointerId(viewportEntityId());
  // Filed as a hard pointer although the member is a soft one. dwgInFields reads it the same way,
  // so the two have to change together.
  filer->wrHardPointerId(prevActiveRecordId());
}

KvResult VXRecord::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->setOn(filer->rdBool());
  impl->m_viewportId = filer->rdSoftPointerId();
  impl->m_previousId = filer->rdHardPointerId();
  return eOk;
}

void VXRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  filer->wrBool(290, isViewportOn());
  filer->wrObjectId(338, viewportEntityId());
  filer->wrObjectId(348, prevActiveRecordId());
}

KvResult VXRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  // The groups may come in any order, and a missing one leaves its member unchanged.
  while (!filer->atEOF()) {
    switch (const int code = filer->nextItem()) {
    case 290: impl->setOn(filer->rdBool()); break;
    case 338: impl->m_viewportId = filer->rdObjectId(); break;
    case 348: impl->m_previousId = filer->rdObjectId(); break;
    default:
      if (!impl->dxfInNameOrFlags(filer, code)) filer->reportUnknownGroup();
    }
  }
  return eOk;
}
