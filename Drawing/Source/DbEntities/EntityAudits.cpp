// The audits of the module's classes: their numbers must be finite, their normals unit vectors, and the values of
// dimension styles valid.
#include "Db2dPolylineImpl.h"
#include "DbCopyFiler.h"
#include "DbPlanarEntityImpl.h"
#include "Filers/IdFiler.h"
#include "Objects/ObjectAudit.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include <cmath>

namespace {

// Looks at the numbers that an entity writes.
class NumberCheck : public KvIdFiler {
public:
  bool areAllFinite() const { return std::isfinite(m_sum); }
  void wrDouble(double value) override { add(value); }
  void wrPoint2d(const KvGePoint2d& p) override { add(p.x, p.y); }
  void wrPoint3d(const KvGePoint3d& p) override { add(p.x, p.y, p.z); }
  void wrVector2d(const KvGeVector2d& v) override { add(v.x, v.y); }
  void wrVector3d(const KvGeVector3d& v) override { add(v.x, v.y, v.z); }
  void wrId(KvDb::ReferenceType, const KvDbObjectId&) override {}

private:
  // The product of 0 and a number is 0, unless the number is infinite or undefined.
  template<class... Numbers> void add(Numbers... numbers) { m_sum += ((numbers * 0) + ...); }
  double m_sum = 0;
};

// Returns the values that an entity has written, with 0 in place of numbers that are infinite or undefined.
class FiniteValues : public KvDbMemoryCopyFiler {
public:
  double rdDouble() override { return finite(KvDbMemoryCopyFiler::rdDouble()); }
  KvGePoint2d rdPoint2d() override { return finite(KvDbMemoryCopyFiler::rdPoint2d()); }
  KvGePoint3d rdPoint3d() override { return finite(KvDbMemoryCopyFiler::rdPoint3d()); }
  KvGeVector2d rdVector2d() override { return finite(KvDbMemoryCopyFiler::rdVector2d()); }
  KvGeVector3d rdVector3d() override { return finite(KvDbMemoryCopyFiler::rdVector3d()); }

private:
  static double finite(double value) { return std::isfinite(value) ? value : 0; }
  template<class T> static T finite(T value) {
    for (unsigned i = 0; i < sizeof(T) / sizeof(double); ++i) value[i] = finite(value[i]);
    return value;
  }
};

template<class Entity> void auditNumbers(KvObjectAudit& audit, Entity& entity) {
  KvStaticRxObject<NumberCheck> check;
  KvDwgFields written = KvDwgFields::writer(&check);
  entity.fileFields(written);
  if (check.areAllFinite() || !audit.reportInvalid(audit.text(msgNotFinite), msgSetToZero)) return;
  KvStaticRxObject<FiniteValues> values;
  values.setDatabase(entity.database());
  KvDwgFields out = KvDwgFields::writer(&values);
  entity.fileFields(out);
  values.rewind();
  KvDwgFields in = KvDwgFields::reader(&values);
  entity.fileFields(in);
}

} // namespace

void KvDbPlanarEntityImpl::audit(KvObjectAudit& audit) {
  KvDbEntityImpl::audit(audit);
  auditNumbers(audit, *this);
  kvdbAuditNormal(audit, m_normal);
}

void KvDb2dVertexImpl::audit(KvObjectAudit& audit) {
  KvDbEntityImpl::audit(audit);
  auditNumbers(audit, *this);
}

void KvDbDimStyleTableRecordImpl::audit(KvObjectAudit& audit) {
  KvDbSymbolTableRecordImpl::audit(audit);
  auditDimInfo(audit.info(), database(), audit.object());
}
