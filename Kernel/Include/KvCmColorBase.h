// KvCmColorBase: the common interface of colours in the database and in the graphics layer. A colour is a
// KvCmEntityColor word and, if it comes from a colour book, the names of the colour and the book.
#pragma once

#include "KvAlloc.h"
#include "KvCmEntityColor.h"
#include "KvString.h"

class KvCmColorBase {
public:
  KV_HEAP_OPERATORS();
  virtual ~KvCmColorBase() = default;

  virtual KvCmEntityColor::ColorMethod colorMethod() const = 0;
  virtual void setColorMethod(KvCmEntityColor::ColorMethod method) = 0;
  virtual bool isByColor() const = 0;
  virtual bool isByLayer() const = 0;
  virtual bool isByBlock() const = 0;
  virtual bool isByACI() const = 0;
  virtual bool isForeground() const = 0;
  virtual bool isByDgnIndex() const = 0;

  virtual KvUInt32 color() const = 0; // the packed word of KvCmEntityColor
  virtual void setColor(KvUInt32 word) = 0;
  virtual void setRGB(KvUInt8 red, KvUInt8 green, KvUInt8 blue) = 0;
  virtual void setRed(KvUInt8 red) = 0;
  virtual void setGreen(KvUInt8 green) = 0;
  virtual void setBlue(KvUInt8 blue) = 0;
  virtual KvUInt8 red() const = 0;
  virtual KvUInt8 green() const = 0;
  virtual KvUInt8 blue() const = 0;
  virtual KvUInt16 colorIndex() const = 0;
  virtual void setColorIndex(KvUInt16 index) = 0;

  // Returns false if the names cannot be stored as given: a book name needs a colour name.
  virtual bool setNames(const KvString& colorName, const KvString& bookName = KvString()) = 0;
  virtual KvString colorName() const = 0;
  virtual KvString bookName() const = 0;
  virtual KvString colorNameForDisplay() const = 0;
  virtual bool hasColorName() const { return !colorName().isEmpty(); }
  virtual bool hasBookName() const { return !bookName().isEmpty(); }
};
