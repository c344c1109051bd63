/*
 * Creates, reads and recovers drawings for an application, and provides its default variables,
 * warnings and optional services. The ways of getting a drawing share one path: createDatabase
 * links a new drawing to its host and fills it, and readFile and recoverFile then read a stream
 * into such a drawing. The link must come before the filling, which asks the drawing for its host.
 * Warnings likewise pass from overload to overload until they are plain text.
 */
#include "DbHostAppServices.h"

#include "Module/ClassTable.h"
#include "Database/DbDatabaseState.h"
#include "KvRxDictionary.h"
#include "ModelerGeometryCreator.h"
#include "Variables/DbDrawingSettings.h"
#include "DbLayoutManager.h"
#include "DbLibraryInfo.h"
#include "DbPlotSettingsValidator.h"
#include "DbObjectName.h"
#include "DbPwdCacheImpl.h"
#include "DbSymbolTableRecord.h"
#include "KvError.h"
#include "KvRxModule.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "RxEventImpl.h"
#include "DbEntitiesModule.h"
#include "DbRoot/KvAuditInfo.h"
#include "Files/DbFileFacts.h"
#include "HiddenDrawings.h"
#include <algorithm>

KV_DEFINE_ABSTRACT_CLASS(KvDbHostAppServices, KvDbBaseHostAppServices);

namespace {

KvCmColor indexColor(KvUInt16 index) {
  KvCmColor color;
  color.setColorIndex(index);
  return color;
}

} // namespace

KvDbHostAppServices::KvDbHostAppServices() {
// The included list has one entry for each variable, and these macros turn an entry into the
// assignment of its default value. Fixed variables are initialized in the same way as the others.
#define KV_APP(Name, Type, Default, ...) m_##Name = Default;
#define KV_APP_FIXED KV_APP
#include "Variables/ApplicationVariables.def"
}

KvDbHostAppServices::~KvDbHostAppServices() = default;

// --- drawings

KvRxClass* KvDbHostAppServices::databaseClass() const { return KvDbDatabase::desc(); }

static void fillNewDrawing(KvDbDatabase* database, bool createDefault, KvDb::MeasurementValue measurement) {
  KvDbFileFacts::of(database).educationalStamp = database->appServices()->educationalPlotStamp();
  // A drawing that will be read from a file stays empty apart from its code page; only a default
  // drawing gets its initial contents here.
  if (createDefault)
    database->initialize(measurement);
  else
    KvDbDrawingSettings::of(database).setDWGCODEPAGE(kvCodePageForFiles(kvSystemCodePage()));
}

KvDbDatabasePtr KvDbHiddenDrawings::createDatabase(bool createDefault, KvDb::MeasurementValue measurement) const {
  const KvDbDatabasePtr database = KvDbDatabase::createObject();
  KvDbDatabaseState* const state = KvDbDatabaseState::getImpl(database);
  // Must be set before fillNewDrawing, which calls appServices() of the drawing.
  state->m_pAppServices = const_cast<KvDbHostAppServices*>(&m_host);
  // Unlike KvDbHostAppServices::createDatabase, this method does not fire databaseConstructed, the
  // event from which the collection of drawings learns of new ones.
  state->m_isHidden = true;
  fillNewDrawing(database, createDefault, measurement);
  return database;
}

KvDbDatabasePtr KvDbHostAppServices::createDatabase(bool createDefault, KvDb::MeasurementValue measurement) const {
  if (!kvSystemServices()) throw KvError(eNotInitialized);
  const KvDbDatabasePtr database = databaseClass()->create();
  KvDbDatabaseState::getImpl(database)->m_pAppServices = const_cast<KvDbHostAppServices*>(this);
  fillNewDrawing(database, createDefault, measurement);
  // Sent last, so that reactors receive a drawing that has its host and initial contents. For a
  // drawing from a file, this is still before the file is read.
  if (const KvSmartPtr<KvRxEventImpl> events = kvrxEvent()) events->fire_databaseConstructed(database);
  return database;
}

KvDbDatabasePtr KvDbHostAppServices::readFile(const KvString& path, bool allowCPConversion, bool partial,
                                              Kvg::FileShareMode shareMode, const KvString& password) {
  if (!kvSystemServices()) throw KvError(eNotInitialized);
  const KvSmartPtr<KvStreamBuf> stream =
      kvSystemServices()->openFile(path, Kvg::kFileRead, shareMode, Kvg::kOpenExisting);
  return readFile(stream, allowCPConversion, partial, password);
}

KvDbDatabasePtr KvDbHostAppServices::readFile(KvStreamBuf* stream, bool allowCPConversion, bool partial,
                                              const KvString& password) {
  // If reading throws, this smart pointer releases the partly read drawing.
  const KvDbDatabasePtr database = createDatabase(false);
  database->readFile(stream, {.allowCPConversion = allowCPConversion, .partial = partial, .password = password});
  return database;
}

