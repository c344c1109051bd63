// Clips of block references.
#include "TestClips.h"
#include "DbDictionary.h"
#include "DbIdMapping.h"
#include "Gi/KvGiClipBoundary.h"
#include "Screen.h"
#include <functional>

// The block has a line from (0, 0) to (10, 0) and one from (5, 0) to (5, 10). The room covers x
// from 1 to 6 and y up to 4. Each expected text below follows from cutting these two lines and
// then placing the result.
TEST_F(Clips, goWithTheirReferenceThroughEveryStep) {
  // Starts with the view before the first change, so that undoing the first step also has
  // something to compare with.
  std::vector<std::string> states{seen()};
  const auto step = [&](auto change, const std::string& expected) {
    // One record for each step lets undo go back by exactly one entry of states.
    database->startUndoRecord();
    change();
    EXPECT_EQ(seen(), expected);
    states.push_back(seen());
  };
  step([&] { addClip(room); }, inside);
  step([&] { clip()->setFilterInverted(true); }, outside);
  // The gap in the first line was x from 1 to 6 and moves along to 101 to 106. The second line
  // still starts at y = 4, now at x = 105.
  step(
      [&] {
        openAs<KvDbBlockReference>(reference)->setPosition({100, 0, 0});
      },
      "(100 0)-(101 0) (105 10)-(105 4) (106 0)-(110 0)");
  // A quarter turn takes (x, y) to (100 - y, x). The upright line, visible from y = 4 to 10, now
  // lies between x = 96 and 90, and the gap of the other line runs from y = 1 to 6.
  step([&] { openAs<KvDbBlockReference>(reference)->setRotation(kPi / 2); },
       "(100 0)-(100 1) (100 10)-(100 6) (90 5)-(96 5)");
  // The exact complement of the step before: what was hidden is shown.
  step([&] { clip()->setFilterInverted(false); }, "(100 1)-(100 6) (100 5)-(96 5)");
  step([&] { KvDbIndexFilterManager::removeFilter(openAs<KvDbBlockReference>(reference), KvDbSpatialFilter::desc()); },
       "(100 0)-(100 10) (100 5)-(90 5)");
  // Adding and removing the filter must be undone as well as its inversion and the moves of the
  // reference.
  expectUndoneAndRedone(states, [&] { return seen(); });
}

TEST_F(Clips, areCopiedWithTheirReference) {
  // Inverted before the copy is made, so the copy has to take over this state too.
  addClip(room)->setFilterInverted(true);
  const KvDbIdMappingPtr mapping = KvDbIdMapping::createObject();
  KvDbObjectIdArray ids{reference};
  database->deepCloneObjects(ids, database->getModelSpaceId(), *mapping);
  // The pair is made with the ID of the source as its key; lookup() fills in the ID of the copy.
  KvDbIdPair copy(reference);
  ASSERT_TRUE(mapping->lookup(copy));
  // Changes the source alone. The copy still shows the outside, so it has a filter of its own.
  clip()->setFilterInverted(false);
  EXPECT_EQ(seen(copy.value()), outside);
}

TEST_F(Clips, showTheSamePartInFilesWithFewDecimals) {
  {
    const auto house = openAs<KvDbBlockReference>(reference);
    // A far position, a turn and a small scale make rounding visible: with two decimals 1/25.4 =
    // 0.0394 becomes 0.04, which is 1.6 percent too much.
    house->setPosition({5000, 7000, 0});
    house->setRotation(1);
    house->setScaleFactors({1 / 25.4, 1 / 25.4, 1 / 25.4});
  }
  addClip(room);
  const KvDbDatabasePtr read = savedAndRead({.type = KvDb::kDxf, .precision = 2});
  const KvDbObjectId id = firstOf(read);
  // With the placement taken away, the view is in the coordinates of the block and can be compared
  // with the unrounded one.
  EXPECT_EQ(openAs<KvDbBlockReference>(id)->setBlockTransform(KvGeMatrix3d()), eOk);
  EXPECT_EQ(seen(id), inside);
}

