/*
 * Reads and writes a regular file through one buffer of 64 KiB, which covers the file from m_start
 * on, while m_position is where the next transfer begins. Transfers that fit go through the
 * buffer; larger ones flush it and use the file directly. To start empty, open prefers not to cut
 * an existing file: newReplacement makes a temporary file beside it, and takePlace gives that the
 * old rights and renames it over the old one. Failures are thrown as KvError, except in the
 * destructor, which only traces a failed flush.
 */
#include "KvFileStream.h"

#include "KvAssert.h"
#include "KvError.h"
#include "KvPath.h"
#include "KvRxSystemServices.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <system_error>
#include <unistd.h>
#include <vector>

namespace {

class FileHandle {
public:
  explicit FileHandle(int file) : m_file(file) {}
  FileHandle(const FileHandle&) = delete;
  FileHandle& operator=(const FileHandle&) = delete;
  ~FileHandle() {
    if (m_file >= 0) close(m_file);
  }
  operator int() const { return m_file; }
  int detach() { return std::exchange(m_file, -1); }

private:
  int m_file;
};

// Repeats a system call that a signal has cut short. The call must report failure by a negative
// result and errno.
template<class Call> auto untilNotInterrupted(Call call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

KvError systemError(const KvString& path, int reason) {
  return KvError(path + L": " + KvString::fromUtf8(std::generic_category().message(reason)));
}

[[noreturn]] void throwFileError(const KvString& path, int reason, bool isCreating = false) {
  if (reason != ENOENT && reason != ENOTDIR) throw systemError(path, reason);
  KvError_FileNotFound error(path);
  if (isCreating) error.attachPreviousError(KvError(L"its folder does not exist"));
  // Thrown as the local object: attachPreviousError returns a KvError&, and throwing that would
  // lose the derived type.
  throw error;
}

int openFlags(Kvg::FileAccessMode access, Kvg::FileCreationDisposition disposition) {
  const bool reads = access & Kvg::kFileRead, writes = access & Kvg::kFileWrite;
  if (!reads && !writes) throw KvError(eInvalidInput);
  const int flags = !writes ? O_RDONLY : reads ? O_RDWR : O_WRONLY;
  switch (disposition) {
  case Kvg::kCreateNew: return flags | O_CREAT | O_EXCL;
  // No O_TRUNC here or for kTruncateExisting: KvFileStream::open empties the file afterwards, once
  // the share mode has been checked.
  case Kvg::kCreateAlways:
  case Kvg::kOpenAlways: return flags | O_CREAT;
  case Kvg::kOpenExisting:
  case Kvg::kTruncateExisting: return flags;
  }
  throw KvError(eInvalidInput);
}

int openRegularFile(const KvString& path, int flags) {
  const std::string native = kvNativePath(path);
  flags |= O_CLOEXEC | O_NOCTTY | O_NONBLOCK; // opening a pipe or a terminal must not block: it is rejected below
  FileHandle file(untilNotInterrupted([&] { return open(native.c_str(), flags, 0666); }));
  struct stat status;
  if (file < 0 || fstat(file, &status) != 0) throwFileError(path, errno, flags & O_CREAT);
  if (!S_ISREG(status.st_mode)) throw KvError(path + L": not a regular file");
  return file.detach();
}

// Share modes only restrict other writers. Readers take no lock, and a file system without locks is not an error.
void lockForWriter(const KvString& path, int file, Kvg::FileAccessMode access, Kvg::FileShareMode share) {
  const bool alone = share == Kvg::kShareDenyReadWrite || share == Kvg::kShareDenyWrite;
  if (!(access & Kvg::kFileWrite)) return;
  // A writer that denies nothing still asks for a shared lock for a moment, which fails while
  // another writer holds the exclusive one.
  if (flock(file, (alone ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0 && errno == EWOULDBLOCK)
    throw KvError(path + L": another writer has opened the file");
  if (!alone) flock(file, LOCK_UN); // others may deny writing from now on
}

constexpr const char* kAccessList = "system.posix_acl_access"; // the rights of further users and groups

std::vector<char> accessListOf(const std::string& path) { // empty if the file has none
  constexpr size_t kLongest = 0x10000;                    // for any file system
  std::vector<char> list(kLongest);
  list.resize(static_cast<size_t>(std::max<ssize_t>(0, getxattr(path.c_str(), kAccessList, list.data(), kLongest))));
  return list;
}

// Gives the file the owner, group and access rights of the one that it replaces. Only an administrator can keep the
// owner. If the group or the access list cannot be kept, the members of the group get no more rights than everybody:
// the mode of a file with a list does not tell their rights, but the most that the list gives to anybody.
void takeOverRights(const KvString& path, int file, const std::string& oldPath, const struct stat& old) {
  // Owner and group are set by separate calls, so that a refused change of owner does not also
  // prevent that of the group.
  const bool keepsGroup = fchown(file, static_cast<uid_t>(-1), old.st_gid) == 0;
  [[maybe_unused]] const int keptOwner = fchown(file, old.st_uid, static_cast<gid_t>(-1));
  const std::vector<char> list = accessListOf(oldPath);
  // It must go before fchmod, which on a file with a list would set the mask of the list instead
  // of the rights of the group.
  fremovexattr(file, kAccessList); // that of the folder, which new files get
  const mode_t ofAll = old.st_mode & 0007, rights = old.st_mode & 0777;
  // With mode 0664 and a lost group, the mask is 0747, which leaves 0644: the group may read like
  // everybody, but not write.
  if (fchmod(file, keepsGroup && list.empty() ? rights : rights & (0707 | ofAll << 3)) != 0)
    throwFileError(path, errno);
  if (keepsGroup && !list.empty()) fsetxattr(file, kAccessList, list.data(), list.size(), 0); // also sets the mode
}

} // namespace

KvUInt64 kvStampOf(const struct stat& file) {
  const KvUInt64 modified =
      static_cast<KvUInt64>(file.st_mtim.tv_sec) * 1000000000 + static_cast<KvUInt64>(file.st_mtim.tv_nsec);
  // Size and inode help to tell files with equal times apart; 0 is raised to 1 because kvStampAt
  // returns 0 for a missing file.
  return std::max<KvUInt64>(1, modified ^ static_cast<KvUInt64>(file.st_size) ^ file.st_ino);
}

KvUInt64 kvStampAt(const std::string& nativePath) {
  struct stat file;
  return stat(nativePath.c_str(), &file) == 0 ? kvStampOf(file) : 0;
}

KvSmartPtr<KvFileStream> KvFileStream::newReplacement(const KvString& name) const {
  KvSmartPtr<KvFileStream> stream = KvRxObjectImpl<KvFileStream>::createObject();
  stream->m_path = name;
  stream->m_access = m_access;
  // Links are resolved, so that the rename replaces the file itself and not a link to it.
  stream->m_target = kvRealPath(m_path);
  struct stat target; // still a link if it leads to an open file whose path is gone or closed to us
  if (lstat(stream->m_target.c_str(), &target) == 0 && S_ISLNK(target.st_mode)) return nullptr;
  // In the same folder, because rename works only within one file system: /a/b.txt gives
  // /a/.new-XXXXXX, where mkostemp replaces the six X.
  std::string temporary = stream->m_target.substr(0, stream->m_target.rfind('/') + 1) + ".new-XXXXXX";
  stream->m_file = mkostemp(temporary.data(), O_CLOEXEC); // nobody else may read it
  // Null lets open fall back on cutting the file in place; other failures, such as a full disk,
  // throw.
  if (stream->m_file < 0 && (errno == EACCES || errno == EPERM || errno == EROFS)) return nullptr;
  if (stream->m_file < 0) throwFileError(name, errno);
  // Set only once the file exists, since the destructor deletes what is named here.
  stream->m_temporary = std::move(temporary);
  return stream;
}

// The order matters: bytes, then rights, then the rename, so that whoever opens the path finds
// either the old file or the new one with its content and rights in place. If a step throws,
// m_temporary is still set and the destructor removes the file.
void KvFileStream::takePlace() {
  flush();
  struct stat old;
  if (stat(m_target.c_str(), &old) == 0) takeOverRights(m_path, m_file, m_target, old);
  if (rename(m_temporary.c_str(), m_target.c_str()) != 0) throwFileError(m_path, errno);
  m_temporary.clear();
}

bool KvFileStream::isAt(const std::string& path) const {
  struct stat own, found;
  return fstat(m_file, &own) == 0 && stat(path.c_str(), &found) == 0 && found.st_ino == own.st_ino;
}

void KvFileStream::waitForDisk() {
  flush();
  if (untilNotInterrupted([&] { return fsync(m_file); }) != 0)
    throw KvError(eWriteFailed).attachPreviousError(systemError(m_path, errno));
}

KvSmartPtr<KvStreamBuf> KvFileStream::open(const KvString& path, Kvg::FileAccessMode access, Kvg::FileShareMode share,
                                           Kvg::FileCreationDisposition disposition) {
  KvSmartPtr<KvFileStream> stream = KvRxObjectImpl<KvFileStream>::createObject();
  stream->m_path = path;
  stream->m_access = access;
  stream->m_file = openRegularFile(path, openFlags(access, disposition));
  stream->setShareMode(share);
  const bool startsEmpty = disposition == Kvg::kCreateAlways || disposition == Kvg::kTruncateExisting;
  if (startsEmpty && stream->length() > 0) { // programs that have the old file open keep its content
    if (const KvSmartPtr<KvFileStream> empty = stream->newReplacement(path); !empty.isNull()) {
      // The lock belongs to the open file, not to the path, so the replacement needs its own
      // before it appears under the name.
      empty->setShareMode(share);
      empty->takePlace();
      stream = empty;
    } else {
      stream->truncate();
    }
  }
  return stream;
}

KvFileStream::~KvFileStream() {
  if (m_file < 0) return;
  try {
    flush();
  } catch (...) {
    KvTrace(L"%ls: the last bytes are lost\n", m_path.c_str());
  }
  if (!isForked()) flock(m_file, LOCK_UN); // closing does not end the lock while a forked process has the file open
  close(m_file);
  if (!m_temporary.empty() && !isForked()) unlink(m_temporary.c_str());
}

KvUInt64 KvFileStream::stamp() const {
  struct stat status;
  if (fstat(m_file, &status) != 0) throwFileError(m_path, errno);
  return kvStampOf(status);
}

// The whole range is allocated: the old file may have holes.
void KvFileStream::secureRoom(KvUInt64 n) {
  requireAccess(Kvg::kFileWrite);
  flush();
  const KvUInt64 end = length();
  if (m_position == end || n == 0) return;
  int failure;
  // posix_fallocate returns the error instead of setting errno, so untilNotInterrupted would not
  // notice an interruption.
  do failure = posix_fallocate(m_file, static_cast<off_t>(m_position), static_cast<off_t>(n));
  while (failure == EINTR);
  if (failure == 0) return;
  // A partial allocation may have lengthened the file, so it goes back to its old length.
  if (ftruncate(m_file, static_cast<off_t>(end)) != 0) KvTrace(L"%ls has grown\n", m_path.c_str());
  throw KvError(eWriteFailed).attachPreviousError(systemError(m_path, failure));
}

KvUInt64 KvFileStream::length() const {
  struct stat status;
  if (fstat(m_file, &status) != 0) throwFileError(m_path, errno);
  const KvUInt64 written = static_cast<KvUInt64>(status.st_size);
  // Buffered bytes count even before they are written: 100 bytes on the disk and an unwritten
  // range that ends at 120 give 120.
  return hasUnwritten() ? std::max(written, m_start + m_unwrittenEnd) : written;
}

void KvFileStream::truncate() {
  requireAccess(Kvg::kFileWrite);
  // With m_start 0, bytes 40 to 80 unwritten and the position at 60, only 40 to 60 are still
  // written; at position 30, nothing is.
  if (m_position <= m_start + m_unwritten) // what follows the new end may have no room on the disk
    m_unwritten = m_unwrittenEnd = 0;
  else
    m_unwrittenEnd = static_cast<KvUInt32>(std::min<KvUInt64>(m_unwrittenEnd, m_position - m_start));
  flush();
  if (untilNotInterrupted([&] { return ftruncate(m_file, static_cast<off_t>(m_position)); }) != 0)
    throw KvError(eWriteFailed).attachPreviousError(systemError(m_path, errno));
  m_start = m_position;
  m_filled = 0;
}

KvUInt64 KvFileStream::seek(KvInt64 offset, KvDb::FilerSeekType from) {
  KvUInt64 origin = 0;
  switch (from) {
  case KvDb::kSeekFromStart: break;
  case KvDb::kSeekFromCurrent: origin = m_position; break;
  case KvDb::kSeekFromEnd: origin = length(); break;
  default: throw KvError(eInvalidInput);
  }
  KvInt64 sum;
  if (__builtin_add_overflow(origin, offset, &sum) || sum < 0) throw KvError(eEndOfData);
  const KvUInt64 target = static_cast<KvUInt64>(sum);
  // Within the buffer no system call is needed; the position just after its last valid byte counts
  // as inside.
  const bool inBuffer = target >= m_start && target - m_start <= m_filled;
  if (!inBuffer && target > length()) throw KvError(eEndOfData);
  return m_position = target;
}

KvUInt8 KvFileStream::getByte() {
  KvUInt8 value;
  getBytes(&value, 1);
  return value;
}

void KvFileStream::getBytes(void* buffer, KvUInt32 n) {
  requireAccess(Kvg::kFileRead);
  if (n == 0) return;
  if (n <= kBufferSize) {
    // The buffer restarts at m_position if it lacks some of the bytes: when it holds 0 to 100, a
    // read of 20 at 90 refills it from 90. If it is still too short, the file ends there, and the
    // position stays.
    if (!isBuffered(n)) fillBuffer();
    if (!isBuffered(n)) throw KvError(eEndOfData);
    std::memcpy(buffer, &m_buffer[m_position - m_start], n);
  } else {
    flush();
    if (m_position + n > length() || readAt(m_position, buffer, n) < n) throw KvError(eEndOfData);
  }
  m_position += n;
}

void KvFileStream::putBytes(const void* buffer, KvUInt32 n) {
  requireAccess(Kvg::kFileWrite);
  if (n == 0) return;
  if (n > kBufferSize) {
    flush();
    writeAt(m_position, buffer, n);
    m_filled = 0; // it may have the old bytes
  } else {
    if (!joinsBuffer(n)) {
      flush();
      m_start = m_position;
      m_filled = 0;
    }
    const KvUInt32 begin = static_cast<KvUInt32>(m_position - m_start), end = begin + n;
    std::memcpy(&m_buffer[begin], buffer, n);
    m_filled = std::max(m_filled, end);
    // After a flush m_unwritten is 0, so taking the minimum with it would write unchanged bytes
    // again.
    m_unwritten = hasUnwritten() ? std::min(m_unwritten, begin) : begin;
    m_unwrittenEnd = std::max(m_unwrittenEnd, end);
  }
  m_position += n;
}

void KvFileStream::setShareMode(Kvg::FileShareMode mode) {
  lockForWriter(m_path, m_file, m_access, mode);
  m_share = mode;
}

void KvFileStream::flush() {
  if (!hasUnwritten()) return;
  writeAt(m_start + m_unwritten, &m_buffer[m_unwritten], m_unwrittenEnd - m_unwritten);
  // Cleared only after success: if writeAt throws, the bytes stay marked and a later flush tries
  // again.
  m_unwritten = m_unwrittenEnd = 0;
}

bool KvFileStream::joinsBuffer(KvUInt32 n) const {
  if (m_position < m_start || m_position > m_start + m_filled || m_position + n > m_start + kBufferSize) return false;
  const KvUInt64 begin = m_position - m_start;
  // A single range describes the unwritten bytes, so it must not have a gap: with 40 to 50
  // unwritten, 4 bytes at 50 join and make it 40 to 54, but 4 bytes at 60 force a flush.
  return !hasUnwritten() || (begin <= m_unwrittenEnd && begin + n >= m_unwritten);
}

void KvFileStream::fillBuffer() {
  flush();
  m_filled = 0;
  m_start = m_position;
  m_filled = static_cast<KvUInt32>(readAt(m_start, m_buffer.get(), kBufferSize));
}

size_t KvFileStream::readAt(KvUInt64 offset, void* bytes, size_t n) const {
  size_t done = 0;
  // pread may return fewer bytes than asked for before the end of the file; only 0 means the end.
  while (done < n) {
    const ssize_t count = untilNotInterrupted([&] {
      return pread(m_file, static_cast<KvUInt8*>(bytes) + done, n - done, static_cast<off_t>(offset + done));
    });
    if (count < 0) throwFileError(m_path, errno);
    if (count == 0) break;
    done += static_cast<size_t>(count);
  }
  return done;
}

void KvFileStream::writeAt(KvUInt64 offset, const void* bytes, size_t n) {
  for (size_t done = 0; done < n;) {
    const ssize_t count = untilNotInterrupted([&] {
      return pwrite(m_file, static_cast<const KvUInt8*>(bytes) + done, n - done, static_cast<off_t>(offset + done));
    });
    // A count of 0 could repeat forever, so it is reported as a full disk.
    if (count <= 0) throw KvError(eWriteFailed).attachPreviousError(systemError(m_path, count < 0 ? errno : ENOSPC));
    done += static_cast<size_t>(count);
  }
}

void KvFileStream::requireAccess(Kvg::FileAccessMode access) const {
  if (!(m_access & access)) throw KvError(eNotImplemented);
}
