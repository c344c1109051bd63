// KvFlatFiler: values as plain little-endian bytes in a stream, for data that leaves the process. Object ids, and
// questions about a database or version, are refused with eNotImplemented.
#pragma once

#include "DbCopyFiler.h"

class KvFlatFiler : public KvCopyFilerImpl<KvDbDwgFilerWithStreamBuf> {
public:
  KvStreamBuf& io() const { return stream(); } // eNullPointer before one is set
  KvDbFilerController* controller() const override;

  // Reals that are not normal numbers read as 0.
  double rdDouble() override;
  KvGePoint2d rdPoint2d() override { return rdVector2d().asPoint(); }
  KvGePoint3d rdPoint3d() override { return rdVector3d().asPoint(); }
  KvGeVector2d rdVector2d() override { return {rdDouble(), rdDouble()}; }
  KvGeVector3d rdVector3d() override { return {rdDouble(), rdDouble(), rdDouble()}; }
  KvGeScale3d rdScale3d() override { return {rdDouble(), rdDouble(), rdDouble()}; }

  // 8-bit text of up to 32767 bytes; a longer one is refused with eInvalidInput.
  KvString rdString() override;
  void wrString(const KvString& value) override;

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;
};
