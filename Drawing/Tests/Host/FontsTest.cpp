// Which font draws a character that the font of a text lacks.
#include "DbDatabase.h"
#include "Gi/KvGiTextStyle.h"
#include "GiContextForDbDatabase.h"
#include "HostServices.h"
#include "KvPath.h"
#include <fcntl.h>
#include <set>
#include <sys/resource.h>

namespace {

// Finds DejaVu Sans, which has no Korean letters, for the typefaces that are installed.
struct FontServices : HostServices {
  // Names a file for whatever typeface is asked for, so that findFile() alone decides what is
  // installed. The comma expression assigns the name and returns true.
  bool trueTypeFileForFont(const KvFontDescriptor& font, KvString& file) override { return file = font.typeface, true; }
  // The comparison is exact, including upper and lower case. Each installed typeface leads to the
  // same real file, so its characters are those of DejaVu Sans, whatever the name.
  KvString findFile(const KvString& name, KvRxObject*, FindFileHint) override {
    return installed.contains(name.c_str()) ? L"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf" : KvString();
  }
  KvString getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* database) override {
    // An application may measure a text while it chooses.
    EXPECT_TRUE(!context || context->fontWithCharacter(ch, font).isNull());
    // The nested request above has to come back with null instead of starting another choice,
    // which would end up here again without end.
    return HostServices::getSubstituteFontByChar(font, ch, database);
  }
  std::set<std::wstring> installed;
  // Null in tests that call the services directly; then the nested request is left out.
  const KvGiContext* context = nullptr;
};

struct Lacking : KvFont { // the font of the text
  // No result means that the character is missing, so this font lacks whatever it is asked for.
  std::optional<KvGeVector2d> draw(KvChar, const KvGiTextStyle&, const Stroke&) const override { return {}; }
  // An empty face makes it a font that is not TrueType, which the last two cases of the table
  // below rely on.
  bool isTrueType() const override { return !face.isEmpty(); }
  KvString typeface() const override { return face; }
  KvString substituteFace(KvChar, int) const override { return L"Its relative"; }
  KvString face;
};

} // namespace

// A font is not replaced by itself: for ARIAL the installed Arial is passed over, regardless of
// case, and Tahoma is taken. DejaVu Sans cannot draw 0xFFEF, so an installed Tahoma does not help
// and the answer comes from substituteFace(), as it does when nothing is installed. A font without
// a face gets no substitute.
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
  // From here on, each choice also asks the context for a font while it is being made.
  fonts.context = &context;
  const KvStaticRxObject<Lacking> font;
  const KvSmartPtr<KvFont> other = context.fontWithCharacter(L'A', font);
  ASSERT_FALSE(other.isNull());
  // The same object, not just an equal font, shows that the file was not read again for the second
  // letter.
  EXPECT_EQ(context.fontWithCharacter(L'B', font), other);
  // The font that was found has no Korean letters, and the context must say so instead of
  // returning it anyway.
  EXPECT_TRUE(context.fontWithCharacter(0xAC00, font).isNull());
}

TEST_F(Host, drawsLettersInInstalledFontsThatHaveThem) {
  struct Asked : HostServices {
    KvString getSubstituteFontByChar(const KvFont& font, KvChar ch, KvRxObject* database) override {
      ++number;
      return HostServices::getSubstituteFontByChar(font, ch, database);
    }
    int number = 0;
  };
  KvStaticRxObject<Asked> asked;
  const KvDbDatabasePtr drawing = asked.createDatabase(false);
  KvGiTextStyle style; // without a font
  style.setTextSize(1);
  const auto widthOf = [&](const KvChar* text) {
    // What is found for a character has to be kept outside the context, or the count at the end
    // would grow with each round.
    KvStaticRxObject<KvGiContextForDbDatabase> context; // each text is measured in a context of its own
    context.setDatabase(drawing, false);
    KvGePoint3d min, max, end;
    context.textExtentsBox(style, text, -1, 0, min, max, &end);
    return end.x;
  };
  const KvSmartPtr<KvFont> installed = KvFont::installedWith(0x416);
  ASSERT_FALSE(installed.isNull());
  EXPECT_TRUE(KvFont::installedWith(0x378).isNull()); // is no letter
  for (int times = 0; times < 3; ++times) {
    // The callback ignores the strokes, as just the advance that draw() returns is compared.
    EXPECT_EQ(widthOf(L"\u0416"), installed->draw(0x416, style, [](auto) {})->x);
    EXPECT_EQ(widthOf(L"\u0378"), widthOf(L"?"));
  }
  // Three rounds with two missing characters make two questions, one for each character, even for
  // the one that no font has.
  EXPECT_EQ(asked.number, 2);
}

