// KvShxFont: a compiled shape file. Its shapes are either the characters of a font, or symbols that linetypes refer to
// by name and drawings store by number.
#pragma once

#include "KvFont.h"
#include <map>

class KvShxFont : public KvFont {
public:
  // Returns null for a file of another kind. Throws eInvalidInput or eEndOfData for a damaged one.
  static KvSmartPtr<KvShxFont> read(KvStreamBuf& file);

  KvUInt16 shapeNumber(const KvString& name) const; // ignores case; 0 if there is none
  KvString shapeName(KvUInt16 number) const;        // empty if there is no such shape or it has no name

  // A damaged shape is drawn as far as possible.
  std::optional<KvGeVector2d> draw(KvChar ch, const KvGiTextStyle& style, const Stroke& stroke) const override;

private:
  class Pen;
  struct Shape {
    KvString name;
    std::string commands;
  };
  void readShape(KvStreamBuf& file, KvUInt16 number, KvUInt16 size);
  const Shape* find(KvUInt32 number) const;
  const Shape* shapeOf(KvChar ch, KvCodePageId page) const;

  std::map<KvUInt16, Shape> m_shapes;
  bool m_isUnicode = false; // otherwise the shape numbers are codes in the drawing's code page
};
