// KvDbTextStyleTableRecord: a named way to write text: its fonts, height, width and slant. Marked as a shape file it is
// none, but loads the shapes that linetypes show.
#pragma once

#include "DbSymbolTableRecord.h"

class KvGiTextStyle;

class KvDbTextStyleTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbTextStyleTableRecord, KvDbTextStyleTableRecordImpl);

  // --- the font: a file such as "txt.shx", or a TrueType typeface
  KvString fileName() const; // for a typeface the file that the host found for it, if any
  void setFileName(const KvString& name);
  KvString bigFontFileName() const; // of the characters of East Asia
  void setBigFontFileName(const KvString& name);
  // no typeface: a file
  void font(KvString& typeface, bool& bold, bool& italic, int& charset, int& pitchAndFamily) const;
  void setFont(const KvString& typeface, bool bold, bool italic, int charset, int pitchAndFamily);

  // --- the writing
  double textSize() const; // 0: each text has its own
  void setTextSize(double size);
  double priorSize() const;       // the height last used, which the next text gets; TEXTSIZE follows it
  void setPriorSize(double size); // eInvalidInput for 0 and less
  double xScale() const;          // width of the characters, 1 for that of the font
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
  void setXData(const KvResBuf* list) override; // that of "ACAD" holds the typeface

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override;
  void subClose() override;
  KvResult subErase(bool erasing) override; // eCannotBeErased for the standard style and the current one
};

using KvDbTextStyleTableRecordPtr = KvSmartPtr<KvDbTextStyleTableRecord>;

// The style as the graphics system takes it, with its fonts loaded and its name. Without a record, or for an id that is
// none, it is the default style; the form with an id and a style leaves that as it is.
void giFromDbTextStyle(const KvDbTextStyleTableRecord* record, KvGiTextStyle& style);
void giFromDbTextStyle(KvDbObjectId id, KvGiTextStyle& style);
KvGiTextStyle giTextStyleFromDb(const KvDbTextStyleTableRecord* record);
KvGiTextStyle giTextStyleFromDb(const KvDbObjectId& id);
