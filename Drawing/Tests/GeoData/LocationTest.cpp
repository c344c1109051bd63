// The location of a drawing: its values, transformations, files, and changes of its coordinate system.
#include "Damage.h"
#include "DbDictionary.h"
#include "DbXrecord.h"
#include "Files.h"
#include "GeoData/DbGeoDataImpl.h"
#include "RealDrawings.h"
#include "RoundTrip.h"
#include "TestGeoModule.h"
#include <cmath>
#include <numbers>
#include <random>

namespace {

// A drawing with helpers that place, find and fill a location. Most tests fill one, send it
// through a file, a copy or an undo, and compare the fields or the bytes of the result.
struct Located : Host {
  KvDbDatabasePtr database = services.createDatabase();

  // The block has to be set before posting, because postToDb refuses a location without one.
  // Posting a second location to the same drawing erases the first.
  KvDbGeoDataPtr locate(KvDbDatabase* drawing) {
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    EXPECT_EQ(location->setBlockTableRecordId(drawing->getModelSpaceId()), eOk);
    KvDbObjectId id;
    EXPECT_EQ(location->postToDb(id), eOk);
    return location;
  }
  // Gives a null pointer when the drawing has no location, so callers can test for that without
  // catching an error.
  static KvDbGeoDataPtr locationOf(const KvDbDatabase* drawing) {
    KvDbObjectId id;
    return kvdbGetGeoDataObjId(drawing, id) == eOk ? KvDbGeoDataPtr(id.safeOpenObject()) : KvDbGeoDataPtr();
  }
  // Gives the fields values that differ from each other, so that a swapped or lost field shows.
  // The mesh is one triangle that maps (x, y) to (10 + x, 50 + y), for example (0.25, 0.5) to
  // (10.25, 50.5); the tests that look up this point rely on it.
  static void fill(KvDbGeoData* location) {
    (void)location->setCoordinateType(KvDbGeoData::kCoordTypLocal);
    (void)location->setDesignPoint({1, 2, 3});
    (void)location->setReferencePoint({10.5, 50.25, 7});
    (void)location->setNorthDirectionVector({1, 2});
    (void)location->setUpDirection({0, 1, 1});
    (void)location->setHorizontalUnits(KvDb::kUnitsFeet);
    (void)location->setVerticalUnitScale(0.5);
    (void)location->setScaleFactor(0.9996);
    (void)location->setSeaLevelElevation(-3);
    (void)location->setDoSeaLevelCorrection(true);
    (void)location->setGeoRSSTag(L"tag");
    (void)location->setObservationFrom(L"from");
    (void)location->setObservationTo(L"to \u00E4");
    (void)location->setObservationCoverage(L"coverage");
    (void)location->setMeshPointMaps({{0, 0}, {1, 0}, {0, 1}}, {{10, 50}, {11, 50}, {10, 51}});
    (void)location->addMeshFace(0, 0, 1, 2);
  }
};

// The whole state as the undo filer writes it, up to the end of its last value. Comparing these
// bytes also finds changes in fields that a test does not name.
std::vector<KvUInt8> bytesOf(const KvDbGeoData* location) {
  ways::MemoryFiler filer(location->database(), KvDbFiler::kUndoFiler);
  location->dwgOutFields(&filer);
  const auto state = filer.takeState();
  return {state.bytes(), state.bytes() + state.startOf(state.numValues())};
}

} // namespace

// The file is written with 3 decimals, yet both values must come back exactly. Rounded to 50.988,
// the latitude would be off by 0.00035 degrees, which is about 38 m on the ground.
TEST_F(Located, staysOnItsPlaceInFilesWithFewDecimals) {
  const KvDbGeoDataPtr location = locate(database);
  fill(location);
  constexpr KvGePoint3d kPlace{10.123456789, 50.987654321, 7};
  (void)location->setReferencePoint(kPlace);
  (void)location->setScaleFactor(0.99987654);
  for (const KvDb::DwgVersion version : {KvDb::vAC24, KvDb::vAC32}) {
    const KvDbDatabasePtr read = throughFile(database, {.type = KvDb::kDxf, .version = version, .precision = 3});
    EXPECT_EQ(locationOf(read)->referencePoint(), kPlace);
    EXPECT_EQ(locationOf(read)->scaleFactor(), 0.99987654);
  }
}

