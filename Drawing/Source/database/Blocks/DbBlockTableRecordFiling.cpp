// Reading and writing blocks. In DXF files the flags, base point, path and comments are stored with the begin marker.
#include "DbBlockTableImpl.h"
#include "DbBlockTableRecordImpl.h"
#include "DbDeepCloneFiler.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbLayout.h"
#include "DbObjectName.h"
#include "Host/HostReports.h"
#include "Files/IdsInFiles.h"
#include <algorithm>
#include <utility>

using Impl = KvDbBlockTableRecordImpl;

// --- binary

class KvBlockDwgFields {
public:
  // Type and version are read once and decide which fields are filed. The object keeps references
  // to the block and the filer, so it must not outlive the call that creates it.
  KvBlockDwgFields(const KvDbBlockTableRecord* block, KvDbDwgFiler* filer)
      : m_impl(*implOf<Impl>(block)), m_filer(*filer), m_type(filer->filerType()), m_version(filer->dwgVersion()) {}
  void write() const;
  void read();
  void repairFromFile(const KvDbBlockTableRecord* block);

private:
  // The flags are filed in this order, by write and by read. Changing the order or adding an entry
  // changes the format.
  static constexpr KvUInt8 kFlags[] = {Impl::kAnonymous, Impl::kHasAttributeDefinitions, Impl::kFromXref,
                                       Impl::kFromOverlay};
  // Each code except kEnd is followed by an id. The list has no count, so kEnd is what stops the
  // reader.
  enum Entry : KvUInt8 { kEnd = 0, kReference = 1, kNestedXref = 2 };
  bool isOneOf(std::initializer_list<KvDbFiler::FilerType> types) const {
    return std::find(types.begin(), types.end(), m_type) != types.end();
  }
  // In files this name is stored with the begin marker, and clones get a new number.
  bool hasIndexedName() const {
    return !isOneOf(
        {KvDbFiler::kFileFiler, KvDbFiler::kXlateFiler, KvDbFiler::kDeepCloneFiler, KvDbFiler::kWblockCloneFiler});
  }
  // With these filers the same object reads the list back, and undo finds references by their position.
  bool keepsAllUsers() const { return isOneOf({KvDbFiler::kUndoFiler, KvDbFiler::kPageFiler, KvDbFiler::kXlateFiler}); }
  // While the drawing of an xref is missing, its block contains a text that says so. It is never saved.
  bool hasEntities() const { return !m_impl.isXref() || m_type == KvDbFiler::kPageFiler; }
  void writeEntities() const;
  void writeXref() const;
  void readXref();
  void writeUsers() const;
  void readUsers();
  void readName();
  void readMarker(KvDbHardOwnershipId& id);

  Impl& m_impl;
  KvDbDwgFiler& m_filer;
  KvDbFiler::FilerType m_type;
  KvDb::DwgVersion m_version;
};

// The fields, their order and the tests for type and version must match read exactly, since a
// field too many or too few shifts all that follow. Versions up to vAC14 end with the path, those
// up to vAC18 with the preview icon.
void KvBlockDwgFields::write() const {
  if (hasIndexedName()) m_filer.wrString(m_impl.getName());
  for (const KvUInt8 flag : kFlags) m_filer.wrBool(m_impl.hasFlag(flag));
  if (m_version > KvDb::vAC14) m_filer.wrBool(m_impl.hasState(Impl::kXrefUnloaded));
  m_filer.wrHardOwnershipId(m_impl.m_BlockBeginId);
  // The choice between the two forms is made again when reading, with the same test.
  hasEntities() ? writeEntities() : writeXref();
  m_filer.wrHardOwnershipId(m_impl.m_BlockEndId);
  m_filer.wrPoint3d(m_impl.m_origin);
  m_filer.wrString(m_impl.m_path);
  if (m_version <= KvDb::vAC14) return;
  writeUsers();
  m_filer.wrHardPointerId(m_impl.m_layoutId);
  m_filer.wrString(m_impl.m_comments);
  kvdbDwgOutBytes(&m_filer, m_impl.m_previewIcon);
  if (m_version <= KvDb::vAC18) return;
  m_filer.wrInt16(static_cast<KvInt16>(m_impl.m_insertUnits));
  m_filer.wrBool(m_impl.m_isExplodable);
  m_filer.wrInt8(static_cast<KvInt8>(m_impl.m_blockScaling));
  // Only paging stores the complete state, because the same object continues with it. Other filers
  // get just the unloaded mark, further up.
  if (m_type != KvDbFiler::kPageFiler) return;
  m_filer.wrInt16(static_cast<KvInt16>(m_impl.m_state));
  m_filer.wrBool(m_impl.m_areReferencesSorted);
}

