// Giving a location another coordinate system, and copying a location.
#include "DbDatabase.h"
#include "DbGeoDataImpl.h"
#include "Undo/AllOrNothing.h"
#include "Variables/SysVarValidator.h"
#include <algorithm>
#include <iterator>

using Impl = KvDbGeoDataImpl;
using Transformer = KvDbGeoCoordinateSystemTransformer;

namespace {

// The two identifiers that the module is told before and after a change. An empty string stands
// for a part that a definition lacks or that could not be read.
struct SystemIds {
  KvString horizontal, vertical;
};

// Each part is fetched on its own, so a system without a vertical part still yields its horizontal
// identifier. Failures leave the string as constructed and are not reported.
SystemIds idsOf(const KvDbGeoCompoundCoordinateSystem& system) {
  SystemIds ids;
  KvSmartPtr<KvDbGeoCoordinateSystem> horizontal;
  KvSmartPtr<KvDbGeoVerticalCoordinateSystem> vertical;
  if (system.getHorizontalCs(horizontal) == eOk && !horizontal.isNull()) (void)horizontal->getId(ids.horizontal);
  if (system.getVerticalCs(vertical) == eOk && !vertical.isNull()) (void)vertical->getId(ids.vertical);
  return ids;
}

// On failure the fallback is returned rather than `result`, which a failed call might have partly
// written.
KvGePoint3d transformed(const Transformer& transformer, const KvGePoint3d& point, KvGePoint3d otherwise = {}) {
  KvGePoint3d result = otherwise;
  return transformer.transformPoint(point, result) == eOk ? result : otherwise;
}

bool isUnitOfSystems(KvDb::UnitsValue unit) { // the others are stored as a scale
  using namespace KvDb;
  constexpr UnitsValue kUnits[] = {kUnitsInches,       kUnitsFeet,        kUnitsMiles,        kUnitsMillimeters,
                                   kUnitsCentimeters,  kUnitsMeters,      kUnitsKilometers,   kUnitsYards,
                                   kUnitsDekameters,   kUnitsHectometers, kUnitsUSSurveyFeet, kUnitsUSSurveyInch,
                                   kUnitsUSSurveyYard, kUnitsUSSurveyMile};
  return std::ranges::find(kUnits, unit) != std::end(kUnits);
}

// All that follows from a coordinate system. It is determined before the location changes.
class Placement {
public:
  // Reads the system into this object and leaves the location alone, so that a failure can still
  // be returned with nothing changed. Failed getters are ignored; the one failure passed on is
  // that of `locate`.
  KvResult determine(const KvDbGeoCoordinateSystem& system, const KvString& definition) {
    (void)system.getProjectionCode(m_code);
    // The type decides the rest: with kCoordTypUnknown, `hasPlace` is false, and the reference
    // point, the place in the header and the mesh are all skipped.
    m_type = m_code == KvDbGeoCoordinateSystem::kLongitudeLatitude ? KvDbGeoData::kCoordTypGeographic
             : KvDbGeoCoordinateSystem::isProjected(m_code)        ? KvDbGeoData::kCoordTypGrid
                                                                   : KvDbGeoData::kCoordTypUnknown;
    int kind = 0;
    (void)system.getType(kind);
    // Systems without Cartesian extents get the unit square, whose middle (0.5, 0.5) becomes the
    // provisional design point.
    m_domain.set({0, 0}, {1, 1});
    if (kind == KvDbGeoCoordinateSystem::kHasCartesianExtents) {
      // Drops the unit square, so that a failed read does not leave it standing for the real area.
      m_domain = {};
      (void)system.getCartesianExtents(m_domain);
    }
    // This is provisional: `locate` replaces it where the system also states its area in longitude
    // and latitude.
    if (m_domain.isValidExtents()) m_design = {m_domain.center().x, m_domain.center().y, 0};
    (void)system.getUnit(m_unit);
    (void)system.getUnitScale(m_unitScale);
    // An unknown type needs no transformers, so it succeeds here with `m_pToEarth` still null.
    return hasPlace() ? locate(system, definition) : eOk;
  }

  // Throws KvError_InvalidSysvarValue if the place is not on the earth.
  void checkForHeader(KvDbDatabase* database) const {
    // Runs before anything is stored, so a throw leaves location and header as they were. The x of
    // the reference point is the longitude and its y the latitude. For a removed or unknown system
    // the point still has its default value.
    KvSysVarValidator<double>(database, L"LONGITUDE", m_reference.x).validateRangeTol(-180, 180);
    KvSysVarValidator<double>(database, L"LATITUDE", m_reference.y).validateRangeTol(-90, 90);
  }