// A location needs the model space of a drawing: without a block it cannot be posted, and a null
// id and the paper space are refused with different errors. The failed attempts must not spoil the
// object, which is posted afterwards.
TEST_F(Located, hasOneLocationThatIsFoundAndReplaced) {
  EXPECT_TRUE(locationOf(database).isNull());
  const KvDbGeoDataPtr first = KvDbGeoData::createObject();
  KvDbObjectId id;
  EXPECT_EQ(first->postToDb(id), eNullObjectId);
  EXPECT_EQ(first->setBlockTableRecordId({}), eNoDatabase);
  EXPECT_EQ(first->setBlockTableRecordId(database->getPaperSpaceId()), eInvalidInput);
  EXPECT_EQ(first->setBlockTableRecordId(database->getModelSpaceId()), eOk);
  ASSERT_EQ(first->postToDb(id), eOk);
  EXPECT_EQ(locationOf(database), first);
  const KvDbGeoDataPtr second = locate(database);
  EXPECT_TRUE(first->isErased());
  EXPECT_EQ(locationOf(database), second);
  EXPECT_EQ(second->eraseFromDb(), eOk);
  // eraseFromDb takes the location out of the drawing without marking the object as erased, unlike
  // the replacement above, which marks the first one. The extension dictionary of the model space
  // goes with it.
  EXPECT_TRUE(locationOf(database).isNull() && !second->isErased());
  EXPECT_TRUE(KvDbObjectPtr(database->getModelSpaceId().safeOpenObject())->extensionDictionary().isErased());
}

TEST_F(Located, keepsDirectionsAndUnitsInOrder) {
  const KvDbGeoDataPtr location = KvDbGeoData::createObject();
  EXPECT_EQ(location->northDirection(), 0);
  EXPECT_EQ(location->setNorthDirectionVector({3, 0}), eOk);
  // The angle runs clockwise from the Y axis: (0, 1) gives 0 and (3, 0) gives a quarter turn. The
  // vector is kept with length 1, and a refused zero vector leaves the former one in place.
  EXPECT_DOUBLE_EQ(location->northDirection(), std::numbers::pi / 2);
  EXPECT_EQ(location->setNorthDirectionVector({}), eInvalidInput);
  EXPECT_EQ(location->setUpDirection({}), eInvalidInput);
  EXPECT_EQ(location->northDirectionVector(), KvGeVector2d(1, 0));
  EXPECT_EQ(location->setHorizontalUnits(KvDb::kUnitsFeet), eOk);
  EXPECT_EQ(location->horizontalUnitScale(), 0.3048);
  // Unit and scale follow each other: feet set the scale to 0.3048, while a scale of 0.5 belongs
  // to no unit and resets the unit to none.
  EXPECT_EQ(location->setHorizontalUnitScale(0.5), eOk);
  EXPECT_EQ(location->horizontalUnits(), KvDb::kUnitsNone);
  // A bad index of a mesh point is thrown as an error, whereas a bad index of a face is returned
  // as a status.
  EXPECT_EQ(errorCodeOf([&] { (void)location->addMeshPointMap(1, {}, {}); }), eInvalidIndex);
  EXPECT_EQ(location->setMeshPointMaps({}, {}), eInvalidInput);
  EXPECT_EQ(location->addMeshFace(-1, 0, 1, 2), eOutOfRange);
}

TEST_F(Located, turnsPointsIntoPlacesAndBack) {
  // Degrees of latitude per metre: a degree has 60 minutes of 1852 m each, which makes 111120 m.
  constexpr double kMetre = 1.0 / 111120;
  const struct {
    const char* name;
    KvDbGeoData::TypeOfCoordinates type;
    KvDb::UnitsValue units;
    // The last three are the changes in degrees and metres for one drawing unit. A degree of
    // longitude shrinks with the cosine of the latitude, so at 60 degrees a unit spans twice as
    // many of them. At the pole the cosine would be 0, and the expected factor uses 89.975 degrees
    // instead. Geographic coordinates are degrees already and keep a factor of 1.
    double latitude, longitudePerUnit, latitudePerUnit, altitudePerUnit;
  } cases[] = {{"feet", KvDbGeoData::kCoordTypUnknown, KvDb::kUnitsFeet, 60, 2 * 2.742980028362413e-6,
                2.742980028362413e-6, 0.3048},
               {"at the pole", KvDbGeoData::kCoordTypUnknown, KvDb::kUnitsMeters, 90,
                kMetre / std::cos(89.975 * std::numbers::pi / 180), kMetre, 1},
               {"grid", KvDbGeoData::kCoordTypGrid, KvDb::kUnitsMeters, 60, kMetre * 2, kMetre, 1},
               {"local", KvDbGeoData::kCoordTypLocal, KvDb::kUnitsKilometers, 0, 1000 * kMetre, 1000 * kMetre, 1000},
               {"geographic", KvDbGeoData::kCoordTypGeographic, KvDb::kUnitsMeters, 60, 1, 1, 1}};
  // The fixed seed gives the same points on every run, so a failure can be repeated.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anywhere(-1000, 1000);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    (void)location->setCoordinateType(c.type);
    (void)location->setHorizontalUnits(c.units);
    (void)location->setVerticalUnits(c.units);
    (void)location->setReferencePoint({7, c.latitude, 100});
    EXPECT_EQ(location->updateTransformationMatrix(), eOk);
    // The design point is still the origin and north is still up, so the difference to the
    // reference point is the factor itself.
    const KvGePoint3d place = location->getMatrixToLLA() * KvGePoint3d(1, 1, 1);
    EXPECT_NEAR(place.x - 7, c.longitudePerUnit, 1e-12);
    EXPECT_NEAR(place.y - c.latitude, c.latitudePerUnit, 1e-12);
    EXPECT_NEAR(place.z - 100, c.altitudePerUnit, 1e-12);
    for (int i = 0; i < 10; ++i) {
      const KvGePoint3d point(anywhere(random), anywhere(random), anywhere(random));
      // The inverse is checked apart from the factors above, with points on both sides of the
      // origin and in all three directions.
      EXPECT_LT((location->getMatrixFromLLA() * (location->getMatrixToLLA() * point)).distanceTo(point), 1e-6);
    }
  }
}

