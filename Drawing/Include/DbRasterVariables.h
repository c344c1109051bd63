// KvDbRasterVariables: what holds for all images of a drawing. The class belongs to the entity module; the one object
// is the entry ACAD_IMAGE_VARS of the named-object dictionary. Numbers that have no name here are kept.
#pragma once

#include "DbObject.h"

class KvDbRasterVariables : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbRasterVariables, KvDbRasterVariablesImpl);

  enum Frame : KvInt16 { kFrameInvalid = -1, kFrameOff, kFrameAbove, kFrameBelow, kFrameNotPlotted };
  virtual Frame imageFrame() const;
  virtual void setImageFrame(Frame frame);

  enum Quality : KvInt16 { kDraft, kHigh };
  virtual Quality imageQuality() const;
  virtual void setImageQuality(Quality quality);

  // What a unit of the drawing is to images: 0 nothing, 1 mm, 2 cm, 3 m, 4 km, 5 inch, 6 foot, 7 yard, 8 mile,
  // 9 microinch, 10 mil; 11 to 20 as INSUNITS.
  virtual KvInt16 imageUnits() const;
  virtual void setImageUnits(KvInt16 units);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbRasterVariablesPtr = KvSmartPtr<KvDbRasterVariables>;

// One that is missing is made, with the units of INSUNITS, as a derived write; that throws without the entity module.
// Null when the entry is of another class or cannot be opened.
KvDbRasterVariablesPtr openRasterVariables(const KvDbDatabase* database, KvDb::OpenMode mode);
