// Finding and loading the font of a text style. The application that has opened the drawing locates the files.
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Gi/KvGiTextStyle.h"
#include "KvError.h"
#include "KvSharedFonts.h"

namespace {
KvDbBaseHostAppServices* hostOf(KvRxObject* database) {
  const KvSmartPtr<KvDbBaseDatabasePE> drawing = KvDbBaseDatabasePE::cast(database);
  return drawing.isNull() ? nullptr : drawing->appServices(database);
}

KvString withShx(const KvString& name) {
  const bool hasExtension = name.getLength() >= 4 && name[name.getLength() - 4] == L'.';
  return name.isEmpty() || hasExtension ? name : name + L".shx";
}

// Calls `accept` with the path of the style's font, and then with those of its substitutes, until it returns true.
template<class Accept> void findFont(const KvGiTextStyle& style, KvRxObject* database, Accept accept) {
  using Host = KvDbBaseHostAppServices;
  Host* host = hostOf(database);
  const KvString name = style.neededFontFile(database);
  if (!host || name.isEmpty()) return;
  const KvTagFontType type = style.isShapeFile() ? kShapeFile : kShxFont;
  const Host::FindFileHint hint = !style.descriptor().typeface.isEmpty() ? Host::kTrueTypeFontFile
                                  : style.isShapeFile()                  ? Host::kCompiledShapeFile
                                                                         : Host::kFontFile;
  KvString refused;
  const auto isAccepted = [&](const KvString& candidate) {
    const KvString path = candidate.isEmpty() ? KvString() : host->findFile(candidate, database, hint);
    if (path.isEmpty() || path == refused) return false;
    refused = path;
    return accept(path);
  };
  isAccepted(host->getPreferableFont(name, type)) || isAccepted(name) ||
      isAccepted(host->getSubstituteFont(name, type));
}
} // namespace

KvString KvGiTextStyle::neededFontFile(KvRxObject* database) const {
  if (m_descriptor.typeface.isEmpty()) return withShx(fileName());
  KvString name = fileName();
  if (KvDbBaseHostAppServices* host = hostOf(database)) host->trueTypeFileForFont(m_descriptor, name);
  return name;
}

KvString KvGiTextStyle::neededBigFontFile() const { return withShx(m_bigFontFileName); }

KvString KvGiTextStyle::getFontFilePath(KvRxObject* database) const {
  KvString found;
  findFont(*this, database, [&](const KvString& path) {
    found = path;
    return true;
  });
  return found;
}

// Text is drawn even if no font can be read.
void KvGiTextStyle::loadStyleRec(KvRxObject* database) {
  m_pFont = nullptr;
  m_isPreLoaded = true;
  findFont(*this, database, [&](const KvString& path) {
    try {
      m_pFont = kvSharedFont(path, m_descriptor);
    } catch (const KvError& error) {
      hostOf(database)->warning(error.description() + L": " + path);
    }
    return !m_pFont.isNull();
  });
}