KvDbDatabasePtr KvDbHostAppServices::recoverFile(KvStreamBuf* stream, KvDbAuditInfo* audit, const KvString& password) {
  const KvDbDatabasePtr database = createDatabase(false);
  // Owns the audit object only if the caller gave none, and keeps it alive until the file has been
  // read.
  const std::unique_ptr<KvDbAuditInfo> own(audit ? nullptr : kvdbEntitiesModule().createAuditInfo());
  if (!audit) audit = own.get();
  // This also changes an object of the caller, which keeps the setting afterwards.
  audit->setFixErrors(true);
  database->readFile(stream, {.password = password, .audit = audit});
  return database;
}

// --- files

KvSmartPtr<KvStreamBuf> KvDbHostAppServices::getHistoryFile(KvDbDatabase* database) {
  const KvString path = database->getFilename() + L".history";
  const Kvg::FileAccessMode access = Kvg::kFileRead | Kvg::kFileWrite;
  // The history is used only if it exists and can be both read and written; it is not created
  // here. For plan.dwg the file is plan.dwg.history.
  if (!kvSystemServices()->isFileAccessible(path, access)) return nullptr;
  return kvSystemServices()->openFile(path, access, Kvg::kShareDenyWrite, Kvg::kOpenExisting);
}

KvString KvDbHostAppServices::fileDialog(int, const KvString&, const KvString&, const KvString&, const KvString&) {
  return L"*unsupported*";
}

KvSmartPtr<KvPwdCache> KvDbHostAppServices::getPasswordCache() {
  // The lock covers both the test and the creation, so two threads cannot each create a cache.
  KvMutexAutoLock lock(m_pwdCacheMutex);
  if (m_pPwdCache.isNull()) m_pPwdCache = KvRxObjectImpl<KvPwdCacheImpl, KvPwdCache>::createObject();
  return m_pPwdCache;
}

// --- warnings

void KvDbHostAppServices::warning(const KvError& error) { warning(nullptr, error); }
void KvDbHostAppServices::warning(const char* group, const KvError& error) { warning(group, error.description()); }
void KvDbHostAppServices::warning(KvResult code, KvDbObjectId id) { warning(nullptr, code, id); }

void KvDbHostAppServices::warning(const char* group, KvResult code, KvDbObjectId id) {
  KvString text = getErrorDescription(code);
  if (!id.isNull()) {
    const KvDbObjectPtr object = id.openObject();
    // The object goes on a second line of the text. If it cannot be opened, its name is made from
    // the id alone.
    text += L"\n" + (object.isNull() ? kvDbGetObjectIdName(id) : kvDbGetObjectName(object));
  }
  warning(group, text);
}

KvString KvDbHostAppServices::fixName(const KvDbSymbolTableRecord* record) {
  return kvDbGenerateName(record->objectId(), this);
}

// --- information about the application

const KvString KvDbHostAppServices::program() { return kvdbGetLibraryInfo()->productText(); }
const KvString KvDbHostAppServices::companyName() { return kvdbGetLibraryInfo()->companyText(); }
const KvString KvDbHostAppServices::versionString() { return kvdbGetLibraryInfo()->versionText(); }
int KvDbHostAppServices::releaseMajorVersion() { return kKvRxApiVersion[0]; }
int KvDbHostAppServices::releaseMinorVersion() { return kKvRxApiVersion[1]; }

// --- optional services

KvSmartPtr<KvDbUndoController> KvDbHostAppServices::newUndoController() { return nullptr; }
KvSmartPtr<KvDbPageController> KvDbHostAppServices::newPageController() { return nullptr; }

void KvDbHostAppServices::getThumbSize(unsigned& width, unsigned& height) const {
  constexpr unsigned sizes[] = {64, 128, 256, 512, 1024, 1440, 1600, 1920, 2560};
  // The conversion makes a negative value a large index, which is then limited to the last size: 2
  // gives 256, while 9 and -1 both give 2560.
  const size_t index = static_cast<KvUInt16>(getTHUMBSIZE());
  width = height = sizes[std::min(index, std::size(sizes) - 1)];
}

KvResult KvDbHostAppServices::brepBuilder(KvBrepBuilder& builder, BrepType type) {
  const KvSmartPtr<KvRxDictionary> services = kvrxServiceDictionary();
  // The class is looked up by name, so this module does not depend on a modeler. If none is
  // registered, the caller gets eNoModeler; a registered class of the wrong kind throws.
  const KvSmartPtr<KvRxClass> cls = services.isNull() ? KvRxObjectPtr() : services->getAt(L"KvModelerGeometryCreator");
  const KvRxObjectPtr made = cls.isNull() ? KvRxObjectPtr() : cls->create();
  if (made.isNull()) return eNoModeler;
  auto* creator = dynamic_cast<KvModelerGeometryCreator*>(made.get());
  if (!creator) throw KvError_NotThatKindOfClass(made->isA(), nullptr);
  return creator->initBrepBuilder(builder, type);
}
