// Finding and loading the font of a text style. The application that has opened the drawing locates the files.
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseHostAppServices.h"
#include "Gi/KvGiTextStyle.h"
#include "KvError.h"
#include "KvRxInit.h"
#include "KvStreamBuf.h"

namespace {
KvDbBaseHostAppServices* hostOf(KvRxObject* database) {
  const KvSmartPtr<KvDbBaseDatabasePE> drawing = KvDbBaseDatabasePE::cast(database);
  return drawing.isNull() ? nullptr : drawing->appServices(database);
}

KvString withShx(const KvString& name) {
  const bool hasExtension = name.getLength() >= 4 && name[name.getLength() - 4] == L'.';
  return name.isEmpty() || hasExtension ? name : name + L".shx";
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
  KvDbBaseHostAppServices* host = hostOf(database);
  const KvString name = neededFontFile(database);
  KvString path;
  if (!host || name.isEmpty()) return path;

  using Host = KvDbBaseHostAppServices;
  const KvTagFontType type = isShapeFile() ? kShapeFile : kShxFont;
  const Host::FindFileHint hint = !m_descriptor.typeface.isEmpty() ? Host::kTrueTypeFontFile
                                  : isShapeFile()                  ? Host::kCompiledShapeFile
                                                                   : Host::kFontFile;
  const auto isFound = [&](const KvString& candidate) {
    if (!candidate.isEmpty()) path = host->findFile(candidate, database, hint);
    return !path.isEmpty();
  };
  isFound(host->getPreferableFont(name, type)) || isFound(name) || isFound(host->getSubstituteFont(name, type));
  return path;
}

void KvGiTextStyle::loadStyleRec(KvRxObject* database) {
  m_pFont = nullptr;
  m_isPreLoaded = true;
  const KvString path = getFontFilePath(database);
  if (path.isEmpty()) return;
  try {
    const KvSmartPtr<KvStreamBuf> file =
        kvrxSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
    m_pFont = KvShxFont::read(*file);
  } catch (const KvError& error) { // text is still drawn
    hostOf(database)->warning(error.description() + L": " + path);
  }
}