// Other data in the extension dictionary stays behind, as for all transformed copies.
TEST_F(Clips, goWithTransformedCopies) {
  addClip(room);
  openAs(reference)->createXrecord(L"Price");
  // A move, a mirrored scaling and a turn, which the clip has to follow in different ways.
  for (const KvGeMatrix3d& matrix :
       {KvGeMatrix3d::translation({100, 0, 0}), KvGeMatrix3d::scaling(KvGeScale3d(-2, 2, 2)),
        KvGeMatrix3d::rotation(1, KvGeVector3d::kZAxis)}) {
    KvDbEntityPtr copy, second;
    ASSERT_EQ(openAs<KvDbEntity>(reference)->getTransformedCopy(matrix, copy), eOk);
    // The copy of a copy returns to the first place, so the clip must pass through two
    // transformations, although neither copy is in a database yet.
    ASSERT_EQ(copy->getTransformedCopy(matrix.inverse(), second), eOk);
    EXPECT_EQ(linesOf(second, database), inside);
    // The reference itself is transformed in the same way to give the expected view of the copy,
    // and is put back below for the next matrix.
    EXPECT_EQ(openAs<KvDbEntity>(reference)->transformBy(matrix), eOk);
    EXPECT_EQ(linesOf(copy, database), seen());
    EXPECT_EQ(openAs<KvDbEntity>(reference)->transformBy(matrix.inverse()), eOk);
    for (const KvDbEntityPtr& each : {copy, second}) {
      const std::string before = linesOf(each, database);
      // Joining the database must keep the clip that the loose copy carried; the view before and
      // after is the same.
      const KvDbObjectId id = block(database->getModelSpaceId())->appendKvDbEntity(each);
      EXPECT_EQ(seen(id), before);
      const auto data = openAs<KvDbDictionary>(each->extensionDictionary(), KvDb::kForRead);
      // The one entry is that of the clip. The record named Price would make it two.
      EXPECT_EQ(data->numEntries(), 1u);
    }
  }
}

TEST_F(Clips, areSavedInEveryFormat) {
  for (const bool isInverted : {false, true}) {
    // The second round finds the clip of the first one and just inverts it.
    if (clip(KvDb::kForRead).isNull()) addClip(room);
    clip()->setFilterInverted(isInverted);
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
      for (const KvDb::DwgVersion version : {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32}) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", version " << version);
        const KvDbDatabasePtr read = savedAndRead({type, version});
        EXPECT_EQ(seen(firstOf(read)), isInverted ? outside : inside);
        const auto filter = KvDbSpatialFilter::getFilter(openAs<KvDbObject>(firstOf(read), KvDb::kForRead));
        EXPECT_EQ(filter->isFilterInverted(), isInverted);
        // The outline must come back as it was defined, even if the file describes an inverted
        // clip by a ring around it.
        KvDbSpatialFilter::Outline outline;
        filter->boundary(outline);
        EXPECT_EQ(outline, room);
        // Whatever a file stores beside the filter to carry the inversion must be used up by
        // reading and not stay on the filter.
        EXPECT_TRUE(filter->extensionDictionary().isNull());
        EXPECT_EQ(seen(), isInverted ? outside : inside) << "saving changed the drawing";
      }
  }
}

TEST_F(Clips, showTheSamePartInProgramsThatOnlyKnowTheInside) {
  // Without the round-trip data the file has nothing that tells of the inversion, so an ordinary
  // outline must show the same lines.
  services.setSAVEROUNDTRIP(false);
  addClip({{2, -1}, {6, -1}, {6, 4}, {2, 4}})->setFilterInverted(true);
  // It lies far from the other lines, so the outer edge of the ring must be found from the block
  // as it is when the file is saved.
  addLine(house, {-20, 20, 0}, {-10, 20, 0}); // drawn after the clip was defined
  openAs<KvDbBlockReference>(reference)->setPosition({100, 0, 0});
  const std::string shown = seen();
  const KvDbDatabasePtr read = savedAndRead({KvDb::kDwg, KvDb::vAC24});
  const auto filter = KvDbSpatialFilter::getFilter(openAs<KvDbObject>(firstOf(read), KvDb::kForRead));
  // The filter that was read is an ordinary one. The equal view below comes from the shape of its
  // outline.
  EXPECT_FALSE(filter->isFilterInverted());
  EXPECT_EQ(seen(firstOf(read)), shown);
}

