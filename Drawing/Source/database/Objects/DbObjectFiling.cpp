// Reading and writing what all objects have: owner, reactors and extension dictionary.
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbObjectImpl.h"
#include "DbRoot/KvErrorWithId.h"
#include "Files/IdsInFiles.h"
#include "Filers/IdFiler.h"
#include "KvMessages.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "ObjectContainer.h"
#include "ReferenceCheck.h"
#include "ResBuf.h"
#include "Tables/OwnerListing.h"
#include "Undo/AllOrNothing.h"
#include <algorithm>
#include <iterator>
#include <optional>

namespace {

enum UndoImageFlags : KvUInt8 { kImageErased = 1, kImageUndoAppend = 2 };

// For an object that has two owners and has been written already.
void reportOwnedTwice(const KvDbObject* object) {
  KV_ASSERT_TEXT_ONCE(false, "Skip dxfOut() for multiply owned object.");
  const KvString name = kvDbGetObjectIdName(object->objectId());
  KvDbHostAppServices* host = object->database()->appServices();
  const KvString text =
      host ? host->formatMessage(msgOwnedTwice, name) : kvrxSystemServices()->formatMessage(msgOwnedTwice, name);
  if (host) host->warning(text);
  KvTrace(L"\n%ls\n", text.c_str());
}

// A file must not refer to objects that it does not contain.
KvDbObjectIdArray reactorsFor(const KvDbFiler* filer, const KvDbObjectIdArray& reactors) {
  if (!filer->isFile() || std::all_of(reactors.begin(), reactors.end(), kvdbIsInFile)) return reactors;
  KvDbObjectIdArray kept;
  std::copy_if(reactors.begin(), reactors.end(), std::back_inserter(kept), kvdbIsInFile);
  return kept;
}

} // namespace

KvDb::DwgVersion KvDbObject::getObjectSaveVersion(const KvDbFiler* filer, KvDb::MaintReleaseVer* release) const {
  const KvDb::DwgVersion oldest = m_pImpl->isHasSaveVersionOverride() ? isA()->getClassVersion() : KvDb::vAC12;
  return filer->dwgVersion() < oldest ? oldest : filer->dwgVersion(release);
}

// --- binary. DWG files store the extended data before the fields, so their writer and reader do not call dwgOut and
// dwgIn, but the operations for fields and extended data.

void KvDbObject::dwgOut(KvDbDwgFiler* filer) const {
  assertReadEnabled();
  dwgOutFields(filer);
  const KvDbFiler::FilerType type = filer->filerType();
  if (type == KvDbFiler::kXlateFiler) return;
  if (type == KvDbFiler::kIdFiler) return m_pImpl->dwgOutXDataChain(filer);
  if (type == KvDbFiler::kPurgeFiler || (type == KvDbFiler::kWblockCloneFiler && filer->usesReferences()))
    m_pImpl->addXDataReferences(filer, type == KvDbFiler::kPurgeFiler);
  m_pImpl->dwgOutXData(filer);
}

KvResult KvDbObject::dwgIn(KvDbDwgFiler* filer) {
  assertWriteEnabled(true, true);
  if (const KvResult failed = dwgInFields(filer); failed != eOk) return failed;
  const KvDbFiler::FilerType type = filer->filerType();
  if (type == KvDbFiler::kIdFiler)
    m_pImpl->dwgInXDataChain(filer);
  else if (type != KvDbFiler::kXlateFiler)
    m_pImpl->dwgInXData(filer);
  return eOk;
}

void KvDbObject::dwgOutFields(KvDbDwgFiler* filer) const {
  assertReadEnabled();
  const KvDbFiler::FilerType type = filer->filerType();
  if (type == KvDbFiler::kFileFiler && !filer->filesCommonData()) return;
  if (type == KvDbFiler::kUndoFiler)
    filer->wrUInt8(
        static_cast<KvUInt8>((isErased() ? kImageErased : 0) | (m_pImpl->isUndoAppend() ? kImageUndoAppend : 0)));
  if (type == KvDbFiler::kWblockCloneFiler)
    filer->wrHardPointerId(m_pImpl->ownerId()); // so that the owner is copied as well
  else if (type != KvDbFiler::kCopyFiler)
    filer->wrSoftPointerId(m_pImpl->ownerId());
  m_pImpl->dwgOutRefs(filer);
}

