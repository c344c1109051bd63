// TrueType and OpenType fonts, read with FreeType. The file can come from anywhere; instructions in it are not run.
#include "KvTrueTypeFont.h"

#include "Gi/KvGiTextStyle.h"
#include "KvError.h"
#include "KvPath.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_SFNT_NAMES_H
#include FT_TRUETYPE_IDS_H
#include FT_TRUETYPE_TABLES_H

namespace {

constexpr double kDeviation = 0.002; // of curves, as a part of the height of capitals
// Without scaling, FreeType delivers coordinates in units of the font and no size has to be set.
constexpr int kLoadFlags = FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP;

struct Glyph {                                    // with capitals of height 1
  std::vector<std::vector<KvGePoint2d>> outlines; // closed
  double advance = 0;
};

// Replaces the curves of an outline by chords.
class Outliner {
public:
  Outliner(Glyph& glyph, double capitalHeight)
      : m_glyph(glyph), m_capitalHeight(capitalHeight), m_deviation(capitalHeight * kDeviation) {}
  // Adds the outlines in units of the font and scales them at the end. The glyph must have none
  // before, as those would be scaled as well.
  bool read(FT_Outline& outline) {
    FT_Outline_Funcs functions{};
    functions.move_to = [](const FT_Vector* to, void* self) { return of(self).moveTo(at(to)); };
    functions.line_to = [](const FT_Vector* to, void* self) { return of(self).add(at(to)); };
    functions.conic_to = [](const FT_Vector* a, const FT_Vector* to, void* self) {
      return of(self).curveTo(at(a), at(to));
    };
    functions.cubic_to = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* self) {
      return of(self).curveTo(at(a), at(b), at(to));
    };
    const bool isRead = FT_Outline_Decompose(&outline, &functions, this) == 0;
    // FreeType does not announce the end of an outline. moveTo() closes the one before, so the
    // last is closed here.
    close();
    for (auto& points : m_glyph.outlines)
      for (KvGePoint2d& point : points) point.set(point.x / m_capitalHeight, point.y / m_capitalHeight);
    return isRead;
  }

private:
  static Outliner& of(void* self) { return *static_cast<Outliner*>(self); }
  static KvGePoint2d at(const FT_Vector* v) { return {double(v->x), double(v->y)}; }
  // A result other than 0 would make FreeType stop reading.
  int add(const KvGePoint2d& point) {
    m_glyph.outlines.back().push_back(point);
    return 0;
  }
  int moveTo(const KvGePoint2d& point) {
    close();
    m_glyph.outlines.emplace_back();
    return add(point);
  }
  void close() {
    // The point is copied first, because push_back may move the vector that it is in.
    if (!m_glyph.outlines.empty() && m_glyph.outlines.back().front() != m_glyph.outlines.back().back())
      add(KvGePoint2d(m_glyph.outlines.back().front()));
  }
  // The error of chords falls with the square of their number, hence the root. A bend of 9 times
  // the deviation gives 4 chords. The limit of 63 applies before the conversion to int, so there
  // are 1 to 64.
  int numChords(double bend) const { return 1 + static_cast<int>(std::min(std::sqrt(bend / m_deviation), 63.0)); }
  int curveTo(const KvGePoint2d& a, const KvGePoint2d& end) { // quadratic
    const KvGePoint2d start = m_glyph.outlines.back().back();
    // This is the distance from the middle of the curve to the middle of its chord. For (0, 0),
    // (50, 100), (100, 0) it is 200 / 4 = 50. With capitals 1000 high the deviation is 2, so the
    // curve gets 1 + 5 = 6 chords.
    const int count = numChords(((start - a) + (end - a)).length() / 4);
    for (int i = 1; i < count; ++i) {
      const double t = double(i) / count;
      // The weight of the start is what the other two leave of 1, so it needs no term.
      add(start + (a - start) * (2 * t * (1 - t)) + (end - start) * (t * t));
    }
    return add(end);
  }
  int curveTo(const KvGePoint2d& a, const KvGePoint2d& b, const KvGePoint2d& end) { // cubic
    const KvGePoint2d start = m_glyph.outlines.back().back();
    const double bend = std::max(((start - a) + (b - a)).length(), ((a - b) + (end - b)).length());
    // A chord is off by at most 1/8 of the largest second derivative, which for a cubic curve is 6
    // times the bend: 6 / 8 = 0.75.
    const int count = numChords(bend * 0.75);
    for (int i = 1; i < count; ++i) {
      const double t = double(i) / count, s = 1 - t;
      add(start + (a - start) * (3 * t * s * s) + (b - start) * (3 * t * t * s) + (end - start) * (t * t * t));
    }
    return add(end);
  }

