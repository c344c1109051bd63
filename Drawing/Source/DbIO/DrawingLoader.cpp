#include "DrawingLoader.h"

#include "Annotation/OldAnnotations.h"
#include "Blocks/DbBlockTableImpl.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "Blocks/DbDrawingSpaces.h"
#include "DbBlockTable.h"
#include "DbClassList.h"
#include "Database/DbDatabaseImpl.h"
#include "DbEntitiesModule.h"
#include "DbHostAppServices.h"
#include "DbObjectName.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvErrorWithId.h"
#include "DbRoot/KvHandleTree.h"
#include "FileEvents.h"
#include "Files/SummaryRecord.h"
#include "Host/HostReports.h"
#include "KvScopedValue.h"
#include "KvStreamBuf.h"
#include "Objects/ReferenceCheck.h"
#include "Tables/DbDrawingTables.h"
#include "DbNames.h"
#include "DbLayout.h"
#include "Layouts/CurrentLayout.h"
#include "Scales/DbDrawingScales.h"
#include "LostPictures.h"
#include "ProxyConversion.h"
#include "Undo/DbUndoObjFiler.h"
#include <unordered_map>

namespace {

class LoadingFlag {
public:
  explicit LoadingFlag(KvDbDatabase* database)
      : m_pState(KvDbDatabaseState::getImpl(database)), m_wasLoading(m_pState->isDatabaseLoading()) {
    m_pState->setDatabaseLoading(true);
  }
  ~LoadingFlag() { m_pState->setDatabaseLoading(m_wasLoading); }

private:
  KvDbDatabaseState* m_pState;
  bool m_wasLoading;
};

// Composing changes fields without marking the object as modified, so the states before and after it are compared.
bool areEqual(const KvDbObjectState& a, const KvDbObjectState& b) {
  return a.size() == b.size() && std::equal(a.bytes(), a.bytes() + a.size(), b.bytes());
}

// The file refers to objects that it does not contain.
void eraseEmptyStubs(KvDbDatabase* database) {
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next())
    if (const KvDbObjectId id = it.getCurrentObjectId(); !id.isValid()) id->erasePermanently();
}

} // namespace

// The drawing is being loaded as long as an object of this class exists. Its destructor removes the controller from the
// drawing, unless keepController has been called.
class KvDrawingLoader::Loading {
public:
  Loading(KvDrawingLoader* loader, KvDbDatabase* database)
      : m_pLoader(loader), m_pDatabase(database), m_flag(database) {
    KvDbDatabaseState::getImpl(database)->setRecoverInfo(loader->getAuditInfo());
  }
  ~Loading() {
    try {
      m_pLoader->endProgressMeter();
    } catch (...) { // thrown by the progress meter of the application
    }
    KvDbDatabaseState::getImpl(m_pDatabase)->setRecoverInfo(nullptr);
    m_pLoader->setAuditInfo(nullptr);
    if (m_keepsController) return;
    KvDbDatabaseState::getImpl(m_pDatabase)->setFilerController(nullptr);
    clearMarksOfLoading(m_pDatabase);
    m_pLoader->clearDatabase(); // the loader may exist longer than the drawing
  }
  void keepController() { m_keepsController = true; }

private:
  KvDrawingLoader* m_pLoader;
  KvDbDatabase* m_pDatabase;
  LoadingFlag m_flag;
  bool m_keepsController = false;
};

// --- the course of a load

void KvDrawingLoader::load(KvDbDatabase* database, const KvDbReadOptions& options) {
  if (KvDbDrawingTables::of(database).isInitialized()) throw KvError(eNotApplicable);
  const KvDbDatabasePtr kept(database);
  if (!database->usingCoreOnly()) kvdbEntitiesModule();
  setAllowCPConversion(options.allowCPConversion);
  setPartiallyOpened(options.partial && !options.audit && supportsPartialLoading());
  setPassword(options.password);
  setAuditInfo(options.audit);
  KvFileEvents events(KvFileEvents::kReading, m_type, database, m_pStream->fileName());
  {
    Loading loading(this, database);
    startDbLoading(database, kvdbHostOf(database).newProgressMeter());
    pmStart(kvdbHostOf(database).formatMessage(msgLoading, m_pStream->fileName()));
    const bool recoversDwg = options.audit && m_type == KvDb::kDwg;
    const KvUInt64 stamp = m_pStream->stamp();
    readAll();
    const std::optional<KvDbSaveMark> mark = saveMark();
    if (recoversDwg && m_pStream->stamp() != stamp) // what looked like damage may be sound
      throw KvError(m_pStream->fileName() + L": the file has been changed while it was read");
    KvDbFileFacts::of(database).ownFiles.note(m_pStream->fileName(), mark);
    if (m_hasLostEntities) keepLostPictures();
    isPartiallyOpened() ? loading.keepController() : closeInput();
    pmComplete();
    if (recoversDwg && getDwgVer() <= KvDb::vAC15) KvDbDatabaseImpl::getImpl(database)->auditFinal(options.audit);
  }
  database->disableUndoRecording(false);
  events.succeeded();
}

