/*
 * Answers questions about the user and about files with POSIX calls, and creates GUIDs. The file
 * queries go through regularFile(), so a missing path, a directory or a device counts as
 * inaccessible and has 0 as its stamp, time and size. Destroying a services object tells the root
 * layer, which falls back to its own if that object was in use.
 */
#include "KvRxSystemServices.h"

#include "KvFileStream.h"
#include "KvGuid.h"
#include "KvPath.h"
#include "KvRxLayer.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <optional>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

std::optional<struct stat> regularFile(const KvString& path) {
  struct stat status;
  if (stat(kvNativePath(path).c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  return status;
}

} // namespace

KvRxSystemServices::~KvRxSystemServices() { kvrxForgetServices(this); }

KvString KvRxSystemServices::userDisplayName() const {
  // The strings of `entry` lie in this buffer, so it must live until the name has been converted.
  // It is doubled as long as the call reports ERANGE.
  std::vector<char> texts(1024);
  passwd entry;
  passwd* user = nullptr;
  while (getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &user) == ERANGE) texts.resize(2 * texts.size());
  if (!user) return KvString();
  // The full name, office and telephone numbers, separated by commas.
  const std::string_view details = user->pw_gecos ? user->pw_gecos : "";
  // Without a comma, find() gives npos and the whole text is taken.
  const std::string_view fullName = details.substr(0, details.find(','));
  return KvString::fromUtf8(fullName.empty() ? user->pw_name : fullName);
}

bool KvRxStdServices::isFileAccessible(const KvString& path, KvUInt32 access) {
  const int mode = (access & Kvg::kFileRead ? R_OK : 0) | (access & Kvg::kFileWrite ? W_OK : 0);
  // AT_EACCESS tests the effective user and group, which also decide when the file is opened. With
  // neither flag the mode is 0, which asks only whether the file exists.
  return regularFile(path) && faccessat(AT_FDCWD, kvNativePath(path).c_str(), mode, AT_EACCESS) == 0;
}

KvSmartPtr<KvStreamBuf> KvRxStdServices::openFile(const KvString& path, Kvg::FileAccessMode access,
                                                  Kvg::FileShareMode share, Kvg::FileCreationDisposition disposition) {
  return KvFileStream::open(path, access, share, disposition);
}

KvUInt64 KvRxStdServices::fileStamp(const KvString& path) {
  const auto file = regularFile(path);
  if (!file) return 0;
  return kvStampOf(*file);
}

KvUInt32 KvRxStdServices::fileTimeStamp(const KvString& path) {
  const auto file = regularFile(path);
  if (!file) return 0;
  constexpr KvInt64 kLast = std::numeric_limits<KvUInt32>::max();
  // As 0 means that there is no file, a time of 0 or earlier becomes 1. Times beyond 32 bits stay
  // at 4294967295 instead of wrapping around.
  return static_cast<KvUInt32>(std::clamp<KvInt64>(file->st_mtim.tv_sec, 1, kLast));
}

KvUInt64 KvRxStdServices::fileSize(const KvString& path) {
  const auto file = regularFile(path);
  return file ? static_cast<KvUInt64>(file->st_size) : 0;
}

KvString KvRxStdServices::generateGuid() const { return KvGUID::random().toString(); }
