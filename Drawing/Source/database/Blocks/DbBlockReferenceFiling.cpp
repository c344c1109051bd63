// Reading and writing block references.
#include "DbBlockReferenceImpl.h"
#include "DbBlockTable.h"
#include "DbDatabase.h"
#include "DbDxfFiler.h"
#include "DbDxfLoader.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbSymUtl.h"
#include "DwgStream.h"
#include "Files/IdsInFiles.h"
#include "Host/HostReports.h"

// --- repairs

void kvdbReplaceInvalidFactors(KvGeScale3d& scale) {
  // Each factor is tested beside two ones, so the result depends on it alone and good factors
  // survive: (0, 2, 3) becomes (1, 2, 3).
  for (double* factor : {&scale.sx, &scale.sy, &scale.sz})
    if (!isValidScale({*factor, 1, 1})) *factor = 1;
}

// Repairs the scale during reading, whether or not there is an audit. Without one, the host only
// shows a warning.
void KvDbBlockReferenceImpl::fixScale(KvDbAuditInfo* audit) {
  KvGeScale3d& scale = m_placement.scale;
  if (isValidScale(scale)) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  // Must be formatted before the replacement below, or the message would show the repaired
  // factors.
  const KvString found = host.formatMessage(msgScale, scale.sx, scale.sy, scale.sz);
  kvdbReplaceInvalidFactors(scale);
  // A reference that is not in a database is reported as null.
  const KvDbObject* reference = isDBRO() ? getObject() : nullptr;
  if (!audit) return host.warning(kvDbGetObjectName(reference) + L":\n" + found);
  // Found and fixed are counted together because the scale has been replaced by now, unlike in
  // auditPlacement, where the audit decides.
  audit->errorsFound(1);
  audit->errorsFixed(1);
  audit->reportError(reference, found, host.formatMessage(msgScaleMustNotBeZero), L"1.0");
}

// At this point the position is still in the object coordinate system.
void KvDbBlockReferenceImpl::finishReading(const KvDbFiler* filer) {
  fixScale(filer->getAuditInfo());
  normalizeRotation(m_placement.rotation);
  // The normal defines the object coordinate system, so it has to be repaired before the position
  // is converted with it.
  kvdbRepairNormal(m_normal, filer, objectId());
  toWcsPosition();
}

// --- DWG. Files store the position in the object coordinate system. All other filers get it in world coordinates, so
// that it is restored exactly.

namespace {

// Writing and reading both ask this function, so they agree on the layout. Null means three plain
// doubles: for filers that are not files, and for versions up to AC14.
KvDwgStream* packingStreamOf(KvDbDwgFiler* filer) {
  return filer->isFile() && filer->dwgVersion() > KvDb::vAC14 ? dynamic_cast<KvDwgStream*>(filer) : nullptr;
}

// Packs the factors behind two flags: all equal, and x is 1. The scale (1, 1, 1) takes just the
// two flags, (2, 2, 2) adds one double, and (1, 1, 3) writes false, true, and then y and z, each
// with x as its default.
void wrBlockScaleFactors(KvDbDwgFiler* filer, const KvGeScale3d& scale) {
  KvDwgStream* bits = packingStreamOf(filer);
  if (!bits) return filer->wrScale3d(scale);
  const bool areEqual = scale.sy == scale.sx && scale.sz == scale.sx;
  bits->wrBool(areEqual);
  bits->wrBool(scale.sx == 1);
  if (scale.sx != 1) bits->wrRawDouble(scale.sx);
  if (areEqual) return;
  bits->wrDoubleWithDefault(scale.sy, scale.sx);
  bits->wrDoubleWithDefault(scale.sz, scale.sx);
}

// Mirrors wrBlockScaleFactors and must consume the flags and numbers in the same order. With the
// first flag set, y and z are not in the stream and are copied from x.
KvGeScale3d rdBlockScaleFactors(KvDbDwgFiler* filer) {
  KvDwgStream* bits = packingStreamOf(filer);
  if (!bits) return filer->rdScale3d();
  const bool areEqual = bits->rdBool();
  const double x = bits->rdBool() ? 1 : bits->rdRawDouble(true);
  const double y = areEqual ? x : bits->rdDoubleWithDefault(x);
  return {x, y, areEqual ? x : bits->rdDoubleWithDefault(x)};
}

} // namespace