TEST_F(Located, findsAKnownPlace) {
  // The cathedrals of Cologne and Aachen lie 61.5 km (to the west) and 18.5 km (to the south) apart.
  const KvGePoint3d cologne(6.9583, 50.9413, 0), aachen(6.0838, 50.7747, 0);
  // All three types have to agree here, because no coordinate system is set.
  for (const auto type : {KvDbGeoData::kCoordTypUnknown, KvDbGeoData::kCoordTypLocal, KvDbGeoData::kCoordTypGrid}) {
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    (void)location->setCoordinateType(type);
    (void)location->setHorizontalUnits(KvDb::kUnitsKilometers);
    (void)location->setDesignPoint({100, 200, 0});
    (void)location->setReferencePoint(cologne);
    (void)location->setNorthDirectionVector({1, 0});
    ASSERT_EQ(location->updateTransformationMatrix(), eOk);
    // North is the X axis of this drawing, so south is -X and west is +Y. The matrix expects an
    // offset from the design point with north up, so the caller subtracts and turns: (-18.5, 61.5)
    // becomes (-61.5, -18.5).
    KvGeVector3d offset = KvGePoint3d(100 - 18.5, 200 + 61.5, 0) - location->designPoint();
    offset.rotateBy(location->northDirection(), KvGeVector3d::kZAxis);
    const KvGePoint3d place = location->getMatrixToLLA() * offset.asPoint();
    // 18.5 km are 0.1665 degrees of latitude, and 61.5 km at this latitude are about 0.878 degrees
    // of longitude. The result is near (6.080, 50.775), within the tolerance of 0.005.
    EXPECT_NEAR(place.x, aachen.x, 0.005) << type;
    EXPECT_NEAR(place.y, aachen.y, 0.005) << type;
  }
}

TEST_F(Located, alignsALocalGridToItsCoordinateSystem) {
  const GeoModule module;
  constexpr double kFoot = 0.3048; // the unit of the system
  const struct {
    KvGeVector2d north;
    // East is a quarter turn clockwise from north: when north is +X, east is -Y.
    KvGeVector3d toEast; // in the drawing
  } cases[] = {{{0, 1}, {1, 0, 0}}, {{1, 0}, {0, -1, 0}}, {{-1, 0}, {0, 1, 0}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.north.x);
    const KvDbGeoDataPtr location = KvDbGeoData::createObject();
    ASSERT_EQ(location->setCoordinateSystem(L"Grid"), eOk);
    (void)location->setCoordinateType(KvDbGeoData::kCoordTypLocal);
    (void)location->setHorizontalUnits(KvDb::kUnitsMeters);
    (void)location->setVerticalUnits(KvDb::kUnitsMeters);
    (void)location->setDesignPoint({10, 20, 30});
    (void)location->setReferencePoint({0, 500, 7});
    (void)location->setNorthDirectionVector(c.north);
    ASSERT_EQ(location->updateTransformationMatrix(), eOk);
    const KvGePoint3d design = location->designPoint(), reference = location->referencePoint();
    // This matrix takes points of the drawing as they are: design point and north direction are
    // already in it, unlike in getMatrixToLLA. The difference to the reference point is measured
    // in the feet of the system, so one metre comes out as 1 / 0.3048, about 3.28.
    const auto toGrid = [&](const KvGeVector3d& metre) {
      return location->getMatrixLocalToLLA() * (design + metre) - reference;
    };
    EXPECT_TRUE(toGrid({}).isZeroLength());
    EXPECT_TRUE(toGrid({c.north, 0}).isEqualTo({0, 1 / kFoot, 0}, KvGeTol(1e-6)));
    EXPECT_TRUE(toGrid(c.toEast).isEqualTo({1 / kFoot, 0, 0}, KvGeTol(1e-6)));
    EXPECT_TRUE(toGrid(KvGeVector3d::kZAxis).isEqualTo({0, 0, 1 / kFoot}, KvGeTol(1e-6)));
    EXPECT_TRUE((location->getMatrixLocalFromLLA() * reference).isEqualTo(design, KvGeTol(1e-9)));
    // The translation is the image of a zero offset, hence of the design point. The reference
    // point (0, 500) is in the grid, and this matrix has to give its longitude and latitude, with
    // the height unchanged.
    EXPECT_TRUE(location->getMatrixToLLA().translation().isEqualTo({10, 50.5, 7}, KvGeTol(1e-9))) << "on the earth";
  }
}

