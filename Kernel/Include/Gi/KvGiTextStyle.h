// KvGiTextStyle: how text is drawn: its fonts, height, width factor and obliquing angle. A style can instead refer to a
// shape file.
#pragma once

#include "KvCodePage.h"
#include "KvFont.h"

struct KvFontDescriptor {
  enum Flags : KvUInt32 { kItalic = 0x1000000, kBold = 0x2000000 };

  KvString typeface; // of a TrueType font; empty for a font that is specified by its file
  KvString fileName;
  KvUInt32 flags = 0; // also the character set in bits 8 to 15, pitch and family in bits 0 to 7; as files store it
};

class KvGiTextStyle {
public:
  // --- fonts
  const KvFontDescriptor& descriptor() const { return m_descriptor; }
  void setDescriptor(const KvString& typeface, KvUInt32 flags);
  void font(KvString& typeface, bool& bold, bool& italic, int& charset, int& pitchAndFamily) const;
  // Does not change the file name.
  void setFont(const KvString& typeface, bool bold, bool italic, int charset, int pitchAndFamily);
  const KvString& fileName() const { return m_descriptor.fileName; }
  void setFileName(const KvString& name);
  const KvString& bigFontFileName() const { return m_bigFontFileName; } // for East Asian characters
  void setBigFontFileName(const KvString& name);

  // The font files that a drawing with this style needs. The application may specify the file of a typeface. Other
  // names get ".shx" unless they have an extension of three letters.
  KvString neededFontFile(KvRxObject* database) const;
  KvString neededBigFontFile() const;

  // --- loading the font for a drawing, whose application finds the file or a substitute. If neither is found and can
  // be read, no font is loaded.
  KvString getFontFilePath(KvRxObject* database) const; // the file that would be loaded; empty if there is none
  void loadStyleRec(KvRxObject* database);              // null: no drawing, so no file is found
  bool isPreLoaded() const { return m_isPreLoaded; }
  void setPreLoaded(bool isLoaded) { m_isPreLoaded = isLoaded; }
  const KvSmartPtr<KvFont>& loadedFont() const { return m_pFont; }
  bool isTrueType() const; // the loaded font or, if it is missing, the one that the style asks for

  // --- the other properties: plain values
#define KV_PROPERTY(T, getter, setter, initial)                                                                        \
private:                                                                                                               \
  T m_##getter = initial;                                                                                              \
                                                                                                                       \
public:                                                                                                                \
  T getter() const { return m_##getter; }                                                                              \
  void setter(T value) { m_##getter = value; }
  KV_PROPERTY(double, textSize, setTextSize, 0) // 0: each text has its own height
  KV_PROPERTY(double, xScale, setXScale, 1)
  KV_PROPERTY(double, obliquingAngle, setObliquingAngle, 0) // radians
  KV_PROPERTY(bool, isShapeFile, setShapeFile, false)
  KV_PROPERTY(bool, isUpsideDown, setUpsideDown, false)
  KV_PROPERTY(bool, isVertical, setVertical, false)
  KV_PROPERTY(bool, isBackwards, setBackwards, false)
  KV_PROPERTY(KvCodePageId, codePage, setCodePage, kCpUndefined)
  KV_PROPERTY(KvString, styleName, setStyleName, {})
#undef KV_PROPERTY

private:
  KvFontDescriptor m_descriptor;
  KvString m_bigFontFileName;
  KvSmartPtr<KvFont> m_pFont;
  bool m_isPreLoaded = false;
};
