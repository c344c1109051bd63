// Conversion of an object before it is saved in a file version, and after it has been loaded.
#include "Conversion.h"
#include "Database/DbDatabaseState.h"
#include "DbDictionary.h"
#include "DbHostAppServices.h"
#include "DbObjectImpl.h"
#include "DbRoot/KvHandleTree.h"
#include "Tables/OwnerListing.h"
#include "XData/XDataBase.h"
#include <set>

namespace {

template<class Visit> void forEachMarked(KvDbDatabase* database, KvUInt32 marks, Visit visit) {
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); id->flags(marks)) visit(id);
}

void clearOwnedMark(const KvDbObjectId& id) { id->setFlags(0, kOwnedMark); }

// Returns false if the object has the mark already, or is not in a database.
bool takeMark(const KvDbObjectId& id, KvDbStubFlags mark) {
  if (id.isNull() || id->flags(mark)) return false;
  id->setFlags(mark, mark);
  return true;
}

// Replaces the object by the one that represents it in the version. Returns that, or null if none is needed.
KvDbObjectPtr replaceOnce(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  KvDbObjectId replaceId;
  bool exchangeXData = true;
  KvDbObjectPtr replacement = object->decomposeForSave(type, version, replaceId, exchangeXData);
  if (!replacement.isNull()) {
    object->handOverTo(replacement, exchangeXData, false);
  } else if (!replaceId.isNull()) {
    replacement = replaceId.safeOpenObject(KvDb::kForWrite);
    object->swapIdWith(replaceId, exchangeXData, false);
    replaceId->setFlags(kOwnedMark, kOwnedMark); // the replaced object must not be decomposed again
  }
  return replacement;
}

// A replacement may itself need to be replaced. Each class is asked only once.
KvDbObjectPtr replace(KvDbObjectPtr object, KvDb::SaveType type, KvDb::DwgVersion version) {
  std::set<const KvRxClass*> asked;
  while (!asked.contains(object->isA())) {
    const KvDbObjectPtr replacement = replaceOnce(object, type, version);
    if (replacement.isNull()) break;
    asked.insert(object->isA());
    object = replacement;
  }
  return object;
}

void convert(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  object->assertWriteEnabled(false, false);
  if (!takeMark(object->objectId(), kOwnedMark)) return;
  object->assertWriteEnabled(); // implementation objects change fields directly; undo restores them after the save
  const KvDbObjectPtr standing = replace(object, type, version);
  KvDbSystemInternals::getImpl(standing)->decomposeForSave(standing, type, version);
  if (const KvDbConversion* pass = KvDbDatabaseState::getImpl(standing->database())->conversion())
    pass->progressConversionMeter();
}

// Limits the recursion, because a file may nest objects to any depth. Loading and saving visit deeper objects
// themselves.
template<class Work> void withOwned(const KvDbObjectId& id, Work work) {
  constexpr int kDeepest = 32;
  thread_local int depth = 0;
  const KvDbObjectPtr owned = depth < kDeepest ? id.openObject(KvDb::kForWrite) : KvDbObjectPtr();
  if (owned.isNull()) return;
  struct Level {
    Level() { ++depth; }
    ~Level() { --depth; }
  } level;
  work(owned.get());
}

} // namespace

// --- the conversion pass

KvDbConversion::KvDbConversion(KvDbDatabase* database, KvDb::SaveType type, KvDbHostAppProgressMeter* meter)
    : m_pDatabase(database), m_type(type), m_pMeter(meter),
      m_pOuter(KvDbDatabaseState::getImpl(database)->conversion()) {
  if (m_pMeter) m_pMeter->start(KvString());
  forEachMarked(database, kOwnedMark | kUnrecorded, [this](const KvDbObjectId& id) {
    clearOwnedMark(id);
    if (id->flags(kUnrecorded)) recordChangesOf(id);
  });
  KvDbDatabaseState::getImpl(database)->setConversion(this); // last: if memory is short, no destructor will run
}

KvDbConversion::~KvDbConversion() {
  KvDbDatabaseState::getImpl(m_pDatabase)->setConversion(m_pOuter);
  forEachMarked(m_pDatabase, kOwnedMark, clearOwnedMark); // writing the file uses the same mark
  try {
    if (m_pMeter) m_pMeter->stop();
  } catch (...) { // an exception of the application's progress meter must not stop the destructor
  }
}