TEST_F(Located, interpolatesInItsMesh) {
  const KvDbGeoDataPtr location = locate(database);
  fill(location);
  (void)location->addMeshFace(0, 0, 1, 99); // a corner that does not exist
  EXPECT_EQ(location->updateTransformationMatrix(), eOk);
  KvGePoint2d place(7, 7), back;
  // (2, 2) lies outside the triangle. The call fails and must leave the output as it was, which is
  // why place starts with a recognisable value.
  EXPECT_EQ(location->meshTransformToLLA({2, 2}, place), eInvalidInput);
  EXPECT_EQ(place, KvGePoint2d(7, 7));
  // The corners weigh 0.25, 0.25 and 0.5 here, so the longitude is 10 + 0.25 and the latitude 50 +
  // 0.5. The way back has to use the same weights.
  EXPECT_EQ(location->meshTransformToLLA({0.25, 0.5}, place), eOk);
  EXPECT_EQ(place, KvGePoint2d(10.25, 50.5));
  EXPECT_EQ(location->meshTransformFromLLA(place, back), eOk);
  EXPECT_EQ(back, KvGePoint2d(0.25, 0.5));
}

TEST_F(Located, passesThroughEveryFiler) {
  const KvDbGeoDataPtr location = locate(database);
  fill(location);
  // Done before the units are made equal below, so that different horizontal and vertical scales
  // pass through these ways too.
  for (const Way& way : kAllWays) EXPECT_TRUE(sameObjects(location, roundTrip(location, way))) << way;
  (void)location->setHorizontalUnits(KvDb::kUnitsMeters); // the oldest form has one unit for both directions
  (void)location->setVerticalUnits(KvDb::kUnitsMeters);
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC18, KvDb::vAC21, KvDb::vAC24, KvDb::vAC27, KvDb::kDHL_CURRENT}) {
      if (type == KvDb::kDwg && version == KvDb::vAC21) continue; // is not written
      const KvDbDatabasePtr read = throughFile(database, {type, version});
      const KvDbGeoDataPtr found = locationOf(read);
      ASSERT_FALSE(found.isNull()) << type << ' ' << version;
      EXPECT_EQ(found->referencePoint(), location->referencePoint());
      EXPECT_NEAR(found->northDirection(), location->northDirection(), 1e-12);
      EXPECT_EQ(found->scaleFactor(), 0.9996);
      EXPECT_EQ(found->observationTo(), L"to \u00E4");
      EXPECT_EQ(found->numMeshFaces(), 1);
      KvGePoint2d place;
      // The mesh is used without a call of updateTransformationMatrix, so reading has to prepare
      // it.
      EXPECT_EQ(found->meshTransformToLLA({0.25, 0.5}, place), eOk) << "not ready after loading";
    }
}

// First the refusals: no module, an unknown name, and a failure in each of four functions of the
// module. None of the failures within the module may leave a trace in the bytes. Then the system
// is set once, undone and redone.
TEST_F(Located, takesOverACoordinateSystemWhollyOrNotAtAll) {
  const KvDbGeoDataPtr location = locate(database);
  EXPECT_EQ(location->setCoordinateSystem(L"Grid"), eNotApplicable);
  KvSmartPtr<KvDbGeoCoordinateSystemTransformer> transformer;
  EXPECT_EQ(location->getSimpleTransformerToLLA(transformer), eNullPointer);
  const GeoModule module;
  const std::vector<KvUInt8> before = bytesOf(location);
  EXPECT_EQ(location->setCoordinateSystem(L"Mars"), eInvalidInput);
  for (const char* function : {"createCompound", "getDefinition", "getHorizontalCs", "createTransformer"}) {
    GeoModule::failing = function;
    EXPECT_NE(location->setCoordinateSystem(L"Grid"), eOk) << function;
    EXPECT_EQ(bytesOf(location), before) << function;
  }
  // The earlier attempts may have left notifications behind, and the list below has to hold those
  // of the successful change alone.
  GeoModule::failing.clear();
  GeoModule::notifications.clear();
  // The change reaches the location and the variables of the drawing; one undo has to take back
  // both.
  database->startUndoRecord();
  EXPECT_EQ(location->setCoordinateSystem(L"Grid"), eOk);
  // The second text ends without a name because the location had no system before.
  EXPECT_EQ(GeoModule::notifications, (std::vector<std::wstring>{L"to Grid", L"from "}));
  // The location keeps the full definition, while CGEOCS of the drawing keeps the name that was
  // passed.
  EXPECT_EQ(location->coordinateSystem(), L"Definition of Grid");
  EXPECT_EQ(location->coordinateType(), KvDbGeoData::kCoordTypGrid);
  // Type, reference point, design point, units and mesh now come from the system and replace what
  // the location had. A caller who wants other values has to set them after the system, as the
  // tests below do.
  EXPECT_EQ(location->referencePoint(), KvGePoint3d(11, 50.5, 0));
  EXPECT_TRUE(location->designPoint().isEqualTo({1000, 499.9, 0}, KvGeTol(1e-6)));
  EXPECT_EQ(location->horizontalUnits(), KvDb::kUnitsFeet);
  EXPECT_GT(location->numMeshPoints(), 4);
  EXPECT_LE(location->numMeshPoints(), 1000);
  EXPECT_EQ(database->getLONGITUDE(), 11);
  EXPECT_EQ(database->getCGEOCS(), L"Grid");
  const std::vector<KvUInt8> after = bytesOf(location);
  database->undo();
  EXPECT_EQ(bytesOf(location), before);
  EXPECT_NE(database->getLONGITUDE(), 11);
  database->redo();
  EXPECT_EQ(bytesOf(location), after);
  EXPECT_EQ(database->getLATITUDE(), 50.5);
}