TEST_F(Clips, canBeSavedIfTheirBlockIsEndless) {
  services.setSAVEROUNDTRIP(false);
  addClip(room)->setFilterInverted(true);
  // A ring around this line would need corners near 1e200. Saving must still succeed.
  addLine(house, {0, 1e200, 0}, {0, 20, 0});
  const KvDbDatabasePtr read = savedAndRead({KvDb::kDwg, KvDb::vAC24});
  // Checks the piece left of the room, from x = 0 to 1, and leaves open what becomes of the
  // endless line.
  EXPECT_EQ(seen(firstOf(read)).find("(0 0)-(1 0) "), 0u);
}

// Another program may change the outline, which must then not be replaced by the one before.
TEST_F(Clips, forgetThatTheyWereInvertedIfTheirRingHasChanged) {
  addClip(room)->setFilterInverted(true);
  std::string file = fileOf(database, {KvDb::kDxf, KvDb::vAC32});
  // Goes from the last marker of a spatial filter to the next group code 10, the x of a corner,
  // and then to the start of the line after it, which holds the value.
  const size_t corner = file.find('\n', file.find("\n 10", file.rfind("AcDbSpatialFilter")) + 1) + 1;
  // Replaces the value up to the end of its line, which may be marked by \r\n or \n.
  file.replace(corner, file.find_first_of("\r\n", corner) - corner, "-3.0");
  const KvDbDatabasePtr read = services.readFile(streamOf(file).get());
  const auto filter = KvDbSpatialFilter::getFilter(openAs<KvDbObject>(firstOf(read), KvDb::kForRead));
  // The ring no longer matches the data stored for the inversion, so it counts as an ordinary
  // outline and the data is dropped.
  EXPECT_FALSE(filter->isFilterInverted());
  EXPECT_TRUE(filter->extensionDictionary().isNull());
}

TEST_F(Clips, canHavePlanesAndOutlinesInTheCoordinatesOfTheDrawing) {
  // An upright line along z, the one that planes in front and behind can shorten.
  addLine(house, {0, 1, -10}, {0, 1, 10});
  const KvDbBlockReferencePtr placed = openAs<KvDbBlockReference>(reference);
  placed->setPosition({100, 0, 0});
  const KvDbSpatialFilterPtr clip = addClip(room);
  // The planes are measured from the elevation 3: the front one lies at 3 + 2 = 5 and the back one
  // at 3 - 1 = 2. The lines at z = 0 are outside and vanish.
  clip->setDefinition({{-1, -1}, {11, 11}}, KvGeVector3d::kZAxis, 3, 2, -1);
  EXPECT_EQ(seen(), "(100 1 2)-(100 1 5)");
  KvGiClipBoundary boundary;
  bool isEnabled;
  clip->getDefinition(boundary, isEnabled);
  boundary.frontClipping = boundary.backClipping = false;
  // This matrix leads from the drawing to the block, so x from 101 to 106 becomes 1 to 6, the same
  // as the room.
  boundary.inverseBlock = placed->blockTransform().inverse();
  boundary.points = {{101, -1}, {106, 4}};
  clip->setDefinition(boundary);
  // The matrix holds the placement at the time of the definition. A later move takes the clip
  // along, so the points do not stay at x = 101.
  placed->setPosition({0, 0, 0});
  EXPECT_EQ(seen(), inside);
  // The last argument turns the clip off. If it were on, this outline would hide the whole block,
  // which now lies between x = 0 and 10.
  clip->setDefinition({{101, -1}, {106, 4}}, KvGeVector3d::kZAxis, 0, KvDbSpatialFilter::kNoPlane,
                      KvDbSpatialFilter::kNoPlane, false);
  EXPECT_EQ(seen(), "(0 0)-(10 0) (0 1 -10)-(0 1 10) (5 0)-(5 10)");
}

TEST_F(Clips, areOutlinedAsXclipframeSays) {
  // This square touches neither line of the block, at y = 0 and x = 5, so whatever is seen is the
  // frame.
  addClip({{1, 1}, {4, 4}});
  const std::string frame = "(1 1)-(1 4) (1 1)-(4 1) (1 4)-(4 4) (4 1)-(4 4)";
  // Indexed by the value of XCLIPFRAME. The second text belongs to linesOf() with true as its last
  // argument: the value 2 shows the frame in the first case but not in the second, while 1 shows
  // it in both.
  const std::pair<std::string, std::string> expected[] = {{"", ""}, {frame, frame}, {frame, ""}};
  for (KvInt16 value = 0; value <= 2; ++value) {
    database->setXCLIPFRAME(value);
    const KvDbObjectPtr placed = openAs<KvDbObject>(reference);
    EXPECT_EQ(linesOf(placed, database), expected[value].first) << value;
    EXPECT_EQ(linesOf(placed, database, true), expected[value].second) << value;
  }
}

