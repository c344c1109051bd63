/*
 * Finds a font for a character that a text's own font lacks, and remembers it. fontWith looks
 * among the fonts already chosen; failing that, choose tries the application's substitute and then
 * the installed fonts. The mutex guards only the map, while a flag for each thread makes nested
 * calls return null.
 */
#include "Database/DbDatabaseImpl.h"
#include "DbHostAppServices.h"
#include "Gi/KvGiTextStyle.h"
#include "KvScopedValue.h"

KvSmartPtr<KvFont> KvDbDrawingFonts::choose(KvChar ch, const KvFont& lacking) const {
  KvGiTextStyle style;
  if (KvDbHostAppServices* host = drawing()->appServices())
    style.setFont(host->getSubstituteFontByChar(lacking, ch, drawing()), false, false, 0, 0);
  if (!style.descriptor().typeface.isEmpty()) style.loadStyleRec(drawing());
  const KvSmartPtr<KvFont>& font = style.loadedFont();
  return !font.isNull() && font->hasGlyph(ch) ? font : KvFont::installedWith(ch);
}

// The application chooses the font outside the lock. Texts that it measures meanwhile do without another font.
KvSmartPtr<KvFont> KvDbDrawingFonts::fontWith(KvChar ch, const KvFont& lacking) {
  static thread_local bool isChoosing = false;
  if (isChoosing) return nullptr;
  const std::pair wanted(lacking.typeface(), ch);
  {
    const std::lock_guard lock(m_mutex);
    if (const auto known = m_chosen.find(wanted); known != m_chosen.end()) return known->second;
  }
  const KvScopedValue<bool> choosing(isChoosing, true);
  const KvSmartPtr<KvFont> font = choose(ch, lacking);
  const std::lock_guard lock(m_mutex);
  // If another thread stored a font for the same key meanwhile, that one is kept and returned. A
  // null result is remembered too.
  return m_chosen.try_emplace(wanted, font).first->second;
}
