// Places: the plan gets a location on the earth, and the position of its door is converted.
#include "Chapters.h"
#include "DbGeoData.h"

void showPlaces(KvDbHostAppServices& services) {
  const KvDbDatabasePtr plan = createPlan(services);
  const KvDbGeoDataPtr location = KvDbGeoData::createObject();
  kvThrowIfFailed(location->setBlockTableRecordId(plan->getModelSpaceId()));
  kvThrowIfFailed(location->setCoordinateType(KvDbGeoData::kCoordTypGrid));
  kvThrowIfFailed(location->setReferencePoint({13.4, 52.5, 34})); // longitude, latitude and altitude of the origin
  kvThrowIfFailed(location->updateTransformationMatrix());
  KvDbObjectId id;
  kvThrowIfFailed(location->postToDb(id));

  const KvGePoint3d door(3.5, 0, 0);
  const KvGePoint3d place = location->getMatrixToLLA() * door;
  const KvGePoint3d back = location->getMatrixFromLLA() * place;
  std::printf("The door lies at longitude %.6f, latitude %.6f, %g m above the sea: (%.3f, %.3f) in the plan\n", place.x,
              place.y, place.z, back.x, back.y);
}
