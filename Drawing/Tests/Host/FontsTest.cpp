// Which font draws a character that the font of a text lacks.
#include "DbDatabase.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "HostServices.h"
#include <set>

namespace {

// Finds DejaVu Sans, which has no Korean letters, for the typefaces that are installed.
struct FontServices : HostServices {
  bool trueTypeFileForFont(const KvFontDescriptor& font, KvString& file) override { return file = font.typeface, true; }
  KvString findFile(const KvString& name, KvRxObject*, FindFileHint) override {
    return installed.contains(name.c_str()) ? L"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf" : KvString();
  }
  KvString getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* database) override {
    // An application may measure a text while it chooses.
    EXPECT_TRUE(!context || context->fontWithCharacter(ch, font).isNull());
    return HostServices::getSubstituteFontByChar(font, ch, database);
  }
  std::set<std::wstring> installed;
  const KvGiContext* context = nullptr;
};

struct Lacking : KvFont { // the font of the text
  std::optional<KvGeVector2d> draw(KvChar, const KvGiTextStyle&, const Stroke&) const override { return {}; }
  bool isTrueType() const override { return !face.isEmpty(); }
  KvString typeface() const override { return face; }
  KvString substituteFace(KvChar, int) const override { return L"Its relative"; }
  KvString face;
};

} // namespace

TEST_F(Host, choosesAFontThatHasTheCharacter) {
  KvStaticRxObject<FontServices> fonts;
  const KvDbDatabasePtr drawing = fonts.createDatabase(false);
  const struct {
    const KvChar* face;
    KvChar ch;
    std::set<std::wstring> installed;
    const KvChar* chosen;
  } cases[] = {{L"Roman", L'A', {L"Arial", L"Tahoma"}, L"DejaVu Sans"},
               {L"ARIAL", L'A', {L"Arial", L"Tahoma"}, L"Tahoma"},
               {L"Roman", 0xFFEF, {L"Tahoma"}, L"Its relative"},
               {L"Roman", L'A', {}, L"Its relative"},
               {L"", L'A', {L"Gulim", L"SimSun"}, L""},
               {L"", 0xAC00, {L"Arial"}, L""}};
  for (const auto& c : cases) {
    KvStaticRxObject<Lacking> font;
    font.face = c.face;
    fonts.installed = c.installed;
    EXPECT_EQ(fonts.getSubstituteFontByChar(font, c.ch, drawing), c.chosen) << c.face << static_cast<int>(c.ch);
  }
}

TEST_F(Host, readsTheFontForMissingCharactersOnce) {
  KvStaticRxObject<FontServices> fonts;
  fonts.installed = {L"Arial", L"DejaVu Sans"};
  const KvDbDatabasePtr drawing = fonts.createDatabase(false);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  fonts.context = &context;
  const KvStaticRxObject<Lacking> font;
  const KvSmartPtr<KvFont> other = context.fontWithCharacter(L'A', font);
  ASSERT_FALSE(other.isNull());
  EXPECT_EQ(context.fontWithCharacter(L'B', font), other);
  EXPECT_TRUE(context.fontWithCharacter(0xAC00, font).isNull());
}