// The order of the fields is the format: dwgInFields reads them back in the same sequence, and the
// flag before the list tells it whether a list follows.
void KvDbBlockReference::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbEntity::dwgOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  filer->wrPoint3d(filer->isFile() ? impl->ocsPosition() : impl->m_placement.position);
  wrBlockScaleFactors(filer, impl->m_placement.scale);
  filer->wrDouble(impl->m_placement.rotation);
  kvdbWriteNormalVector(filer, impl->m_normal);
  filer->wrHardPointerId(impl->m_blockRecordId);
  const bool withList = !filer->isFile() || impl->getAttribsFollow(); // undo must also restore an empty list
  filer->wrBool(withList);
  if (withList) impl->KvEntitySeqEndContainer::dwgOutFields(filer);
}

KvResult KvDbBlockReference::dwgInFields(KvDbDwgFiler* filer) {
  if (const KvResult failed = KvDbEntity::dwgInFields(filer); failed != eOk) return failed;
  Impl* impl = implOf<Impl>(this);
  impl->m_placement.position = filer->rdPoint3d();
  impl->m_placement.scale = rdBlockScaleFactors(filer);
  impl->m_placement.rotation = filer->rdDouble();
  kvdbReadNormalVector(filer, impl->m_normal);
  // Data from other filers is already in world coordinates; converting it again would move the
  // reference.
  if (filer->isFile()) impl->finishReading(filer);
  impl->takeFiledBlockId(filer->rdHardPointerId(), filer);
  if (filer->rdBool()) impl->KvEntitySeqEndContainer::dwgInFields(filer);
  return eOk;
}

// Takes the id that was read and keeps m_bInBlockRefList in step with the list of the block. An
// unchanged id leaves both alone. A copy goes through setBlockRecordId, which updates the lists at
// once; undo and paging only set the flag.
void KvDbBlockReferenceImpl::takeFiledBlockId(const KvDbObjectId& id, const KvDbDwgFiler* filer) {
  if (id == m_blockRecordId) return;
  switch (filer->filerType()) {
  case KvDbFiler::kCopyFiler: return setBlockRecordId(id);
  case KvDbFiler::kUndoFiler:
  case KvDbFiler::kPageFiler: m_bInBlockRefList = isDBRO(); break; // the block's list is restored separately
  // Has to run before the assignment below, while m_blockRecordId still names the block that lists
  // this reference.
  default: removeFromBlockReferences(); // the new block may be incomplete; closing the reference adds it to the list
  }
  m_blockRecordId = id;
}

// --- writing DXF

