// KvReplacingFile: see kvOpenToReplace. The application's system services are only asked to open the file: they may map
// its name, and have no operation that renames.
#include "KvError.h"
#include "KvFileStream.h"
#include "KvPath.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include <unistd.h>

namespace {

class KvReplacingFile : public KvStreamBuf {
public:
  KvReplacingFile(const KvString& path, KvCheckOfOldFile check) : m_path(path), m_check(std::move(check)) {}
  ~KvReplacingFile() override {
    const bool isOwn = isPlaceholder();
    m_pNew.release();
    if (isOwn && !ownStream()->isForked()) unlink(m_target.c_str());
  }

  KvString fileName() const override { return m_path; }
  void putByte(KvUInt8 value) override { putBytes(&value, 1); }
  void putBytes(const void* buffer, KvUInt32 n) override {
    open();
    written().putBytes(buffer, n);
  }
  void secureRoom(KvUInt64 n) override {
    open();
    if (m_pNew.isNull()) written().secureRoom(n);
  }
  void flush() override;

private:
  void open();
  // Whether the file at the path is the one that this object has created, and no other program has written to it.
  bool isPlaceholder() const {
    return m_isCreated && ownStream() && ownStream()->isAt(m_target) && (m_pNew.isNull() || m_pOld->length() == 0);
  }
  KvFileStream* ownStream() const { return dynamic_cast<KvFileStream*>(m_pOld.get()); }
  KvStreamBuf& written() { return m_pNew.isNull() ? *m_pOld : static_cast<KvStreamBuf&>(*m_pNew); }

  KvString m_path;
  KvCheckOfOldFile m_check;
  KvSmartPtr<KvStreamBuf> m_pOld;  // locked against other writers
  KvSmartPtr<KvFileStream> m_pNew; // null if the old file is overwritten
  bool m_isCreated = false;        // by this object, so it is removed after a failure
  std::string m_target;            // the native path
  KvUInt64 m_stamp = 0;            // of the old file, before it is checked
};

void KvReplacingFile::open() {
  if (!m_pOld.isNull()) return;
  KvRxSystemServices* system = kvrxSystemServices();
  const bool isMissing = system->fileStamp(m_path) == 0;
  m_target = kvRealPath(m_path); // removing the file must need no memory
  // Fails if the file is write-protected or in use.
  const KvSmartPtr<KvStreamBuf> old =
      system->openFile(m_path, Kvg::kFileRead | Kvg::kFileWrite, Kvg::kShareDenyReadWrite, Kvg::kOpenAlways);
  const bool isCreated = isMissing && old->length() == 0;
  if (const auto* file = dynamic_cast<KvFileStream*>(old.get())) m_stamp = file->stamp();
  if (m_check && !isCreated) {
    m_check(old);
    old->rewind();
  }
  m_isCreated = isCreated;
  m_pOld = old;
  if (isCreated) m_target = kvRealPath(m_path); // a link may have led to a missing file
  if (const KvFileStream* file = ownStream()) m_pNew = file->newReplacement(m_path);
}

void KvReplacingFile::flush() {
  if (m_pOld.isNull()) return;
  if (m_pNew.isNull()) {
    m_pOld->truncate();
    m_pOld->flush();
  } else {
    m_pNew->waitForDisk();
    const KvUInt64 stamp = m_check ? kvStampAt(m_pNew->target()) : 0;
    if (stamp && stamp != m_stamp && !isPlaceholder()) // changed or replaced by a program that takes no locks
      m_check(KvFileStream::open(ownStream()->fileName(), Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting));
    m_pNew->takePlace();
  }
  m_isCreated = false;
  m_pNew.release();
  m_pOld.release();
}

} // namespace

KvSmartPtr<KvStreamBuf> kvOpenToReplace(const KvString& path, KvCheckOfOldFile check) {
  return KvRxObjectImpl<KvReplacingFile>::createObject(path, std::move(check)).get();
}
