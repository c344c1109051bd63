// KvCmColor: the colour of an entity, a layer or a setting. A colour is by layer, by block, a colour index (ACI), a
// true colour (red, green, blue), foreground or none. A colour from a colour book also stores its names there. It is an
// ordinary value type that can be copied, compared and used as a member.
//
//   KvCmColor color;            // by layer
//   color.setColorIndex(1);     // red
//   color.setRGB(10, 20, 30);
#pragma once

#include "KvCmColorBase.h"
#include "KvCmTransparency.h"
#include "KvSharedPtr.h"
#include <map>

class KvDbAuditInfo;
class KvDbDwgFiler;
class KvDbDxfFiler;
class KvDbFiler;
class KvDbObject;
namespace KvColorBook {
class KvColorBookRGB8;
}

class KvCmColor : public KvCmColorBase {
public:
  using ColorMethod = KvCmEntityColor::ColorMethod;
  using ColorBooks = std::map<KvString, KvSharedPtr<KvColorBook::KvColorBookRGB8>, KvString::lessnocase>;
  static constexpr KvUInt16 MaxColorIndex = KvCmEntityColor::kACInone;

  KvCmColor() : KvCmColor(KvCmEntityColor::kByLayer) {}
  KvCmColor(ColorMethod method) { setColorMethod(method); }
  KvCmColor(const KvCmColor&) = default;
  KvCmColor(const KvCmColorBase& other) { *this = other; }
  KvCmColor& operator=(const KvCmColor&) = default;
  KvCmColor& operator=(const KvCmColorBase& other);
  bool operator==(const KvCmColor& other) const { // compares the names too, case-sensitively
    return m_color == other.m_color && m_colorName == other.m_colorName && m_bookName == other.m_bookName;
  }
  bool operator==(const KvCmColorBase& other) const { return *this == KvCmColor(other); }

  // --- colour method. The indexes 0, 7, 256 and 257 also count as by block, foreground, by layer and none.
  ColorMethod colorMethod() const override { return m_color.colorMethod(); }
  void setColorMethod(ColorMethod method) override { m_color.setColorMethod(method); }
  bool isByColor() const override { return m_color.isByColor(); }
  bool isByLayer() const override { return m_color.isByLayer(); }
  bool isByBlock() const override { return m_color.isByBlock(); }
  bool isByACI() const override { return m_color.isByACI(); }
  bool isForeground() const override { return m_color.isForeground(); }
  bool isByDgnIndex() const override { return false; }
  bool isNone() const { return m_color.isNone(); }

  // --- the value
  KvUInt32 color() const override { return m_color.color(); } // method in the top byte and value below, as in files
  void setColor(KvUInt32 word) override { m_color.setColor(word); }
  KvCmEntityColor entityColor() const { return m_color; }
  KvUInt16 colorIndex() const override { return m_color.colorIndex(); }
  void setColorIndex(KvUInt16 index) override { m_color.setColorIndex(index); }
  // a colour index returns its entry in the colour table; 0 if the colour has no components
  KvUInt8 red() const override;
  KvUInt8 green() const override;
  KvUInt8 blue() const override;
  void setRGB(KvUInt8 red, KvUInt8 green, KvUInt8 blue) override { m_color.setRGB(red, green, blue); }
  // These three throw eNotImplemented unless the colour is a true colour.
  void setRed(KvUInt8 red) override;
  void setGreen(KvUInt8 green) override;
  void setBlue(KvUInt8 blue) override;

  // --- names. Returns false if a book name is given without a colour name; the book name is then dropped.
  bool setNames(const KvString& colorName, const KvString& bookName = KvString()) override;
  KvString colorName() const override { return m_colorName; }
  KvString bookName() const override { return m_bookName; }
  KvString colorNameForDisplay() const override; // the colour name, or "BYLAYER", "10,20,30", "red", "8" ...
  KvString getDictionaryKey() const; // "book$colour", "UNNAMED$colour" without a book; empty if there is no colour name
  // Returns false if the key has no "$" (the names stay unchanged), or no colour name behind it (the names are
  // cleared).
  bool setNamesFromDictionaryKey(const KvString& key);
  KvString getDescription() const { return KvString(); }
  KvString getExplanation() const { return KvString(); }

  // --- colour books. Return eInvalidInput if a name is empty, and eColorNotFound if the book has no such colour.
  // `color` changes only if they return eOk.
  // Searches the colour books of the application. Returns eServiceNotFound if it provides none.
  static KvResult kvcmGetColorFromColorBookName(KvCmColor& color, const KvString& bookName, const KvString& colorName);
  // Searches the given books. Returns eKeyNotFound if `bookName` is not among them.
  static KvResult kvcmGetColorFromColorBookName(KvCmColor& color, const ColorBooks* books, const KvString& bookName,
                                                const KvString& colorName);

  // --- filing; called by the object that holds the colour, among its own fields. Invalid indexes are read as by layer
  // and reported.
  KvInt16 indexToFile() const; // the nearest index for a true colour
  void dwgIn(KvDbDwgFiler* filer);
  void dwgOut(KvDbDwgFiler* filer) const; // files before AC1018 store an index only
  void dwgInAsTrueColor(KvDbDwgFiler* filer);
  void dwgOutAsTrueColor(KvDbDwgFiler* filer) const;
  // Group codes 62, 420 and 430, each plus `groupCode`. The value of group 420 is read as a true colour and its top
  // byte ignored, unless forceByColor is false.
  void dxfIn(KvDbDxfFiler* filer, int groupCode = 0, bool forceByColor = true);
  void dxfOut(KvDbDxfFiler* filer, int groupCode = 0) const;
  // Returns false, and leaves the colour unchanged, if one of the three items is missing.
  bool dxfInXRec(KvDbDxfFiler* filer, int groupCode = 0);
  void dxfOutXRec(KvDbDxfFiler* filer, int groupCode = 0) const;
  void audit(KvDbAuditInfo*) {}

private:
  void setBookColor(KvUInt32 word, const KvString& bookName, const KvString& colorName);
  void setIndexFromFile(KvInt16 index, KvDbFiler* filer);

  KvCmEntityColor m_color{KvCmEntityColor::kByLayer};
  KvString m_colorName, m_bookName;
};

// Validates a colour index read from a file. An index outside 0 to 257 becomes 256 (by layer), and is reported to the
// filer's audit or, without an audit, as a warning of the application. `object` may be null; it is named in the
// message.
void fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbObject* object);

// Rounds to the nearest integer, halves away from zero. Throws eBadConversion if the result does not fit into 32 bits.
KvInt32 KvRoundToLong(double value);

// Write and read a transparency in an undo record.
void transparencyUndoOut(KvDbDwgFiler* undoFiler, const KvCmTransparency& transparency);
void transparencyUndoIn(KvDbDwgFiler* undoFiler, KvCmTransparency& transparency);
