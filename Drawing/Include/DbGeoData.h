// KvDbGeoData: where a drawing lies on the earth. The design point of the drawing lies at the reference point, which
// has a longitude (x) and latitude (y) in degrees and an altitude (z):
//
//   KvDbGeoDataPtr place = KvDbGeoData::createObject();
//   kvThrowIfFailed(place->setBlockTableRecordId(drawing->getModelSpaceId()));
//   kvThrowIfFailed(place->setReferencePoint({13.4, 52.5, 34}));
//   kvThrowIfFailed(place->setNorthDirectionVector({1, 1}));
//   kvThrowIfFailed(place->updateTransformationMatrix());
//   KvDbObjectId id;
//   kvThrowIfFailed(place->postToDb(id));
//
// The matrices convert the distance from the design point, with x to the east and y to the north:
//
//   KvGeVector3d distance = door - place->designPoint();
//   distance.rotateBy(place->northDirection(), KvGeVector3d::kZAxis);
//   const KvGePoint3d doorOnEarth = place->getMatrixToLLA() * distance.asPoint();
//
// They are exact near the design point. A mesh of triangles can refine them, and with a module that knows
// coordinate systems (DbGeoCoordinateSystem.h) every point can be converted exactly.
#pragma once

#include "DbGeoCoordinateSystem.h"
#include "DbObject.h"
#include "Ge/KvGeMatrix3d.h"

class KvDbGeoData : public KvDbObject {
public:
  KV_DB_DECLARE_OBJECT(KvDbGeoData, KvDbGeoDataImpl);
  enum TypeOfCoordinates : int { kCoordTypUnknown = 0, kCoordTypLocal = 1, kCoordTypGrid = 2, kCoordTypGeographic = 3 };
  enum ScaleEstimationMethod : int { kScaleEstMethodUserDefined = 2, kScaleEstMethodPrismoidal = 3 };

  // --- where the location is stored. A drawing has one location, which belongs to model space.
  KvDbObjectId blockTableRecordId() const;
  // Returns eNoDatabase for a null id, eInvalidInput for everything but the model space of a drawing, and
  // eDifferentDatabase if the location is in another one.
  KvResult setBlockTableRecordId(const KvDbObjectId& id);
  // Adds the location to the drawing, whose former location is erased. Returns eNullObjectId if there is no block,
  // eDifferentDatabase if the location is in another drawing, or why the block cannot be opened for write.
  KvResult postToDb(KvDbObjectId& objId);
  // The location remains in the drawing, but is no longer its location. Returns eInvalidInput if it has no block, or
  // the block has no extension dictionary; otherwise eOk, even if it was not the location of the drawing.
  KvResult eraseFromDb();

  // --- the place. The setters do not update the matrices; call updateTransformationMatrix after the last change.
  // Returns eInvalidInput, and stores nothing, for directions without length. Both directions are stored with length 1.
  TypeOfCoordinates coordinateType() const;
  KvResult setCoordinateType(TypeOfCoordinates type);
  KvGePoint3d designPoint() const; // in the drawing
  KvResult setDesignPoint(const KvGePoint3d& point);
  KvGePoint3d referencePoint() const; // longitude, latitude and altitude; for kCoordTypLocal in the coordinate system
  KvResult setReferencePoint(const KvGePoint3d& point);
  KvGeVector3d upDirection() const;
  KvResult setUpDirection(const KvGeVector3d& up);
  double northDirection() const; // radians from the Y axis towards the X axis
  KvGeVector2d northDirectionVector() const;
  KvResult setNorthDirectionVector(const KvGeVector2d& north);

  // --- units. Setting the units also sets their scale, and setting the scale directly sets the units to kUnitsNone.
  KvDb::UnitsValue horizontalUnits() const;
  KvResult setHorizontalUnits(KvDb::UnitsValue units);
  double horizontalUnitScale() const; // metres for each drawing unit
  KvResult setHorizontalUnitScale(double scale);
  KvDb::UnitsValue verticalUnits() const;
  KvResult setVerticalUnits(KvDb::UnitsValue units);
  double verticalUnitScale() const;
  KvResult setVerticalUnitScale(double scale);

  // --- further values, which are only stored, except for the scale factor of kScaleEstMethodUserDefined
  ScaleEstimationMethod scaleEstimationMethod() const;
  KvResult setScaleEstimationMethod(ScaleEstimationMethod method);
  double scaleFactor() const;
  KvResult setScaleFactor(double factor);
  bool doSeaLevelCorrection() const;
  KvResult setDoSeaLevelCorrection(bool on);
  double seaLevelElevation() const;
  KvResult setSeaLevelElevation(double elevation);
  double coordinateProjectionRadius() const;
  KvResult setCoordinateProjectionRadius(double radius);
  KvString geoRSSTag() const;
  KvResult setGeoRSSTag(const KvString& tag);
  KvString observationFrom() const;
  KvResult setObservationFrom(const KvString& text);
  KvString observationTo() const;
  KvResult setObservationTo(const KvString& text);
  KvString observationCoverage() const;
  KvResult setObservationCoverage(const KvString& text);

