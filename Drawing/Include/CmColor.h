// KvCmColor: the colour of an entity, a layer or a setting: by layer, by block, by index, by red, green and blue,
// foreground or none. A colour out of a colour book also keeps its name there. An ordinary value: copy it, compare it,
// keep it as a member.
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
  bool operator==(const KvCmColor& other) const { // also the names, with their case
    return m_color == other.m_color && m_colorName == other.m_colorName && m_bookName == other.m_bookName;
  }
  bool operator==(const KvCmColorBase& other) const { return *this == KvCmColor(other); }

  // --- how the colour is given. An index of 0, 7, 256 or 257 also counts as by block, foreground, by layer or none.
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
  KvUInt32 color() const override { return m_color.color(); } // the whole word, as files hold it
  void setColor(KvUInt32 word) override { m_color.setColor(word); }
  KvCmEntityColor entityColor() const { return m_color; }
  KvUInt16 colorIndex() const override { return m_color.colorIndex(); }
  void setColorIndex(KvUInt16 index) override { m_color.setColorIndex(index); }
  KvUInt8 red() const override; // of an index, those of the colour table; 0 where the colour has none
  KvUInt8 green() const override;
  KvUInt8 blue() const override;
  void setRGB(KvUInt8 red, KvUInt8 green, KvUInt8 blue) override { m_color.setRGB(red, green, blue); }
  void setRed(KvUInt8 red) override; // these three: eNotImplemented unless given by red, green and blue
  void setGreen(KvUInt8 green) override;
  void setBlue(KvUInt8 blue) override;

  // --- names. A book needs a colour name: without one the book name is dropped, and false says so.
  bool setNames(const KvString& colorName, const KvString& bookName = KvString()) override;
  KvString colorName() const override { return m_colorName; }
  KvString bookName() const override { return m_bookName; }
  KvString colorNameForDisplay() const override; // its name, "BYLAYER", "10,20,30", "red", "8" ...
  KvString getDictionaryKey() const;             // book "$" colour, "UNNAMED" for no book; empty without a colour name
  bool setNamesFromDictionaryKey(const KvString& key); // false and unchanged when there is no "$"
  KvString getDescription() const { return KvString(); }
  KvString getExplanation() const { return KvString(); }

  // --- colour books. The colour changes only on eOk. eInvalidInput: a name is empty; eColorNotFound: not in the book.
  // From the host's books; eServiceNotFound when it has none.
  static KvResult kvcmGetColorFromColorBookName(KvCmColor& color, const KvString& bookName, const KvString& colorName);
  // From these books; eKeyNotFound when the book is not among them.
  static KvResult kvcmGetColorFromColorBookName(KvCmColor& color, const ColorBooks* books, const KvString& bookName,
                                                const KvString& colorName);

  // --- filing, called by the owner among its fields. Indexes out of range become by layer and are reported.
  KvInt16 indexToFile() const; // of a true colour, the nearest
  void dwgIn(KvDbDwgFiler* filer);
  void dwgOut(KvDbDwgFiler* filer) const; // files before AC1018 hold an index only
  void dwgInAsTrueColor(KvDbDwgFiler* filer);
  void dwgOutAsTrueColor(KvDbDwgFiler* filer) const;
  // Groups 62, 420 and 430, each plus groupCode. A colour in 420 is taken as red, green and blue whatever its top byte
  // says, unless forceByColor is false.
  void dxfIn(KvDbDxfFiler* filer, int groupCode = 0, bool forceByColor = true);
  void dxfOut(KvDbDxfFiler* filer, int groupCode = 0) const;
  bool dxfInXRec(KvDbDxfFiler* filer, int groupCode = 0); // false and unchanged when the three items are not all there
  void dxfOutXRec(KvDbDxfFiler* filer, int groupCode = 0) const;
  void audit(KvDbAuditInfo*) {}

private:
  void setBookColor(KvUInt32 word, const KvString& bookName, const KvString& colorName);
  void setIndexFromFile(KvInt16 index, KvDbFiler* filer);

  KvCmEntityColor m_color{KvCmEntityColor::kByLayer};
  KvString m_colorName, m_bookName;
};

// A colour index read from a file: one outside 0 to 257 becomes 256 (by layer) and is reported to the filer's audit, or
// else as a warning of the host. The text names the object when there is one.
void fixColorIndex(KvInt16& index, KvDbFiler* filer, KvDbObject* object);

// The nearest whole number, halves away from zero; eBadConversion outside 32 bits.
KvInt32 KvRoundToLong(double value);

// A transparency in an undo record.
void transparencyUndoOut(KvDbDwgFiler* undoFiler, const KvCmTransparency& transparency);
void transparencyUndoIn(KvDbDwgFiler* undoFiler, KvCmTransparency& transparency);
