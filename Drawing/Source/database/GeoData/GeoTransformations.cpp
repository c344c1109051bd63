// From the drawing to longitude and latitude, and back.
#include "DbDatabase.h"
#include "DbGeoDataImpl.h"
#include "DbUnits.h"
#include <algorithm>
#include <cmath>
#include <numbers>

using Impl = KvDbGeoDataImpl;
using Transformer = KvDbGeoCoordinateSystemTransformer;

namespace {

// With 111120 metres to a degree, 1000 metres are about 0.009 degrees.
constexpr double kDegreesForMetre = 1.0 / 111120;

// Zero, infinity and NaN become 1, since these scales serve as divisors and as axis lengths, where
// zero would leave a matrix without an inverse. Negative scales pass.
double usable(double unitScale) { return std::isfinite(unitScale) && unitScale != 0 ? unitScale : 1; }

// At latitude 60 the cosine is 0.5, so a metre spans twice as many degrees of longitude as of
// latitude. The clamp keeps the divisor away from zero at the poles.
double cosineOfLatitude(double latitude) {
  constexpr double kNearPole = 89.975; // where a degree of longitude still has a length
  return std::cos(std::clamp(latitude, -kNearPole, kNearPole) * std::numbers::pi / 180);
}

// The horizontal scale holds for latitude; for longitude it is still to be divided by the cosine
// of the latitude.
struct DegreeScales {
  double horizontal; // degrees for each drawing unit
  double vertical;   // metres for each drawing unit
};

// The first three are the constants of other programs.
DegreeScales degreeScalesOf(KvDb::UnitsValue units, double unitScale) {
  switch (units) {
  case KvDb::kUnitsInches: return {2.285817212797925e-7, 0.0254};
  case KvDb::kUnitsFeet: return {2.742980028362413e-6, 0.3048};
  // This is 1/69. The general formula would give 1609.344 / 111120, about 0.01448, so the case
  // cannot be merged with the others without moving results.
  case KvDb::kUnitsMiles: return {0.01449275362318841, 1609.344};
  case KvDb::kUnitsMillimeters:
  case KvDb::kUnitsCentimeters:
  case KvDb::kUnitsMeters:
  // The unit overrides the stored scale: millimetres give 0.001, hence about 9e-9 degrees. Units
  // not listed keep the scale passed in.
  case KvDb::kUnitsKilometers: unitScale = kvdbGetUnitsConversion(units, KvDb::kUnitsMeters); break;
  default: break;
  }
  return {usable(unitScale) * kDegreesForMetre, usable(unitScale)};
}

// A singular matrix makes `inverse` throw. The default matrix is returned instead, so that
// rebuilding the derived data goes on.
KvGeMatrix3d inverseOrIdentity(const KvGeMatrix3d& matrix) {
  try {
    return matrix.inverse();
  } catch (const KvError&) {
    return {};
  }
}

// Null if no module is attached to the class; the callers then answer eNotApplicable.
KvSmartPtr<KvDbGeoDataPE> exactTransformations() { return KvDbGeoData::desc()->getX(KvDbGeoDataPE::desc()); }

} // namespace

// --- derived data

