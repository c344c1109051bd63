// The course of a save. What always holds:
//
// 1. The conversion to the version of the file is taken back before anything is written to the stream, also in objects
//    whose undo recording is off.
// 2. Reactors are notified of the conversion, and when it is taken back, while isDatabaseConverting() returns true.
//    What they change meanwhile is taken back too.
// 3. Reactors can refuse a save by throwing, but they cannot end its transaction.
// 4. Redo remains possible.
// 5. An object that hands its id over during the conversion gets the id back itself: pointers to it remain valid.
// 6. What the file will lack counts as erased while the file is composed, so that nothing in the file refers to it.
// 7. Copies that reactors write when a save begins are not the file to which save() adds the changes.
// 8. After a failure, the drawing has the time, version and number of its last save again.
#include "DrawingSaver.h"

#include "Annotation/OldAnnotations.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Classes/UnreadData.h"
#include "Classes/RxClassesDictionaryImpl.h"
#include "DbBlockBegin.h"
#include "DbBlockReference.h"
#include "DbClassList.h"
#include "DbDictionary.h"
#include "Database/DbDatabaseImpl.h"
#include "DbDwgClassMap.h"
#include "DbHostAppServices.h"
#include "DbLongTransaction.h"
#include "DbObjectName.h"
#include "DbRegAppTable.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbRoot/KvHandleTree.h"
#include "DbSummaryInfo.h"
#include "DbSymUtl.h"
#include "DbSymbolTableRecord.h"
#include "Entities/DbEntityImpl.h"
#include "DwgProxyFiler.h"
#include "FileEvents.h"
#include "Files/IdsInFiles.h"
#include "Files/SummaryRecord.h"
#include "Gi/KvGiVariant.h"
#include "Gs/KvGsDevice.h"
#include "Host/HostReports.h"
#include "KvRxDictionary.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "LayerStates/XrefLayerStates.h"
#include "Layouts/DbLayoutImpl.h"
#include "Objects/Conversion.h"
#include "Objects/ErasedRow.h"
#include "OwnedIds.h"
#include "Paging/DbPager.h"
#include "DbSymbolTable.h"
#include "Tables/RecordConversion.h"
#include "Tables/StandIns.h"
#include "Undo/AllOrNothing.h"
#include "XRef/XrefSteps.h"
#include "DbAnnotationScale.h"
#include <algorithm>
#include <functional>
#include <map>
#include <typeinfo>
#include <unordered_set>

