#include "KvPath.h"

#include <algorithm>
#include <sys/stat.h>

namespace {

bool hasDriveLetter(const std::string& path) {
  if (path.size() < 2 || path[1] != ':') return false;
  const char letter = path[0] | 0x20;
  return letter >= 'a' && letter <= 'z';
}

} // namespace

std::string kvNativePath(const KvString& path) {
  std::string native = path.toUtf8();
  const bool foreign = hasDriveLetter(native);
  if (!foreign && native.find('\\') == std::string::npos) return native;
  struct stat status;
  if (stat(native.c_str(), &status) == 0) return native;
  if (foreign) return {};
  std::replace(native.begin(), native.end(), '\\', '/');
  return native;
}

KvString kvFromNativePath(const char* path) { return KvString::fromUtf8(path); }