KvGePoint3d Impl::alignLocalGrid() {
  // Returns the place in longitude and latitude, and with a projected system also sets the two
  // local matrices. There the reference point counts as a point of the grid and has to be
  // converted; otherwise it is returned as it is and the matrices keep their reset values. Throws
  // KvError if the axes span no space.
  KvSmartPtr<KvDbGeoCoordinateSystem> system;
  int code = KvDbGeoCoordinateSystem::kUnknownProjection;
  if (m_coordinateSystem.isEmpty() || KvDbGeoCoordinateSystem::create(m_coordinateSystem, system) != eOk ||
      system.isNull() || system->getProjectionCode(code) != eOk || !KvDbGeoCoordinateSystem::isProjected(code))
    return m_referencePoint;
  KvString id;
  double gridUnit = 1;
  (void)system->getId(id); // without an identifier, nothing can be transformed
  (void)system->getUnitScale(gridUnit);
  KvGePoint3d place;
  (void)Transformer::transformPoint(id, kLongitudeLatitude, m_referencePoint, place);
  // Takes a step on the earth, returns to the grid, and keeps the direction from the reference
  // point. North on the earth need not run along the y axis of the grid.
  const auto gridDirection = [&](const KvGeVector3d& step) {
    KvGePoint3d sample;
    (void)Transformer::transformPoint(kLongitudeLatitude, id, place + step, sample);
    return (sample - m_referencePoint).normal();
  };
  const KvGeVector3d north = gridDirection({0, kSampleDistance, 0}), east = gridDirection({kSampleDistance, 0, 0});
  const KvGeVector3d up = east.crossProduct(north).normal();

  // The turn is measured from the y axis in plan, but applied about the drawing's own up
  // direction, so a tilted drawing keeps its y axis at right angles to up.
  const double turn = KvGeVector3d::kYAxis.angleTo({m_northDirection, 0}, KvGeVector3d::kZAxis);
  const KvGeVector3d drawingUp = m_upDirection;
  const KvGeVector3d drawingY = drawingUp.crossProduct(drawingUp.perpVector()).rotateBy(turn, drawingUp);
  const KvGeVector3d drawingX = drawingY.crossProduct(drawingUp);
  const double across = usable(m_horizontalUnitScale), grid = usable(gridUnit);
  // Dividing by the scales gives the axes of both frames the same real length. For a drawing in
  // millimetres (0.001) and a grid in metres (1), an axis of 1000 drawing units is laid onto one
  // of 1 grid unit.
  const KvGeMatrix3d aligned = KvGeMatrix3d().setToAlignCoordSys(
      m_designPoint, drawingX / across, drawingY / across, drawingUp / usable(m_verticalUnitScale), m_referencePoint,
      east / grid, north / grid, up / grid);
  // Inverted before either member is assigned, so that a throw leaves both at their reset values
  // instead of one new and one old.
  const KvGeMatrix3d back = aligned.inverse();
  m_matrixLocalToLLA = aligned;
  m_matrixLocalFromLLA = back;
  return place;
}

// Rebuilds all derived data from the stored fields, so it must run after they change. The
// transformers come last: if they fail, the matrices and the interpolator are already up to date.
KvResult Impl::buildGeoTransformations() {
  m_matrixLocalToLLA = m_matrixLocalFromLLA = {};
  KvGePoint3d place = m_referencePoint;
  double horizontal = 1, vertical = usable(m_verticalUnitScale);
  bool isInDegrees = false;
  switch (m_coordinateType) {
  // If this throws, the assignment does not happen and `place` remains the reference point.
  case KvDbGeoData::kCoordTypLocal: try { place = alignLocalGrid();
    } catch (const KvError&) {
    } // the directions span no space: the grid is not aligned
    horizontal = usable(m_horizontalUnitScale) * kDegreesForMetre;
    if (m_coordinateSystem.isEmpty() && m_scaleEstimationMethod == KvDbGeoData::kScaleEstMethodUserDefined)
      horizontal *= usable(m_scaleFactor);
    break;
  // The reference point of a grid needs no conversion, since setCoordinateSystem stores it in
  // longitude and latitude.
  case KvDbGeoData::kCoordTypGrid: horizontal = usable(m_horizontalUnitScale) * kDegreesForMetre; break;
  // Here the units decide, not the stored scales, and they replace the vertical scale too.
  case KvDbGeoData::kCoordTypUnknown: {
    const DegreeScales scales = degreeScalesOf(m_horizontalUnits, m_horizontalUnitScale);
    horizontal = scales.horizontal;
    vertical = scales.vertical;
    break;
  }
  // Coordinates are taken as degrees already, so the scale stays 1 and the cosine is left out.
  default: isInDegrees = true; break;
  }
  // For a grid in metres at latitude 60, latitude gets about 9e-6 degrees for each unit and
  // longitude 1.8e-5.
  const double longitude = isInDegrees ? horizontal : horizontal / cosineOfLatitude(place.y);
  m_matrixToLLA.setCoordSystem(place, {longitude, 0, 0}, {0, horizontal, 0}, {0, 0, vertical});
  m_matrixFromLLA = inverseOrIdentity(m_matrixToLLA);
  // The interpolator holds triangles made from the mesh as it is now; later changes to the mesh
  // need another rebuild.
  m_interpolator = KvGeoMeshInterpolator(m_mesh);

  // Cleared first, so that no transformer of a former system survives an empty definition or a
  // failure.
  m_pTransformerToLLA = m_pTransformerFromLLA = nullptr;
  if (m_coordinateSystem.isEmpty()) return eOk;
  const KvResult failed = Transformer::create(kLongitudeLatitude, m_coordinateSystem, m_pTransformerFromLLA);
  return failed != eOk ? failed : Transformer::create(m_coordinateSystem, kLongitudeLatitude, m_pTransformerToLLA);
}