  Glyph& m_glyph; // in units of the font while it is read
  const double m_capitalHeight, m_deviation;
};

// --- typefaces and their styles

// Returns the names by which users choose the font, in several languages. Condensed and light fonts have names of their
// own, unlike in FT_Face.
std::vector<KvString> typefacesOf(FT_Face face) {
  std::vector<KvString> names;
  for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(face); ++i) {
    FT_SfntName name;
    if (FT_Get_Sfnt_Name(face, i, &name) != 0 || name.name_id != TT_NAME_ID_FONT_FAMILY ||
        name.platform_id != TT_PLATFORM_MICROSOFT)
      continue;
    // The name has no terminating zero, so its length counts. An odd last byte is dropped, which
    // keeps the swapping in pairs within the array.
    std::vector<FT_Byte> bytes(name.string, name.string + name.string_len / 2 * 2); // big-endian
    for (size_t at = 0; at < bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
    names.push_back(KvString::fromUtf16(bytes.data(), bytes.size() / 2));
  }
  // Fonts without a suitable entry would otherwise have no name at all and could not be found.
  if (names.empty() && face->family_name) names.push_back(KvString::fromUtf8(face->family_name));
  return names;
}

// Greater if the font is bold and italic as wanted.
int fitOf(FT_Long style, KvUInt32 wanted) {
  // The negations turn each flag into a bool, as the two sets use different bits. Bold counts 2
  // and italic 1: if both are wanted, a font that is only bold gets 2 and one that is only italic
  // gets 1.
  const auto fits = [=](KvUInt32 flag, FT_Long styleFlag) { return !(wanted & flag) == !(style & styleFlag); };
  return 2 * fits(KvFontDescriptor::kBold, FT_STYLE_FLAG_BOLD) + fits(KvFontDescriptor::kItalic, FT_STYLE_FLAG_ITALIC);
}

// Calls `use` with each font of a file. A collection contains several.
template<class Open, class Use> void forEachFace(Open open, Use use) {
  constexpr FT_Long kMostFaces = 256;
  FT_Long numFaces = 1;
  for (FT_Long i = 0; i < std::min(numFaces, kMostFaces); ++i) {
    FT_Face face;
    if (open(i, &face) != 0) continue;
    numFaces = face->num_faces;
    use(i, face);
    FT_Done_Face(face);
  }
}

// Returns the number of the font with the typeface, if possible also bold and italic as wanted; 0 if there is none.
FT_Long chooseFace(FT_Library library, const std::vector<KvUInt8>& bytes, const KvFontDescriptor& wanted) {
  FT_Long chosen = 0;
  // Below the lowest fit, so that a font with the right name is chosen even if neither bold nor
  // italic agree. Among equal fits the first remains.
  int best = -1;
  const auto open = [&](FT_Long i, FT_Face* face) {
    return FT_New_Memory_Face(library, bytes.data(), static_cast<FT_Long>(bytes.size()), i, face);
  };
  forEachFace(open, [&](FT_Long i, FT_Face face) {
    const auto isWanted = [&](const KvString& name) { return name.iCompare(wanted.typeface) == 0; };
    const int fit = fitOf(face->style_flags, wanted.flags);
    if (fit <= best || !std::ranges::any_of(typefacesOf(face), isWanted)) return;
    chosen = i;
    best = fit;
  });
  return chosen;
}

