// Reading and writing drawing files through the file module, and what a drawing stores about its file.
#include "DbFileFacts.h"
#include "DbDwgFiler.h"
#include "DbIOModule.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "KvError.h"
#include "Host/HostReports.h"
#include "KvRxDynamicLinker.h"
#include "LongTransactions/DbLongTransactionImpl.h"
#include "Undo/DatabaseRecords.h"
#include "DbFilerController.h"
#include "KvPath.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include "Database/DbDatabaseState.h"
#include "DbLibraryInfo.h"
#include "VersionToSave.h"
#include "XRef/DbDrawingXrefs.h"
#include <algorithm>

// Looks the module up through the linker on each call and keeps no copy of it here. The cast
// checks that what was loaded under this name really is a KvDbIOModule; a module of another class
// is reported as KvError_NotThatKindOfClass, so callers can use the result without testing it.
KvSmartPtr<KvDbIOModule> kvdbIOModule() {
  const KvSmartPtr<KvRxModule> module = kvrxDynamicLinker()->loadModule(L"QX_DbIO", false);
  KvDbIOModule* const files = dynamic_cast<KvDbIOModule*>(module.get());
  if (!files) throw KvError_NotThatKindOfClass(module->isA(), nullptr);
  return files;
}

// Defaults for a module that does not override these methods: they throw eNotImplemented instead
// of quietly doing nothing. For saveMarkOf the error does not reach the callers of kvdbSaveMarkOf,
// which turns it into an absent mark.
void KvDbIOModule::writeFile(KvDbDatabase*, KvStreamBuf*, const KvDbWriteOptions&) { throw KvError(eNotImplemented); }
KvSmartPtr<KvDbFilerController> KvDbIOModule::createFilerController(KvStreamBuf*, bool) {
  throw KvError(eNotImplemented);
}
KvDbSaveMark KvDbIOModule::saveMarkOf(KvStreamBuf*) { throw KvError(eNotImplemented); }

KvSmartPtr<KvDbFilerController> KvDbFilerController::createFilerController(KvStreamBuf* stream, bool partial) {
  return kvdbIOModule()->createFilerController(stream, partial);
}

void KvDbDatabase::readFile(KvStreamBuf* stream, const KvDbReadOptions& options) {
  kvdbIOModule()->readFile(this, stream, options);
}

// The pointer returned by openFile is a temporary that lives until the end of the whole statement,
// so the stream stays open for as long as the other overload reads from it.
void KvDbDatabase::readFile(const KvString& path, const KvDbReadOptions& options, Kvg::FileShareMode shareMode) {
  readFile(kvSystemServices()->openFile(path, Kvg::kFileRead, shareMode, Kvg::kOpenExisting).get(), options);
}

// The overload for a path ends here too, so the warning and the choice of version apply to both.
// An unfinished long transaction only causes a warning; the drawing is still written.
void KvDbDatabase::writeFile(KvStreamBuf* stream, const KvDbWriteOptions& options) {
  if (kvdbHasLongTransaction(this)) kvdbHostOf(this).warning(kvdbHostOf(this).formatMessage(msgSavedDuringEdit));
  // Has to stay in scope until the module has finished writing; it is also destroyed if writing
  // throws.
  const KvDbDrawingXrefs::OwnNames ownNames(this);
  KvDbWriteOptions chosen = options;
  // A version of zero means that the caller leaves the choice open. A DWG file then gets the
  // version from kvdbVersionToSave, any other type gets kDHL_CURRENT. The options are copied
  // because the caller's are const.
  if (!chosen.version) chosen.version = options.type == KvDb::kDwg ? kvdbVersionToSave(this) : KvDb::kDHL_CURRENT;
  kvdbIOModule()->writeFile(this, stream, chosen);
}

void KvDbDatabase::writeFile(const KvString& path, const KvDbWriteOptions& options) {
  const KvSmartPtr<KvStreamBuf> file = kvOpenToReplace(path);
  file->secureRoom(0); // opens it: a missing folder is reported before the drawing is converted
  writeFile(file.get(), options);
}