void KvBlockDwgFields::read() {
  readName();
  // The flags have to be set before the entities are reached, because hasEntities asks whether the
  // block just read is an xref.
  for (const KvUInt8 flag : kFlags) m_impl.setFlag(flag, m_filer.rdBool());
  if (m_version > KvDb::vAC14) m_impl.setState(Impl::kXrefUnloaded, m_filer.rdBool());
  readMarker(m_impl.m_BlockBeginId);
  // The call names the container explicitly, so that only the entity list is read here and not the
  // fields of the whole block.
  hasEntities() ? m_impl.KvEntityContainer::dwgInFields(&m_filer) : readXref();
  readMarker(m_impl.m_BlockEndId);
  m_impl.m_origin = m_filer.rdPoint3d();
  m_impl.m_path = m_filer.rdString();
  if (m_version <= KvDb::vAC14) return;
  readUsers();
  m_impl.m_layoutId = m_filer.rdHardPointerId();
  m_impl.m_comments = m_filer.rdString();
  m_impl.m_previewIcon = kvdbDwgInBytes(&m_filer);
  if (m_version <= KvDb::vAC18) return;
  m_impl.m_insertUnits = static_cast<KvDb::UnitsValue>(m_filer.rdInt16());
  m_impl.m_isExplodable = m_filer.rdBool();
  m_impl.m_blockScaling = static_cast<KvDbBlockTableRecord::BlockScaling>(m_filer.rdInt8());
  // These two values replace what was set on the way: the whole state, and the sorted mark that
  // readUsers has reset. They therefore have to be read last.
  if (m_type != KvDbFiler::kPageFiler) return;
  m_impl.m_state = static_cast<KvUInt16>(m_filer.rdInt16());
  m_impl.m_areReferencesSorted = m_filer.rdBool();
}

// The base class has already read the base name.
void KvBlockDwgFields::readName() {
  // A filed name with its number is taken as it is. Otherwise the name is rebuilt from the base
  // name, except for the translation filer, which leaves the name alone.
  if (hasIndexedName())
    m_impl.restoreName(m_filer.rdString());
  else if (m_type != KvDbFiler::kXlateFiler)
    m_impl.restoreName(m_impl.m_baseName);
  // The rest is for files only. What was known about an xref or a pending number in an earlier
  // state does not hold for a block that has just been read.
  if (m_type != KvDbFiler::kFileFiler) return;
  m_impl.setXrefResolved(false);
  m_impl.setState(Impl::kXrefLoadFailed | Impl::kNeedsNumber, false);
}

// A copy keeps its own markers, and undo keeps markers that were created after the image was written.
void KvBlockDwgFields::readMarker(KvDbHardOwnershipId& id) {
  // The id is read in every case, even if it is not used, since the next field follows it. Undo
  // with a filed null keeps the present marker, undo with a filed id takes that id, and a copy
  // ignores both.
  const KvDbObjectId filed = m_filer.rdHardOwnershipId();
  if (m_type != KvDbFiler::kCopyFiler && (m_type != KvDbFiler::kUndoFiler || !filed.isNull())) id = filed;
}

// wblock and insert decide which entities of a space are copied to another database.
void KvBlockDwgFields::writeEntities() const {
  // For the block of a layout the zero takes the place of the container's output, unless this
  // filer clones into another drawing.
  if (m_type == KvDbFiler::kWblockCloneFiler && !m_impl.m_layoutId.isNull() &&
      !kvdbIsWblockFilerFor(&m_filer, KvDb::kDcIntoOtherDrawing))
    return m_filer.wrInt32(0);
  m_impl.KvEntityContainer::dwgOutFields(&m_filer);
}

// An xref has no entities of its own.
void KvBlockDwgFields::writeXref() const {
  // A copy shares the drawing of a resolved xref by its address, and null stands for one that is
  // not resolved. The state follows; readXref reads both in this order.
  if (m_type == KvDbFiler::kCopyFiler)
    m_filer.wrAddress(m_impl.isXrefResolved() ? m_impl.m_pXrefDatabase.get() : nullptr);
  if (m_type == KvDbFiler::kCopyFiler) m_filer.wrInt16(static_cast<KvInt16>(m_impl.m_state));
  // These two filers look for the objects that are in use, so they get the entities of the
  // attached drawing's model space.
  if (isOneOf({KvDbFiler::kIdFiler, KvDbFiler::kPurgeFiler}) && !m_impl.m_pXrefDatabase.isNull())
    implOf<Impl>(KvDbBlockTableRecordPtr(m_impl.m_pXrefDatabase->getModelSpaceId().safeOpenObject()))
        ->KvEntityContainer::dwgOutFields(&m_filer);
}

