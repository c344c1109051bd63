/*
 * Keeps the font description of a text style and packs its properties into one set of flags. Each
 * setter that changes a typeface or file clears m_isPreLoaded.
 */
#include "Gi/KvGiTextStyle.h"

void KvGiTextStyle::setDescriptor(const KvString& typeface, KvUInt32 flags) {
  m_descriptor.typeface = typeface;
  m_descriptor.flags = flags;
  m_isPreLoaded = false;
}

void KvGiTextStyle::font(KvString& typeface, bool& bold, bool& italic, int& charset, int& pitchAndFamily) const {
  const KvUInt32 flags = m_descriptor.flags;
  typeface = m_descriptor.typeface;
  bold = (flags & KvFontDescriptor::kBold) != 0;
  italic = (flags & KvFontDescriptor::kItalic) != 0;
  // The charset is in bits 8 to 15, pitch and family below: 0x8622 gives 0x86 and 0x22.
  charset = flags >> 8 & 0xFF;
  pitchAndFamily = flags & 0xFF;
}

void KvGiTextStyle::setFont(const KvString& typeface, bool bold, bool italic, int charset, int pitchAndFamily) {
  constexpr KvUInt32 kNamed = KvFontDescriptor::kBold | KvFontDescriptor::kItalic | 0xFFFF;
  // Flags that font() does not report are kept.
  KvUInt32 flags = m_descriptor.flags & ~kNamed;
  if (bold) flags |= KvFontDescriptor::kBold;
  if (italic) flags |= KvFontDescriptor::kItalic;
  setDescriptor(typeface, flags | (charset & 0xFF) << 8 | (pitchAndFamily & 0xFF));
}

bool KvGiTextStyle::isTrueType() const {
  // A loaded font knows best; until then the typeface or the file name decides.
  if (!m_pFont.isNull()) return m_pFont->isTrueType();
  return !m_descriptor.typeface.isEmpty() || KvFont::isTrueTypeFile(fileName());
}

void KvGiTextStyle::setFileName(const KvString& name) {
  m_descriptor.fileName = name;
  m_isPreLoaded = false;
}

void KvGiTextStyle::setBigFontFileName(const KvString& name) {
  m_bigFontFileName = name;
  m_isPreLoaded = false;
}
