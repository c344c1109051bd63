/*
 * Treats an arc as a circle with two angles, and leaves the remaining work to the circle's
 * implementation, which sees the arc through startAngle and sweep. The angles are stored as given
 * and are not reduced to one turn. Code that needs the extent must call sweep, which settles the
 * wrap at a full turn and the special cases.
 */
#include "DbArc.h"

#include "DbCircleImpl.h"
#include "Gi/KvGiWorldDraw.h"
#include <typeinfo>

class KvDbArcImpl : public KvDbCircleImpl {
public:
  double m_startAngle = 0, m_endAngle = 0;

  double startAngle() const override { return m_startAngle; }
  // Returns 0 for equal or non-finite angles, and otherwise a positive angle up to a full turn.
  double sweep() const override {
    constexpr double kRounding = 1e-10;
    const double difference = m_endAngle - m_startAngle;
    // The negated comparison also catches NaN, which fails every comparison.
    if (!(std::abs(difference) > kRounding) || !std::isfinite(difference)) return 0;
    // From 270 to 90 degrees the difference is -180, whose floor in turns is -1, so the rest is
    // 180. From 0 to 360 the rest is 0, which the next line turns into a full turn.
    const double rest = difference - kFullTurn * std::floor(difference / kFullTurn);
    return rest > kRounding && rest < kFullTurn - kRounding ? rest : kFullTurn;
  }

  void follow(const KvPlaneMove& move) override {
    // Must be taken before the angles change. Mirroring reverses the direction, so the old end
    // becomes the new start, and the same sweep leads to the new end.
    const double turn = sweep();
    m_startAngle = move.angle(move.isMirroring() ? m_endAngle : m_startAngle);
    // A full turn must not be reduced, or both angles would be equal and sweep would return 0.
    m_endAngle = turn == kFullTurn ? m_startAngle + turn : std::fmod(m_startAngle + turn, kFullTurn);
    KvDbCircleImpl::follow(move);
  }

  bool isExactlyThisClass(const KvDbEntity& entity) const override { return typeid(entity) == typeid(KvDbArc); }
  // Copies only the centre, the radius and the angles. The normal and the general properties are
  // not set here, and any other class gives null.
  KvDbEntityPtr newWithOwnValues(const KvRxClass* cls) const override {
    if (cls != KvDbArc::desc()) return nullptr;
    const KvDbArcPtr arc = KvDbArc::createObject();
    KvDbArcImpl* const own = implOf<KvDbArcImpl>(arc);
    own->m_center = m_center;
    own->m_radius = m_radius;
    own->m_startAngle = m_startAngle;
    own->m_endAngle = m_endAngle;
    return arc.get();
  }

  void fileFields(KvDwgFields& file) override {
    KvDbCircleImpl::fileFields(file);
    // The angles follow the fields of the circle, in the order of the file.
    file(m_startAngle, m_endAngle);
  }
  void dxfOutSubclasses(KvDbDxfFiler* filer) const override {
    KvDbCircleImpl::dxfOutSubclasses(filer);
    wrSubclass(filer, KvDbArc::desc()->name());
    filer->wrAngle(50, m_startAngle);
    filer->wrAngle(51, m_endAngle);
  }
  void dxfInSubclasses(KvDbDxfFiler* filer) override {
    KvDbCircleImpl::dxfInSubclasses(filer);
    rdSubclass(filer, KvDbArc::desc()->name(), this);
  }
  KvResult dxfReadData(KvDbDxfFiler* filer, int groupCode, KvBinaryData* graphics) override {
    if (groupCode != 50 && groupCode != 51) return KvDbCircleImpl::dxfReadData(filer, groupCode, graphics);
    (groupCode == 50 ? m_startAngle : m_endAngle) = filer->rdAngle();
    return eOk;
  }
};

KV_DB_DEFINE_OBJECT(KvDbArc, KvDbPlanarEntity);

KvGePoint3d KvDbArc::center() const { return reading<Impl>(this)->pointOnPlane(); }
void KvDbArc::setCenter(const KvGePoint3d& center) {
  // Checked as a world point, before the arc is opened for writing and the point is converted to
  // its plane.
  validPoint(center);
  Impl* impl = writing<Impl>(this);
  impl->m_center = impl->toPlane(center);
}
double KvDbArc::radius() const { return reading<Impl>(this)->m_radius; }
void KvDbArc::setRadius(double radius) { writing<Impl>(this)->m_radius = validSize(radius); }
double KvDbArc::startAngle() const { return reading<Impl>(this)->m_startAngle; }
void KvDbArc::setStartAngle(double angle) { writing<Impl>(this)->m_startAngle = validNumber(angle); }
double KvDbArc::endAngle() const { return reading<Impl>(this)->m_endAngle; }
void KvDbArc::setEndAngle(double angle) { writing<Impl>(this)->m_endAngle = validNumber(angle); }

bool KvDbArc::subWorldDraw(KvGiWorldDraw* draw) const {
  const Impl* impl = reading<Impl>(this);
  // Uses sweep instead of the difference of the angles, so an arc from 350 to 10 degrees is drawn
  // over 20 degrees, not -340.
  draw->geometry().circularArc(impl->pointOnPlane(), impl->m_radius, impl->m_normal,
                               impl->direction(impl->m_startAngle), impl->sweep());
  return true;
}