KvResult KvDbObject::dwgInFields(KvDbDwgFiler* filer) {
  assertWriteEnabled(true, true);
  const KvDbFiler::FilerType type = filer->filerType();
  if (type == KvDbFiler::kFileFiler && !filer->filesCommonData()) return eOk;
  if (type != KvDbFiler::kCopyFiler) {
    if (type == KvDbFiler::kUndoFiler) {
      const KvUInt8 flags = filer->rdUInt8();
      if (const KvResult refused = erase((flags & kImageErased) != 0); refused != eOk) return refused;
      if (flags & kImageUndoAppend) m_pImpl->setUndoAppend(true);
    }
    KvDbObjectId owner = type == KvDbFiler::kWblockCloneFiler ? filer->rdHardPointerId() : filer->rdSoftPointerId();
    if (type == KvDbFiler::kFileFiler && owner == m_pImpl->objectId()) owner.setNull();
    if (m_pImpl->isDBRO()) m_pImpl->setOwnerId(owner);
  }
  return m_pImpl->dwgInRefs(filer);
}

void KvDbObjectImpl::dwgOutRefs(KvDbDwgFiler* filer) const {
  kvdbDwgOutSoftPointerIds(filer, reactorsFor(filer, extras().persistentReactors.ids()));
  const KvDbObjectId dictionary = isDBRO() ? KvDbObjectId(extras().extDictionary) : KvDbObjectId();
  const KvDb::DwgVersion version = filer->dwgVersion();
  if (version > KvDb::vAC15) {
    const bool isLeftOut = dictionary.isErased() && !filer->restoresObject();
    filer->wrBool(isLeftOut);
    if (!isLeftOut) filer->wrHardOwnershipId(dictionary);
    if (version > KvDb::vAC24) filer->wrBool(isHasDsData());
  } else {
    filer->wrHardOwnershipId(dictionary);
  }
}

KvResult KvDbObjectImpl::dwgInRefs(KvDbDwgFiler* filer) {
  KvDbObjectIdArray reactors;
  kvdbDwgInSoftPointerIds(filer, reactors, true);
  if (!reactors.isEmpty() && filer->filerType() == KvDbFiler::kXlateFiler) { // without reactors that were not copied
    const auto end = std::remove(reactors.begin(), reactors.end(), KvDbObjectId());
    reactors.resize(static_cast<KvUInt32>(end - reactors.begin()));
  }
  setExtra(&Extras::persistentReactors, std::move(reactors));
  const KvDb::DwgVersion version = filer->dwgVersion();
  if (version <= KvDb::vAC15 || !filer->rdBool()) {
    const KvDbObjectId dictionary = filer->rdHardOwnershipId();
    setExtra(&Extras::extDictionary, isDBRO() ? static_cast<KvDbStub*>(dictionary) : nullptr);
  }
  if (version > KvDb::vAC24) setHasDsData(filer->rdBool());
  return eOk;
}

// --- DXF

void KvDbObject::dxfOut(KvDbDxfFiler* filer) const {
  assertReadEnabled();
  if (filer->isFile()) {
    if (m_pImpl->isModifiedItself()) throw KvError_WithId(eIsModified, m_pImpl->objectId(), isA()->name());
    if (m_pImpl->isDBRO()) {
      if (m_pImpl->objectId()->flags(kOwnedMark)) return reportOwnedTwice(this);
      m_pImpl->objectId()->setFlags(kOwnedMark, kOwnedMark);
    }
    if (KvDbFilerController* controller = filer->controller()) controller->pmMeterProgress();
  }
  m_pImpl->adjustProxyForSave(filer);
  filer->wrString(0, saveAsClass(isA())->dxfName());
  if (filer->dwgVersion() > KvDb::vAC12)
    dxfOutFields(filer);
  else
    dxfOutFields_R12(filer);
  if (m_pImpl->hasXData(filer->dwgVersion(), filer->filerType())) {
    filer->writeXDataStart();
    m_pImpl->dxfOutXData(filer);
  }
}