  // --- the coordinate system. Setting it also sets the points, directions, units and mesh, and LONGITUDE, LATITUDE and
  // NORTHDIRECTION of the drawing. An empty string removes it and changes nothing else. After a failure nothing has
  // changed. Returns eNotApplicable without a module that knows coordinate systems, and eInvalidInput if it refuses
  // this one.
  KvString coordinateSystem() const;
  KvResult setCoordinateSystem(const KvString& coordinateSystem);

  // --- the mesh: pairs of a point of the drawing and its longitude and latitude, and triangles of such pairs
  using Points = KvArray<KvGePoint2d>;
  int numMeshPoints() const;
  KvResult getMeshPointMap(int index, KvGePoint2d& source, KvGePoint2d& destination) const;
  KvResult getMeshPointMaps(Points& sources, Points& destinations) const;
  // Inserts a pair. Throws eInvalidIndex if the index is neither that of a pair nor the number of pairs.
  KvResult addMeshPointMap(int index, const KvGePoint2d& source, const KvGePoint2d& destination);
  KvResult setMeshPointMaps(const Points& sources, const Points& destinations); // of the same length, and not empty
  KvResult resetMeshPointMaps();                                                // also removes the triangles
  int numMeshFaces() const;
  KvResult getMeshFace(int index, int& a, int& b, int& c) const;
  KvResult addMeshFace(int index, int a, int b, int c); // at the end if the index is too large

  // --- from the drawing to longitude, latitude and altitude, and back
  // Exactly, by the module that knows coordinate systems. Without one, these return eNotApplicable.
  KvResult transformToLonLatAlt(const KvGePoint3d& in, KvGePoint3d& out) const;
  KvResult transformToLonLatAlt(double x, double y, double z, double& longitude, double& latitude,
                                double& altitude) const;
  KvResult transformFromLonLatAlt(const KvGePoint3d& in, KvGePoint3d& out) const;
  KvResult transformFromLonLatAlt(double longitude, double latitude, double altitude, double& x, double& y,
                                  double& z) const;
  KvResult updateTransformationMatrix();
  const KvGeMatrix3d& getMatrixToLLA() const;
  const KvGeMatrix3d& getMatrixFromLLA() const;
  const KvGeMatrix3d& getMatrixLocalToLLA() const; // only for kCoordTypLocal: to the grid of the coordinate system
  const KvGeMatrix3d& getMatrixLocalFromLLA() const;
  // By the triangle that contained the point at the last updateTransformationMatrix. Returns eInvalidInput if there is
  // none.
  KvResult meshTransformToLLA(const KvGePoint2d& in, KvGePoint2d& out) const;
  KvResult meshTransformFromLLA(const KvGePoint2d& in, KvGePoint2d& out) const;
  // Between the coordinate system and "LL84". Returns eNullPointer without a coordinate system.
  KvResult getSimpleTransformerToLLA(KvSmartPtr<KvDbGeoCoordinateSystemTransformer>& transformer) const;
  KvResult getSimpleTransformerFromLLA(KvSmartPtr<KvDbGeoCoordinateSystemTransformer>& transformer) const;

  // Copies all values of another location except its block. Throws eNotImplemented for other objects.
  void copyFrom(const KvRxObject* source) override;

  KvResult dwgInFields(KvDbDwgFiler* filer) override;
  void dwgOutFields(KvDbDwgFiler* filer) const override;
  KvResult dxfInFields(KvDbDxfFiler* filer) override;
  void dxfOutFields(KvDbDxfFiler* filer) const override;
};
using KvDbGeoDataPtr = KvSmartPtr<KvDbGeoData>;

// Finds the location of a drawing. Returns eNoDatabase for null, and eKeyNotFound if the drawing has none.
KvResult kvdbGetGeoDataObjId(const KvDbDatabase* database, KvDbObjectId& id);

// Returns how to insert another drawing into this one so that both agree on where they lie: a point p of the other one
// lands at insertionPoint + scale * p, rotated about Z.
KvResult kvdbGetGeoDataTransform(const KvDbDatabase* host, const KvDbDatabase* other, KvGePoint3d& insertionPoint,
                                 double& rotation, double& scale);
