// KvDbTextStyleTableRecord: a text style: font, height, width and slant. If isShapeFile is true, the record is not a
// text style but refers to a file with the shapes that linetypes use.
#pragma once

#include "DbSymbolTableRecord.h"

class KvGiTextStyle;

class KvDbTextStyleTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbTextStyleTableRecord, KvDbTextStyleTableRecordImpl);

  // --- the font: a file such as "txt.shx", or a TrueType typeface
  KvString fileName() const; // for a typeface, the file that setFont has found, if any
  void setFileName(const KvString& name);
  KvString bigFontFileName() const; // font with the characters of East Asian languages
  void setBigFontFileName(const KvString& name);
  // `typeface` is empty if the style uses a font file. setFileName does not remove the typeface. setFont(L"", ...)
  // does, and clears the file name too.
  void font(KvString& typeface, bool& bold, bool& italic, int& charset, int& pitchAndFamily) const;
  // Finds the file of a typeface such as L"DejaVu Sans" among the fonts of the system, unless the application does so
  // itself (KvDbHostAppServices::trueTypeFileForFont). If it is not installed, or the style is not in a drawing, the
  // file name is empty. Each time that the font is loaded, it is searched for again among the fonts that were installed
  // when the process first searched for one.
  void setFont(const KvString& typeface, bool bold, bool italic, int charset, int pitchAndFamily);

  // --- text properties
  double textSize() const; // 0: no fixed height
  void setTextSize(double size);
  double priorSize() const; // the last height used; becomes TEXTSIZE when the style is made current
  // Throws eInvalidInput unless positive. When a new style is closed for the first time, the value becomes TEXTSIZE;
  // set another one after that.
  void setPriorSize(double size);
  double xScale() const; // width factor
  void setXScale(double scale);
  double obliquingAngle() const; // radians
  void setObliquingAngle(double angle);
  bool isVertical() const;
  void setIsVertical(bool isVertical);
  bool isBackwards() const;
  void setIsBackwards(bool isBackwards);
  bool isUpsideDown() const;
  void setIsUpsideDown(bool isUpsideDown);
  bool isShapeFile() const;
  void setIsShapeFile(bool isShapeFile);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfIn(KvDbDxfFiler* filer) override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
  void setXData(const KvResBuf* list) override; // the data of "ACAD" contain the typeface

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  void subClose() override;
  KvResult subErase(bool erasing) override; // returns eCannotBeErased for TEXTSTYLE and the first style of the table
};

using KvDbTextStyleTableRecordPtr = KvSmartPtr<KvDbTextStyleTableRecord>;

// Convert a text style for the graphics system, and load its fonts. If there is no text style record, the functions
// with a `style` parameter keep its values, and the others return the default style.
void giFromDbTextStyle(const KvDbTextStyleTableRecord* record, KvGiTextStyle& style);
void giFromDbTextStyle(KvDbObjectId id, KvGiTextStyle& style);
KvGiTextStyle giTextStyleFromDb(const KvDbTextStyleTableRecord* record);
KvGiTextStyle giTextStyleFromDb(const KvDbObjectId& id);
