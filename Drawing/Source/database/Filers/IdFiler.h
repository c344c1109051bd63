// KvIdFiler: finds the ids to which an object refers, by letting the object write its fields. Derive from it and
// override wrId. All other values are ignored, and reading returns null, zero or empty values.
#pragma once

#include "DbDwgFiler.h"

// Serves as a filer that stores nothing, so that an object's ordinary output code can be run just
// to see which ids pass through wrId. Writing a value has no effect, reading yields a fixed
// default, and the status stays eOk, so an object is not stopped halfway by an error from here.
// The controller is the one piece of state.
class KvIdFiler : public KvFilerWithTypedIds<KvDbDwgFiler> {
public:
  KvResult filerStatus() const override { return eOk; }
  void resetFilerStatus() override {}
  FilerType filerType() const override { return kIdFiler; }
  // Reports a fixed version, because an object may choose the fields it writes by version. The ids
  // found are therefore those written for vAC32. The maintenance release is optional and is
  // skipped if the pointer is null.
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override {
    if (maintRelease) *maintRelease = static_cast<KvDb::MaintReleaseVer>(1);
    return KvDb::vAC32;
  }
  // Keeps the bare pointer and never deletes it, so the controller must outlive its use through
  // this filer.
  void setController(KvDbFilerController* controller) override { m_pController = controller; }
  KvDbFilerController* controller() const override { return m_pController; }
  void seek(KvInt64, KvDb::FilerSeekType) override {}
  // Stays 0 whatever has been written, so differences of positions cannot be used to measure
  // output.
  KvUInt64 tell() const override { return 0; }

  bool rdBool() override { return false; }
  KvString rdString() override { return KvString(); }
  // Leaves the buffer as it was, so a caller that needs defined contents must initialize it first.
  void rdBytes(void*, KvUInt32) override {}
  KvInt8 rdInt8() override { return 0; }
  KvUInt8 rdUInt8() override { return 0; }
  KvInt16 rdInt16() override { return 0; }
  KvInt32 rdInt32() override { return 0; }
  KvInt64 rdInt64() override { return 0; }
  double rdDouble() override { return 0; }
  KvDbHandle rdDbHandle() override { return 0; }
  KvGePoint2d rdPoint2d() override { return KvGePoint2d::kOrigin; }
  KvGePoint3d rdPoint3d() override { return KvGePoint3d::kOrigin; }
  KvGeVector2d rdVector2d() override { return KvGeVector2d::kIdentity; }
  KvGeVector3d rdVector3d() override { return KvGeVector3d::kIdentity; }
  KvGeScale3d rdScale3d() override { return KvGeScale3d::kIdentity; }

  void wrBool(bool) override {}
  void wrString(const KvString&) override {}
  void wrBytes(const void*, KvUInt32) override {}
  void wrInt8(KvInt8) override {}
  void wrUInt8(KvUInt8) override {}
  void wrInt16(KvInt16) override {}
  void wrInt32(KvInt32) override {}
  void wrInt64(KvInt64) override {}
  void wrDouble(double) override {}
  void wrDbHandle(const KvDbHandle&) override {}
  void wrPoint2d(const KvGePoint2d&) override {}
  void wrPoint3d(const KvGePoint3d&) override {}
  void wrVector2d(const KvGeVector2d&) override {}
  void wrVector3d(const KvGeVector3d&) override {}
  void wrScale3d(const KvGeScale3d&) override {}

protected:
  KvDbObjectId rdId(KvDb::ReferenceType) override { return KvDbObjectId(); }

private:
  KvDbFilerController* m_pController = nullptr;
};
