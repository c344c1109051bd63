// Font substitution.
#include "DbHostAppServices.h"

#include "DbRoot/KvFontMapper.h"
#include "Gi/KvGiTextStyle.h"
#include "KvFontServices.h"
#include "KvRxDictionary.h"

namespace {

// Both callers test the result for null, so without registered font services they leave their
// output arrays alone.
KvSmartPtr<KvFontServices> fontServices() { return kvrxSysRegistry()->getAt(KvString(L"KvDbFontServices")); }

// Loads the typeface through a temporary text style. A font that loads but is not TrueType counts
// as none, so callers need only test for null.
KvSmartPtr<KvFont> trueTypeFont(const KvChar* typeface, KvRxObject* database) { // null if there is none
  constexpr int kSwissWithVariablePitch = 34;
  KvGiTextStyle style;
  style.setFont(typeface, false, false, 0, kSwissWithVariablePitch);
  style.loadStyleRec(database);
  const KvSmartPtr<KvFont>& font = style.loadedFont();
  return !font.isNull() && font->isTrueType() ? font : KvSmartPtr<KvFont>();
}

// Chooses a typeface by the script of the character; the bounds are inclusive. U+AC00 gives Gulim,
// U+4E2D lies between 0x3000 and 0x9FFF and gives SimSun, and U+0416 is in no range and gives
// Tahoma.
const KvChar* typefaceFor(KvChar ch) {
  const auto isIn = [ch](KvChar first, KvChar last) { return first <= ch && ch <= last; };
  if (isIn(0xAC00, 0xD7AF)) return L"Gulim";
  return isIn(0x3000, 0x9FFF) || isIn(0xF900, 0xFAFF) || isIn(0xFF00, 0xFFEF) ? L"SimSun" : L"Tahoma";
}

} // namespace

KvString KvDbHostAppServices::getPreferableFont(const KvString& font, KvTagFontType type) {
  return type == kShapeFile ? KvString() : KvFontMapper::getName(font, *this, true);
}

// There is no substitute for shape files, big fonts and "gdt", the font for geometric tolerances.
KvString KvDbHostAppServices::getSubstituteFont(const KvString& font, KvTagFontType type) {
  // The name counts only for SHX fonts and in either case: "GDT.SHX" gets no substitute, while a
  // font of another type called "gdt" gets the alternate font.
  const bool isToleranceFont = type == kShxFont && (font.iCompare(L"gdt") == 0 || font.iCompare(L"gdt.shx") == 0);
  return type == kShapeFile || type == kBigFont || isToleranceFont ? KvString() : getAlternateFontName();
}

// Tries Arial first, then the typeface for the script of the character. If that typeface loads,
// its answer is final, even when it lacks the glyph and must name a face itself. Only if it does
// not load is the original font asked, or Arial if the original is not TrueType.
KvString KvDbHostAppServices::getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* database) {
  const bool isArial = font.typeface().iCompare(L"arial") == 0;
  // Arial is not tried as a substitute for itself; the pointer then stays null, which the last
  // line must allow for.
  const KvSmartPtr<KvFont> arial = isArial ? KvSmartPtr<KvFont>() : trueTypeFont(L"Arial", database);
  if (!arial.isNull() && arial->hasGlyph(ch)) return arial->typeface();
  const KvChar* typeface = typefaceFor(ch);
  if (const KvSmartPtr<KvFont> other = trueTypeFont(typeface, database); !other.isNull())
    return other->hasGlyph(ch) ? KvString(typeface) : other->substituteFace(ch);
  if (font.isTrueType()) return font.substituteFace(ch);
  return arial.isNull() ? KvString() : arial->substituteFace(ch);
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