KvResult KvDbGeoData::updateTransformationMatrix() { return writing<Impl>(this)->buildGeoTransformations(); }
const KvGeMatrix3d& KvDbGeoData::getMatrixToLLA() const { return reading<Impl>(this)->m_matrixToLLA; }
const KvGeMatrix3d& KvDbGeoData::getMatrixFromLLA() const { return reading<Impl>(this)->m_matrixFromLLA; }
const KvGeMatrix3d& KvDbGeoData::getMatrixLocalToLLA() const { return reading<Impl>(this)->m_matrixLocalToLLA; }
const KvGeMatrix3d& KvDbGeoData::getMatrixLocalFromLLA() const { return reading<Impl>(this)->m_matrixLocalFromLLA; }

// Fails outside the triangles, and so for every point while the mesh has no faces, as after
// setCoordinateSystem.
KvResult KvDbGeoData::meshTransformToLLA(const KvGePoint2d& in, KvGePoint2d& out) const {
  return implOf<Impl>(this)->m_interpolator.transform(in, out, true) ? eOk : eInvalidInput;
}
KvResult KvDbGeoData::meshTransformFromLLA(const KvGePoint2d& in, KvGePoint2d& out) const {
  return implOf<Impl>(this)->m_interpolator.transform(in, out, false) ? eOk : eInvalidInput;
}

KvResult KvDbGeoData::getSimpleTransformerToLLA(KvSmartPtr<Transformer>& transformer) const {
  transformer = implOf<Impl>(this)->m_pTransformerToLLA;
  return transformer.isNull() ? eNullPointer : eOk;
}
KvResult KvDbGeoData::getSimpleTransformerFromLLA(KvSmartPtr<Transformer>& transformer) const {
  transformer = implOf<Impl>(this)->m_pTransformerFromLLA;
  return transformer.isNull() ? eNullPointer : eOk;
}

// --- by the module that knows coordinate systems

KvResult KvDbGeoData::transformToLonLatAlt(double x, double y, double z, double& longitude, double& latitude,
                                           double& altitude) const {
  const KvSmartPtr<KvDbGeoDataPE> exact = exactTransformations();
  return exact.isNull() ? eNotApplicable : exact->transformToLonLatAlt(this, x, y, z, longitude, latitude, altitude);
}
// The input is passed by value, so `in` and `out` may be the same point.
KvResult KvDbGeoData::transformToLonLatAlt(const KvGePoint3d& in, KvGePoint3d& out) const {
  return transformToLonLatAlt(in.x, in.y, in.z, out.x, out.y, out.z);
}
KvResult KvDbGeoData::transformFromLonLatAlt(double longitude, double latitude, double altitude, double& x, double& y,
                                             double& z) const {
  const KvSmartPtr<KvDbGeoDataPE> exact = exactTransformations();
  return exact.isNull() ? eNotApplicable : exact->transformFromLonLatAlt(this, longitude, latitude, altitude, x, y, z);
}
KvResult KvDbGeoData::transformFromLonLatAlt(const KvGePoint3d& in, KvGePoint3d& out) const {
  return transformFromLonLatAlt(in.x, in.y, in.z, out.x, out.y, out.z);
}

// --- drawings