TEST_F(Located, isCopiedWithItsCoordinateSystem) {
  const KvDbGeoDataPtr location = KvDbGeoData::createObject();
  {
    const GeoModule module;
    ASSERT_EQ(location->setCoordinateSystem(L"Grid"), eOk);
  }
  // Has to follow setCoordinateSystem, which would overwrite these values. The new mesh replaces
  // that of the system together with its faces, so one face remains.
  fill(location);
  const auto expectCopied = [&](const KvDbGeoData* copy) {
    EXPECT_EQ(copy->coordinateSystem(), L"Definition of Grid");
    EXPECT_EQ(copy->coordinateType(), KvDbGeoData::kCoordTypLocal);
    EXPECT_EQ(copy->referencePoint(), location->referencePoint());
    EXPECT_EQ(copy->verticalUnitScale(), 0.5);
    EXPECT_EQ(copy->numMeshFaces(), 1);
    EXPECT_EQ(bytesOf(copy), bytesOf(location));
    KvGePoint2d place;
    EXPECT_EQ(copy->meshTransformToLLA({0.25, 0.5}, place), eOk);
  };
  const KvDbGeoDataPtr copies[] = {KvDbGeoData::createObject(), KvDbGeoData::createObject()};
  copies[0]->copyFrom(location);
  expectCopied(copies[0]);
  expectCopied(KvDbGeoDataPtr(location->clone()));
  const GeoModule module;
  copies[1]->copyFrom(location);
  expectCopied(copies[1]);
  EXPECT_EQ(GeoModule::notifications, (std::vector<std::wstring>{L"to Grid", L"from "}));
  // An object of another class is refused with an error instead of being copied in part.
  EXPECT_EQ(errorCodeOf([&] { copies[1]->copyFrom(database); }), eNotImplemented);
}

TEST_F(Located, staysOnItsPlaceAsACopyOfALocalGridWithAScaleFactor) {
  const KvDbGeoDataPtr location = KvDbGeoData::createObject(), copy = locate(database);
  fill(location);
  (void)location->setScaleEstimationMethod(KvDbGeoData::kScaleEstMethodUserDefined);
  (void)location->updateTransformationMatrix();
  // The source is in no drawing, but the copy is. It takes over the values and the matrix, ready
  // without an update of its own, and keeps its own block.
  copy->copyFrom(location);
  EXPECT_EQ(copy->getMatrixToLLA(), location->getMatrixToLLA());
  EXPECT_EQ(copy->blockTableRecordId(), database->getModelSpaceId());
}