void KvBlockDwgFields::readXref() {
  if (m_type == KvDbFiler::kCopyFiler) {
    // Assigning the address to the smart pointer makes the copy hold the same drawing as the
    // source.
    m_impl.m_pXrefDatabase = static_cast<KvDbDatabase*>(m_filer.rdAddress());
  } else if (m_type == KvDbFiler::kUndoFiler) {
    // Undo can reach a point at which the drawing is gone, so the xref stays resolved only while
    // there is still a drawing attached.
    m_impl.setXrefResolved(m_impl.isXrefResolved() && !m_impl.m_pXrefDatabase.isNull());
  } else {
    m_impl.setXrefResolved(false);
    m_impl.setState(Impl::kXrefLoadFailed, false);
  }
  // xrefStatus tells unresolved from unreferenced xrefs by this mark, so reading a file starts
  // without it.
  if (m_type == KvDbFiler::kFileFiler) m_impl.setReferenced(false);
  if (m_type == KvDbFiler::kCopyFiler)
    m_impl.m_state = static_cast<KvUInt16>(m_filer.rdInt16());
  else if (m_type != KvDbFiler::kUndoFiler) // undo has its own records for the list
    m_impl.clearEntityList();
}

void KvBlockDwgFields::writeUsers() const {
  const bool keepsAll = keepsAllUsers();
  // The result tells the caller whether the id was written. The loop for nested xrefs needs it, so
  // that the filer does not learn of references that were left out.
  const auto write = [&](Entry entry, const KvDbObjectId& id) {
    // Erased ids are dropped unless the filer needs the list with all positions unchanged.
    if (!keepsAll && id.isErased()) return false;
    if (m_type == KvDbFiler::kFileFiler && (id.originalDatabase() != m_impl.database() || !kvdbIsInFile(id)))
      return false; // it belongs to a loaded xref or to a block that is left out
    m_filer.wrUInt8(entry);
    m_filer.wrSoftPointerId(id);
    return true;
  };
  if (!isOneOf({KvDbFiler::kDeepCloneFiler, KvDbFiler::kWblockCloneFiler})) // the copies of references add themselves
    for (const KvDbObjectId& id : std::as_const(m_impl.m_references)) write(kReference, id);
  // as_const selects the const access to the array, which m_impl alone would not give, as it is a
  // reference to a non-const object even in a const method.
  for (const KvDbObjectId& id : std::as_const(m_impl.m_nestedXrefIds))
    if (write(kNestedXref, id) && !keepsAll) // clones include the nested xrefs
      m_filer.addReference(id, m_type == KvDbFiler::kPurgeFiler ? KvDb::kSoftPointerRef : KvDb::kHardPointerRef);
  // The end mark is written even if both lists are empty, since readUsers reads until it finds
  // one.
  m_filer.wrUInt8(kEnd);
}

// When a file is read, references add themselves, unless they are not loaded yet. A copy has its own references.
void KvBlockDwgFields::readUsers() {
  const bool keepsAll = keepsAllUsers();
  const bool isCopy = m_type == KvDbFiler::kCopyFiler;
  // For files this is true only if the drawing is partially opened; without a controller it is
  // false. In a normal load every reference id is therefore read and dropped, while the nested
  // xrefs are kept.
  const bool takesLiving =
      m_filer.isFile() ? m_filer.controller() && m_filer.controller()->isPartiallyOpened() : !isCopy;
  // The references of a copy's target point to the target, so they stay. The nested xrefs come
  // with the contents and are replaced in every case.
  if (!isCopy) m_impl.m_references.clear();
  m_impl.m_nestedXrefIds.clear();
  // The ids are appended below in the order of the file, which need not be sorted.
  m_impl.m_areReferencesSorted = false;
  for (KvUInt8 entry; (entry = m_filer.rdUInt8()) != kEnd;) {
    // An unknown code is skipped without reading an id.
    if (entry != kReference && entry != kNestedXref) continue;
    // The id is read before it is decided whether to keep it, so that the filer stands at the next
    // code.
    const KvDbObjectId id = m_filer.rdSoftPointerId();
    if (entry == kNestedXref)
      m_impl.m_nestedXrefIds.append(id);
    else if (keepsAll || (takesLiving && !id.isErased()))
      m_impl.insertReference(m_impl.m_references.size(), id);
  }
}