namespace {

// Stores the version, time and number of this save in the drawing. The destructor restores the previous values, unless
// keep has been called.
class SaveStamp {
public:
  SaveStamp(KvDbDatabase* database, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintenance)
      : m_pDatabase(database), m_settings(KvDbDrawingSettings::of(database)), m_facts(KvDbFileFacts::of(database)),
        m_update(m_settings.getTDUUPDATE()), m_guid(m_settings.getVERSIONGUID()), m_saves(m_facts.saves()) {
    m_settings.setTDUUPDATE(KvDbDate(KvTimeStamp::kInitUniversalTime));
    m_settings.setVERSIONGUID(kvSystemServices()->generateGuid());
    m_facts.noteSave(version, maintenance);
  }
  ~SaveStamp() {
    if (m_isKept) return;
    KvDbFilerController::clearSameOnDiskFlagForNonOwnedObjects(m_pDatabase); // it may have marked objects already
    m_settings.setTDUUPDATE(m_update);
    m_settings.setVERSIONGUID(m_guid);
    m_facts.restoreSaves(m_saves);
  }
  void keep() { m_isKept = true; }

private:
  KvDbDatabase* m_pDatabase;
  KvDbDrawingSettings& m_settings;
  KvDbFileFacts& m_facts;
  KvDbDate m_update;
  KvString m_guid;
  KvDbFileFacts::Saves m_saves;
  bool m_isKept = false;
};

// Exists while reactors are notified that a save begins. They may write copies of the drawing, which are whole files.
// What these leave for the next save does not apply to the old file, to which this save may add the changes.
class CopiesByReactors {
public:
  explicit CopiesByReactors(KvDbDatabase* database)
      : m_pDatabase(database), m_pState(KvDbDatabaseState::getImpl(database)), m_facts(KvDbFileFacts::of(database)),
        m_isInPlace(m_pState->isSavingInPlace()), m_numSaves(m_facts.saves().count), m_oldFile(m_facts.savedFile) {
    m_pState->setSavingInPlace(false);
  }
  ~CopiesByReactors() {
    m_pState->setSavingInPlace(m_isInPlace);
    if (!m_isInPlace || m_facts.saves().count == m_numSaves) return;
    KvDbFilerController::clearSameOnDiskFlagForNonOwnedObjects(m_pDatabase);
    m_facts.savedFile.swap(m_oldFile);
  }

private:
  KvDbDatabase* m_pDatabase;
  KvDbDatabaseState* m_pState;
  KvDbFileFacts& m_facts;
  const bool m_isInPlace;
  const KvInt32 m_numSaves;
  std::optional<KvDbSavedFile> m_oldFile;
};

// Detaches the saver from the drawing and clears the marks that it has set there.
struct SavingBound {
  ~SavingBound() {
    try {
      saver->endDbSaving();
    } catch (...) { // thrown by the progress meter of the application
    }
    KvDbFilerController::clearOwnershipCheckFlags(saver->database());
    saver->clearDatabase();
  }
  KvDbFilerController* saver;
};

// Objects that the file will not contain. While one lives, they count as erased, so that nothing in the file refers to
// them.
class LeftOut {
public:
  explicit LeftOut(std::vector<KvDbObjectId> ids) : m_ids(std::move(ids)) { markErased(kErased); }
  ~LeftOut() {
    markErased(0);
    if (!m_ids.empty()) KvErasedRow::noteUnerased(m_ids[0].originalDatabase());
  }
  LeftOut(const LeftOut&) = delete;
  LeftOut& operator=(const LeftOut&) = delete;

private:
  void markErased(KvUInt32 value) const {
    for (const KvDbObjectId& id : m_ids) id->setFlags(value, kErased);
  }
  const std::vector<KvDbObjectId> m_ids;
};

// The image of the active viewport if the application displays the drawing, or else the stored one.
KvThumbnailImage previewOf(KvDbDatabase* database) {
  KvThumbnailImage image = KvDbFileFacts::of(database).thumbnail;
  if (database->retainOriginalThumbnailBitmap()) return image;
  KvDbHostAppServices* application = database->appServices();
  try {
    const KvGsDevicePtr device = application->gsBitmapDevice(nullptr, database, KvDbHostAppServices::kThumbnail);
    const KvSmartPtr<KvRxDictionary> properties = device.isNull() ? nullptr : device->properties();
    if (properties.isNull()) return image;
    const KvSmartPtr<KvGiVariant> depth = KvGiVariant::createObject();
    depth->set(KvInt32(24));
    properties->putAt(L"BitPerPixel", depth);
    unsigned width = 0, height = 0;
    application->getThumbSize(width, height);
    device->onSize(KvGsDCRect(0, static_cast<KvInt32>(height), static_cast<KvInt32>(width), 0));
    device->update();
    const KvGiRasterImagePtr picture = KvGiRasterImage::cast(properties->getAt(L"RasterImage"));
    if (!picture.isNull() && image.setRasterImage(picture) && image.convBmpToPng()) image.bmp.clear();
  } catch (const KvError& error) { // the drawing is saved nevertheless
    application->warning(error);
  }
  return image;
}

// A block that the application still has open has none yet.
void createMarkers(const KvDbDatabase* drawing) {
  const KvDbSymbolTablePtr blocks = drawing->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& id : blocks->ids()) {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
    if (block.isNull() || block->database() != drawing) continue;
    const auto* impl = implOf<KvDbBlockTableRecordImpl>(block);
    if (impl->m_BlockBeginId.isErased()) block->openBlockBegin();
    if (impl->m_BlockEndId.isErased()) block->openBlockEnd();
  }
}

// Adds what applications have created meanwhile for owners whose parts had been listed before. `known` are those that
// it has found already.
void addNewParts(KvOwnedIds& owned, const KvDbHandle& firstNew, std::unordered_set<KvDbStub*>& known) {
  owned.database()->flushAllTransactedChanges(); // reactors create objects, too
  std::map<KvUInt64, KvDbObjectId> owners;       // by handle, so that the same drawing always gives the same file
  const KvHandleTree& all = KvDbDatabaseState::getImpl(owned.database())->handleTree();
  for (KvHandleTreeIterator it(all, firstNew); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId(), owner = id->ownerId();
    if (id->flags(kReferencedMark | kRedirected | kErasedMask)) continue;
    if (!owner.isNull() && owner->flags(kReferencedMark) && known.insert(id).second)
      owners.emplace(owner.getHandle(), owner);
  }
  for (const auto& [handle, owner] : owners)
    if (const KvDbObjectPtr object = owner.openObject(); !object.isNull()) owned.addFrom(object);
}

} // namespace

// --- the course of a save

