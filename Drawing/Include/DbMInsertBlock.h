// KvDbMInsertBlock: a block reference that is repeated in a grid, attributes and all. The grid starts at its position
// and turns with it; the scale factors do not change the spacings. It explodes into single references, row by row.
#pragma once

#include "DbBlockReference.h"

class KvDbMInsertBlock : public KvDbBlockReference {
public:
  KV_DB_DECLARE_OBJECT(KvDbMInsertBlock, KvDbMInsertBlockImpl);

  // A count lies from 1 to 32767, and a spacing is finite; else eInvalidInput is thrown.
  KvUInt16 columns() const;
  void setColumns(KvUInt16 count);
  KvUInt16 rows() const;
  void setRows(KvUInt16 count);
  double columnSpacing() const;
  void setColumnSpacing(double spacing);
  double rowSpacing() const;
  void setRowSpacing(double spacing);

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
  void dxfOutFields_R12(KvDbDxfFiler* filer) const override;
};

using KvDbMInsertBlockPtr = KvSmartPtr<KvDbMInsertBlock>;