void KvBlockDwgFields::repairFromFile(const KvDbBlockTableRecord* block) {
  const KvString name = m_impl.m_baseName;
  // A base name like *U12 still contains its number: it has a star, more than two characters and a
  // digit at the end, so it is taken apart in the same way as a name from DXF. *U is too short for
  // this. The names of the spaces begin with a star too but are not anonymous, so they lose the
  // flag.
  if (isStarName(name) && name.getLength() > 2 && name.right(1).findOneOf(L"0123456789") == 0)
    m_impl.setNameFromDXF(name, m_version);
  else if (KvDbBlockTableImpl::spaceNamed(name) != KvDbBlockTableImpl::kNoSpace)
    m_impl.setFlag(Impl::kAnonymous, false);

  // With several loading threads the marker may be in the hands of another thread. It is claimed
  // later then, in endMTLoading.
  if (m_filer.controller() && m_impl.isDBRO() && !m_filer.controller()->isMTMode())
    m_impl.claimBlockBegin(block, m_filer.getAuditInfo());
}

// Makes sure that the begin marker is loaded and owned by this block. A marker with another owner
// is reported and then given to this block.
void KvDbBlockTableRecordImpl::claimBlockBegin(const KvDbBlockTableRecord* block, KvDbAuditInfo* audit) {
  // This is a copy, because the member may be set to null below while the id is still in use.
  const KvDbObjectId begin = m_BlockBeginId;
  // A marker that is being loaded at this moment must not be opened again from here.
  if (begin.isNull() || begin->flags(kObjectLoading)) return;
  try {
    // Reading it sets the number of an anonymous block.
    if (begin.objectLeftOnDisk()) begin.openObject(KvDb::kForRead, true);
  } catch (const KvError&) {
    // An audit has to learn of the error, so it is passed on. In a normal load the id is dropped,
    // and the block gets a new marker when it needs one.
    if (audit) throw;
    return m_BlockBeginId.setNull();
  }
  if (!begin.isValid() || begin->ownerId() == objectId()) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  kvdbReportRepair(audit, block, host.formatMessage(msgBlockBeginOwner, kvDbGetObjectIdName(begin->ownerId())),
                   host.formatMessage(msgIsInvalid), host.formatMessage(msgCorrected));
  begin->setOwnerId(objectId());
}

void KvDbBlockTableRecordImpl::correctOwner(const KvDbBlockTableRecord* block, const KvDbObjectId& owner,
                                            KvDbAuditInfo* audit) {
  // The given owner wins over the one in the file. If both agree, nothing is reported or changed.
  if (ownerId() == owner) return;
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  kvdbReportRepair(audit, block, host.formatMessage(msgOwnerIs, kvDbGetObjectIdName(ownerId())),
                   host.formatMessage(msgIsInvalid), host.formatMessage(msgCorrected));
  setOwnerId(owner);
}

void KvDbBlockTableRecordImpl::endMTLoading(KvDbObject* block, KvDb::SaveType, KvDb::DwgVersion) {
  // No audit is passed, so a marker that cannot be read is dropped and does not end the loading
  // with an exception.
  claimBlockBegin(KvDbBlockTableRecordPtr(block), nullptr);
}

void KvDbBlockTableRecord::dwgOutFields(KvDbDwgFiler* filer) const {
  KvDbSymbolTableRecord::dwgOutFields(filer);
  KvBlockDwgFields(this, filer).write();
}

KvResult KvDbBlockTableRecord::dwgInFields(KvDbDwgFiler* filer) {
  // This has to be read before the base class reads its fields, since that can replace the owner
  // by the one in the file.
  const KvDbObjectId owner = ownerId(); // the block table, if it has claimed the block
  if (const KvResult failed = KvDbSymbolTableRecord::dwgInFields(filer); failed != eOk) return failed;
  // A null owner means that no table has claimed the block yet, and the owner from the file is
  // kept.
  if (filer->isFile() && !owner.isNull()) implOf<Impl>(this)->correctOwner(this, owner, filer->getAuditInfo());
  KvBlockDwgFields fields(this, filer);
  fields.read();
  // The repair looks at the base name, the flags and the marker, so all fields must have been
  // read. Undo, copies and clones do not need it.
  if (filer->isFile()) fields.repairFromFile(this);
  return eOk;
}

void KvDbBlockTableRecordImpl::loadAc15Content(KvDbDwgFiler* filer) {
  // Only the first entity is passed on, and only while the list is not fully loaded.
  if (!isFullyLoaded()) filer->addReference(firstAc15SubEntId(), KvDb::kSoftOwnershipRef);
}

// --- DXF