void KvDrawingSaver::save(KvDbDatabase* database, KvStreamBuf* stream) {
  const KvDbDatabasePtr kept(database);
  if (!KvDbDrawingTables::of(database).isInitialized()) throw KvError(eNoDefaultTables);
  if (!KvDbDatabaseState::getImpl(database)->canBeSaved())
    throw KvError(eNotApplicable);         // a reactor tries to save during a load, a conversion or an undo
  constexpr KvUInt32 kEncryptionFlags = 3; // the other flags request a signature, which needs no password
  if (KvSecurityParams protection; m_options.type == KvDb::kDwg && (database->securityParams(protection) ||
                                                                    (protection.flags & ~kEncryptionFlags) != 0))
    throw KvError(eNotImplemented); // encryption is not supported, and the file must not appear to be protected
  const KvDbPassage passage(database);
  database->closeInput();
  std::optional<CopiesByReactors> copies(database);
  KvFileEvents events(KvFileEvents::kWriting, m_options.type, database, stream->fileName());
  copies.reset();
  KvThumbnailImage preview;
  SaveStamp stamp(database, m_options.version, maintenanceFor(database));
  {
    const SavingBound bound{this};
    setDatabase(database);
    const bool hasPreview = m_options.savePreview || database->retainOriginalThumbnailBitmap();
    if (hasPreview) preview = previewOf(database);
    openW(stream, hasPreview ? &preview : nullptr);
    convertAndCompose();
    pmComplete();
  }
  KvDbFileFacts& facts = KvDbFileFacts::of(database);
  facts.ownFiles.note(KvString(), kvdbSaveMarkOf(database)); // the file may have it although writing fails
  writeTo(stream);
  stamp.keep();
  facts.savedFile = savedFile();
  facts.ownFiles.note(stream->fileName(), kvdbSaveMarkOf(database));
  // After an export, save() must still write to the drawing's own file.
  const bool isExport = m_options.type != KvDb::kDwg && !database->getFilename().isEmpty();
  if (!isExport && !stream->fileName().isEmpty()) database->setFilename(stream->fileName());
  events.succeeded();
}

void KvDrawingSaver::writeTo(KvStreamBuf* stream) {
  stream->secureRoom(fileSize());
  deliver(stream);
  stream->flush();
}

void KvDrawingSaver::convertAndCompose() {
  KvDbDatabase* drawing = database();
  // These getters create their objects on the first call. That must not happen during the conversion, which is undone.
  if (m_options.version > KvDb::vAC12) drawing->cannoscale();
  if (m_options.version > KvDb::vAC18) drawing->globalMaterialId();
  createMarkers(drawing);
  kvdbWithoutTrace(drawing, [&] {
    kvDbSetCurrentVersion(drawing, m_options.version, maintenanceFor(drawing));
    startDbSaving(drawing);
    {
      const KvDbConversion pass(drawing, m_options.type);
      const KvShortXrefNames shortNames(drawing, m_options.version);
      kvdbEraseXrefLayerStates(drawing, KvDbObjectId());
      kvdbEraseUnsavedXrefRecords(drawing);
      kvdbSplitAnnotativeObjects(drawing, m_options.version);
      KvDbLayoutImpl::uneraseOverallViewports(drawing);
      prepare();
      drawing->newRegApp(regAppAcadName); // for what older versions store in extended data
      if (m_options.version == KvDb::vAC15) kvdbStoreSummaryRecord(drawing);
      convertAll();
      if (const KvString& names = pass.namesWithLostLetters(); !names.isEmpty())
        kvdbHostOf(drawing).warning(kvdbHostOf(drawing).formatMessage(msgLettersLost, names));
      // after the conversion, so that the names are those in the file
      if (m_options.version > KvDb::vAC12) kvdbStoreVariableDictionary(drawing, headerCapacity());
      drawing->flushAllTransactedChanges();
    }
    const LeftOut unlisted(unlistedObjects());
    composeFile();
  });
}

// --- conversion: owners before what they own

void KvDrawingSaver::convertAll() {
  KvOwnedIds owned(database());
  std::unordered_set<KvDbStub*> met, late;
  const KvDbHandle firstNew = database()->handseed();
  owned.addFrom(database());
  const auto next = [&] {
    const KvDbObjectId id = owned.next();
    if (!id.isNull()) return id;
    addNewParts(owned, firstNew, late);
    return owned.next();
  };
  for (KvDbObjectId id; !(id = next()).isNull();) {
    if (id.isErased()) continue;
    id->setFlags(kReferencedMark, kReferencedMark);
    if (!needsConversion(id.safeOpenObject()) || !met.insert(id).second) continue;
    try {
      convert(id);
    } catch (...) {
      rethrowNaming(id);
    }
    if (const KvDbObjectPtr converted = id.openObject(); !converted.isNull()) owned.addFrom(converted);
  }
}

