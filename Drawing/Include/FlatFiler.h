// KvFlatFiler: writes and reads values as plain little-endian bytes in a stream, for data that leave the process.
// Object ids, database(), dwgVersion() and controller() are not supported and throw eNotImplemented.
#pragma once

#include "DbCopyFiler.h"

class KvFlatFiler : public KvCopyFilerImpl<KvDbDwgFilerWithStreamBuf> {
public:
  KvStreamBuf& io() const { return stream(); } // throws eNullPointer if no stream has been set
  KvDbFilerController* controller() const override;

  // Infinite, NaN and denormal values are read as 0.
  double rdDouble() override;
  KvGePoint2d rdPoint2d() override { return rdVector2d().asPoint(); }
  KvGePoint3d rdPoint3d() override { return rdVector3d().asPoint(); }
  KvGeVector2d rdVector2d() override { return {rdDouble(), rdDouble()}; }
  KvGeVector3d rdVector3d() override { return {rdDouble(), rdDouble(), rdDouble()}; }
  KvGeScale3d rdScale3d() override { return {rdDouble(), rdDouble(), rdDouble()}; }

  // Texts are stored as UTF-8. wrString throws eInvalidInput if the text has more than 32767 bytes.
  KvString rdString() override;
  void wrString(const KvString& value) override;

protected:
  KvDbObjectId rdId(KvDb::ReferenceType kind) override;
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;
};
