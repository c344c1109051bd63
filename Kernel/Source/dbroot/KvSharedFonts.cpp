#include "KvSharedFonts.h"

#include "Gi/KvGiTextStyle.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "KvError.h"
#include "KvStreamBuf.h"
#include "gi/KvTrueTypeFont.h"
#include <list>
#include <mutex>
#include <tuple>

namespace {

constexpr int kMostUnused = 4;

using Key = std::tuple<KvString, KvUInt64, KvString, KvUInt32>; // the file and its stamp, the typeface and its flags
struct Entry {
  Key key;
  KvSmartPtr<KvFont> font;
};
std::mutex mutex;
std::list<Entry> fonts; // the last one that was asked for comes first

KvSmartPtr<KvFont> find(const Key& key) {
  const std::lock_guard lock(mutex);
  for (auto entry = fonts.begin(); entry != fonts.end(); ++entry)
    if (entry->key == key) {
      fonts.splice(fonts.begin(), fonts, entry);
      return entry->font;
    }
  return nullptr;
}

void keep(const Key& key, const KvSmartPtr<KvFont>& font) {
  const std::lock_guard lock(mutex);
  fonts.push_front({key, font});
  int numUnused = 0;
  fonts.remove_if([&](const Entry& entry) { return entry.font->numRefs() == 1 && ++numUnused > kMostUnused; });
}

} // namespace

// Files are read outside the lock, because this can call the application.
KvSmartPtr<KvFont> kvSharedFont(const KvString& path, const KvFontDescriptor& wanted) {
  KvRxSystemServices* const system = kvrxSystemServices();
  const Key key(path, system->fileStamp(path), wanted.typeface, wanted.flags);
  if (KvSmartPtr<KvFont> known = find(key); !known.isNull()) return known;
  const KvSmartPtr<KvFont> font =
      KvFont::read(*system->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting), &wanted);
  if (!font.isNull()) keep(key, font);
  return font;
}

void kvForgetSharedFonts() {
  const std::lock_guard lock(mutex);
  fonts.clear();
}

KvSmartPtr<KvFont> KvFont::installedWith(KvChar ch) {
  for (const KvFontDescriptor& each : kvInstalledFontsWith(ch)) {
    try {
      if (KvSmartPtr<KvFont> font = kvSharedFont(each.fileName, each); !font.isNull() && font->hasGlyph(ch))
        return font;
    } catch (const KvError&) { // a damaged file; there may be others
    }
  }
  return nullptr;
}