TEST_F(Clips, restoreTheTraitsIfTheyCannotBeApplied) {
  struct Failing : KvStaticRxObject<KvGiBaseVectorizer> {
    // Throws in the middle of drawing the reference, after the traits for its outline were in use.
    void pushClipBoundary(const KvGiClipBoundary*, const KvGiAbstractClipBoundary*) override {
      throw KvError(eNotApplicable);
    }
  } view;
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  view.setContext(&context);
  addClip(room); // its outline can only be selected
  EXPECT_EQ(errorCodeOf([&] { openAs<KvDbBlockReference>(reference)->worldDraw(&view); }), eNotApplicable);
  // The mark for geometry that can only be selected must be taken back on the way out through the
  // error, or later entities would inherit it.
  EXPECT_FALSE(view.selectionGeom());
}

// Programs that keep a picture of each entity must draw the reference again.
TEST_F(Clips, changeTheGraphicsOfTheirReference) {
  Screen screen;
  openAs<KvDbBlockReference>(reference)->setGsNode(&screen.node);
  const auto isRedrawnAfter = [&](auto work) {
    // Empties the log of earlier messages, so that those of the work alone are searched.
    screen.heard();
    work();
    return screen.heard().find("graphics") != std::string::npos;
  };
  const std::function<void()> steps[] = {
      [&] { addClip(room); },
      [&] { clip()->setFilterInverted(true); },
      [&] { KvDbIndexFilterManager::removeFilter(openAs<KvDbBlockReference>(reference), KvDbSpatialFilter::desc()); },
  };
  for (const auto& step : steps) {
    // Gives each step its own undo record, which the loops below count on when they go back and
    // forth three times.
    database->startUndoRecord();
    EXPECT_TRUE(isRedrawnAfter(step));
  }
  for (size_t i = 0; i < std::size(steps); ++i) EXPECT_TRUE(isRedrawnAfter([&] { database->undo(); })) << i;
  for (size_t i = 0; i < std::size(steps); ++i) EXPECT_TRUE(isRedrawnAfter([&] { database->redo(); })) << i;
  // Takes back the removal, so that the file below is written with an inverted clip in place.
  database->undo();
  // Writing may prepare data for the clip, but the picture stays valid and no message may be sent.
  EXPECT_FALSE(isRedrawnAfter([&] { (void)fileOf(database, {KvDb::kDwg, KvDb::vAC32}); }));
  // The node belongs to the local screen, so the reference must let go of it before the screen is
  // destroyed.
  openAs<KvDbBlockReference>(reference)->setGsNode(nullptr);
}

TEST_F(Clips, applyToEachCellOfAGridAndToTheAttributes) {
  addDefinition(L"NUMBER");
  const KvDbMInsertBlockPtr grid = placeGrid(); // lines from (0, 0) to (2, 1), and texts of 10 units
  const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
  KvDbIndexFilterManager::addFilter(grid, clip);
  // A part 1 unit wide and 1.5 units high, which must appear in each cell and also cut the texts
  // of the attributes.
  clip->setDefinition({{10, -1}, {11, 0.5}}, KvGeVector3d::kZAxis);
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  DrawnLines lines(context);
  lines.draw(grid);
  // Guards the loop below, which would pass without checking anything if nothing were drawn.
  EXPECT_GT(lines.all.size(), 6u);
  for (const DrawnLine& line : lines.all)
    for (const KvGePoint3d& point : line.points) {
      // Brings a point back into one cell of 20 by 30 units. fmod() keeps the sign, so 60 is added
      // first: a height of -1 becomes 59 and then 29, and 0.5 stays 0.5. This explains the two
      // allowed ranges of y.
      const double x = std::fmod(point.x - 1, 20), y = std::fmod(point.y - 2 + 60, 30);
      EXPECT_TRUE(x <= 1 + 1e-9 && (y <= 0.5 + 1e-9 || y >= 29)) << point.x << ' ' << point.y;
    }
}