void KvDbBlockReferenceImpl::dxfOutGroups(KvDbDxfFiler* filer, const KvDbBlockReference* reference) const {
  // A file without the block's name could not be resolved when it is read, so writing one fails
  // here. Other filers get the empty name.
  const KvString name = kvdbNameForFiler(filer, m_blockRecordId);
  if (name.isEmpty() && filer->isFile()) throw KvError_WithId(eEmptyName, objectId(), reference->isA()->name());
  if (getAttribsFollow()) filer->wrInt16(66, 1);
  filer->wrName(2, name);
  // Applications get every group, as for the current annotation scale.
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
  const KvBlockPlacement place = isBag ? placement() : m_placement;
  // DXF groups hold the position in the object coordinate system for bags too, which is why
  // dxfInFields converts in both directions.
  filer->wrPoint3d(10, KvGeMatrix3d::worldToPlane(m_normal) * place.position);
  // Runs through 41, 42 and 43. Both branches below advance it, so a factor that is left out does
  // not shift the others: for (1, 2, 1), the 2 still goes under 42.
  int code = 41;
  for (const double factor : {place.scale.sx, place.scale.sy, place.scale.sz})
    isBag ? filer->wrDouble(code++, factor) : filer->wrDoubleOpt(code++, factor, 1, filer->kAllDigits);
  // Other filers are finished here: rotation and normal are optional, with the defaults 0 and the
  // z axis, and no grid is written.
  if (!isBag) {
    filer->wrAngleOpt(50, place.rotation, 0);
    return filer->wrVector3dOpt(210, m_normal, KvGeVector3d::kZAxis);
  }
  filer->wrAngle(50, place.rotation);
  // A single reference reports one column and one row with spacings of 0; dxfReadData accepts
  // these counts when the bag comes back.
  const KvBlockGrid cells = grid();
  filer->wrInt16(70, static_cast<KvInt16>(cells.columns));
  filer->wrInt16(71, static_cast<KvInt16>(cells.rows));
  filer->wrDouble(44, cells.columnSpacing);
  filer->wrDouble(45, cells.rowSpacing);
  filer->wrVector3d(210, m_normal);
}

void KvDbBlockReference::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields(filer);
  // Takes the name from the static class description, so a derived class writes this same marker,
  // for which dxfInFields looks.
  filer->wrSubclassMarker(desc()->name());
  implOf<Impl>(this)->dxfOutGroups(filer, this);
}

void KvDbBlockReference::dxfOutFields_R12(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOutFields_R12(filer);
  implOf<Impl>(this)->dxfOutGroups(filer, this);
}

void KvDbBlockReference::dxfOut(KvDbDxfFiler* filer) const {
  KvDbEntity::dxfOut(filer);
  // Attributes and the sequence end are separate entities, which must follow after the groups of
  // the reference itself.
  implOf<Impl>(this)->KvEntitySeqEndContainer::dxfOut(filer);
}

// --- reading DXF

namespace {

// Some programs write blanks beside the name.
KvDbObjectId blockNamed(const KvString& name, const KvDbDatabase* database) {
  // The exact name goes first, so a block whose name really has blanks at its ends wins over one
  // without them.
  const KvDbObjectId id = KvDbSymUtil::getBlockId(name, database);
  return id.isNull() ? KvDbSymUtil::getBlockId(KvString(name).trimLeft().trimRight(), database) : id;
}

// Files up to AC1009 may refer to a block before they define it, or never define it.
class BlockNameDxfLoadResolver : public DxfLoadResolver {
public:
  // Keeps an id instead of a pointer, because the reference is closed and may even be erased
  // before the resolver runs.
  BlockNameDxfLoadResolver(const KvDbObjectId& insert, const KvString& name) : m_insertId(insert), m_blockName(name) {}

  void resolve() override {
    if (m_insertId.isErased()) return;
    const KvDbBlockReferencePtr insert = KvDbEntityImpl::openDespiteLock(m_insertId);
    // The lookup is repeated because the block may have been defined after takeBlockName looked
    // for it in vain.
    const KvDbObjectId block = blockNamed(m_blockName, insert->database());
    insert->setBlockTableRecord(block.isNull() ? addMissingBlock(insert) : block);
  }

private:
  // Creates an empty block for a name that is still unknown, and reports this as a repair.
  KvDbObjectId addMissingBlock(const KvDbObject* insert) const {
    KvDbBaseHostAppServices& host = kvdbHostOf(insert->database());
    const KvString missing = host.formatMessage(msgIsMissing, m_blockName), invalid = host.formatMessage(msgIsInvalid);
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    const KvString name = validName();
    // The valid name can differ from the one in the file, so it needs a lookup of its own. It also
    // finds a block already created for an earlier reference, which is then shared without another
    // report.
    if (const KvDbObjectId id = KvDbSymUtil::getBlockId(name, insert->database()); !id.isNull()) return id;
    try {
      block->setName(name);
    } catch (const KvError&) {
      // validName may return a name that setName refuses. Without an audit, the exception goes on
      // to the caller; with one, a name generated from the id of the reference is used, and the
      // change of name is reported in addition to the new block.
      if (!filer->getAuditInfo()) throw;
      block->setName(kvDbGenerateName(m_insertId, &host));
      kvdbReportRepair(filer, insert, missing, invalid, host.formatMessage(msgCorrected));
    }
    const KvDbBlockTablePtr table = insert->database()->getBlockTableId().safeOpenObject(KvDb::kForWrite);
    const KvDbObjectId id = table->add(block);
    kvdbReportRepair(filer, insert, missing, invalid, host.formatMessage(msgCreated));
    return id;
  }