TEST_F(Host, drawsTextsInAnInstalledFontIfTheirTrueTypeFontIsMissing) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  const KvSmartPtr<KvFont> installed = KvFont::installedWith(L'A');
  ASSERT_FALSE(installed.isNull());
  // The advance of a narrow letter tells the installed font from the built-in strokes, whose
  // letters are 1 wide here.
  const double narrow = installed->draw(L'I', {}, [](auto) {})->x;
  // A typeface or a file ending in .ttf, in upper or lower case, asks for a TrueType font. A file
  // ending in .shx, one without an extension and an empty style keep the width of 1.
  const struct {
    const KvChar *typeface, *file;
    double widthOfI;
  } cases[] = {{L"Missing Sans", L"", narrow},
               {L"", L"missing.TTF", narrow},
               {L"", L"missing.shx", 1},
               {L"", L"missing", 1},
               {L"", L"", 1}};
  for (const auto& c : cases) {
    KvGiTextStyle style;
    style.setTextSize(1);
    style.setFont(c.typeface, false, false, 0, 0);
    style.setFileName(c.file);
    style.loadStyleRec(drawing);
    EXPECT_TRUE(style.loadedFont().isNull());
    KvGePoint3d min, max, end;
    context.textExtentsBox(style, L"II", -1, 0, min, max, &end);
    EXPECT_DOUBLE_EQ(end.x, 2 * c.widthOfI) << KvString(c.typeface).toUtf8() << KvString(c.file).toUtf8();
  }
}

TEST_F(Host, prefersInstalledFontsWithoutSerifs) {
  const KvSmartPtr<KvFont> installed = KvFont::installedWith(L'A');
  ASSERT_FALSE(installed.isNull());
  size_t numPoints = 0; // a plain "H" has 12 corners, and the outline returns to the first
  // The outline may arrive in several pieces, so their points are added up. A plain H gives 13;
  // the limit leaves room for three more, which serifs would exceed.
  installed->draw(L'H', {}, [&](std::span<const KvGePoint2d> points) { numPoints += points.size(); });
  EXPECT_LE(numPoints, 16u);
}

#ifndef __SANITIZE_ADDRESS__ // the sanitizers' check of dynamic types needs a file handle, too
TEST_F(Host, findsInstalledFontsAgainAfterALackOfFileHandles) {
  GTEST_FLAG_SET(death_test_style, "threadsafe"); // starts a new process, which has searched for no font yet
  // Counts two independent searches, by typeface and by character, so 2 means that both succeeded.
  const auto numFound = [&] {
    KvString file;
    const bool isInstalled = services.trueTypeFileForFont({L"DejaVu Sans", {}, 0}, file);
    return isInstalled + !KvFont::installedWith(L'A').isNull();
  };
  const struct {
    rlim_t handlesLeft;
    bool knowsFolders;
  } cases[] = {{0, false}, {0, true}, {1, false}};
  for (const auto& c : cases) {
    const auto lackHandlesOnce = [&] {
      // With the folders known beforehand, the lack of handles strikes while the fonts are read,
      // not while the folders are looked up.
      if (c.knowsFolders) kvSystemFontFolders();
      rlimit usual;
      getrlimit(RLIMIT_NOFILE, &usual);
      // Changes the soft limit alone. The hard limit stays, so the process may raise its limit
      // again afterwards.
      const auto allow = [&](rlim_t number) {
        const rlimit limit{number, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &limit);
      };
      // A low limit ends the loop below after few files. They stay open on purpose to use up the
      // handles.
      allow(64);
      while (open("/dev/null", O_RDONLY) >= 0) {
      }
      // Raising the limit by handlesLeft frees exactly that many handles for the searches.
      allow(64 + c.handlesLeft);
      const int found = numFound();
      allow(usual.rlim_cur);
      // Code 2 stands for nothing found during the lack and both found after it. A remembered
      // failure would give 0, and a search that succeeded in spite of the lack at least 10.
      // _Exit() ends the process without running destructors.
      std::_Exit(10 * found + numFound());
    };
    // The function runs in a process of its own, so its limit and its open files do not reach the
    // other tests.
    EXPECT_EXIT(lackHandlesOnce(), testing::ExitedWithCode(2), "") << c.handlesLeft << c.knowsFolders;
  }
}
#endif
