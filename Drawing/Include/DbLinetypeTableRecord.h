// KvDbLinetypeTableRecord: a named line pattern of dashes and gaps. A dash may carry a shape or a text:
//
//   KvDbLinetypeTableRecordPtr gas = KvDbLinetypeTableRecord::createObject();
//   gas->setName(L"GAS_LINE");
//   gas->setNumDashes(2);
//   gas->setDashLengthAt(0, 0.5);
//   gas->setDashLengthAt(1, -0.2);
//   gas->setTextAt(1, L"GAS");
//   gas->setShapeStyleAt(1, drawing->getTextStyleStandardId());
#pragma once

#include "DbSymbolTableRecord.h"
#include "Ge/KvGeVector2d.h"

class KvDbLinetypeTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbLinetypeTableRecord, KvDbLinetypeTableRecordImpl);

  KvString comments() const; // what users read about it
  void setComments(const KvString& comments);
  bool isScaledToFit() const; // on each line, so that it ends with a whole pattern
  void setIsScaledToFit(bool isScaled);

  // --- the pattern. While its length is 0 it becomes the sum of the dashes when it is asked for, and then follows no
  // later change.
  double patternLength() const;
  void setPatternLength(double length);
  int numDashes() const;
  void setNumDashes(int count); // all of them become empty; eInvalidInput outside 0 to 127

  // --- one dash; KvError_InvalidIndex when there is none
  double dashLengthAt(int dash) const; // below 0 a gap, 0 a dot
  void setDashLengthAt(int dash, double length);
  KvDbObjectId shapeStyleAt(int dash) const; // the text style of the text, or the one that loads the file of the shapes
  void setShapeStyleAt(int dash, KvDbObjectId style);
  KvUInt16 shapeNumberAt(int dash) const;           // 0 when it carries no shape
  void setShapeNumberAt(int dash, KvUInt16 number); // it carries a shape, hence no text
  KvString textAt(int dash) const;
  // it carries a text, hence no shape; an empty one leaves a shape alone
  void setTextAt(int dash, const KvString& text);
  KvGeVector2d shapeOffsetAt(int dash) const;
  void setShapeOffsetAt(int dash, const KvGeVector2d& offset);
  double shapeScaleAt(int dash) const;
  void setShapeScaleAt(int dash, double scale);
  double shapeRotationAt(int dash) const; // radians
  void setShapeRotationAt(int dash, double rotation);
  bool shapeIsUcsOrientedAt(int dash) const; // otherwise it turns with the line
  void setShapeIsUcsOrientedAt(int dash, bool isUcsOriented);
  bool shapeIsUprightAt(int dash) const; // never upside down
  void setShapeIsUprightAt(int dash, bool isUpright);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override; // eInvalidInput for more dashes than DWG files hold
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

  KvGiDrawable* drawable() { return this; }

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override; // flags of KvGiLinetypeTraits
  KvResult subErase(bool erasing) override; // eCannotBeErased for the standard linetypes and the current one
};

using KvDbLinetypeTableRecordPtr = KvSmartPtr<KvDbLinetypeTableRecord>;

// Draws linetypes that came from drawings of another kind. A module that can attaches it to KvDbLinetypeTableRecord.
class KvDbDgnLSPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDgnLSPE);
  // Bit 0 of the answer: it has told the traits everything, and the flags are complete.
  virtual KvUInt32 setAttributes(const KvDbLinetypeTableRecord* linetype, KvUInt32& flags,
                                 KvGiDrawableTraits* traits) = 0;
};
