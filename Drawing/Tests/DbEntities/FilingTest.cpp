// Entities in filers of all kinds and versions, and unusual or damaged data in files.
#include "DbTextStyleTableRecord.h"
#include "RoundTrip.h"
#include "TestShapes.h"

namespace {

// Adds two ways to look at DXF data without a file: fromDxf feeds an entity with groups given by
// hand, and dxfOf turns what an entity writes into one line of text.
class ShapeFiling : public Shapes {
protected:
  using Groups = std::vector<std::pair<int, std::any>>;
  template<class T> KvSmartPtr<T> fromDxf(const Groups& groups, KvDb::DwgVersion version = KvDb::kDHL_CURRENT) {
    KvStaticRxObject<RecordingDxfFiler> file;
    file.tape.version = version;
    file.tape.database = database;
    // Versions after AC12 get the marker of the common entity data in front, so callers list only
    // what follows it.
    if (version > KvDb::vAC12) file.tape.put(100, KvString(L"AcDbEntity"));
    for (const auto& [code, value] : groups) file.tape.put(code, value);
    const KvSmartPtr<T> entity = make<T>();
    EXPECT_EQ(entity->dxfIn(&file), eOk);
    // A reader that stops before the last group would otherwise go unnoticed.
    EXPECT_TRUE(file.tape.isAtEnd());
    return entity;
  }
  // The entity's own groups.
  std::string dxfOf(const KvDbEntity* entity) {
    KvStaticRxObject<RecordingDxfFiler> file;
    file.tape.database = database;
    entity->dxfOutFields(&file);
    const std::string all = file.tape.text();
    // Skips the common data by looking for the first marker after layer 0. The entity must
    // therefore be on layer "0"; without "8:0" both searches fail and substr throws.
    return all.substr(all.find("100:", all.find("8:0")));
  }
};

} // namespace

