// KvDbMInsertBlock: a block reference that is repeated in a grid, including its attributes. The grid starts at the
// position of the block reference and is rotated with it; scale factors do not affect the spacing. Exploding it gives
// single block references, row by row.
#pragma once

#include "DbBlockReference.h"

class KvDbMInsertBlock : public KvDbBlockReference {
public:
  KV_DB_DECLARE_OBJECT(KvDbMInsertBlock, KvDbMInsertBlockImpl);

  // The setters throw eInvalidInput if a count is not between 1 and 32767 or a spacing is not finite.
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