  KvString validName() const { // the name itself if it cannot be repaired
    // An anonymous name keeps only its first two characters, so "*U12" gives "*U" and the old
    // number is dropped.
    if (m_blockName.left(1) == L"*") return m_blockName.left(2);
    // Codes are converted before trimming and repairing, so that both work on the real characters.
    KvString decoded = KvCharMapper::convertCIFcoding(m_blockName), valid;
    const KvResult failed =
        KvDbSymUtil::repairSymbolName(valid, decoded.trimLeft().trimRight(), nullptr, true, L'_', false);
    return failed == eOk ? valid : m_blockName;
  }

  KvDbObjectId m_insertId;
  KvString m_blockName;
};

// Trims and reports a name with blanks at either end, but only during an audit. Otherwise the name
// stays as it is, and blockNamed copes with the blanks.
KvString normalizeR12BlockName(const KvDbBlockReference* insert, const KvString& name, KvDbDxfFiler* filer) {
  if (!filer->getAuditInfo() || (name.left(1) != L" " && name.right(1) != L" ")) return name;
  KvString trimmed = name;
  trimmed.trimLeft().trimRight();
  KvDbBaseHostAppServices& host = kvdbHostOf(filer->database());
  kvdbReportRepair(filer, insert, host.formatMessage(msgBlockMissing, L"\"" + name + L"\""),
                   host.formatMessage(msgNameInvalid), host.formatMessage(msgSetToText, L"\"" + trimmed + L"\""));
  return trimmed;
}

// If the file does not define the block, an empty one is created at the end of the file, since a reference without a
// block could not be saved.
void takeBlockName(KvDbBlockReferenceImpl* impl, const KvString& name, const KvDbDxfFiler* filer) {
  // A reference that is still outside a database is resolved in that of the filer.
  const KvDbDatabase* database = impl->database() ? impl->database() : filer->database();
  if (!database) throw KvError(eNoDatabase);
  const KvDbObjectId id = blockNamed(name, database);
  if (id.isNull() && !name.isEmpty() && filer->filerType() == KvDbFiler::kBagFiler) {
    // Bags are written with the name from this same function, so an unchanged bag can be read back
    // even if the lookup fails.
    if (name == kvdbNameForFiler(filer, impl->getBlockRecordId())) return; // the block has been erased
    throw KvError(eKeyNotFound, name);
  }
  // The id may be null here. When a file is loaded, the resolver below sets the block later; it
  // finds the reference by its object id.
  impl->setBlockRecordId(id);
  if (KvDbDxfLoader* loader = id.isNull() && filer->controller() ? filer->controller()->castToDxfLoader() : nullptr)
    loader->addResolver(KvRxObjectImpl<BlockNameDxfLoadResolver>::createObject(impl->objectId(), name));
}

} // namespace