TEST_F(ShapeFiling, bringsAllBackThroughEveryFilerAndVersion) {
  const KvDbObjectId style = addRecord<KvDbTextStyleTableRecord>(database->getTextStyleTableId(), L"Notes");
  for (const bool isPlain : {true, false}) {
    // The plain round uses default values. The other one has thickness, styled text and a tilted,
    // mirrored position, so that values which may be left out when they are defaults have to be
    // written too. The thickness must be set before samples() makes the entities.
    database->setTHICKNESS(isPlain ? 0 : 2);
    for (const auto& [entity, box] : samples()) {
      if (const KvDbTextPtr text = KvDbText::cast(entity); !isPlain && !text.isNull()) {
        text->setTextStyle(style);
        text->setOblique(0.1);
        text->setWidthFactor(0.8);
        text->setHorizontalMode(KvDb::kTextRight);
        text->setVerticalMode(KvDb::kTextTop);
      }
      if (const auto definition = KvDbAttributeDefinition::cast(entity); !definition.isNull())
        definition->setPrompt(L"Which?");
      if (!isPlain)
        kvThrowIfFailed(entity->transformBy(KvGeMatrix3d::rotation(1, {1, 2, 3}) * KvGeMatrix3d::scaling(-2)));
      for (const Way& way : everyWay()) {
        if (way.version == KvDb::vAC12 && entity->isA() == KvDbPolyline::desc()) continue;
        if (way.via == Via::kDxf && entity->isA() == KvDb2dPolyline::desc()) continue; // other entities follow it
        const KvDbEntityPtr read = roundTrip(entity, way);
        // The vertices of this class are compared only by way of DWG and page filers. For the
        // other ways the box is not checked, but the groups of the entity itself still are.
        const bool leavesVertices =
            entity->isA() == KvDb2dPolyline::desc() && way.via != Via::kDwg && way.via != Via::kPage;
        EXPECT_TRUE(leavesVertices || sameBox(boxOf(read), boxOf(entity))) << nameOf(entity) << way;
        EXPECT_EQ(dxfOf(read), dxfOf(entity)) << way;
      }
    }
  }
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(ShapeFiling, writesTheGroupsThatOthersExpect) {
  // Points show only their group code here. The angles are in radians: 4.712389 is 3/2 pi and
  // 0.523599 is pi/6, so the arc runs through angle 0.
  EXPECT_EQ(dxfOf(arc()), "100:AcDbCircle 10: 40:2.000000 100:AcDbArc 50:4.712389 51:0.523599");
  const KvDbAttributeDefinitionPtr definition = tagged<KvDbAttributeDefinition>();
  definition->setPrompt(L"?");
  definition->setVerticalMode(KvDb::kTextTop);
  EXPECT_EQ(dxfOf(definition),
            "100:AcDbText 10: 40:6.000000 1:HH 11: 100:AcDbAttributeDefinition 280:0 3:? 2:NE 70:8 73:7 74:3");
  const KvDbPolylinePtr band = make<KvDbPolyline>();
  band->addVertex({0, 0}, 1, 2, 2);
  band->addVertex({1, 0}, 0, 2, 2);
  // Both vertices are 2 wide at start and end, so a single group 43 replaces widths per vertex.
  // The bulge of 1 is written after its point, while the bulge of 0 is left out.
  EXPECT_EQ(dxfOf(band), "100:AcDbPolyline 90:2 70:0 43:2.000000 10: 42:1.000000 10:");
  for (const Way& way : kAllWays) EXPECT_EQ(roundTrip(band, way)->endWidthAt(1), 2) << way;
}

TEST_F(ShapeFiling, undoBringsBackWhatFilesLeaveOut) {
  const KvDbObjectId id = make<KvDbPolyline>()->objectId();
  // Never changed, this one shows what the other must look like after undo. The vertex and the
  // rotation share one undo record, so a single undo has to take back both.
  const KvDbPolylinePtr empty = make<KvDbPolyline>();
  database->startUndoRecord();
  openAs<KvDbPolyline>(id)->addVertex({1, 1}, 1, 2, 3);
  EXPECT_EQ(openAs<KvDbEntity>(id)->transformBy(KvGeMatrix3d::rotation(1, {1, 0, 0})), eOk);
  database->undo();
  EXPECT_TRUE(sameObjects(openAs(id, KvDb::kForRead), empty));
  database->redo();
  EXPECT_NEAR(openAs<KvDbPolyline>(id)->endWidthAt(0), 3, 1e-12);
}

TEST_F(ShapeFiling, aCloneHasWhatACopyFilerBrings) {
  database->setTHICKNESS(2);
  for (const auto& [entity, box] : samples()) {
    EXPECT_EQ(entity->transformBy(KvGeMatrix3d::rotation(1, KvGeVector3d::kXAxis)), eOk);
    EXPECT_EQ(entity->setColorIndex(3), eOk);
    EXPECT_EQ(entity->setLinetypeScale(4), eOk);
    EXPECT_EQ(entity->setLineWeight(KvDb::kLineWeightByBlock), eOk);
    EXPECT_EQ(entity->setVisibility(KvDb::kInvisible), eOk);
    // The round without extended data has to come first, as the data stays on the entity once it
    // is set.
    for (const bool hasXData : {false, true}) {
      const KvResBufPtr xData = KvResBuf::newRb(1001, KvString(L"ACAD"));
      xData->setNext(KvResBuf::newRb(1000, KvString(L"note")));
      if (hasXData) entity->setXData(xData);
      // Compares two routes to a copy: cloning directly, and filling a new object of the same
      // class through copyFrom. A property that only one of them carries over makes the two
      // differ.
      const KvDbEntityPtr clone = entity->clone(), filed = entity->isA()->create();
      filed->copyFrom(entity);
      EXPECT_TRUE(sameObjects(clone, filed)) << nameOf(entity);
      EXPECT_EQ(clone->database(), database.get());
    }
  }
}

TEST_F(ShapeFiling, readsWhatOtherProgramsWrite) {
  const KvGePoint3d at(1, 2, 0);
  // In this old version the elevation comes in group 38, apart from the point: z 0 and elevation 5
  // give a centre at z 5.
  EXPECT_TRUE(fromDxf<KvDbCircle>({{38, 5.0}, {10, at}, {40, 1.0}}, KvDb::vAC12)->center() == KvGePoint3d(1, 2, 5));
  EXPECT_TRUE(fromDxf<KvDbLine>({{11, at}})->endPoint() == at) << "without its marker";
  // Group 280 occurs twice after the second marker, and its place tells which value is meant: 0
  // before the tag, 1 after it. The missing text style must not stop the reading or cause a
  // warning, and the height, which is not given, gets a default.
  const KvDbAttributePtr attribute = fromDxf<KvDbAttribute>({{100, KvString(L"AcDbText")},
                                                             {1, KvString(L"one")},
                                                             {7, KvString(L"Missing")},
                                                             {100, KvString(L"AcDbAttribute")},
                                                             {280, 0},
                                                             {2, KvString(L"TAG")},
                                                             {280, 1}});
  EXPECT_EQ(dxfOf(attribute), "100:AcDbText 10: 40:0.200000 1:one 100:AcDbAttribute 280:0 2:TAG 70:0 280:1");
  // The count claims two billion vertices but one point follows, so the points decide. A bulge
  // ahead of the first point and the extra group 91 must do no harm either.
  const KvDbPolylinePtr miscounted =
      fromDxf<KvDbPolyline>({{100, KvString(L"AcDbPolyline")}, {90, 2000000000}, {42, 1.0}, {10, at}, {91, 7}});
  EXPECT_EQ(miscounted->numVertices(), 1u);
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(ShapeFiling, repairsAndReportsSizesAndNormals) {
  const KvDbCirclePtr round = fromDxf<KvDbCircle>({{40, -3.0}, {210, KvGeVector3d()}});
  EXPECT_EQ(round->radius(), 3);
  EXPECT_TRUE(round->normal() == KvGeVector3d::kZAxis);
  EXPECT_GT(fromDxf<KvDbArc>({{40, 0.0}})->radius(), 0);
  database->setTEXTSIZE(4);
  EXPECT_EQ(fromDxf<KvDbText>({{40, double(NAN)}})->height(), 4);
  // One for each bad value: the negative radius, the normal without length, the zero radius and
  // the height that is not a number.
  EXPECT_EQ(services.warnings.size(), 4u);
}

TEST_F(ShapeFiling, endsWithTheDataOfACutPolyline) {
  DwgTestFiler file(database, KvDbFiler::kFileFiler);
  file.write(polyline());
  // Tries each length from one byte short down to a single byte, so the data ends once inside
  // every value. Each attempt reads into a new polyline, untouched by the attempt before.
  while (file.bytes.size() > 1) {
    file.bytes.resize(file.bytes.size() - 1);
    EXPECT_THROW((void)file.read(make<KvDbPolyline>()), KvError) << file.bytes.size();
  }
}