KvResult KvDbObject::dxfIn(KvDbDxfFiler* filer) {
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler; // it may have extended data before or after the fields
  KvResult read = eOk;
  const auto readAll = [&] {
    assertWriteEnabled(true, true);
    if (isBag) m_pImpl->dxfInXData(filer, true);
    read = filer->dwgVersion() > KvDb::vAC12 ? dxfInFields(filer) : dxfInFields_R12(filer);
    const bool endsWithXData = isBag && !filer->atEndOfObject() && filer->atExtendedData();
    if (read == eOk || isBag) m_pImpl->dxfInXData(filer, !isBag);
    if (endsWithXData && !filer->atEndOfObject()) throw KvError(eBadDxfSequence); // what follows would be ignored
  };
  if (!isBag) {
    readAll();
    return read;
  }
  assertWriteEnabled(false, false);
  std::optional<KvDbAnnouncingMark> untilClosed; // reactors are notified then, since overrides may change more
  kvdbUnlessListRefused(this, [&] {
    untilClosed.emplace(m_pImpl);
    readAll();
  });
  return read;
}

void KvDbObject::dxfOutFields(KvDbDxfFiler* filer) const {
  assertReadEnabled();
  if (!m_pImpl->isDBRO()) return;
  filer->wrHandle(m_pImpl->dxfHandleCode(), m_pImpl->objectId().getHandle());
  if (!m_pImpl->extras().persistentReactors.isEmpty()) {
    filer->wrString(102, L"{ACAD_REACTORS");
    for (const KvDbObjectId& reactor : reactorsFor(filer, m_pImpl->extras().persistentReactors.ids()))
      filer->wrObjectId(330, reactor);
    filer->wrString(102, L"}");
  }
  if (const KvDbObjectId dictionary = extensionDictionary(); !dictionary.isNull()) {
    filer->wrString(102, L"{ACAD_XDICTIONARY");
    filer->wrObjectId(360, dictionary);
    filer->wrString(102, L"}");
  }
  filer->wrObjectId(330, m_pImpl->ownerId());
}

// An application copies an object by giving its list of values to another one, which stays where its owner lists it.
static void takeOwner(KvDbObject* object, const KvDbObjectId& owner) {
  // The records of a loaded xref belong to tables of the host drawing, but list those of their own one.
  if (owner.getHandle() != object->ownerId().getHandle() && !kvdbIsListedByOwner(object->objectId()))
    object->setOwnerId(owner);
}

KvResult KvDbObject::dxfInFields(KvDbDxfFiler* filer) {
  assertWriteEnabled(true, true);
  using Extras = KvDbObjectImpl::Extras;
  const bool isBag = filer->filerType() == KvDbFiler::kBagFiler;
  KvIndexedIds formerReactors = m_pImpl->takeExtra(&Extras::persistentReactors);
  KvDbHandle listed; // of the object that the list of values describes
  while (!filer->atEOF()) {
    const int code = filer->nextItem();
    switch (code) {
    case KvResBuf::kDxfEnd: // a list of values may begin with the id of the object
    case 0: break;
    case 5:
    case 105: // the file reader has processed the handle
      if (isBag) listed = filer->rdHandle();
      break;
    case 102: m_pImpl->dxfInGroup(filer, filer->rdString()); break;
    case 330:
      if (!isBag)
        setOwnerId(filer->rdObjectId());
      else if (isDBRO())
        takeOwner(this, filer->rdObjectId());
      break;
    default: (void)m_pImpl->dxfReadData(filer, code, nullptr);
    }
  }
  // The reactors of another object stay with that. A list without a handle may be incomplete.
  if (isBag &&
      (listed.isNull() ? m_pImpl->extras().persistentReactors.isEmpty() : listed != m_pImpl->objectId().getHandle()))
    m_pImpl->setExtra(&Extras::persistentReactors, std::move(formerReactors));
  return eOk;
}

