// The dimension styles of a drawing. Each has a value of its own for every dimension variable; the drawing's header has
// the values in use:
//
//   drawing->setDIMSTYLE(styleId);       // names the current style
//   drawing->setDimstyleData(styleId);   // and takes its values
//
// The classes belong to the entity module.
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

  // --- dimasz() and setDimasz(value) for each row of DimensionVariables.def; a new style has the imperial defaults. A
  // value that breaks the variable's rule throws KvError_InvalidSysvarValue. Those of files are taken as they are.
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
