#include "DbRoot/KvFontMapper.h"

#include "DbRoot/KvDbBaseHostAppServices.h"
#include "KvError.h"
#include "KvPath.h"
#include "KvRxInit.h"
#include "KvStreamBuf.h"
#include "KvThreads.h"
#include <map>
#include <string>

namespace {

using Names = std::map<KvString, KvString, KvString::lessnocase>;

struct FontMap {
  KvUInt64 stamp = 0;
  bool isRead = false;  // otherwise, the file is tried again at the next call
  Names byName, byStem; // the first line for a name is used
};

KvString stemOf(const KvString& name) {
  const int dot = name.reverseFind(L'.');
  return dot >= kvFileNameStart(name) ? name.left(dot) : name;
}

void addLine(FontMap& map, KvString line) {
  const int middle = line.find(L';');
  if (middle < 0) return;
  const KvString name = line.left(middle).trimLeft().trimRight(),
                 replacement = line.mid(middle + 1).trimLeft().trimRight();
  if (name.isEmpty() || replacement.isEmpty()) return;
  map.byName.emplace(name, replacement);
  map.byStem.emplace(stemOf(name), replacement);
}

void readFile(FontMap& map, const KvString& fileName, KvRxSystemServices& system) {
  constexpr KvUInt64 kLongest = 1 << 24;
  KvSmartPtr<KvStreamBuf> file = system.openFile(fileName, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  if (file->length() > kLongest) throw KvError(eInvalidInput);
  std::string bytes(file->length(), '\0');
  file->getBytes(bytes.data(), static_cast<KvUInt32>(bytes.size()));
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.erase(0, 3);
  for (size_t start = 0, end; start < bytes.size(); start = end + 1) {
    end = std::min(bytes.find('\n', start), bytes.size());
    addLine(map, KvString::fromUtf8(std::string_view(bytes).substr(start, end - start)));
  }
}

KvString find(const Names& names, const KvString& name) {
  const auto hit = names.find(name);
  return hit == names.end() ? KvString() : hit->second;
}

} // namespace

KvString KvFontMapper::getName(const KvString& font, KvDbBaseHostAppServices& services, bool ignoreExtension) {
  const KvString fileName = services.getFontMapFileName();
  KvRxSystemServices* system = kvrxSystemServices();
  const KvUInt64 stamp = fileName.isEmpty() || !system ? 0 : system->fileStamp(fileName);
  if (!stamp) return KvString();

  static KvMutex mutex;
  static std::map<KvString, FontMap> maps;
  KvString problem; // the warning is sent outside the lock
  KvString found;
  {
    const KvMutexAutoLock lock(mutex);
    FontMap& map = maps[fileName];
    if (map.stamp != stamp || !map.isRead) {
      const bool isNew = map.stamp != stamp;
      map = FontMap{stamp, false, {}, {}};
      try {
        readFile(map, fileName, *system);
        map.isRead = true;
      } catch (const KvError& error) { // text is still drawn
        if (isNew) problem = error.description() + L": " + fileName;
      }
    }
    found = find(map.byName, font);
    if (found.isEmpty() && ignoreExtension) found = find(map.byStem, stemOf(font));
  }
  if (!problem.isEmpty()) services.warning(problem);
  return found;
}