void KvDbBlockTableRecord::dxfOutFields(KvDbDxfFiler* filer) const {
  KvDbSymbolTableRecord::dxfOutFields(filer);
  const Impl* impl = implOf<Impl>(this);
  // For these versions nothing is written beyond the fields of the base class.
  if (filer->dwgVersion() <= KvDb::vAC14) return;
  if (filer->filerType() == KvDbFiler::kBagFiler) filer->wrObjectId(360, impl->m_BlockBeginId);
  filer->wrObjectId(340, impl->m_layoutId);
  if (hasPreviewIcon()) filer->wrBinaryChunk(310, impl->m_previewIcon);
  // The group is left out if both lists are empty, so the braces do not appear around nothing.
  if (!impl->m_references.isEmpty() || !impl->m_nestedXrefIds.isEmpty()) {
    filer->wrString(102, L"{BLKREFS");
    // Only files filter the references, because an id that is not in the file would lead nowhere.
    // Other DXF filers get the whole list.
    for (const KvDbObjectId& id : impl->m_references)
      if (!filer->isFile() || kvdbIsInFile(id)) filer->wrObjectId(331, id);
    for (const KvDbObjectId& id : impl->m_nestedXrefIds) filer->wrObjectId(332, id);
    filer->wrString(102, L"}");
  }
  if (filer->dwgVersion() <= KvDb::vAC18) return;
  filer->wrInt16(70, static_cast<KvInt16>(impl->m_insertUnits));
  filer->wrUInt8(280, impl->m_isExplodable ? 1 : 0);
  filer->wrUInt8(281, impl->m_blockScaling);
}

// A list of values may come from the block of another layout.
static bool isLayoutFor(const KvDbObjectId& id, const KvDbObjectId& block) {
  // The layout has to point back to this block. An id that is null or leads to another class gives
  // false.
  const KvDbLayoutPtr layout = KvDbLayout::cast(id.openObject());
  return !layout.isNull() && layout->getBlockTableRecordId() == block;
}

KvResult KvDbBlockTableRecord::dxfInFields(KvDbDxfFiler* filer) {
  if (const KvResult failed = KvDbSymbolTableRecord::dxfInFields(filer); failed != eOk) return failed;
  // Data without this subclass are accepted, and the fields keep their values.
  if (!filer->enterSubclass(desc()->name())) return eOk;
  Impl* impl = implOf<Impl>(this);
  // The icon arrives in several chunks that are appended one by one, so the old one has to be
  // removed first.
  impl->m_previewIcon.clear();
  // A list of values that does not come from a file leaves both lists as they are.
  if (filer->isFile()) {
    impl->m_nestedXrefIds.clear();
    impl->m_references.clear(); // references add themselves
  }
  while (!filer->atEOF()) {
    switch (filer->nextItem()) {
    case 2:
      // The name is read in either case. Outside files takeListedName decides about it; in a file
      // a name that equals the present one changes nothing, and a different one becomes base name
      // and name.
      if (const KvString name = filer->rdName(); !filer->isFile())
        impl->takeListedName(name);
      else if (name != getName())
        impl->restoreName(impl->m_baseName = name);
      break;
    case 70: impl->m_insertUnits = static_cast<KvDb::UnitsValue>(filer->rdInt16()); break;
    case 280: impl->m_isExplodable = filer->rdUInt8() != 0; break;
    case 281: impl->m_blockScaling = static_cast<BlockScaling>(filer->rdUInt8()); break;
    case 340:
      // If the values of a block with a layout are applied to block B, that layout points to the
      // other block and not to B, so B keeps its own layout id. Files are taken at their word.
      if (const KvDbObjectId layout = filer->rdObjectId(); filer->isFile() || isLayoutFor(layout, objectId()))
        impl->m_layoutId = layout;
      break;
    case 310: {
      KvBinaryData chunk;
      filer->rdBinaryChunk(chunk);
      // Each chunk goes to the end, so the icon depends on the order of the groups.
      impl->m_previewIcon.append(chunk);
      break;
    }
    case 102:
      // Of any other group only this opening string is consumed here; its contents come back
      // through the switch.
      if (filer->rdString() != L"{BLKREFS") break;
      // The ids are read before the test for a file, so the group is consumed in either case and
      // its contents do not reach the switch. Only the nested xrefs with code 332 are asked for,
      // as references add themselves.
      if (const KvDbObjectIdArray nested = kvdbDxfInBracedIds(filer, 332); filer->isFile())
        impl->m_nestedXrefIds.append(nested);
      break;
    // The case is listed so that the group is not reported as unknown. The marker is not taken
    // over, because it belongs to the block from which the values come.
    case 360: break; // the begin marker, which only bag filers write
    default: filer->reportUnknownGroup();
    }
  }
  return eOk;
}