  // The fields must be written before buildGeoTransformations, which derives the matrices, the
  // interpolator and the transformers from them. The mesh is emptied first as well, so that no
  // triangles of the former system reach the interpolator.
  void store(KvDbGeoData* location, const KvString& definition) const {
    Impl* impl = writing<Impl>(location);
    impl->m_coordinateType = static_cast<KvInt16>(m_type);
    impl->m_coordinateSystem = definition;
    impl->m_designPoint = m_design;
    // With an unknown system the former reference point stays.
    if (hasPlace()) impl->m_referencePoint = m_reference;
    // A direction without length is refused, and the old one remains.
    (void)location->setNorthDirectionVector(m_north);
    (void)location->setUpDirection(m_up);
    storeUnits(location);
    impl->m_mesh = {};
    (void)impl->buildGeoTransformations(); // the transformers have been made before
    // `hasPlace` is tested first because without a place `m_pToEarth` is null and the function
    // below would dereference it. A domain shrunk to one point has nothing to interpolate.
    if (!hasPlace() || !m_domain.isValidExtents() || m_domain.minPoint() == m_domain.maxPoint()) return;
    // The interpolator was built just before from an empty mesh and need not be rebuilt, because
    // the generated pairs come without triangles and it holds nothing but triangles.
    kvdbGenerateGeoMesh(
        m_domain,
        [this](const KvGePoint2d& point) {
          const KvGePoint3d place = transformed(*m_pToEarth, {point.x, point.y, 0});
          return KvGePoint2d(place.x, place.y);
        },
        impl->m_mesh);
  }

  // `north` is read from the location after `store`, so the header gets the direction that was
  // really accepted, even if the new vector was refused.
  void storeInHeader(KvDbDatabase* database, double north) const {
    if (hasPlace()) {
      database->setLONGITUDE(m_reference.x);
      database->setLATITUDE(m_reference.y);
    }
    database->setNORTHDIRECTION(north);
  }

private:
  bool hasPlace() const { return m_type != KvDbGeoData::kCoordTypUnknown; }

  // Finds a pair of matching points, one on the earth and one in the system, and then the
  // directions of north and up at that point.
  KvResult locate(const KvDbGeoCoordinateSystem& system, const KvString& definition) {
    KvSmartPtr<Transformer> fromEarth;
    // Both ways are needed: `fromEarth` for the samples here, `m_pToEarth` later for the mesh.
    if (Transformer::create(kLongitudeLatitude, definition, fromEarth) != eOk || fromEarth.isNull() ||
        Transformer::create(definition, kLongitudeLatitude, m_pToEarth) != eOk || m_pToEarth.isNull())
      return eNotImplemented;
    if (KvGeExtents2d area; system.getGeodeticExtents(area) == eOk && area.isValidExtents()) {
      // An area from longitude 6 to 12 and latitude 0 to 80 gives the reference point (9, 40). The
      // design point is its image, or the middle of the domain if the transformation fails.
      m_reference = {area.center().x, area.center().y, 0};
      m_design = transformed(*fromEarth, m_reference, m_design);
    } else {
      // Without a stated area the pair is made the other way round, from the middle of the domain
      // to the earth.
      m_reference = transformed(*m_pToEarth, m_design);
    }
    // Small steps to the north and to the east on the earth show how the axes of the system run
    // there.
    const KvGeVector3d north = transformed(*fromEarth, m_reference + KvGeVector3d(0, kSampleDistance, 0)) - m_design;
    const KvGeVector3d east = transformed(*fromEarth, m_reference + KvGeVector3d(kSampleDistance, 0, 0)) - m_design;
    // East (1, 0, 0) and north (0, 1, 0) give up as (0, 0, 1); a system with swapped axes gives
    // (0, 0, -1). The tiny tolerance keeps short differences from counting as zero.
    m_up = east.normal(KvGeTol(1e-300)).crossProduct(north.normal(KvGeTol(1e-300)));
    m_north = north.convert2d().normal(KvGeTol(1e-300));
    return eOk;
  }

  void storeUnits(KvDbGeoData* location) const {
    const bool isKnown = isUnitOfSystems(m_unit);
    (void)(isKnown ? location->setHorizontalUnits(m_unit) : location->setHorizontalUnitScale(m_unitScale));
    // Longitude and latitude are angles, which cannot measure a height.
    if (m_code == KvDbGeoCoordinateSystem::kLongitudeLatitude)
      (void)location->setVerticalUnits(KvDb::kUnitsMeters);
    else
      (void)(isKnown ? location->setVerticalUnits(m_unit) : location->setVerticalUnitScale(m_unitScale));
  }

  int m_code = KvDbGeoCoordinateSystem::kUnknownProjection;
  KvDbGeoData::TypeOfCoordinates m_type = KvDbGeoData::kCoordTypUnknown;
  KvGeExtents2d m_domain; // where the system is used
  // `m_design` is in coordinates of the system, `m_reference` in longitude and latitude.
  KvGePoint3d m_design, m_reference;
  KvGeVector2d m_north = KvGeVector2d::kYAxis;
  KvGeVector3d m_up = KvGeVector3d::kZAxis;
  KvDb::UnitsValue m_unit = KvDb::kUnitsNone;
  double m_unitScale = 1;
  KvSmartPtr<Transformer> m_pToEarth;
};

} // namespace