// The groups are written by hand into a recording filer and read back from it, in an order and
// with gaps that the writer of this library need not produce.
TEST_F(Located, readsTheOldFormOfOtherPrograms) {
  const KvDbGeoDataPtr location = locate(database);
  KvStaticRxObject<RecordingDxfFiler> recording;
  recording.tape.database = database;
  recording.tape.version = KvDb::vAC21;
  KvDbDxfFiler& file = recording;
  file.wrSubclassMarker(L"AcDbGeoData");
  file.wrInt32(90, 1);
  file.wrInt16(70, 2);
  for (const auto& [code, value] : {std::pair(40, 10.0), {41, 50.0}, {42, 7.0}, {46, 0.3048}})
    file.wrDouble(code, value);
  file.wrInt32(91, KvDb::kUnitsFeet);
  file.wrAngle(52, std::numbers::pi / 2);
  // The pieces of the text are joined in the order in which they come, even after the piece with
  // code 301: 250 + 3 + 6 characters make 259.
  file.wrString(303, KvString(L'x', 250));
  file.wrString(301, L"end");
  file.wrString(303, L" of it");
  file.wrPoint2d(12, {1, 1});
  file.wrPoint2d(13, {10, 50});
  file.wrInt32(98, 7); // before any face
  // The groups between the two markers belong to the location as well: the 0.5 in them becomes its
  // scale factor.
  file.wrString(3, L"CIVIL3D_DATA_BEGIN");
  file.wrInt32(93, 0);
  file.wrDouble(141, 0.5);
  file.wrString(4, L"CIVIL3D_DATA_END");
  ASSERT_EQ(location->dxfInFields(&file), eOk);
  EXPECT_EQ(location->referencePoint(), KvGePoint3d(10, 50, 7));
  EXPECT_EQ(location->verticalUnitScale(), 0.3048);
  EXPECT_EQ(location->northDirectionVector(), KvGeVector2d(1, 0));
  EXPECT_EQ(location->coordinateSystem().getLength(), 259);
  // Together with the length above, this shows that the reader went on after the groups it could
  // not use.
  EXPECT_EQ(location->scaleFactor(), 0.5);
  EXPECT_EQ(location->numMeshPoints(), 1);
}

// A record of an unknown version is kept as it was read and written again unchanged. The test
// takes the text form first, by editing the version in a file, and then the binary form, by
// filling the kept data directly.
TEST_F(Located, isKeptUnreadInAnUnknownVersion) {
  const KvDbGeoDataPtr location = locate(database);
  const auto unreadIn = [](const KvDbDatabase* drawing) -> auto& {
    return implOf<KvDbGeoDataImpl>(locationOf(drawing))->m_unread;
  };
  fill(location);
  std::string text = fileOf(database, {KvDb::kDxf});
  const size_t start = text.find("AcDbGeoData", text.rfind("GEODATA"));
  // The first 3 after the class marker is the version of the record; nothing else in the text is
  // changed.
  text.replace(text.find('3', start), 1, "9");
  const KvDbDatabasePtr read = services.readFile(streamOf(text).get());
  ASSERT_TRUE(unreadIn(read));
  const std::string again = fileOf(read, {KvDb::kDxf});
  const auto groups = [](const std::string& file) {
    const size_t from = file.rfind("AcDbGeoData");
    // The groups of the object end where the next group 0 starts another one.
    return file.substr(from, file.find("\r\n  0\r\n", from) - from);
  };
  EXPECT_EQ(groups(again), groups(text));

  // From here on the kept data is written in place of the fields that fill has set.
  auto& unread = implOf<KvDbGeoDataImpl>(location)->m_unread.emplace();
  unread.recordVersion = 9;
  // 13 bits do not fill whole bytes, so the length has to be kept in bits. The size comes first
  // because it makes the room that the next line writes to.
  unread.data.data.setBitSize(13);
  unread.data.data.asArrayPtr()[0] = 0xA5;
  unread.data.ids.push_back({database->getModelSpaceId(), KvDb::kSoftPointerRef});
  // The second pass writes data that was itself read from a file, not built by hand.
  const KvDbDatabasePtr once = throughFile(database, {}), twice = throughFile(once, {});
  for (const KvDbDatabase* drawing : {once.get(), twice.get()}) {
    ASSERT_TRUE(unreadIn(drawing));
    EXPECT_EQ(unreadIn(drawing)->recordVersion, 9);
    EXPECT_EQ(unreadIn(drawing)->data.data.asArrayPtr()[0], 0xA5);
    // The id has to be translated on reading: it must lead to the model space of the new drawing,
    // not to that of the first.
    EXPECT_EQ(unreadIn(drawing)->data.ids[0].id, drawing->getModelSpaceId());
  }
}