bool KvDbDatabase::isDatabaseLoading() const { return KvDbDatabaseState::getImpl(this)->isDatabaseLoading(); }
bool KvDbDatabase::isDatabaseConverting() const { return KvDbDatabaseState::getImpl(this)->isDatabaseConverting(); }
bool KvDbDatabase::isPerObjectConverting() const { return KvDbDatabaseState::getImpl(this)->isPerObjectConverting(); }

// --- file properties

bool KvDbDatabase::isEMR() const { return KvDbFileFacts::of(this).educationalStamp != 0; }
KvInt32 KvDbDatabase::indexingMode() const { return KvDbFileFacts::of(this).m_indexingMode; }
void KvDbDatabase::setIndexingMode(KvInt32 mode) { KvDbFileFacts::of(this).m_indexingMode = mode; }

// This version is kept apart from the one that originalFileVersion() returns: noteLoad() sets that
// one and leaves this one alone. The pointer is optional, and null skips the maintenance release.
KvDb::DwgVersion KvDbDatabase::originalFileSavedByVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDbFileFacts::of(this).savedByMaintRelease;
  return KvDbFileFacts::of(this).savedByVersion;
}

KvString kvFileWasSavedByKVGSoftware(const KvDbDatabase* database) {
  const KvDwgWatermark::Product mark = KvDbFileFacts::of(database).getDwgFileWasSavedByKvgSoftware();
  if (mark.version[0] == 0) return KvString();
  return KvString().format(L"%ls %d.%d.%d.%d", kvdbGetLibraryInfo()->productText().c_str(), mark.version[0],
                           mark.version[1], mark.version[2], mark.version[3]);
}

// Records where the drawing came from and also makes that name its current one. A later
// setFilename() changes only the current name, so originalFilename() still returns the loaded one.
// The current file version is not touched here; kvDbSetCurrentVersion() does that.
void KvDbFileFacts::noteLoad(const KvString& fileName, KvDb::SaveType type, KvDb::DwgVersion version,
                             KvDb::MaintReleaseVer maintRelease) {
  m_originalFileName = fileName;
  m_originalFileType = type;
  m_originalVersion = version;
  m_originalMaintRelease = maintRelease;
  drawing()->setFilename(fileName);
}

// Built from the drawing's present values, so it changes as soon as either of them does. A file
// holds the state last saved or read only if its own mark equals this one.
KvDbSaveMark kvdbSaveMarkOf(const KvDbDatabase* drawing) {
  return {drawing->getTDUUPDATE(), drawing->getVERSIONGUID()};
}

// Every KvError becomes an empty result, so a caller cannot tell a damaged file from a module that
// does not support marks. Other exceptions pass through.
std::optional<KvDbSaveMark> kvdbSaveMarkOf(KvStreamBuf* dwgFile) {
  try {
    return kvdbIOModule()->saveMarkOf(dwgFile);
  } catch (const KvError&) {
    return {};
  }
}

// The path is resolved when it is noted, so that has() can compare plain strings. Entries are
// appended even if the same file is already listed, because has() depends on their order.
void KvDbOwnFiles::note(const KvString& fileName, const std::optional<KvDbSaveMark>& mark) {
  m_marks.emplace_back(kvRealPath(fileName), mark);
}

// Searches from the newest entry to the oldest. After the notes (A, 1), (B, 2), (A, 3), mark 3 is
// accepted at A, but mark 1 or 2 is refused there, since the entry (A, 3) ends the search. At a
// path C that was never noted, all three marks are accepted. A path that resolves to an empty
// string matches no entry by name.
bool KvDbOwnFiles::has(const KvString& fileName, const std::optional<KvDbSaveMark>& mark) const {
  const std::string path = kvRealPath(fileName);
  bool isLast = true; // no other file with a name has been noted since
  for (auto each = m_marks.rbegin(); each != m_marks.rend(); ++each) {
    const bool isThisPath = !path.empty() && each->first == path;
    // All files without a mark look alike, so equality alone proves nothing for them. They are
    // accepted only if the entry is for this path, or if it is the newest named entry or an
    // unnamed one after it.
    if (each->second == mark && (mark || isThisPath || isLast)) return true;
    if (isThisPath && each->second) return false; // a damaged file may have been restored
    isLast = isLast && each->first.empty();
  }
  return false;
}

