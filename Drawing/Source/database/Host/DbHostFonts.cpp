// Font substitution.
#include "DbHostAppServices.h"

#include "DbRoot/KvFontMapper.h"
#include "KvFontServices.h"
#include "KvRxDictionary.h"

namespace {

KvSmartPtr<KvFontServices> fontServices() { return kvrxSysRegistry()->getAt(KvString(L"KvDbFontServices")); }

} // namespace

KvString KvDbHostAppServices::getPreferableFont(const KvString& font, KvTagFontType type) {
  return type == kShapeFile ? KvString() : KvFontMapper::getName(font, *this, true);
}

// There is no substitute for shape files, big fonts and "gdt", the font for geometric tolerances.
KvString KvDbHostAppServices::getSubstituteFont(const KvString& font, KvTagFontType type) {
  const bool isToleranceFont = type == kShxFont && (font.iCompare(L"gdt") == 0 || font.iCompare(L"gdt.shx") == 0);
  return type == kShapeFile || type == kBigFont || isToleranceFont ? KvString() : getAlternateFontName();
}

bool KvDbHostAppServices::getSystemFontFolders(KvArray<KvString>& folders) {
  const KvSmartPtr<KvFontServices> services = fontServices();
  return !services.isNull() && services->getSystemFontFolders(folders);
}

void KvDbHostAppServices::collectFilePathsInDirectory(KvArray<KvString>& paths, const KvString& directory,
                                                      const KvString& filter) {
  if (const KvSmartPtr<KvFontServices> services = fontServices())
    services->collectFilePathsInDirectory(paths, directory, filter);
}