// FreeType reads glyphs into the face, so that only one thread at a time can use it. Each glyph is read once.
class TrueTypeFont : public KvFont {
public:
  TrueTypeFont(std::vector<KvUInt8> bytes, const KvFontDescriptor* wanted) : m_bytes(std::move(bytes)) {
    if (FT_Init_FreeType(&m_library) != 0) throw std::bad_alloc();
    const FT_Long number = wanted ? chooseFace(m_library, m_bytes, *wanted) : 0;
    // FreeType does not copy the bytes but reads from them later, so m_bytes has to live as long
    // as the face and must not change.
    if (FT_New_Memory_Face(m_library, m_bytes.data(), static_cast<FT_Long>(m_bytes.size()), number, &m_face) != 0 ||
        !FT_IS_SCALABLE(m_face)) {
      // The destructor does not run when a constructor throws, so the library is released here,
      // and with it the face if there is one.
      FT_Done_FreeType(m_library);
      throw KvError(eInvalidInput);
    }
    // FreeType selects a Unicode table by itself if the font has one. Symbol fonts may lack it.
    // This has to come before capitalHeight(), which looks up a character.
    if (!m_face->charmap) FT_Select_Charmap(m_face, FT_ENCODING_MS_SYMBOL);
    m_capitalHeight = capitalHeight();
  }
  ~TrueTypeFont() override { FT_Done_FreeType(m_library); }

  std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const override {
    const Glyph* glyph = find(ch);
    if (!glyph) return std::nullopt;
    if (!style.isVertical()) {
      for (const auto& outline : glyph->outlines) stroke(outline);
      return KvGeVector2d(glyph->advance, 0);
    }
    // Vertical text hangs from its position, each character centred below the one before.
    const KvGeVector2d origin(glyph->advance / 2, 1);
    // A copy, because the glyph in m_glyphs is shared by all later calls. With an advance of 0.6
    // the points move by (-0.3, -1), which puts the top of capitals at height 0 and the middle of
    // the character at x = 0.
    for (std::vector<KvGePoint2d> outline : glyph->outlines) {
      for (KvGePoint2d& point : outline) point = point - origin;
      stroke(outline);
    }
    return KvGeVector2d(0, -1.5);
  }
  bool isTrueType() const override { return true; }
  KvString typeface() const override { return KvString::fromUtf8(m_face->family_name ? m_face->family_name : ""); }

private:
  // The pointer is used after the lock is released. That works because entries of a map do not
  // move, none is removed, and a glyph is not changed once it has been read.
  const Glyph* find(KvChar ch) const { // null if the font lacks the character
    const std::lock_guard lock(m_mutex);
    const auto [place, isNew] = m_glyphs.try_emplace(ch);
    if (isNew) place->second = read(ch);
    return place->second ? &*place->second : nullptr;
  }
  std::optional<Glyph> read(KvChar ch) const {
    FT_UInt index = FT_Get_Char_Index(m_face, static_cast<FT_ULong>(ch));
    const bool isSymbolFont = m_face->charmap && m_face->charmap->encoding == FT_ENCODING_MS_SYMBOL;
    // Symbol fonts often keep their characters from 0xF000 on, so 'A' (0x41) is also looked for at
    // 0xF041.
    if (index == 0 && isSymbolFont && ch < 0x100) index = FT_Get_Char_Index(m_face, 0xF000 + static_cast<FT_ULong>(ch));
    if (index == 0 || FT_Load_Glyph(m_face, index, kLoadFlags) != 0) return std::nullopt;
    Glyph glyph;
    glyph.advance = static_cast<double>(m_face->glyph->metrics.horiAdvance) / m_capitalHeight;
    const bool isOutline = m_face->glyph->format == FT_GLYPH_FORMAT_OUTLINE;
    // A space has an outline without points. It is read successfully and gives a glyph that has
    // only an advance.
    if (!isOutline || !Outliner(glyph, m_capitalHeight).read(m_face->glyph->outline)) return std::nullopt;
    return glyph;
  }
  // Measures the top of the letter H above the baseline. Fonts without a usable H get their
  // ascender instead, and at least 1, since all coordinates are divided by the result.
  double capitalHeight() const {
    const FT_UInt index = FT_Get_Char_Index(m_face, 'H');
    if (index != 0 && FT_Load_Glyph(m_face, index, kLoadFlags) == 0 && m_face->glyph->metrics.horiBearingY > 0)
      return static_cast<double>(m_face->glyph->metrics.horiBearingY);
    return std::max<double>(m_face->ascender, 1);
  }

  const std::vector<KvUInt8> m_bytes;
  FT_Library m_library = nullptr;
  FT_Face m_face = nullptr; // deleted with the library
  double m_capitalHeight = 1;
  mutable std::mutex m_mutex;
  mutable std::map<KvChar, std::optional<Glyph>> m_glyphs; // std::nullopt: the font lacks the character
};

} // namespace