// Reads one group into the members as it stands. The position stays in the object coordinate
// system and nothing is repaired until finishReading. Unknown groups go to the base class.
KvResult KvDbBlockReferenceImpl::dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) {
  switch (groupCode) {
  case 2: takeBlockName(this, filer->rdString(), filer); break;
  case 10: filer->rdPoint3d(m_placement.position); break;
  case 41: m_placement.scale.sx = filer->rdDouble(); break;
  case 42: m_placement.scale.sy = filer->rdDouble(); break;
  case 43: m_placement.scale.sz = filer->rdDouble(); break;
  case 50: m_placement.rotation = filer->rdAngle(); break;
  case 210: filer->rdVector3d(m_normal); break;
  // the entities that follow show whether there are attributes
  case 66: KV_ASSERT_ONCE(!(filer->rdInt16() & ~1)); break;
  // Spacings have no meaning for a single cell.
  case 44:
  case 45: break;
  case 70:
  case 71: // many programs write a grid of one cell for a single reference
    // In a bag, a count above 1 is an error, since this class cannot store a grid. In files the
    // count is ignored.
    if (filer->filerType() == KvDbFiler::kBagFiler && filer->rdInt16() > 1) throw KvError(eNotImplemented);
    break;
  default: return KvDbEntityImpl::dxfReadData(filer, groupCode, graphics);
  }
  return eOk;
}

KvResult KvDbBlockReference::dxfInFields(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  if (const KvResult failed = KvDbEntity::dxfInFields(filer); failed != eOk) return failed;
  // Some programs write all groups of a multiple insert after its own subclass marker.
  if (!filer->atSubclassData(desc()->name()) && !filer->atSubclassData(L"AcDbMInsertBlock")) return eOk;
  // A bag describes the placement at the current annotation scale, but dxfReadData writes to
  // m_placement, which belongs to the default scale. The member is therefore borrowed: it takes
  // the current placement, receives the groups, and gets its old value back below, while
  // setPlacement stores the result.
  const KvBlockPlacement before = impl->m_placement;
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
  if (isBag) impl->m_placement = impl->placement();
  // Group 10 and finishReading both use the object coordinate system. If the group is missing and
  // the normal stays the same, the conversion back restores the old position.
  impl->m_placement.position = impl->ocsPosition();
  // Writing may leave out a factor of 1, so a missing group must mean 1 and not the former factor.
  impl->m_placement.scale = KvGeScale3d::kIdentity;
  while (!filer->atEOF()) (void)impl->dxfReadData(filer, filer->nextItem(), nullptr);
  impl->finishReading(filer);
  if (isBag) impl->setPlacement(std::exchange(impl->m_placement, before));
  return eOk;
}

// This format has no subclass markers, so one loop reads the common groups and those of the
// reference, up to the end of the object or its extended data.
KvResult KvDbBlockReference::dxfInFields_R12(KvDbDxfFiler* filer) {
  Impl* impl = writing<Impl>(this);
  // The reference stays bound to the member, so after the loop it shows what group 10 has stored.
  KvGePoint3d& position = impl->m_placement.position = impl->ocsPosition();
  double elevation = 0; // the oldest files store it instead of z
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    switch (const int code = filer->nextItem()) {
    case 2: takeBlockName(impl, normalizeR12BlockName(this, filer->rdString(), filer), filer); break;
    case 38: elevation = filer->rdDouble(); break;
    default: (void)impl->dxfReadData(filer, code, nullptr);
    }
  }
  // Must precede finishReading, since the elevation is measured along the normal. With group 38 at
  // 5 and a z of 0, z becomes 5; a z other than 0 takes precedence.
  if (position.z == 0) position.z = elevation;
  if (impl->m_normal.isZeroLength()) impl->m_normal = KvGeVector3d::kZAxis; // as if the group were missing
  impl->finishReading(filer);
  return eOk;
}

KvResult KvDbBlockReference::dxfIn(KvDbDxfFiler* filer) {
  const KvResult result = KvDbEntity::dxfIn(filer);
  // Attributes follow as entities of their own only in files, and are read only if the reference
  // itself was.
  if (result == eOk && filer->isFile()) implOf<Impl>(this)->KvEntitySeqEndContainer::dxfIn(filer, L"ATTRIB");
  return result;
}