TEST_F(Located, isConvertedForOldVersions) {
  const GeoModule module;
  constexpr auto kUnknown = KvDbGeoData::kCoordTypUnknown, kLocal = KvDbGeoData::kCoordTypLocal,
                 kGrid = KvDbGeoData::kCoordTypGrid;
  // The first two are both -1 but stand in different columns, one for the release and one for the
  // recorded type.
  constexpr int kAsSaved = -1, kNoRecord = -1, kDamaged = -2;
  constexpr const KvChar* kSystem = L"Definition of Grid";
  const KvGePoint3d header(12, 51, 0), other(7, 7, 0), design(1000, 0, 0);
  // The same two places in the other notation; the cases use them to make a reference point look
  // like one of the header or of a grid.
  const KvGePoint3d headerInGrid = GeoModule::fromEarth(header), designOnEarth = GeoModule::toEarth(design);
  const struct {
    const char* name;
    int release; // of the file
    KvDbGeoData::TypeOfCoordinates type;
    int recordedType;
    KvGePoint3d reference;
    KvDbGeoData::TypeOfCoordinates expectedType;
    const KvChar* expectedSystem;
    KvGePoint3d expectedReference;
    // An expected 0.5 therefore means that north was taken from the header, and 0 that the
    // location kept its own. In the last case even a damaged record keeps an old release from
    // being overruled by the header.
    double expectedNorth; // that of the header is 0.5
  } cases[] = {
      {"type beside the location", 50, kUnknown, kGrid, other, kGrid, kSystem, other, 0},
      {"local, but placed like a grid", 50, kLocal, kNoRecord, designOnEarth, kGrid, kSystem, designOnEarth, 0},
      {"local, at the place of the header", 50, kLocal, kNoRecord, header, kLocal, L"", header, 0},
      {"local, elsewhere", 50, kLocal, kNoRecord, other, kLocal, kSystem, other, 0},
      {"as saved here", kAsSaved, kGrid, kNoRecord, other, kGrid, kSystem, other, 0},
      {"old release", 44, kGrid, kNoRecord, other, kGrid, kSystem, header, 0.5},
      {"old, place of the header", 44, kLocal, kNoRecord, headerInGrid, kLocal, kSystem, headerInGrid, 0.5},
      {"old, elsewhere", 44, kLocal, kNoRecord, other, kLocal, L"", header, 0.5},
      {"old, damaged record", 44, kGrid, kDamaged, other, kGrid, kSystem, other, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const KvDbDatabasePtr drawing = services.createDatabase();
    const KvDbGeoDataPtr location = locate(drawing);
    // Comes before all other values, because it sets type, points and the longitude of the drawing
    // itself.
    ASSERT_EQ(location->setCoordinateSystem(L"Grid"), eOk);
    (void)location->setCoordinateType(c.type);
    (void)location->setDesignPoint(design);
    (void)location->setReferencePoint(c.reference);
    (void)location->setNorthDirectionVector({0, 1});
    drawing->setLONGITUDE(header.x);
    drawing->setLATITUDE(header.y);
    drawing->setNORTHDIRECTION(0.5);
    if (c.recordedType != kNoRecord) {
      const KvResBufPtr items = KvResBuf::newRb(102, c.recordedType == kDamaged ? L"OTHER" : L"COORDINATE_TYPE");
      items->setNext(KvResBuf::newRb(90, c.recordedType));
      kvThrowIfFailed(location->createXrecord(L"ACAD_XREC_ROUNDTRIP")->setFromRbChain(items));
    }
    std::string file = fileOf(drawing, {KvDb::kDxf, KvDb::vAC21});
    // The conversion for the old version must work on something other than the open location.
    EXPECT_EQ(location->coordinateSystem(), L"Definition of Grid") << "changed by saving";
    EXPECT_EQ(file.find("Definition of Grid"), std::string::npos) << "the old notation has only the name";
    const std::string release = "$ACADMAINTVER\r\n 70\r\n";
    const size_t place = file.find(release) + release.size();
    // If the text is missing, npos plus the size wraps round to one less than the size, and this
    // check stops the test.
    ASSERT_GT(place, release.size());
    if (c.release != kAsSaved) file.replace(place, file.find('\r', place) - place, std::to_string(c.release));

    const KvDbGeoDataPtr read = locationOf(services.readFile(streamOf(file).get()));
    EXPECT_EQ(read->coordinateType(), c.expectedType);
    EXPECT_EQ(read->coordinateSystem(), c.expectedSystem);
    EXPECT_TRUE(read->referencePoint().isEqualTo(c.expectedReference, KvGeTol(1e-9)))
        << read->referencePoint().x << ' ' << read->referencePoint().y;
    EXPECT_NEAR(read->northDirection(), c.expectedNorth, 1e-9);
    EXPECT_NE(read->getMatrixToLLA(), KvGeMatrix3d()) << "not ready after loading";
  }
}

TEST_F(Located, survivesDamagedFiles) {
  const GeoModule module;
  const KvDbGeoDataPtr location = locate(database), other = KvDbGeoData::createObject();
  EXPECT_EQ(location->setCoordinateSystem(L"Grid"), eOk);
  fill(location);
  struct Record : DwgTestFiler {
    using DwgTestFiler::DwgTestFiler;
    // A damaged count could ask for a huge number of ids. After ten null ids the filer throws,
    // which ends such a loop.
    KvDbObjectId rdId(KvDb::ReferenceType) override {
      return numIds-- > 0 ? KvDbObjectId() : throw KvError_DwgObjectImproperlyRead();
    }
    int numIds = 10;
  };
  std::mt19937 random(44);
  for (const KvDb::DwgVersion version : {KvDb::vAC21, KvDb::kDHL_CURRENT}) {
    Record record(database, KvDbFiler::kFileFiler, version);
    record.write(location);
    const std::string bytes(record.bytes.begin(), record.bytes.end());
    const std::string text = fileOf(database, {KvDb::kDxf, version});
    // Damage is limited to the groups of the location, so that the rest of the file still leads
    // the reader to them.
    const size_t start = text.rfind("AcDbGeoData"), end = text.find("\r\n  0\r\n", start);
    for (int round = 0; round < damageRounds(100); ++round) {
      record.bytes.clear();
      // Without this, the ids used up by earlier rounds would make later ones fail at their first
      // id.
      record.numIds = 10;
      // The length is given because the bytes begin with a zero, which would otherwise end the
      // text.
      for (const char byte : damaged(bytes, random, std::string_view("\0\xFF\x40\x7F", 4)))
        record.bytes.append(static_cast<KvUInt8>(byte));
      (void)errorCodeOf([&] { (void)record.read(other), (void)other->updateTransformationMatrix(); });
      const std::string groups = damaged(text.substr(start, end - start), random, "0123456789-.e \n");
      (void)errorCodeOf([&] { services.readFile(streamOf(text.substr(0, start) + groups + text.substr(end)).get()); });
    }
  }
  asserted("");
}

TEST_F(Located, placesADrawingIntoAnother) {
  const GeoModule module;
  const KvDbDatabasePtr house = services.createDatabase();
  const struct {
    KvDbDatabase* drawing;
    KvDb::UnitsValue units;
    KvGePoint3d design;
    KvGeVector2d north;
  } drawings[] = {{database, KvDb::kUnitsMeters, {100, 200, 0}, {0, 1}}, {house, KvDb::kUnitsFeet, {3, 4, 0}, {1, 0}}};
  // Both drawings get the same reference point, so their design points have to meet when one is
  // placed into the other.
  for (const auto& each : drawings) {
    each.drawing->setINSUNITS(each.units);
    const KvDbGeoDataPtr location = locate(each.drawing);
    (void)location->setCoordinateType(KvDbGeoData::kCoordTypGrid);
    (void)location->setHorizontalUnits(each.units);
    (void)location->setDesignPoint(each.design);
    (void)location->setReferencePoint({10, 50, 0});
    (void)location->setNorthDirectionVector(each.north);
    (void)location->updateTransformationMatrix();
  }
  KvGePoint3d insertionPoint;
  double rotation = 0, scale = 0;
  ASSERT_EQ(kvdbGetGeoDataTransform(database, house, insertionPoint, rotation, scale), eOk);
  EXPECT_DOUBLE_EQ(scale, 0.3048);
  // A corner 10 feet to the north of the design point of the house.
  const KvGePoint3d corner(13, 4, 0);
  // Scaled and turned by a quarter, the corner is at (-1.2192, 3.9624). The insertion point
  // (101.2192, 199.0856) brings it to (100, 203.048), which is 3.048 m north of the design point.
  const KvGePoint3d landed = insertionPoint + (corner.asVector() * scale).rotateBy(rotation, KvGeVector3d::kZAxis);
  EXPECT_TRUE(landed.isEqualTo({100, 203.048, 0}, KvGeTol(1e-6))) << landed.x << ' ' << landed.y;
  // A drawing without a location cannot be placed, and the error says that it was not found.
  EXPECT_EQ(kvdbGetGeoDataTransform(database, services.createDatabase(), insertionPoint, rotation, scale),
            eKeyNotFound);
}

TEST_F(RealDrawings, keepTheirContentsWhenTheyAreLocated) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& drawing : all(extension)) {
      SCOPED_TRACE(drawing.name);
      const KvDbDatabasePtr database = services.readFile(streamOf(drawing.bytes()).get());
      const KvDbGeoDataPtr location = KvDbGeoData::createObject();
      ASSERT_EQ(location->setBlockTableRecordId(database->getModelSpaceId()), eOk);
      ASSERT_EQ(location->setReferencePoint({13.4, 52.5, 34}), eOk);
      KvDbObjectId id;
      ASSERT_EQ(location->postToDb(id), eOk);
      // The location is reached through the extension dictionary of the model space, which may
      // hold entries of other programs. Their number must be the same after writing and reading.
      const auto entriesOf = [](const KvDbDatabase* of) {
        const KvDbObjectPtr space = of->getModelSpaceId().safeOpenObject();
        return KvDbDictionaryPtr(space->extensionDictionary().safeOpenObject())->numEntries();
      };
      const KvDbDatabasePtr read = throughFile(database, {KvDb::kDwg});
      EXPECT_EQ(entriesOf(read), entriesOf(database));
      ASSERT_EQ(kvdbGetGeoDataObjId(read, id), eOk);
      EXPECT_EQ(KvDbGeoDataPtr(id.safeOpenObject())->referencePoint(), location->referencePoint());
    }
}
