// Saving a drawing to the file from which it was read.
#include "Database/DbDatabaseState.h"
#include "DbFileFacts.h"
#include "DbRoot/KvHandleTree.h"
#include "KvRxSystemServices.h"
#include "KvStreamBuf.h"
#include "KvToolKit.h"

namespace {

// Returns the newest version, or the version of the original file if only that can store all data unchanged.
KvDb::DwgVersion versionToSave(KvDbDatabase* database) {
  const KvDb::DwgVersion original = database->originalFileVersion(), newest = KvDb::kDHL_CURRENT;
  if (database->originalFileType() != KvDb::kDwg || original == newest) return newest;
  if (!KvDbFileFacts::of(database).unreadSections.empty()) return original;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(database)->handleTree()); !it.done(); it.next()) {
    const KvDbObjectId id = it.getCurrentObjectId();
    const KvDbObjectPtr object = id->isObjectEffectivelyErased() ? nullptr : id.openObject();
    if (object.isNull()) continue;
    const KvDbObjectImpl* impl = KvDbSystemInternals::getImpl(object);
    if (!impl->fitsFile(KvDb::kDwg, newest) && impl->fitsFile(KvDb::kDwg, original)) return original;
  }
  return newest;
}

template<class Write> void saveBy(KvDbDatabase* database, bool savePreview, Write write) {
  try {
    database->closeInput();
    write(KvDbWriteOptions{KvDb::kDwg, versionToSave(database), savePreview});
  } catch (const KvError& error) {
    KvTrace(L"Exception (%ls) during file saving!\n", error.description().c_str());
    KV_ASSERT(false);
    throw;
  } catch (...) {
    KvTrace(L"Unknown Exception during file saving!\n");
    KV_ASSERT(false);
    throw;
  }
}

void checkIsDwgFile(const KvString& path) {
  constexpr KvUInt64 kLongestEmpty = 24;
  KvSmartPtr<KvStreamBuf> file;
  try {
    file = kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  } catch (const KvError_FileNotFound&) {
  }
  if (file.isNull() || file->length() <= kLongestEmpty) throw KvError(L"Can't save incrementally to an empty stream!");
  if (file->getByte() != 'A' || file->getByte() != 'C') throw KvError(L"Can't save incrementally to a non-dwg stream!");
}

} // namespace

void KvDbDatabase::save(KvStreamBuf* stream, bool savePreview) {
  if (!stream) throw KvError(eNullPointer);
  saveBy(this, savePreview, [&](const KvDbWriteOptions& options) {
    stream->rewind();
    writeFile(stream, options);
    stream->truncate();
  });
}

void KvDbDatabase::save(const KvString& path, bool savePreview) {
  checkIsDwgFile(path);
  if (path != getFilename()) throw KvError(L"Can't save incrementally using the specified path!");
  saveBy(this, savePreview, [&](const KvDbWriteOptions& options) { writeFile(path, options); });
}