// Everything that can be refused is tried before the first write, so an early return leaves the
// location unchanged. Without the module the answer is eNotApplicable, on which copyFrom relies.
KvResult KvDbGeoData::setCoordinateSystem(const KvString& coordinateSystem) {
  assertWriteEnabled(false, false);
  const Impl* impl = implOf<Impl>(this);
  if (coordinateSystem == impl->m_coordinateSystem) return eOk;
  const KvSmartPtr<KvDbGeoDataPE> module = desc()->getX(KvDbGeoDataPE::desc());
  if (module.isNull()) return eNotApplicable;
  const bool isRemoved = coordinateSystem.isEmpty();
  if (!isRemoved && !module->isValidCoordinateSystem(coordinateSystem)) return eInvalidInput;
  // The old identifiers are collected now because the change overwrites the definition they come
  // from.
  SystemIds old, next;
  KvSmartPtr<KvDbGeoCompoundCoordinateSystem> system;
  if (KvDbGeoCompoundCoordinateSystem::create(impl->m_coordinateSystem, system) == eOk && !system.isNull())
    old = idsOf(*system);

  KvString definition;
  KvSmartPtr<KvDbGeoCoordinateSystem> horizontal;
  if (!isRemoved) {
    // Lets go of the old system, which would otherwise make the null test below pass.
    system = nullptr;
    if (const KvResult failed = KvDbGeoCompoundCoordinateSystem::create(coordinateSystem, system); failed != eOk)
      return failed;
    if (system.isNull()) return eNullPointer;
    // What is stored is the definition given by the system, which may differ from the text passed
    // in.
    if (const KvResult failed = system->getDefinition(definition); failed != eOk) return failed;
    if (const KvResult failed = system->getHorizontalCs(horizontal); failed != eOk) return failed;
    if (horizontal.isNull()) return eNullPointer;
    next = idsOf(*system);
  }
  (void)module->geoCoordinateSystemWillChange(this, next.horizontal, next.vertical); // it cannot refuse
  Placement placement;
  if (!isRemoved)
    if (const KvResult failed = placement.determine(*horizontal, definition); failed != eOk) return failed;
  if (database()) placement.checkForHeader(database());

  const auto change = [&] {
    if (isRemoved) {
      // Removal clears just the definition; type, points, directions and mesh stay. Rebuilding
      // then drops the transformers.
      writing<Impl>(this)->m_coordinateSystem = KvString();
      (void)implOf<Impl>(this)->buildGeoTransformations();
      return;
    }
    placement.store(this, definition);
    if (database()) placement.storeInHeader(database(), northDirection());
  };
  if (database())
    kvdbAllOrNothing(database(), change); // reactors of the header may refuse the place
  else
    change();
  (void)module->geoCoordinateSystemChanged(this, old.horizontal, old.vertical);
  return eOk;
}

// setCoordinateSystem comes first, for its notifications and its changes to the header. The values
// it derives are then overwritten by those of the source, and the transformations are rebuilt last
// from the copied fields.
void KvDbGeoData::copyFrom(const KvRxObject* source) {
  const KvDbGeoDataPtr other = cast(source);
  if (other.isNull()) throw KvError(eNotImplemented);
  if (other == this) return;
  const Impl& from = *reading<Impl>(other);
  const bool isUnknown = setCoordinateSystem(from.m_coordinateSystem) == eNotApplicable;
  Impl* impl = writing<Impl>(this);
  if (isUnknown) impl->m_coordinateSystem = from.m_coordinateSystem; // nobody here could convert or refuse it
  impl->m_coordinateType = from.m_coordinateType;
  impl->m_horizontalUnits = from.m_horizontalUnits;
  impl->m_horizontalUnitScale = from.m_horizontalUnitScale;
  impl->m_verticalUnits = from.m_verticalUnits;
  impl->m_verticalUnitScale = from.m_verticalUnitScale;
  impl->m_designPoint = from.m_designPoint;
  impl->m_upDirection = from.m_upDirection;
  impl->m_northDirection = from.m_northDirection;
  impl->m_referencePoint = from.m_referencePoint;
  impl->m_scaleEstimationMethod = from.m_scaleEstimationMethod;
  impl->m_scaleFactor = from.m_scaleFactor;
  impl->m_doSeaLevelCorrection = from.m_doSeaLevelCorrection;
  impl->m_seaLevelElevation = from.m_seaLevelElevation;
  impl->m_coordinateProjectionRadius = from.m_coordinateProjectionRadius;
  impl->m_geoRSSTag = from.m_geoRSSTag;
  impl->m_observationFrom = from.m_observationFrom;
  impl->m_observationTo = from.m_observationTo;
  impl->m_observationCoverage = from.m_observationCoverage;
  impl->m_mesh = from.m_mesh;
  (void)impl->buildGeoTransformations();
}