void KvDbConversion::progressConversionMeter() const {
  if (m_pMeter) m_pMeter->meterProgress();
}

void KvDbConversion::recordChangesOf(const KvDbObjectId& id) {
  KvDbObject* object = id->flags(kResolverMask) ? nullptr : static_cast<KvDbObject*>(id->getObjectPtr());
  const KvDbObjectImpl* impl = object && object != m_pDatabase ? KvDbSystemInternals::getImpl(object) : nullptr;
  if (!impl || impl->isKvDbObjectIdsInFlux()) return;
  while (impl->isUndoRecordingDisabled()) {
    m_unrecorded.emplace_back(object);
    object->disableUndoRecording(false);
  }
  id->setFlags(0, kUnrecorded);
}

// --- saving

void KvDbObject::convertForSave(KvDb::DwgVersion version) {
  const KvDbConversion* pass = isDBRO() ? KvDbDatabaseState::getImpl(database())->conversion() : nullptr;
  convert(this, pass ? pass->saveType() : KvDb::kDwg, version);
}

void kvdbConvertOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version) {
  withOwned(id, [&](KvDbObject* owned) { convert(owned, type, version); });
}

KvDbObjectPtr KvDbObject::decomposeForSave(KvDb::SaveType, KvDb::DwgVersion version, KvDbObjectId& replaceId,
                                           bool& exchangeXData) {
  return decomposeForSave(version, replaceId, exchangeXData);
}

KvDbObjectPtr KvDbObject::decomposeForSave(KvDb::DwgVersion, KvDbObjectId& replaceId, bool&) {
  replaceId.setNull();
  return nullptr;
}

void KvDbObjectImpl::decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) {
  if (const KvDbDictionaryPtr dictionary =
          KvDbDictionary::cast(object->extensionDictionary().openObject(KvDb::kForWrite));
      !dictionary.isNull()) {
    if (version <= KvDb::vAC15 && !kvdbSavesRoundTrip(object)) dictionary->remove(L"ACAD_FIELD");
    kvdbConvertOwned(dictionary->objectId(), type, version);
  }
  if (m_pXData && version <= KvDb::vAC14) m_pXData->convertToFormat(true);
}

bool kvdbSavesRoundTrip(const KvDbObject* object) {
  const KvDbHostAppServices* host = object->isDBRO() ? object->database()->appServices() : nullptr;
  return host && host->getSAVEROUNDTRIP();
}

KvRxClass* KvDbObject::saveAsClass(KvRxClass* cls) const { return m_pImpl->saveAsClass(cls); }

bool KvDbObject::hasSaveVersionOverride() const { return m_pImpl->isHasSaveVersionOverride(); }
void KvDbObject::setHasSaveVersionOverride(bool on) { m_pImpl->setHasSaveVersionOverride(on); }

// --- loading

void KvDbObject::composeForLoad(KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo* auditInfo) {
  if (takeMark(objectId(), kComposedMark)) m_pImpl->composeForLoad(this, type, version, auditInfo);
}

void kvdbComposeOwned(const KvDbObjectId& id, KvDb::SaveType type, KvDb::DwgVersion version) {
  withOwned(id, [&](KvDbObject* owned) { owned->composeForLoad(type, version, owned->database()->auditInfo()); });
}

// Damaged files have other objects in its place, or the extension dictionary of another object.
static bool isExtensionOf(const KvDbObjectId& owner, const KvDbObjectId& id) {
  const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(id.openObject());
  return !dictionary.isNull() && (dictionary->ownerId() == owner || !kvdbIsListedByOwner(id));
}

void KvDbObjectImpl::composeForLoad(KvDbObject*, KvDb::SaveType type, KvDb::DwgVersion version, KvDbAuditInfo*) {
  const KvDbObjectId id = extras().extDictionary;
  if (version <= KvDb::vAC12 || id.isNull() || id.objectLeftOnDisk()) return;
  if (!isExtensionOf(m_id, id))
    setExtra(&Extras::extDictionary, nullptr);
  else if (!KvDbDatabaseState::getImpl(database())->isPerObjectConverting())
    kvdbComposeOwned(id, type, version);
}