KvString KvDbDatabase::getCGEOCS() const {
  KvDbObjectId id;
  KvString systemId;
  KvSmartPtr<KvDbGeoCoordinateSystem> system;
  if (kvdbGetGeoDataObjId(this, id) != eOk) return systemId;
  const KvDbGeoDataPtr location = KvDbGeoData::cast(id.openObject());
  if (!location.isNull() && KvDbGeoCoordinateSystem::create(location->coordinateSystem(), system) == eOk &&
      !system.isNull())
    (void)system->getId(systemId);
  return systemId;
}

// Finds how to insert `other` into `host` so that both lie at the same place on the earth. The
// design point of `other` goes to longitude and latitude and from there into `host`. The results
// are written after the last possible failure, so they stay unchanged on error.
KvResult kvdbGetGeoDataTransform(const KvDbDatabase* host, const KvDbDatabase* other, KvGePoint3d& insertionPoint,
                                 double& rotation, double& scale) {
  KvDbObjectId hostId, otherId;
  for (const auto& [drawing, id] : {std::pair(host, &hostId), std::pair(other, &otherId)})
    if (const KvResult failed = kvdbGetGeoDataObjId(drawing, *id); failed != eOk) return failed;
  if (hostId.isNull() || otherId.isNull()) return eNullObjectId;
  const KvDbGeoDataPtr here(hostId.openObject()), there(otherId.openObject());
  if (here.isNull() || there.isNull()) return eNullEntry;

  KvGePoint3d place, landed;
  if (const KvResult failed = there->transformToLonLatAlt(there->designPoint(), place); failed != eOk) return failed;
  if (const KvResult failed = here->transformFromLonLatAlt(place, landed); failed != eOk) return failed;
  const bool haveSystems = !here->coordinateSystem().isEmpty() && !there->coordinateSystem().isEmpty();
  // The units of the headers count if both are set and at least one location lacks a coordinate
  // system. Otherwise the scales of the locations do: 0.001 in `other` and 1 in `host` give 0.001.
  scale = !host->getINSUNITS() || !other->getINSUNITS() || haveSystems
              ? usable(there->horizontalUnitScale()) / usable(here->horizontalUnitScale())
              : kvdbGetUnitsConversion(other->getINSUNITS(), host->getINSUNITS());
  rotation = there->northDirection() - here->northDirection();
  // The design point, not the origin, must land at `landed`. With design point (10, 0, 0), scale
  // 2, a quarter turn and landing at (100, 50, 0), the offset is (0, 20, 0) and the insertion
  // point (100, 30, 0).
  insertionPoint = landed - (there->designPoint().asVector() * scale).rotateBy(rotation, KvGeVector3d::kZAxis);
  return eOk;
}

void kvdbMoveLocation(KvDbDatabase* drawing, const KvGeMatrix3d& move) {
  KvDbObjectId id;
  if (kvdbGetGeoDataObjId(drawing, id) != eOk) return;
  const KvDbGeoDataPtr location = KvDbGeoData::cast(id.openObject(KvDb::kForWrite));
  if (location.isNull()) return;
  // A move that tilts or overturns the drawing erases the location instead of adapting it, as does
  // the `m_unread` flag.
  const bool isUpright = (move * KvGeVector3d::kZAxis).isCodirectionalTo(KvGeVector3d::kZAxis);
  if (implOf<Impl>(location)->m_unread || !isUpright) return kvThrowIfFailed(location->erase());

  const auto moved = [&](const KvGePoint2d& point) { return (move * KvGePoint3d(point.x, point.y, 0)).convert2d(); };
  const double formerNorth = location->northDirection();
  Impl* impl = writing<Impl>(location);
  // Only the drawing's side moves; the reference point and the mesh destinations are places on the
  // earth and stay.
  impl->m_designPoint.transformBy(move);
  impl->m_upDirection.transformBy(move);
  impl->m_northDirection = (move * KvGeVector3d(impl->m_northDirection, 0)).convert2d();
  for (KvGePoint2d& point : impl->m_mesh.sources) point = moved(point);
  (void)location->updateTransformationMatrix(); // an unknown coordinate system has no transformers
  // The header is changed by the difference, so a value that did not match the location keeps its
  // offset.
  drawing->setNORTHDIRECTION(drawing->getNORTHDIRECTION() + location->northDirection() - formerNorth);
}
