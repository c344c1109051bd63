// Places: the plan gets a location on the earth, and the position of its door is converted.
#include "Chapters.h"
#include "DbGeoData.h"

void showPlaces(KvDbHostAppServices& services) {
  const KvDbDatabasePtr plan = createPlan(services);
  const KvDbGeoDataPtr location = KvDbGeoData::createObject();
  kvThrowIfFailed(location->setBlockTableRecordId(plan->getModelSpaceId()));
  kvThrowIfFailed(location->setCoordinateType(KvDbGeoData::kCoordTypGrid));
  kvThrowIfFailed(location->setDesignPoint({0, 0, 0}));           // this corner of the house lies at
  kvThrowIfFailed(location->setReferencePoint({13.4, 52.5, 34})); // this longitude, latitude and altitude
  kvThrowIfFailed(location->setNorthDirectionVector({1, 1}));     // north is at the upper right
  kvThrowIfFailed(location->updateTransformationMatrix());
  KvDbObjectId id;
  kvThrowIfFailed(location->postToDb(id));

  KvGeVector3d toDoor = KvGePoint3d(3.5, 0, 0) - location->designPoint();
  toDoor.rotateBy(location->northDirection(), KvGeVector3d::kZAxis); // x is now east, and y north
  const KvGePoint3d place = location->getMatrixToLLA() * toDoor.asPoint();
  std::printf("The door lies %.2f m to the east and %.2f m to the north: at longitude %.6f and latitude %.6f\n",
              toDoor.x, toDoor.y, place.x, place.y);
}