TEST_F(Clips, refuseWhatNoFileCanHold) {
  const KvDbSpatialFilterPtr clip = addClip(room);
  KvDbSpatialFilter::Outline many;
  // Repeated points are no obstacle in themselves; 32001 of them are refused for their number.
  many.resize(32001, KvGePoint2d(1, 1));
  EXPECT_EQ(errorCodeOf([&] { clip->setDefinition(many, KvGeVector3d::kZAxis); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { clip->setDefinition({{0, 0}, {1, NAN}}, KvGeVector3d::kZAxis); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { clip->setDefinition(room, KvGeVector3d::kZAxis, 0, NAN); }), eInvalidInput);
  // A refused definition leaves the former one in force.
  EXPECT_EQ(seen(), inside);
  // With a single point not even the plane cuts anything, and such a clip has no bounds to ask
  // for.
  clip->setDefinition({{1, 1}}, KvGeVector3d::kZAxis, 0, -5);
  EXPECT_EQ(seen(), "(0 0)-(10 0) (5 0)-(5 10)") << "fewer than two points clip nothing";
  KvGeExtents3d box;
  EXPECT_EQ(errorCodeOf([&] { clip->queryBounds(box); }), eNotInitialized);
}

TEST_F(Clips, canFollowAPolyline) {
  openAs<KvDbBlockReference>(reference)->setPosition({100, 0, 0});
  const KvDbSpatialFilterPtr clip = addClip(room);
  // Makes a closed polyline in the drawing and returns its ID, since the clip reads the outline
  // from the database.
  const auto drawOutline = [&](std::initializer_list<KvGePoint2d> points) {
    const KvDbPolylinePtr line = make<KvDbPolyline>();
    for (const KvGePoint2d& point : points) line->addVertex(point);
    line->setClosed(true);
    return line->objectId();
  };
  // The polyline has the coordinates of the drawing, and the reference stands at x = 100, so the
  // clip must convert it to those of the block.
  ASSERT_EQ(clip->generateClipBoundaryFromPline(drawOutline({{101, -1}, {106, -1}, {106, 4}, {101, 4}})), eOk);
  EXPECT_EQ(seen(), "(101 0)-(106 0) (105 0)-(105 4)");
  // The order of the corners makes the sides cross at (0.5, 0.5), which leaves no clear inside.
  EXPECT_EQ(clip->generateClipBoundaryFromPline(drawOutline({{0, 0}, {1, 1}, {1, 0}, {0, 1}})), eInvalidInput);
  EXPECT_EQ(clip->generateClipBoundaryFromPline(reference), eWrongObjectType);
  // Neither failure has touched the outline from the first polyline.
  EXPECT_EQ(seen(), "(101 0)-(106 0) (105 0)-(105 4)");
}

TEST_F(Clips, encloseAVolume) {
  openAs<KvDbBlockReference>(reference)->setPosition({100, 0, 0});
  const KvDbSpatialFilterPtr clip = addClip({{0, 0}, {4, 2}});
  KvGeExtents3d box;
  clip->queryBounds(box);
  // The bounds are in the drawing, moved by 100. Without planes the depth is given as 1e10 to both
  // sides.
  EXPECT_TRUE(sameBox(box, {{100, 0, -1e10}, {104, 2, 1e10}}));
  // Here the boxes are in the coordinates of the block, without the 100. The outline ends at x =
  // 4, so a box from 3 meets it and one from 5 does not.
  EXPECT_TRUE(clip->clipVolumeIntersectsExtents({{3, 1, 50}, {9, 9, 60}}));
  EXPECT_FALSE(clip->clipVolumeIntersectsExtents({{5, 1, 0}, {9, 9, 0}}));
  KvGePoint3d from, to;
  KvGeVector3d up;
  KvGeVector2d field;
  // The view is aimed at the middle of the outline, (2, 1), from one unit above it, and its field
  // is the size of the outline, 4 by 2.
  clip->getVolume(from, to, up, field);
  EXPECT_EQ(std::tuple(from, to, up, field),
            std::tuple(KvGePoint3d(2, 1, 1), KvGePoint3d(2, 1, 0), KvGeVector3d::kYAxis, KvGeVector2d(4, 2)));
  clip->setPerspectiveCamera({2, 1, 10}); // what it sees widens from there: 8 units at z = -10
  // The camera is 10 above the outline, so at z = -10 the width doubles to 8 and x runs from -2 to
  // 6, which reaches the box from 5. At z = 0 it still ends at 4.
  EXPECT_TRUE(clip->clipVolumeIntersectsExtents({{5, 1, -11}, {9, 9, -10}}));
  EXPECT_FALSE(clip->clipVolumeIntersectsExtents({{5, 1, 0}, {9, 9, 1}}));
}

TEST_F(Clips, remainWhenWhatContainsTheirReferenceIsExploded) {
  const KvDbObjectId street = addBlock(L"Street");
  const KvDbBlockReferencePtr nested = place(house, {}, street);
  const KvDbMInsertBlockPtr grid = place<KvDbMInsertBlock>(house);
  const KvDbBlockReferencePtr whole = place(street, {100, 0, 0});
  // The first pair clips a reference inside the block that is exploded; the second clips the
  // exploded grid itself, whose clip must pass to its pieces.
  for (const auto& [clipped, exploded] :
       {std::pair<KvDbBlockReferencePtr, KvDbBlockReferencePtr>(nested, whole), {grid, grid}})
    for (const bool isInverted : {false, true}) {
      const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
      KvDbIndexFilterManager::addFilter(clipped, clip);
      clip->setDefinition(room, KvGeVector3d::kZAxis);
      clip->setFilterInverted(isInverted);
      KvArray<KvRxObjectPtr> pieces;
      ASSERT_EQ(exploded->explode(pieces), eOk);
      // Compared before the piece joins the database, when it has to carry its clip along by
      // itself.
      EXPECT_EQ(linesOf(KvDbEntityPtr(pieces[0]), database), seen(exploded->objectId()));
      const KvDbObjectId piece = block(database->getModelSpaceId())->appendKvDbEntity(KvDbEntityPtr(pieces[0]));
      EXPECT_EQ(seen(piece), seen(exploded->objectId()));
      // Rules out that both views are equal just because the clip was lost on both sides.
      EXPECT_NE(seen(piece), linesOf(block(house), database));
      // No coordinate is negative here, so each minus sign stands for one line: two inside the
      // room, three outside.
      EXPECT_EQ(std::ranges::count(seen(piece), '-'), isInverted ? 3 : 2);
    }
}

TEST_F(Clips, remainOnReferencesThatAnExplosionWouldShear) {
  const KvDbObjectId street = addBlock(L"Street"), target = addBlock(L"Target");
  const KvDbBlockReferencePtr nested = place(house, {}, street), whole = place(street, {100, 0, 0});
  // Turned inside a block that is stretched below by 1 to 2, the nested reference would be
  // sheared, and no block reference can express that.
  nested->setRotation(0.5);
  // A line beside the clipped reference, which the clip must leave alone.
  addLine(street, {0, 0, 0}, {1, 1, 0});
  const KvDbTextPtr name = text();
  // The text lies completely inside the room, so it is either fully visible or fully hidden.
  name->setPosition({2, 1, 0});
  name->setHeight(0.5);
  block(house)->appendKvDbEntity(name);
  const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
  KvDbIndexFilterManager::addFilter(nested, clip);
  clip->setDefinition(room, KvGeVector3d::kZAxis);
  whole->setScaleFactors({1, 2, 1});
  const std::string before = seen(whole->objectId());
  // Exploding into a block has a database at hand, so the clipped view can be kept without
  // cutting.
  ASSERT_EQ(whole->explodeToBlock(block(target)), eOk);
  EXPECT_EQ(linesOf(block(target), database), before);

  // Loose pieces cannot refer to a new block, so those that are partly visible are cut.
  for (const bool isInverted : {false, true}) {
    clip->setFilterInverted(isInverted);
    // A new block in each round, so that the pieces of the two rounds do not mix.
    const KvDbObjectId loose = addBlock(L"*U");
    KvArray<KvRxObjectPtr> pieces;
    ASSERT_EQ(whole->explode(pieces), eOk);
    for (const KvDbEntityPtr piece : std::as_const(pieces)) block(loose)->appendKvDbEntity(piece);
    EXPECT_EQ(linesOf(block(loose), database), seen(whole->objectId()));
    const auto isText = [](const KvRxObjectPtr& piece) { return piece->isKindOf(KvDbText::desc()); };
    // Uncut, the text remains a text: one with the normal clip, and none with the inverted one,
    // which hides it.
    EXPECT_EQ(std::ranges::count_if(pieces, isText), isInverted ? 0 : 1);
  }
}
