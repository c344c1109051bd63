// TrueType and OpenType fonts, read with FreeType. The file can come from anywhere; instructions in it are not run.
#include "KvTrueTypeFont.h"

#include "Gi/KvGiTextStyle.h"
#include "KvError.h"
#include "KvStreamBuf.h"
#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_SFNT_NAMES_H
#include FT_TRUETYPE_IDS_H

namespace {

constexpr double kDeviation = 0.002; // of curves, as a part of the height of capitals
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
    close();
    for (auto& points : m_glyph.outlines)
      for (KvGePoint2d& point : points) point.set(point.x / m_capitalHeight, point.y / m_capitalHeight);
    return isRead;
  }

private:
  static Outliner& of(void* self) { return *static_cast<Outliner*>(self); }
  static KvGePoint2d at(const FT_Vector* v) { return {double(v->x), double(v->y)}; }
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
    if (!m_glyph.outlines.empty() && m_glyph.outlines.back().front() != m_glyph.outlines.back().back())
      add(KvGePoint2d(m_glyph.outlines.back().front()));
  }
  int numChords(double bend) const { return 1 + static_cast<int>(std::min(std::sqrt(bend / m_deviation), 63.0)); }
  int curveTo(const KvGePoint2d& a, const KvGePoint2d& end) { // quadratic
    const KvGePoint2d start = m_glyph.outlines.back().back();
    const int count = numChords(((start - a) + (end - a)).length() / 4);
    for (int i = 1; i < count; ++i) {
      const double t = double(i) / count;
      add(start + (a - start) * (2 * t * (1 - t)) + (end - start) * (t * t));
    }
    return add(end);
  }
  int curveTo(const KvGePoint2d& a, const KvGePoint2d& b, const KvGePoint2d& end) { // cubic
    const KvGePoint2d start = m_glyph.outlines.back().back();
    const double bend = std::max(((start - a) + (b - a)).length(), ((a - b) + (end - b)).length());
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

// --- collections, which contain several fonts

bool isFamilyOf(FT_Face face, const KvString& typeface) {
  if (typeface.iCompare(KvString::fromUtf8(face->family_name ? face->family_name : "")) == 0) return true;
  for (FT_UInt i = 0; i < FT_Get_Sfnt_Name_Count(face); ++i) { // names in the languages of the users
    FT_SfntName name;
    if (FT_Get_Sfnt_Name(face, i, &name) != 0 || name.name_id != TT_NAME_ID_FONT_FAMILY ||
        name.platform_id != TT_PLATFORM_MICROSOFT)
      continue;
    std::vector<FT_Byte> bytes(name.string, name.string + name.string_len / 2 * 2); // big-endian
    for (size_t at = 0; at < bytes.size(); at += 2) std::swap(bytes[at], bytes[at + 1]);
    if (typeface.iCompare(KvString::fromUtf16(bytes.data(), bytes.size() / 2)) == 0) return true;
  }
  return false;
}

// Returns the number of the font with the typeface, if possible also bold and italic as wanted; 0 if there is none.
FT_Long chooseFace(FT_Library library, const std::vector<KvUInt8>& bytes, const KvFontDescriptor& wanted) {
  constexpr FT_Long kMostFaces = 256;
  FT_Long chosen = 0, numFaces = 1;
  for (FT_Long i = 0, best = -1; i < std::min(numFaces, kMostFaces); ++i) {
    FT_Face face;
    if (FT_New_Memory_Face(library, bytes.data(), static_cast<FT_Long>(bytes.size()), i, &face) != 0) continue;
    numFaces = face->num_faces;
    const auto fits = [&](KvUInt32 flag, FT_Long style) {
      return !(wanted.flags & flag) == !(face->style_flags & style);
    };
    const FT_Long fit =
        2 * fits(KvFontDescriptor::kBold, FT_STYLE_FLAG_BOLD) + fits(KvFontDescriptor::kItalic, FT_STYLE_FLAG_ITALIC);
    if (fit > best && isFamilyOf(face, wanted.typeface)) {
      chosen = i;
      best = fit;
    }
    FT_Done_Face(face);
  }
  return chosen;
}

// FreeType reads glyphs into the face, so that only one thread at a time can use it. Each glyph is read once.
class TrueTypeFont : public KvFont {
public:
  TrueTypeFont(std::vector<KvUInt8> bytes, const KvFontDescriptor* wanted) : m_bytes(std::move(bytes)) {
    if (FT_Init_FreeType(&m_library) != 0) throw std::bad_alloc();
    const FT_Long number = wanted ? chooseFace(m_library, m_bytes, *wanted) : 0;
    if (FT_New_Memory_Face(m_library, m_bytes.data(), static_cast<FT_Long>(m_bytes.size()), number, &m_face) != 0 ||
        !FT_IS_SCALABLE(m_face)) {
      FT_Done_FreeType(m_library);
      throw KvError(eInvalidInput);
    }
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
    for (std::vector<KvGePoint2d> outline : glyph->outlines) {
      for (KvGePoint2d& point : outline) point = point - origin;
      stroke(outline);
    }
    return KvGeVector2d(0, -1.5);
  }
  bool isTrueType() const override { return true; }
  KvString typeface() const override { return KvString::fromUtf8(m_face->family_name ? m_face->family_name : ""); }

private:
  const Glyph* find(KvChar ch) const { // null if the font lacks the character
    const std::lock_guard lock(m_mutex);
    const auto [place, isNew] = m_glyphs.try_emplace(ch);
    if (isNew) place->second = read(ch);
    return place->second ? &*place->second : nullptr;
  }
  std::optional<Glyph> read(KvChar ch) const {
    FT_UInt index = FT_Get_Char_Index(m_face, static_cast<FT_ULong>(ch));
    const bool isSymbolFont = m_face->charmap && m_face->charmap->encoding == FT_ENCODING_MS_SYMBOL;
    if (index == 0 && isSymbolFont && ch < 0x100) index = FT_Get_Char_Index(m_face, 0xF000 + static_cast<FT_ULong>(ch));
    if (index == 0 || FT_Load_Glyph(m_face, index, kLoadFlags) != 0) return std::nullopt;
    Glyph glyph;
    glyph.advance = static_cast<double>(m_face->glyph->metrics.horiAdvance) / m_capitalHeight;
    const bool isOutline = m_face->glyph->format == FT_GLYPH_FORMAT_OUTLINE;
    if (!isOutline || !Outliner(glyph, m_capitalHeight).read(m_face->glyph->outline)) return std::nullopt;
    return glyph;
  }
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

KvSmartPtr<KvFont> kvReadTrueTypeFont(KvStreamBuf& file, const KvFontDescriptor* wanted) {
  char kind[4]{};
  if (file.length() - file.tell() < sizeof kind) return nullptr;
  file.getBytes(kind, sizeof kind);
  file.seek(-KvInt64(sizeof kind), KvDb::kSeekFromCurrent);
  const std::string_view name(kind, sizeof kind);
  if (name != std::string_view("\0\1\0\0", 4) && name != "true" && name != "OTTO" && name != "ttcf") return nullptr;
  const KvUInt64 size = file.length() - file.tell();
  if (size > INT32_MAX) throw KvError(eInvalidInput);
  std::vector<KvUInt8> bytes(size);
  file.getBytes(bytes.data(), static_cast<KvUInt32>(size));
  return KvRxObjectImpl<TrueTypeFont, KvFont>::createObject(std::move(bytes), name == "ttcf" ? wanted : nullptr);
}
