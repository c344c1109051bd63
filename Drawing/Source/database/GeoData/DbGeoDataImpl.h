// KvDbGeoDataImpl: the data of a location, and the transformations that are derived from it. Only the data is filed.
#pragma once

#include "Classes/UnreadData.h"
#include "DbGeoData.h"
#include "GeoMesh.h"
#include "Objects/DbObjectImpl.h"

constexpr KvConstString kLongitudeLatitude = L"LL84";
constexpr double kSampleDistance = 0.0001; // degrees between points that show a direction on the earth

class KvDbGeoDataImpl : public KvDbObjectImpl {
public:
  // Determines everything after the data below from the data. Returns why a transformer cannot be made; the matrices
  // and the mesh are up to date all the same.
  KvResult buildGeoTransformations();
  double northAngle() const { return m_northDirection.angleTo(KvGeVector2d::kYAxis); } // as old files store it
  void setNorthAngle(double angle) { m_northDirection = KvGeVector2d(KvGeVector2d::kYAxis).rotateBy(-angle); }

  void decomposeForSave(KvDbObject* location, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* location, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  KvProxyStuff* getProxyStuff() override { return m_unread ? &m_unread->data : nullptr; }
  bool fitsFile(KvDb::SaveType type, KvDb::DwgVersion version) const override {
    return !m_unread || kvdbUnreadFitsFile(m_unread->data, type, version);
  }

  // A record of an unknown version is kept as it is in the file.
  struct Unread {
    KvInt32 recordVersion; // clang does not accept a default value in an optional that is in the same class
    KvProxyStuff data;
  };
  std::optional<Unread> m_unread;

  KvDbObjectId m_blockTableRecordId;
  KvInt16 m_coordinateType = KvDbGeoData::kCoordTypUnknown;
  KvGePoint3d m_designPoint, m_referencePoint;
  double m_horizontalUnitScale = 1, m_verticalUnitScale = 1;
  KvDb::UnitsValue m_horizontalUnits = KvDb::kUnitsMeters, m_verticalUnits = KvDb::kUnitsMeters;
  KvGeVector3d m_upDirection = KvGeVector3d::kZAxis;
  KvGeVector2d m_northDirection = KvGeVector2d::kYAxis;
  KvInt32 m_scaleEstimationMethod = KvDbGeoData::kScaleEstMethodPrismoidal;
  double m_scaleFactor = 1;
  bool m_doSeaLevelCorrection = false;
  double m_seaLevelElevation = 0, m_coordinateProjectionRadius = 0;
  KvString m_coordinateSystem, m_geoRSSTag, m_observationFrom, m_observationTo, m_observationCoverage;
  KvGeoMesh m_mesh;
  KvDb::MaintReleaseVer m_maintReleaseVer = KvDb::kMReleaseCurrent; // of the file that the location was read from

  // --- derived
  KvGeMatrix3d m_matrixToLLA, m_matrixFromLLA, m_matrixLocalToLLA, m_matrixLocalFromLLA;
  KvGeoMeshInterpolator m_interpolator;
  KvSmartPtr<KvDbGeoCoordinateSystemTransformer> m_pTransformerToLLA, m_pTransformerFromLLA;

private:
  KvGePoint3d alignLocalGrid(); // returns the reference point in longitude and latitude
  void composeWithModule(KvDbGeoData* location, KvDb::DwgVersion version);
};

// Called after the whole model has been moved, so that it stays where it is on the earth. If up is no longer straight
// up in the drawing, a location cannot describe this, and the drawing loses it.
void kvdbMoveLocation(KvDbDatabase* drawing, const KvGeMatrix3d& move);