// Returns null if the file is of another kind, so that the caller can try something else, and
// throws if it is of this kind but cannot be used. The font is expected at the current position
// and extends to the end of the file.
KvSmartPtr<KvFont> kvReadTrueTypeFont(KvStreamBuf& file, const KvFontDescriptor* wanted) {
  char kind[4]{};
  if (file.length() - file.tell() < sizeof kind) return nullptr;
  file.getBytes(kind, sizeof kind);
  // The kind is only looked at; the font needs these bytes too.
  file.seek(-KvInt64(sizeof kind), KvDb::kSeekFromCurrent);
  const std::string_view name(kind, sizeof kind);
  // The length is given because the text begins with a zero byte, which would end it otherwise.
  if (name != std::string_view("\0\1\0\0", 4) && name != "true" && name != "OTTO" && name != "ttcf") return nullptr;
  const KvUInt64 size = file.length() - file.tell();
  // The size is passed on as FT_Long, which has 32 bits on some platforms.
  if (size > INT32_MAX) throw KvError(eInvalidInput);
  std::vector<KvUInt8> bytes(size);
  file.getBytes(bytes.data(), static_cast<KvUInt32>(size));
  // Only a collection offers a choice. In other files the first font is taken, whatever its name.
  return KvRxObjectImpl<TrueTypeFont, KvFont>::createObject(std::move(bytes), name == "ttcf" ? wanted : nullptr);
}

// --- installed fonts

