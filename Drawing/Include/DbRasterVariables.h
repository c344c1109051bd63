// KvDbRasterVariables: settings for all images of a drawing. The single object is the entry ACAD_IMAGE_VARS of the
// named objects dictionary. The class is implemented in the entity module. Values that are not listed here are
// preserved.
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

  // The length of one drawing unit, for scaling images: 0 undefined, 1 mm, 2 cm, 3 m, 4 km, 5 inch, 6 foot, 7 yard,
  // 8 mile, 9 microinch, 10 mil; 11 to 20 have the same meaning as in INSUNITS.
  virtual KvInt16 imageUnits() const;
  virtual void setImageUnits(KvInt16 units);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbRasterVariablesPtr = KvSmartPtr<KvDbRasterVariables>;

// Opens the settings of a drawing. If they are missing, even if `mode` is kForRead, creates them with the units of
// INSUNITS; this is not recorded for undo, and throws if the entity module cannot be loaded. Returns null if `database`
// is null, or if the dictionary entry is of another class or cannot be opened.
KvDbRasterVariablesPtr openRasterVariables(const KvDbDatabase* database, KvDb::OpenMode mode);
