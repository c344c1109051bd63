// KvDbLinetypeTableRecord: a named pattern of dashes and gaps. A dash can contain a shape or a text:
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

  KvString comments() const; // description for the user
  void setComments(const KvString& comments);
  bool isScaledToFit() const; // the pattern is scaled so that each line ends with a complete pattern
  void setIsScaledToFit(bool isScaled);

  // --- pattern. While the pattern length is 0, patternLength() sets it to the sum of the dash lengths. It does not
  // change with the dashes after that.
  double patternLength() const;
  void setPatternLength(double length);
  int numDashes() const;
  void setNumDashes(int count); // clears all dashes; throws eInvalidInput outside 0 to 127

  // --- single dashes. Throw KvError_InvalidIndex if there is no such dash.
  double dashLengthAt(int dash) const; // negative for a gap, 0 for a dot
  void setDashLengthAt(int dash, double length);
  KvDbObjectId shapeStyleAt(int dash) const; // text style of the text, or the one that loads the shape file
  void setShapeStyleAt(int dash, KvDbObjectId style);
  KvUInt16 shapeNumberAt(int dash) const; // 0 if the dash has no shape
  // The shape is drawn instead of the text, which textAt still returns.
  void setShapeNumberAt(int dash, KvUInt16 number);
  KvString textAt(int dash) const;
  // Removes the shape, unless `text` is empty.
  void setTextAt(int dash, const KvString& text);
  KvGeVector2d shapeOffsetAt(int dash) const;
  void setShapeOffsetAt(int dash, const KvGeVector2d& offset);
  double shapeScaleAt(int dash) const;
  void setShapeScaleAt(int dash, double scale);
  double shapeRotationAt(int dash) const; // in radians
  void setShapeRotationAt(int dash, double rotation);
  bool shapeIsUcsOrientedAt(int dash) const; // if false, the shape is rotated with the line
  void setShapeIsUcsOrientedAt(int dash, bool isUcsOriented);
  bool shapeIsUprightAt(int dash) const; // the shape is never drawn upside down
  void setShapeIsUprightAt(int dash, bool isUpright);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override; // throws eInvalidInput for too many dashes
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;

  KvGiDrawable* drawable() { return this; }

protected:
  KvUInt32 subSetAttributes(KvGiDrawableTraits* traits) const override; // returns flags of KvGiLinetypeTraits
  // Returns eCannotBeErased for the standard linetypes and the current one.
  KvResult subErase(bool erasing) override;
};

using KvDbLinetypeTableRecordPtr = KvSmartPtr<KvDbLinetypeTableRecord>;

// Protocol extension for drawing linetypes that were imported from DGN files. A module attaches it to
// KvDbLinetypeTableRecord.
class KvDbDgnLSPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbDgnLSPE);
  // Returns 1 in bit 0 if it has set all traits and flags, so that the linetype's own dashes are not used.
  virtual KvUInt32 setAttributes(const KvDbLinetypeTableRecord* linetype, KvUInt32& flags,
                                 KvGiDrawableTraits* traits) = 0;
};