namespace {

struct InstalledFont {
  KvString fileName;
  FT_Long style;
};
using InstalledFonts = std::multimap<KvString, InstalledFont, KvString::lessnocase>; // by typeface

// Calls `use` with the path of the file and the font. Returns false if some could not be read at the moment, because
// too many files are open.
template<class Use> bool forEachInstalledFace(Use use) {
  namespace fs = std::filesystem;
  FT_Library library;
  if (FT_Init_FreeType(&library) != 0) return false;
  bool isCutShort = false;
  std::error_code unreadable;
  for (const KvString& folder : kvSystemFontFolders(&isCutShort)) {
    // With an error code, the iterator reports an unreadable folder instead of throwing. Its
    // constructor resets the code, so the next folder is still searched.
    for (fs::directory_iterator file(kvNativePath(folder), unreadable), end; !unreadable && file != end;
         file.increment(unreadable)) {
      const fs::path path = file->path();
      if (!KvFont::isTrueTypeFile(kvFromNativePath(path.c_str()))) continue;
      const auto open = [&](FT_Long i, FT_Face* face) {
        errno = 0; // damaged fonts leave it unchanged
        const FT_Error error = FT_New_Face(library, path.c_str(), i, face);
        // Only a lack of handles is temporary. Other errors mean that the font is unusable, and it
        // is left out for good.
        if (error != 0 && kvIsLackOfHandles(errno)) isCutShort = true;
        return error;
      };
      forEachFace(open, [&](FT_Long, FT_Face face) { use(path, face); });
    }
    if (kvIsLackOfHandles(unreadable.value())) isCutShort = true;
  }
  FT_Done_FreeType(library);
  return !isCutShort;
}

// Returns the list that `find` fills. It is kept, but made again at the next call if `find` returns false: a static
// variable is initialized anew after an exception.
template<class List> std::shared_ptr<const List> installed(bool (*find)(List&)) {
  try {
    static const std::shared_ptr<const List> whole = [find] {
      const auto list = std::make_shared<List>();
      // The incomplete list travels in the exception, so this caller still gets what was found,
      // while `whole` stays uninitialized.
      if (!find(*list)) throw list;
      return list;
    }();
    return whole;
  } catch (const std::shared_ptr<List>& cutShort) {
    return cutShort;
  }
}

bool findInstalledFonts(InstalledFonts& fonts) {
  return forEachInstalledFace([&](const std::filesystem::path& path, FT_Face face) {
    // A font is entered under each of its names, so it is found in whichever language the user's
    // name for it is.
    for (const KvString& typeface : typefacesOf(face))
      fonts.emplace(typeface, InstalledFont{kvFromNativePath(path.filename().c_str()), face->style_flags});
  });
}

// --- their characters

struct FontCharacters {
  int strangeness; // 0: regular
  KvFontDescriptor font;
  std::vector<std::pair<FT_ULong, FT_ULong>> ranges; // the first and the last character of each, ascending
  // Finds the first range that does not end before the character, and then checks that it has
  // begun. With 32 to 126 and 160 to 255, the character 130 leads to the second range, which
  // begins too late.
  bool contain(KvChar ch) const {
    const auto range =
        std::ranges::lower_bound(ranges, static_cast<FT_ULong>(ch), {}, [](auto& r) { return r.second; });
    return range != ranges.end() && range->first <= static_cast<FT_ULong>(ch);
  }
};

int strangenessOf(FT_Face face) {
  constexpr int kRegularWeight = 400, kNormalWidth = 5;
  // Null if the font has no such table. It then passes for normal in weight and width, but not for
  // sans serif.
  const auto* metrics = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  const bool isUnusual = metrics && (metrics->usWeightClass != kRegularWeight || metrics->usWidthClass != kNormalWidth);
  constexpr FT_Byte kLatinText = 2, kFirstSansSerif = 11, kMonospaced = 9; // PANOSE numbers
  // The other digits have this meaning only if the first one says Latin text.
  const FT_Byte* panose = metrics && metrics->panose[0] == kLatinText ? metrics->panose : nullptr;
  const bool isMonospaced = FT_IS_FIXED_WIDTH(face) || (panose && panose[3] == kMonospaced);
  const bool isSansSerif = panose && panose[1] >= kFirstSansSerif;
  // Each trait weighs more than all those after it together. A monospaced font with serifs gets 2
  // + 1 = 3 and so comes before an italic sans serif with 8.
  return 8 * (face->style_flags != 0) + 4 * isUnusual + 2 * isMonospaced + !isSansSerif;
}

// Folders have no order, but the result has.
bool findInstalledCharacters(std::vector<FontCharacters>& fonts) {
  const bool isWhole = forEachInstalledFace([&](const std::filesystem::path& path, FT_Face face) {
    const std::vector<KvString> typefaces = typefacesOf(face);
    // Ranges are compared with Unicode characters, so a font without a Unicode table is of no use
    // here.
    if (!FT_IS_SCALABLE(face) || typefaces.empty() || FT_Select_Charmap(face, FT_ENCODING_UNICODE) != 0) return;
    FontCharacters font{strangenessOf(face), {typefaces.front(), kvFromNativePath(path.c_str()), 0}, {}};
    FT_UInt glyph;
    // FreeType returns the characters in ascending order and glyph 0 after the last. Neighbours
    // are joined: 65, 66, 67, 97 become 65 to 67 and 97 to 97.
    for (FT_ULong ch = FT_Get_First_Char(face, &glyph); glyph != 0; ch = FT_Get_Next_Char(face, ch, &glyph))
      if (!font.ranges.empty() && font.ranges.back().second + 1 == ch)
        font.ranges.back().second = ch;
      else
        font.ranges.emplace_back(ch, ch);
    fonts.push_back(std::move(font));
  });
  // The least strange fonts come first. Typeface and path decide between equals, so that the same
  // fonts give the same order each time.
  std::ranges::sort(fonts, {}, [](const FontCharacters& each) {
    return std::tie(each.strangeness, each.font.typeface, each.font.fileName);
  });
  return isWhole;
}

} // namespace

// Returns the name without its folder, or an empty text if no installed font has the typeface. A
// font that is not bold or italic as wanted is still accepted if there is no better one.
KvString kvInstalledFontFile(const KvFontDescriptor& wanted) {
  const std::shared_ptr<const InstalledFonts> fonts = installed(findInstalledFonts);
  const auto [first, last] = fonts->equal_range(wanted.typeface);
  const auto best = std::max_element(first, last, [&](const auto& a, const auto& b) {
    return fitOf(a.second.style, wanted.flags) < fitOf(b.second.style, wanted.flags);
  });
  return best == last ? KvString() : best->second.fileName;
}

std::vector<KvFontDescriptor> kvInstalledFontsWith(KvChar ch) {
  // The pointer keeps the list alive during the loop, which matters for an incomplete one that
  // nobody else holds.
  const std::shared_ptr<const std::vector<FontCharacters>> all = installed(findInstalledCharacters);
  std::vector<KvFontDescriptor> fonts;
  for (const FontCharacters& each : *all)
    if (each.contain(ch)) fonts.push_back(each.font);
  return fonts;
}