// An object of an application's class without a DXF name cannot be read from a DXF file.
bool KvDrawingSaver::lacksDxfName(const KvDbObject* object) const {
  return m_options.type != KvDb::kDwg && filedClassOf(object)->dxfName().isEmpty();
}

bool KvDrawingSaver::needsConversion(const KvDbObject* object) const {
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (lacksDxfName(object)) return true;
  if (getDwgVer() > KvDb::vAC12) return !impl->isSavedAsItIs(object, m_options.type, getDwgVer());
  // AC1009 files contain only these objects
  return impl->isEntity() || object->isKindOf(KvDbSymbolTable::desc()) ||
         object->isKindOf(KvDbSymbolTableRecord::desc());
}

void KvDrawingSaver::convert(const KvDbObjectId& id) {
  id.safeOpenObject(KvDb::kForWrite)->convertForSave(getDwgVer());
  const KvDbObjectPtr object = id.openObject(KvDb::kForWrite); // conversion may replace or erase the object
  if (object.isNull()) return;
  const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  const bool isUnfit = !impl->fitsFile(m_options.type, getDwgVer()) || lacksDxfName(object);
  const bool isTooNew = getDwgVer() <= KvDb::vAC12 && impl->isEntity() &&
                        !kvDbDwgClassMap().isEntityOfR12(object->saveAsClass(object->isA()));
  if (!isUnfit && !isTooNew) return kvDbTrackClass(database(), object);
  if (impl->isEntity() && breakUp(object)) return;
  isUnfit ? warnOfObject(object) : warnOfKind(object);
  const KvResult refused = object->erase();
  // a table passes over a record that does not belong there
  if (refused != eOk && !object->isKindOf(KvDbSymbolTableRecord::desc()))
    throw KvError_WithId(refused, id, object->isA()->name());
}

// Returns false if the entity cannot be broken up into simpler ones.
bool KvDrawingSaver::breakUp(const KvDbEntityPtr& entity) {
  const KvDbObjectId id = entity->objectId();
  KvDbEntityImpl::BreakToBlock(entity, getDwgVer(), true);
  const KvDbObjectPtr standing = id.openObject(KvDb::kForWrite);
  if (standing.isNull() || standing.get() == entity.get()) return false;
  id->setFlags(0, kOwnedMark); // it has not been converted
  convert(id);
  return true;
}

void KvDrawingSaver::rethrowNaming(const KvDbObjectId& id) const {
  throwIfCancelled();
  try {
    throw;
  } catch (const KvError& error) {
    if (typeid(error) != typeid(KvError) || error.code() == eTextError || id.isErased()) throw;
    throw KvError_WithId(error.code(), id, id.objectClass()->name());
  }
}

// --- objects that are missing in the file

// Some objects have an owner that does not list them, for example those that were removed from a dictionary. The
// conversion has marked all others, except those that it has created.
std::vector<KvDbObjectId> KvDrawingSaver::unlistedObjects() {
  const auto isListed = [](const KvDbObjectId& id) { return id->flags(kReferencedMark) != 0; };
  std::vector<KvDbObjectId> unlisted;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId();
        !id->flags(kReferencedMark | kRedirected | kDatabaseStub | kErasedMask) && id.isValid())
      unlisted.push_back(id);

  KvOwnedIds owned(database());
  std::set<KvDbObjectId> visited;
  for (const KvDbObjectId& id : unlisted) {
    const KvDbObjectId owner = id->ownerId();
    if (!visited.insert(owner).second) continue;
    if (owner.isNull())
      owned.addFrom(database());
    else if (!owner.isErased() && isListed(owner))
      owned.addFrom(owner.safeOpenObject());
  }
  for (KvDbObjectId id; !(id = owned.next()).isNull();) {
    if (id.isErased() || isListed(id)) continue;
    id->setFlags(kReferencedMark, kReferencedMark);
    owned.addFrom(id.safeOpenObject());
  }
  std::erase_if(unlisted, isListed);
  for (const KvDbObjectId& id : unlisted)
    if (const KvDbObjectPtr object = id->isObjectEffectivelyErased() ? nullptr : id.openObject();
        !object.isNull() && !isImplied(object))
      warnOfKind(object);
  return unlisted;
}

KvRxClass* KvDrawingSaver::filedClassOf(const KvDbObject* object) {
  KvRxClass* const represented = kvdbRepresentedClass(object);
  return represented ? represented : object->saveAsClass(object->isA());
}