KvDb::SaveType KvDbDatabase::originalFileType() const { return KvDbFileFacts::of(this).m_originalFileType; }
KvString KvDbDatabase::originalFilename() const { return KvDbFileFacts::of(this).m_originalFileName; }
KvString KvDbDatabase::getFilename() const { return KvDbFileFacts::of(this).m_fileName; }
void KvDbDatabase::setFilename(const KvString& name) { KvDbFileFacts::of(this).m_fileName = name; }
KvInt32 KvDbDatabase::numberOfSaves() const { return KvDbFileFacts::of(this).m_saves.count; }

KvDb::DwgVersion KvDbDatabase::lastSavedAsVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDbFileFacts::of(this).m_saves.lastMaintRelease;
  return KvDbFileFacts::of(this).m_saves.lastVersion;
}

// The parameters are filled in even if the result is false. With flags of 1 and an empty password
// the method returns false, yet params.flags is 1; canSaveInPlace() relies on this when it tests
// the flags separately.
bool KvDbDatabase::securityParams(KvSecurityParams& params) const {
  params = KvDbFileFacts::of(this).m_securityParams;
  return params.flags != 0 && !params.password.isEmpty();
}

void KvDbDatabase::setSecurityParams(const KvSecurityParams& params, bool) {
  KvDbFileFacts::of(this).m_securityParams = params;
}

KvDb::DwgVersion KvDbDatabase::originalFileVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDbFileFacts::of(this).m_originalMaintRelease;
  return KvDbFileFacts::of(this).m_originalVersion;
}

KvDb::DwgVersion KvDbDatabase::version(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDbFileFacts::of(this).m_maintRelease;
  return KvDbFileFacts::of(this).m_version;
}

// The old values must be recorded before they are overwritten. If no undo record is begun, the
// version is changed all the same.
void kvDbSetCurrentVersion(KvDbDatabase* database, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease) {
  KvDbFileFacts& facts = KvDbFileFacts::of(database);
  if (const KvPartialRecord undo = kvdbBeginUndoRecord(database, kUndoFileVersion)) {
    undo->wrInt16(static_cast<KvInt16>(facts.m_version));
    undo->wrInt16(static_cast<KvInt16>(facts.m_maintRelease));
  }
  facts.m_version = version;
  facts.m_maintRelease = maintRelease;
}

// Reads in the order in which kvDbSetCurrentVersion() writes: version, then maintenance release.
// The version needs its own statement, because C++ does not fix the order in which arguments are
// evaluated. Setting the values through that function records the replaced ones in turn, so the
// replay can itself be reversed.
void kvdbReplayFileVersion(KvDbDatabase* database, int, KvDbDwgFiler* filer) {
  const auto version = static_cast<KvDb::DwgVersion>(filer->rdInt16());
  kvDbSetCurrentVersion(database, version, static_cast<KvDb::MaintReleaseVer>(filer->rdInt16()));
}

namespace {

// Calls number16 four times, number32 twice and flag once, except for values that the version does not have.
template<class Number16, class Number32, class Flag>
void forChecksum(const KvDbDwgFiler* filer, Number16 number16, Number32 number32, Flag flag) {
  // Reader and writer share this function so that their layouts cannot drift apart. Versions up to
  // vAC13 have no values, those up to vAC15 have the four 16-bit ones, and later ones add two
  // 32-bit values and a flag.
  const KvDb::DwgVersion version = filer->dwgVersion();
  if (version <= KvDb::vAC13) return;
  for (int i = 0; i < 4; ++i) number16();
  if (version <= KvDb::vAC15) return;
  for (int i = 0; i < 2; ++i) number32();
  flag();
}

} // namespace

void KvDbFileFacts::dwgOutChecksum(KvDbDwgFiler* filer) {
  forChecksum(
      filer, [=] { filer->wrInt16(-1); }, [=] { filer->wrInt32(0); }, [=] { filer->wrBool(false); });
}

// The values are read only to move the filer past them. Errors other than
// KvError_DwgObjectImproperlyRead still reach the caller.
void KvDbFileFacts::dwgInChecksum(KvDbDwgFiler* filer) {
  try {
    forChecksum(
        filer, [=] { filer->rdInt16(); }, [=] { filer->rdInt32(); }, [=] { filer->rdBool(); });
  } catch (const KvError_DwgObjectImproperlyRead&) {
  }
}