// A damaged file states it only if its header can be read without a recovery.
std::optional<KvDbSaveMark> KvDrawingLoader::saveMark() const {
  return getAuditInfo() && m_type == KvDb::kDwg ? kvdbSaveMarkOf(m_pStream) : kvdbSaveMarkOf(database());
}

KvDbDatabasePtr KvDrawingLoader::loadDbHeader(KvDbHostAppServices* host) {
  const KvDbDatabasePtr database = host->createDatabase(false);
  const Loading loading(this, database);
  startDbLoading(database, nullptr);
  readHeader();
  return database;
}

void KvDrawingLoader::getPreviewImg(KvThumbnailImage* image) {
  KvThumbnailImage read;
  loadPreviewImg(&read);
  *image = read;
}

void KvDrawingLoader::readAll() {
  readHeader();
  try {
    getPreviewImg(&KvDbFileFacts::of(database()).thumbnail);
  } catch (const KvError& error) {
    dispensable(error);
  }
  readObjects();
  KvDbDatabase* drawing = database();
  if (KvDbBlockTable::cast(drawing->getBlockTableId().openObject()).isNull() ||
      KvDbBlockTableRecord::cast(drawing->getModelSpaceId().openObject()).isNull())
    throw KvError(eNoDefaultTables);
  // DXF files may lack default objects, so their absence is not reported as damage.
  KvDbDatabaseImpl::getImpl(drawing)->auditDefaultObjects(m_type == KvDb::kDwg ? getAuditInfo() : nullptr, true);
  resolveNames();
  kvdbLoadRecomposeSet(drawing);
  if (isPartiallyOpened()) readWhatLoadingReplaces();
  composeWaiting();
  completeDrawing();
  composeWaiting();
  eraseEmptyStubs(drawing);
}

// Otherwise, names and ids that the application has seen would change when the object is read.
void KvDrawingLoader::readWhatLoadingReplaces() const {
  for (const KvDbObjectId& id : KvDbFileFacts::of(database()).recomposeSet()) id.openObject();
  if (getDwgVer() > KvDb::vAC21) return; // blocks have their own names
  for (const KvDbObjectId& id : KvDbBlockTablePtr(database()->getBlockTableId().safeOpenObject())->ids())
    id.openObject();
}

void KvDrawingLoader::completeDrawing() {
  KvDbDatabase* drawing = database();
  KvDbDrawingSpaces& spaces = KvDbDrawingSpaces::of(drawing);
  if (KvDbBlockTableRecord::cast(drawing->getPaperSpaceId().openObject()).isNull()) {
    implOf<KvDbBlockTableImpl>(KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject()))
        ->setSpace(KvDbBlockTableImpl::kPaperSpace, {});
    spaces.addSpace(paperSpaceStr);
  }
  // Errors in the scale list would later prevent saving the drawing.
  KvDbDrawingScales::of(drawing).readScaleList();
  kvdbComposeAnnotativeObjects(drawing);
  if (isPartiallyOpened() && getDwgVer() <= KvDb::vAC21)
    KvDbBlockTableRecordImpl::restoreDynamicBlockNames(KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject()));
  kvdbLeaveScaleLayer(drawing);
  kvdbTakeVariableDictionary(drawing, headerCapacity());
  if (getDwgVer() <= KvDb::vAC15) kvdbTakeSummaryRecord(drawing);
  if (isPartiallyOpened()) KvDbDrawingScales::of(drawing).keepScaleOfFile();
  kvAdjustLayouts(drawing);
  kvdbTakeSheetSizeFromLayout(drawing);
  drawing->addReactor(dbLayoutUpdater());
  if (allowCPConversion()) convertToSysCodePage();
  spaces.updateEntLastCache(drawing->getModelSpaceId());
  KvDbBlockChanges::of(drawing).beginList(drawing->getModelSpaceId());
}

void KvDrawingLoader::keepLostPictures() const {
  kvdbKeepLostPictures(database(), [this](const KvDbObjectId& block) {
    const KvError error(L"The entity that showed this block is lost");
    damaged(error, kvDbGetObjectIdName(block), block.isErased() ? msgRemoved : msgCorrected);
  });
}

KvResult KvDrawingLoader::turnToOriginalObject(KvDbObject* proxy) { return kvResurrect(proxy); }

// --- for the derived classes

void KvDrawingLoader::setFileVersion(KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease) {
  setDwgVer(version);
  setMaintVer(maintRelease);
  KvDbFileFacts::of(database()).noteLoad(m_pStream->fileName(), m_type, version, maintRelease);
}

void KvDrawingLoader::damaged(const KvError& error, const KvString& subject, KvMessage repair) const {
  throwIfCancelled();
  KvDbAuditInfo* audit = getAuditInfo();
  if (!audit) throw error;
  KvDbBaseHostAppServices& host = kvdbHostOf(database());
  audit->reportError(subject, error.description(), host.formatMessage(msgIsInvalid), host.formatMessage(repair));
  audit->errorsFound(1);
  audit->errorsFixed(1);
}

