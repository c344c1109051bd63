// Saving a drawing to the file from which it was read.
#include "Database/DbDatabaseState.h"
#include "DbFileFacts.h"
#include "DbHostAppServices.h"
#include "DbIOModule.h"
#include "KvFirstException.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"
#include "Paging/DbPager.h"
#include "VersionToSave.h"

namespace {

// --- saving in place: only the changes are added to the file

constexpr KvUInt64 kLongestEmpty = 24;

// Another program may have changed the file without noting a save in it. Returns false for a file that cannot be read,
// which is then written anew. `mark` is read from the file if it is not known.
bool isFileOfDrawing(KvStreamBuf* stream, const KvDbDatabase* database, const KvDbSavedFile& saved,
                     const std::optional<KvDbSaveMark>& mark) {
  try {
    if (stream->length() <= kLongestEmpty || stream->length() != saved.length) return false;
    std::vector<KvUInt8> head(saved.head.size());
    stream->rewind();
    stream->getBytes(head.data(), static_cast<KvUInt32>(head.size()));
    return head == saved.head && (mark ? mark : kvdbSaveMarkOf(stream)) == kvdbSaveMarkOf(database);
  } catch (const KvError&) {
    return false;
  }
}

bool canSaveInPlace(KvStreamBuf* stream, KvDbDatabase* database, KvDb::DwgVersion version,
                    const std::optional<KvDbSaveMark>& mark = {}) {
  constexpr KvUInt32 kEncryptionFlags = 3;
  constexpr KvUInt64 kLongest = KvUInt64(3) << 30; // positions have 32 bits, and a new file may be shorter
  const std::optional<KvDbSavedFile>& saved = KvDbFileFacts::of(database).savedFile;
  if (!saved || version != KvDb::kDHL_CURRENT) return false;
  if (KvSecurityParams protection; database->securityParams(protection) || protection.flags & kEncryptionFlags)
    return false;
  const KvDbHostAppServices* host = database->appServices();
  const KvUInt64 percent = host ? static_cast<KvUInt64>(host->getISAVEPERCENT()) : 0;
  return percent != 0 && saved->length <= kLongest && 100 * saved->gaps <= percent * saved->length &&
         100 * saved->unused <= percent * saved->records && isFileOfDrawing(stream, database, *saved, mark);
}

// Returns false if the old file has turned out to be damaged or changed by another program. Nothing is written then.
bool saveInPlace(KvDbDatabase* database, KvStreamBuf* stream, bool savePreview) {
  const struct Mark {
    explicit Mark(KvDbDatabase* database) : state(KvDbDatabaseState::getImpl(database)) {
      state->setSavingInPlace(true);
    }
    ~Mark() { state->setSavingInPlace(false); }
    KvDbDatabaseState* state;
  } mark(database);
  try {
    database->writeFile(stream, {KvDb::kDwg, KvDb::kDHL_CURRENT, savePreview});
    return true;
  } catch (const KvError&) {
    if (KvDbFileFacts::of(database).savedFile) throw;
    return false;
  }
}

template<class Write> void saveBy(KvDbDatabase* database, Write write) {
  const KvDbDatabasePtr kept(database); // a reactor may release it
  const KvDbPassage passage(database);
  try {
    database->closeInput();
    write();
  } catch (const KvError& error) {
    KvTrace(L"Exception (%ls) during file saving!\n", error.description().c_str());
    KvAssert("false", __FILE__, __LINE__, "KVERR");
    throw;
  } catch (...) {
    KvTrace(L"Unknown Exception during file saving!\n");
    KvAssert("false", __FILE__, __LINE__, "KVERR");
    throw;
  }
}

KvSmartPtr<KvStreamBuf> openDwgFile(const KvString& path) {
  KvSmartPtr<KvStreamBuf> file;
  try {
    file = kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  } catch (const KvError_FileNotFound&) {
  }
  if (file.isNull() || file->length() <= kLongestEmpty) throw KvError(L"Can't save incrementally to an empty stream!");
  if (file->getByte() != 'A' || file->getByte() != 'C') throw KvError(L"Can't save incrementally to a non-dwg stream!");
  return file;
}

} // namespace

KvUInt32 getGapsAmount(const KvDbDatabase* database) {
  const std::optional<KvDbSavedFile>& saved = KvDbFileFacts::of(database).savedFile;
  return saved ? static_cast<KvUInt32>(saved->gaps) : 0;
}

void KvDbDatabase::save(KvStreamBuf* stream, bool savePreview) {
  if (!stream) throw KvError(eNullPointer);
  saveBy(this, [&] {
    const KvDb::DwgVersion version = kvdbVersionToSave(this);
    if (canSaveInPlace(stream, this, version) && saveInPlace(this, stream, savePreview)) return;
    stream->rewind();
    writeFile(stream, {KvDb::kDwg, version, savePreview});
    stream->truncate();
  });
}

void KvDbDatabase::save(const KvString& path, bool savePreview) {
  KvSmartPtr<KvStreamBuf> first = openDwgFile(path);
  if (path != getFilename()) throw KvError(L"Can't save incrementally using the specified path!");
  // this save may note a new mark before it turns out that somebody else has replaced the file
  const KvDbOwnFiles ownFiles = KvDbFileFacts::of(this).ownFiles;
  const auto markAtPath = [&] { // none if the file is damaged or cannot be opened now
    std::optional<KvDbSaveMark> found;
    KvFirstException().attempt([&] { found = kvdbSaveMarkOf(openDwgFile(path).get()); });
    return found;
  };
  bool canLosePath = false; // set once the file is open for writing; false if the application has stamps of its own
  const auto stampAtPath = [&] { return kvSystemServices()->fileStamp(path); };
  const auto hasLostPath = [&](KvStreamBuf* file) { return canLosePath && stampAtPath() != file->stamp(); };
  std::optional<KvDbSaveMark> mark;
  KvUInt64 damaged = 0; // the stamp of a file without a mark, whose reader opens it again and could wait for our lock
  const auto check = [&](KvStreamBuf* file) {
    const KvUInt64 stamp = file->stamp();
    if (damaged && stamp == damaged && !hasLostPath(file)) return;
    mark = kvdbSaveMarkOf(file);
    if (!mark || (hasLostPath(file) && stampAtPath())) // changed while it was read, or replaced before it was locked
      mark = markAtPath();
    if (!ownFiles.has(path, mark)) throw KvError(path + L": somebody else has saved a drawing to this file");
    if (!mark) damaged = stamp;
  };
  check(first);
  first.release();
  saveBy(this, [&] { // closes the input first, which may have locked the file
    const KvUInt64 stampBefore = stampAtPath();
    KvSmartPtr<KvStreamBuf> file = kvSystemServices()->openFile(path, Kvg::kFileRead | Kvg::kFileWrite,
                                                                Kvg::kShareDenyReadWrite, Kvg::kOpenExisting);
    canLosePath = stampAtPath() == file->stamp() || stampBefore == file->stamp();
    check(file);
    const KvDb::DwgVersion version = kvdbVersionToSave(this);
    if (!hasLostPath(file) && canSaveInPlace(file, this, version, mark) && saveInPlace(this, file, savePreview) &&
        !hasLostPath(file)) // another program may have put a new file in its place meanwhile
      return;
    file.release();
    try {
      writeFile(kvOpenToReplace(path, check).get(), {KvDb::kDwg, version, savePreview});
    } catch (...) {
      // the old file may have been written over and be damaged now
      if (mark && !markAtPath()) KvDbFileFacts::of(this).ownFiles.note(path, {});
      throw;
    }
  });
}