void KvDrawingSaver::warnOfObject(const KvDbObject* object) const {
  KvString name = kvDbGetObjectName(object);
  if (object->isAProxy())
    name.replace(object->isA()->name(), filedClassOf(object)->name()); // users know the original class, not the proxy
  kvdbHostOf(database()).warning(kvdbHostOf(database()).formatMessage(msgLeftOutOfFile, name));
}

void KvDrawingSaver::warnOfKind(const KvDbObject* object) {
  const KvString kind = filedClassOf(object)->name();
  if (m_kindsLeftOut.insert(kind).second)
    kvdbHostOf(database()).warning(kvdbHostOf(database()).formatMessage(msgKindLeftOutOfFile, kind));
}

// Whether the file refers to another record with the same name instead. Some programs list records twice; only the
// first one is in the table.
static bool hasNamesake(const KvDbObject* object, const KvDbDatabase* drawing) {
  const KvDbSymbolTableRecordPtr record = KvDbSymbolTableRecord::cast(object);
  const KvString name = record.isNull() ? KvString() : record->getName();
  if (name.isEmpty()) return false;
  const KvDbObjectId other = record->isKindOf(KvDbRegAppTableRecord::desc())
                                 ? KvDbSymUtil::getRegAppId(name, drawing) // extended data only has the name
                                 : kvdbStandInFor(record->objectId(), drawing, std::not_fn(kvdbIsInFile));
  return other != record->objectId() && KvDbSymUtil::getSymbolName(other).iCompare(name) == 0;
}

bool KvDrawingSaver::isImplied(const KvDbObject* object) const {
  const KvDbObjectId vxTable = database()->getVXTableId();
  if (!vxTable.isNull() && (object->objectId() == vxTable || object->ownerId() == vxTable)) return true;
  if (hasNamesake(object, database())) return true;
  if (object->isKindOf(KvDbLongTransaction::desc())) return true; // saving during an edit has its own warning
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(object->ownerId().openObject());
  // A text may replace the contents of a missing xref.
  if (!block.isNull() && block->isFromExternalReference()) return true;
  if (object->isKindOf(KvDbDictionary::desc())) return true; // its entries are reported individually
  // removeField() leaves the field to the application.
  if (const KvRxClass* field = kvdbClassByName(L"AcDbField"); field && object->isKindOf(field)) return true;
  // block markers that undo has replaced
  if (object->isKindOf(KvDbBlockBegin::desc()) || object->isKindOf(KvDbBlockEnd::desc())) return true;
  constexpr int kEntryDictionaryRecord = 3;
  KvDbObjectId id = object->objectId();
  for (int level = 0; level < kEntryDictionaryRecord && !id.isNull(); ++level, id = id->ownerId())
    if (const auto record = KvDbSymbolTableRecord::cast(id.openObject()); !record.isNull())
      return record->isDependent();
  return false;
}

void KvDrawingSaver::takeStock() {
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  if (m_options.version < KvDb::vAC15 ? !kvdbIsSummaryEmpty(kvdbGetSummaryInfo(database()))
                                      : m_options.version == KvDb::vAC15 && !kvdbHoldsSummaryRecord(database()))
    host.warning(host.formatMessage(msgLeftOutOfFile, KvString(L"AcDb:SummaryInfo")));
  if (m_options.type != KvDb::kDwg || m_options.version != database()->originalFileVersion())
    for (const auto& [name, bytes] : KvDbFileFacts::of(database()).unreadSections)
      host.warning(host.formatMessage(msgLeftOutOfFile, name));
  std::map<KvUInt16, KvUInt32> counts;
  const KvDbDrawingClasses& classes = KvDbDrawingClasses::of(database());
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database())->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    if (id.isErased() || id->flags(kRedirected)) continue;
    if (!id->flags(kOwnedMark)) {
      const KvDbObjectPtr object = id->isObjectEffectivelyErased() ? nullptr : id.openObject();
      if (!object.isNull() && !isImplied(object)) warnOfKind(object);
    } else if (const KvUInt16 type = kvDbDwgClassMap().dwgType(id.objectClass()); type == 0) {
      ++counts[classes.classId(filedClassOf(id.safeOpenObject())->name())];
    }
  }
  for (KvUInt32 i = 0; i < classes.classCount(); ++i) {
    const auto number = static_cast<KvUInt16>(KvRxClassesDictionaryImpl::kFirstNumber + i);
    if (auto* cls = static_cast<KvProxyClass*>(classes.classAt(number)))
      cls->setNumObjects(counts[classes.classId(cls->name())]);
  }
}
