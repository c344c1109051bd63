// KvShxFont: a compiled shape file. Its shapes are the characters of a font, or those that linetypes name and drawings
// hold by number.
#pragma once

#include "KvFont.h"
#include "KvString.h"
#include <map>

class KvStreamBuf;

class KvShxFont : public KvFont {
public:
  // Null for a file of another kind; eInvalidInput or eEndOfData for a damaged one.
  static KvSmartPtr<KvShxFont> read(KvStreamBuf& file);

  KvUInt16 shapeNumber(const KvString& name) const; // without regard to case; 0: there is none
  KvString shapeName(KvUInt16 number) const;        // empty: there is no such shape, or it has no name

  // A damaged shape is drawn as far as it makes sense.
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
  bool m_isUnicode = false; // else characters are numbered as in the drawing's code page
};