void KvDrawingLoader::dispensable(const KvError& error) const {
  getAuditInfo() ? damaged(error) : kvdbHostOf(database()).warning(error.description());
}

void KvDrawingLoader::bind(KvDbObject* object, const KvDbObjectId& id) {
  kvDbTrackClass(database(), object);
  id->bindObject(object);
  pmMeterProgress();
}

void KvDrawingLoader::markClosed(KvDbObject* object) {
  KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
  if (!impl->isDBRO()) return;
  impl->setOpenMode(KvDb::kNotOpen);
  if (KvDbDatabaseState* state = KvDbDatabaseState::getImpl(impl->database()); state->isPaging())
    state->queueClosed(impl->objectId());
}

void KvDrawingLoader::readLater(const std::function<void()>& read) {
  const KvDbDerivedWrite derived(database());
  const LoadingFlag flag(database());
  const struct Silence {
    KvDbDatabase* drawing;
    bool before = kvdbSetDbNotificationSuppression(drawing, true);
    ~Silence() { kvdbSetDbNotificationSuppression(drawing, before); }
  } silence{database()};
  read();
  composeWaiting();
}

void KvDrawingLoader::composeWaiting() {
  if (m_isComposing || m_uncomposed.empty()) return;
  const KvScopedValue composing(m_isComposing, true);
  const LoadingFlag flag(database());
  const KvDbDerivedWrite derived(database());
  while (!m_uncomposed.empty()) {
    const KvDbObjectId id = m_uncomposed.front();
    m_uncomposed.pop_front();
    try {
      compose(id);
    } catch (const KvError& error) {
      if (!getAuditInfo()) {
        m_notComposed.push_back(id);
        throw;
      }
      damaged(error, kvDbGetObjectIdName(id));
    }
  }
}

void KvDrawingLoader::composeAgainLater() {
  for (const KvDbObjectId& id : std::exchange(m_notComposed, {})) {
    id->setFlags(0, kComposedMark);
    composeLater(id);
  }
}

// Afterwards the object has the same open mode as before. No notifications are sent.
void KvDrawingLoader::compose(const KvDbObjectId& id) {
  if (id.isErased() || id->flags(kComposedMark | kResolverMask)) return;
  const KvDbObjectPtr object(static_cast<KvDbObject*>(id->getObjectPtr()));
  const struct Opening {
    KvDbObjectImpl* impl;
    KvDb::OpenMode before;
    ~Opening() {
      if (!impl->isDBRO() || before == KvDb::kForWrite) return;
      impl->setOpenMode(KvDb::kNotOpen);
      if (before != KvDb::kNotOpen) impl->setOpenMode(before);
    }
  } opening{KvDbSystemInternals::getImpl(object), KvDbSystemInternals::getImpl(object)->getOpenMode()};
  opening.impl->setOpenMode(KvDb::kForWrite);
  // Composing does not change what such objects write.
  const bool mayChange = id->flags(kObjectSameOnDisk) && !opening.impl->isSavedAsItIs(object, m_type, getDwgVer());
  const KvDbObjectState asRead = mayChange ? kvdbStateOf(object) : KvDbObjectState();
  object->composeForLoad(m_type, getDwgVer(), getAuditInfo());
  if (mayChange && (id.isErased() || !opening.impl->isDBRO() || !areEqual(kvdbStateOf(object), asRead)))
    id->setFlags(0, kObjectSameOnDisk);
}

namespace {

// Ends a ring of owners with a record that is in one of the tables: only its stored owner is wrong. Returns false if
// there is none.
bool giveRingBackToTable(const KvDbObjectId& ring) {
  KvDbObjectId member = ring;
  do {
    if (kvdbRefersTo(member, KvDbSymbolTableRecord::desc()))
      for (const auto& slot : KvDbDrawingTables::of(ring.database()).slots())
        if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(KvDbObjectId(*slot.id).openObject());
            !table.isNull() && table->has(member)) {
          member->setOwnerId(*slot.id);
          return true;
        }
    member = member->ownerId();
  } while (member != ring);
  return false;
}

} // namespace

void KvDrawingLoader::checkOwners(const std::vector<KvDbObjectId>& ids) const {
  std::unordered_map<KvDbStub*, size_t> metIn; // the index of the walk that visited the owner first
  for (size_t walk = 0; walk < ids.size(); ++walk)
    for (KvDbObjectId id = ids[walk]; !id.isErased(); id = id->ownerId()) {
      const auto [met, isNew] = metIn.try_emplace(id, walk);
      if (isNew) continue;
      if (met->second != walk) break;
      const KvError_WithId error(eInvalidOwner, id, KvString());
      if (giveRingBackToTable(id)) {
        dispensable(error);
        break;
      }
      damaged(error, kvDbGetObjectIdName(id));
      for (KvDbObjectId member = id; !member.isErased(); member = member->ownerId()) member->erasePermanently();
      break;
    }
}
