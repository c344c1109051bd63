// The dimension styles of a drawing. Each style stores a value for every dimension variable. The header of the drawing
// contains the current values:
//
//   drawing->setDIMSTYLE(styleId);       // makes it the current style
//   drawing->setDimstyleData(styleId);   // copies its values to the header
//
// These classes are implemented in the entity module.
#pragma once

#include "CmColor.h"
#include "DbSymbolTable.h"
#include "DbSymbolTableRecord.h"

class KvDbDimStyleTable : public KvDbSymbolTable {
public:
  KV_DB_DECLARE_OBJECT(KvDbDimStyleTable, KvDbDimStyleTableImpl);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};

class KvDbDimStyleTableRecord : public KvDbSymbolTableRecord {
public:
  KV_DB_DECLARE_OBJECT(KvDbDimStyleTableRecord, KvDbDimStyleTableRecordImpl);

  // --- dimasz() and setDimasz(value), and so on for each row of DimensionVariables.def. A new style has the imperial
  // defaults. Setters throw KvError_InvalidSysvarValue if the value is not valid for the variable. Values read from
  // files are not checked.
  //
  // A new style can take over the settings of another drawing, such as a template. As long as that is open, the style
  // can only be added when it no longer refers to text styles, linetypes or blocks there; otherwise, add() throws
  // eDifferentDatabase. When it has been closed, such references open nothing, and add() makes them null. A loaded xref
  // does not count as another drawing.
#define KV_DIM(N, T, ...)                                                                                              \
  virtual T dim##N() const;                                                                                            \
  virtual void setDim##N(T value);
#include "Variables/DimensionVariables.def"

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  KvResult dxfInFields_R12(KvDbDxfFiler* filer) override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
};

using KvDbDimStyleTablePtr = KvSmartPtr<KvDbDimStyleTable>;
using KvDbDimStyleTableRecordPtr = KvSmartPtr<KvDbDimStyleTableRecord>;