// Gives the object an extension dictionary that the application has created. Returns false if the id leads to another
// object, or to one that belongs elsewhere.
static bool claimExtension(const KvDbObjectId& owner, const KvDbObjectId& id) {
  const KvDbObjectPtr object = id.openObject();
  if (object.isNull()) return false;
  if (object->ownerId() == owner) return true;
  if (!object->isKindOf(KvDbDictionary::desc()) || kvdbIsListedByOwner(id)) return false;
  if (object->upgradeOpen() != eOk) return false;
  object->setOwnerId(owner);
  return true;
}

// Whether a new object can claim it when it joins the drawing.
static bool isFreeDictionary(const KvDbObjectId& id) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
  return !dictionary.isNull() && dictionary->ownerId().isNull() && !kvdbBelongsToDrawing(id);
}

void KvDbObjectImpl::joinWithExtension() {
  if (isKvDbObjectIdsInFlux()) return; // the ids are still those of the original
  const KvDrawingIds::Holder kept = takeExtra(&Extras::extensionIds);
  const KvDbObjectId id = extras().extDictionary;
  if (id.isNull() || id->ownerId() == m_id) return;
  if (id.originalDatabase() == database() && isFreeDictionary(id) && !kvdbMayBeOwnerOf(id, m_id))
    return changeOwner(id, m_id);
  setExtra(&Extras::extDictionary, nullptr);
}

void KvDbObjectImpl::dxfInGroup(KvDbDxfFiler* filer, const KvString& name) {
  if (name == L"{ACAD_REACTORS") {
    const bool isFile = filer->isFile();
    KvIndexedIds& reactors = ownExtras().persistentReactors;
    for (const KvDbObjectId& id : kvdbDxfInBracedIds(filer, 330))
      if (!isFile || !(id.isNull() || reactors.contains(id))) reactors.append(id);
  } else if (name == L"{ACAD_XDICTIONARY") {
    for (const KvDbObjectId& id : kvdbDxfInBracedIds(filer, 360)) {
      if (filer->filerType() == KvDbFiler::kBagFiler) {
        if (isDBRO() ? !claimExtension(m_id, id) : !isFreeDictionary(id)) continue;
        if (!isDBRO())
          ownExtras().extensionIds = KvDbSystemInternals::getImpl(id.originalDatabase())->drawingIds();
        else if (const KvDbObjectId former = extras().extDictionary; former != id)
          kvThrowIfFailed(kvdbEraseOwned(m_id, former));
      }
      setExtra(&Extras::extDictionary, id);
    }
  }
}

// Only classes that existed in that version can be written; they override this.
KvResult KvDbObject::dxfInFields_R12(KvDbDxfFiler*) {
  KV_FAIL_ONCE();
  return eNotImplemented;
}
void KvDbObject::dxfOutFields_R12(KvDbDxfFiler*) const { KV_FAIL(); }

// --- owners of owned objects

namespace {

// Writing an object to this filer sets `owner` as the owner of all objects that it owns.
class OwnerIdUpdateFiler : public KvStaticRxObject<KvIdFiler> {
public:
  explicit OwnerIdUpdateFiler(KvDbDatabase* database) : m_pDatabase(database) {}
  KvDbDatabase* database() const override { return m_pDatabase; }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    if (id.isNull() || (kind != KvDb::kSoftOwnershipRef && kind != KvDb::kHardOwnershipRef)) return;
    KvDbObjectImpl::changeOwner(id, m_owner);
  }
  void addReference(KvDbObjectId id, KvDb::ReferenceType kind) override { wrId(kind, id); }
  void updateOwnedIds(KvDbObject* object, const KvDbObjectId& owner) {
    m_owner = owner;
    object->dwgOutFields(this);
    if (const KvObjectContainer* list = kvdbContainerOf(KvDbSystemInternals::getImpl(object)))
      for (KvDbStub* entry : list->entries())
        if (!KvObjectContainer::isLive(entry)) wrId(KvDb::kHardOwnershipRef, entry); // an erased object may be unerased
  }

private:
  KvDbObjectId m_owner;
  KvDbDatabase* m_pDatabase;
};

} // namespace

void KvDbObjectImpl::updateOwnedObjects(KvDbObject* object, const KvDbObjectId& ownerId) {
  OwnerIdUpdateFiler(object->m_pImpl->database()).updateOwnedIds(object, ownerId);
}
