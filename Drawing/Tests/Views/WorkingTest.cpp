// Functions for applications that work with views, model-space viewports and UCSs.
#include "DbCameraModule.h"
#include "DbDatabaseAccess.h"
#include "DbRenderSettings.h"
#include "DbVisualStyle.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Files.h"
#include "Gi/KvGiToneOperatorParameters.h"
#include "KvRxDynamicLinker.h"
#include "ResBuf.h"
#include "TestViews.h"
#include <cmath>

namespace {

// Joins the group codes of a record, each followed by a space, so that a test can compare the
// layout of the whole record at once. A null chain gives an empty string, which is how a record
// that does not exist looks here.
std::string codesIn(const KvDbObject* owner, const KvChar* key) {
  std::string codes;
  for (KvResBufPtr item = kvdbXrecordItems(owner, key); !item.isNull(); item = item->next())
    codes += std::to_string(item->restype()) + " ";
  return codes;
}

// Counts upwards so that chunks put together in the wrong order are noticed. The cast keeps the
// low 8 bits: byte 299 is 43.
KvBinaryData bytes(KvUInt32 n) {
  KvBinaryData data;
  for (KvUInt32 i = 0; i < n; ++i) data.append(static_cast<KvUInt8>(i));
  return data;
}

} // namespace

TEST_F(Views, aNewDrawingHasOneTileOfItsMeasurement) {
  const KvDbDatabasePtr metric = services.createDatabase(true, KvDb::kMetric);
  for (const auto& [drawing, height, spacing] : {std::tuple(database, 9.0, 0.5), std::tuple(metric, 297.0, 10.0)}) {
    const KvDbViewportTableRecordPtr tile = drawing->activeViewportId().safeOpenObject();
    EXPECT_EQ(tile->getName(), L"*Active");
    EXPECT_EQ(tile->height(), height);
    // For the height of 297 the width is about 585.97; the tolerance is there because the ratio is
    // rounded.
    EXPECT_NEAR(tile->width(), height * 1.97297, 0.01);
    EXPECT_EQ(tile->snapIncrements(), KvGePoint2d(spacing, spacing));
    EXPECT_EQ(tile->ambientLightColor().colorIndex(), 250);
    EXPECT_TRUE(!tile->isGridBoundToLimits() && tile->isGridAdaptive() && tile->isGridSubdivisionRestricted());
    // Setting up the drawing must not leave a step that a user could undo.
    EXPECT_FALSE(drawing->hasUndo());
  }
}

TEST_F(Views, theDrawingFollowsTheActiveTileThroughUndoAndRedo) {
  KvDbObjectId front, second;
  const KvDbObjectId first = database->activeViewportId();
  // Each function is run as one undo step, and states[i] below is the state after i of them. They
  // build on each other: the second tile of step 3 is made active in step 4 and gets its system in
  // step 5.
  const std::function<void()> steps[] = {[&] {
                                           const KvDbViewTableRecordPtr view = openAs<View>(front = addView(L"Front"));
                                           const KvBinaryData image = bytes(300);
                                           view->setUcs(KvDb::kFrontView);
                                           view->setCategoryName(L"Elevations");
                                           view->setThumbnail(&image);
                                         },
                                         [&] {
                                           openAs<Tile>(first)->setUpperRightCorner({0, 1});
                                         }, // temporarily, the viewport has no area
                                         [&] {
                                           openAs<Tile>(first)->setUpperRightCorner({0.5, 1});
                                           // The name differs from "*Active" in case alone and
                                           // still puts the tile into the same configuration.
                                           const KvDbViewportTableRecordPtr tile =
                                               openAs<Tile>(second = addTile(L"*ACTIVE"));
                                           tile->setLowerLeftCorner({0.5, 0});
                                           tile->setElevation(7);
                                         },
                                         [&] { tiles()->SetActiveViewport(second); },
                                         [&] {
                                           // The lengths 2 and 3 are there to be removed: the
                                           // drawing must end up with the unit vectors Y and Z.
                                           openAs<Tile>(second)->setUcs({1, 2, 3}, kY * 2, kZ * 3);
                                         }};
  // Reads everything that the steps change, both in the records and in the header variables that
  // follow the active tile.
  const auto state = [&] {
    // There is no view before the first step or once that step is undone, so the pointer may be
    // null and is tested before use.
    const KvDbViewTableRecordPtr view = front.openObject();
    KvBinaryData image;
    if (!view.isNull()) view->getThumbnail(&image);
    return std::tuple(view.isNull() ? "" : view->getCategoryName().toUtf8(), image.size(), database->activeViewportId(),
                      openAs<Tile>(first, KvDb::kForRead)->upperRightCorner().x, database->getELEVATION(),
                      database->getUCSORG(), database->getUCSXDIR(), database->getUCSYDIR());
  };
  // Holds the state before the first step too, so there is one state more than there are steps.
  std::vector states{state()};
  for (const auto& step : steps) {
    database->startUndoRecord();
    step();
    states.push_back(state());
  }
  EXPECT_EQ(std::get<4>(states[3]), 0) << "the second tile is not active yet";
  EXPECT_EQ(states.back(), std::tuple("Elevations", 300u, second, 0.5, 7.0, KvGePoint3d(1, 2, 3), kY, kZ));
  expectUndoneAndRedone(states, state);
}

TEST_F(Views, theTileThatIsPutFirstIsActiveOnlyWhenItHasTheName) {
  const KvDbObjectId first = database->activeViewportId(), second = addTile(), saved = addTile(L"Saved");
  tiles()->SetActiveViewport(second);
  // Trades places with the record in front: first, second, saved becomes second, first, saved, and
  // then saved, first, second. Of the tiles with the active name, the first one now comes
  // earliest, so it leads.
  tiles()->SetActiveViewport(saved);
  EXPECT_EQ(kvdbTableRecordNameAt(tiles(), 0), L"Saved");
  EXPECT_EQ(kvdbTableRecordIdAt(tiles(), 2), second);
  EXPECT_EQ(database->activeViewportId(), first);
}

TEST_F(Views, theNextTileLeadsWhenTheActiveOneIsErasedOrRenamed) {
  const KvDbObjectId first = database->activeViewportId(), second = addTile(), third = addTile();
  // The x of the origin tells which tile leads: 0 for the first, 2 for the second and 3 for the
  // third.
  openAs<Tile>(second)->setUcs({2, 0, 0}, kX, kY);
  openAs<Tile>(third)->setUcs({3, 0, 0}, kX, kY);
  // A renamed tile leaves the active configuration just as an erased one does. The first tile
  // keeps its place in the table while erased, so it leads again as soon as it is restored.
  const std::function<void()> steps[] = {
      [&] { EXPECT_EQ(openAs(first)->erase(), eOk); }, [&] { openAs<Tile>(second)->setName(L"Kept"); },
      [&] { EXPECT_EQ(first.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk); }};
  const auto state = [&] { return database->getUCSORG().x; };
  std::vector states{state()};
  for (const auto& step : steps) {
    database->startUndoRecord();
    step();
    states.push_back(state());
  }
  EXPECT_EQ(states, (std::vector{0.0, 2.0, 3.0, 0.0}));
  expectUndoneAndRedone(states, state);
}

TEST_F(Views, aTileWithoutASystemOfItsOwnAppliesItOnlyWhenItIsSet) {
  const KvDbObjectId first = database->activeViewportId(), second = addTile();
  openAs<Tile>(second)->setUcs({2, 0, 0}, kX, kY);
  // The origin 2 stays in the record but is not the tile's own system any more, so making this
  // tile active leaves the drawing at 0.
  openAs<Tile>(second)->setUcsPerViewport(false);
  tiles()->SetActiveViewport(second);
  EXPECT_FALSE(openAs<Tile>(second, KvDb::kForRead)->sunId().isNull());
  EXPECT_EQ(database->getUCSORG().x, 0);
  // A change of another property must not bring in the stored system either.
  openAs<Tile>(second)->setGridEnabled(true);
  EXPECT_EQ(database->getUCSORG().x, 0);
  // Nothing in the record changes, but the call itself is a request to use this system. Skipping
  // it because the values are equal would leave the drawing at 0.
  openAs<Tile>(second)->setUcs({2, 0, 0}, kX, kY); // the same as before
  EXPECT_EQ(database->getUCSORG().x, 2);
  // The first tile has a system of its own, so becoming active is enough to apply it.
  tiles()->SetActiveViewport(first);
  EXPECT_EQ(database->getUCSORG().x, 0);
}

TEST_F(Views, theDrawingKeepsItsSystemAndElevationWhileTheUserZooms) {
  const KvDbObjectId active = database->activeViewportId();
  // Writes to the active tile without touching its system. The tile and the drawing may disagree
  // by then, and such a write must not copy the tile's values over those of the drawing.
  const auto zoom = [&] { openAs<Tile>(active)->setHeight(openAs<Tile>(active)->height() / 2); };
  database->setELEVATION(7);
  zoom();
  addTile(L"Saved");
  EXPECT_EQ(database->getELEVATION(), 7);
  database->setCurrentUCS({1, 2, 3}, kX, kY);
  EXPECT_EQ(database->getELEVATION(), 7);
  // Here the elevation itself is set on the tile, so this time the drawing takes it over.
  openAs<Tile>(active)->setElevation(5);
  EXPECT_EQ(database->getELEVATION(), 5);

  // The outer transaction holds a zoom, the inner one a new system that is aborted. When the outer
  // one ends, the tile has been changed, but not its system.
  database->startTransaction();
  zoom();
  database->startTransaction();
  openAs<Tile>(active)->setUcs({9, 0, 0}, kX, kY);
  database->abortTransaction();
  database->setCurrentUCS({4, 0, 0}, kX, kY);
  EXPECT_EQ(database->getUCSORG().x, 4) << "what the command places next";
  // Set last, so the end of the transaction has to leave 6: not the 9 that was aborted, nor the 4
  // from before, nor what the tile holds.
  kvDbSetUCSORG(*database, {6, 0, 0});
  database->endTransaction();
  EXPECT_EQ(database->getUCSORG().x, 6);
}

TEST_F(Views, aTransactionTurnsTheDrawingOnlyWhenItEnds) {
  // The aborted round comes first, while the drawing still has no orthographic system that could
  // hide a mistake.
  for (const bool isKept : {false, true}) {
    database->startTransaction();
    openAs<Tile>(database->activeViewportId())->setUcs(KvDb::kLeftView);
    isKept ? database->endTransaction() : database->abortTransaction();
    EXPECT_EQ(database->getUCSORTHOVIEW(), isKept ? KvDb::kLeftView : KvDb::kNonOrthoView);
  }
  // A transaction that has ended counts as one step, and undoing it turns the drawing back as
  // well.
  database->undo();
  EXPECT_EQ(database->getUCSXDIR(), kX);
}

TEST_F(Views, tilesThatFollowTurnToThePlanOfTheNewSystem) {
  const KvDbObjectId follower = addTile(), other = addTile();
  openAs<Tile>(follower)->setUcsFollowMode(true);
  // The plan of this system is seen along its z axis, Z x -X = -Y, with -X pointing up.
  openAs<Tile>(database->activeViewportId())->setUcs(KvGePoint3d(), kZ, -kX);
  const KvDbViewportTableRecordPtr tile = openAs<Tile>(follower, KvDb::kForRead);
  EXPECT_EQ(tile->viewDirection(), -kY);
  // A front view without twist has Z up. Getting -X up means a quarter turn to the left, and since
  // twist turns the up direction to the right, that is 270 degrees.
  EXPECT_NEAR(tile->viewTwist(), 1.5 * M_PI, 1e-12);
  // This tile does not follow, so it still looks down from Z.
  EXPECT_EQ(openAs<Tile>(other)->viewDirection(), kZ);
}

TEST_F(Views, theSixSystemsComeFromTheBaseOfTheViewsSpace) {
  const KvDbObjectId base = addUcs();
  // Of the six sides only the back gets an origin of its own; the others fall back to the origin
  // (1, 2, 3) of the base.
  openAs<Ucs>(base)->setUcsBaseOrigin({5, 5, 5}, KvDb::kBackView);
  database->setUCSBASE(base);
  const struct {
    KvDb::OrthographicView side;
    KvGeVector3d x, y; // in world coordinates
  } cases[] = {{KvDb::kTopView, kX, kY},   {KvDb::kBottomView, -kX, kY}, {KvDb::kFrontView, kX, kZ},
               {KvDb::kBackView, -kX, kZ}, {KvDb::kLeftView, -kY, kZ},   {KvDb::kRightView, kY, kZ}};
  const KvDbViewTableRecordPtr view = View::createObject();
  for (const auto& [side, x, y] : cases)
    for (const bool isPaper : {true, false}) {
      // The origin carries the number of its side, so a value stored under the wrong side shows up
      // as the wrong x.
      database->setPUCSBASEORG(side, KvGePoint3d(side, 0, 0));
      view->setIsPaperspaceView(isPaper);
      view->setUcs(side, database);
      KvGePoint3d origin;
      KvGeVector3d xAxis, yAxis;
      view->getUcs(origin, xAxis, yAxis);
      const KvGePoint3d ofBase = side == KvDb::kBackView ? KvGePoint3d(5, 5, 5) : KvGePoint3d(1, 2, 3);
      EXPECT_EQ(origin, isPaper ? KvGePoint3d(side, 0, 0) : ofBase);
      // In model space the axes are those of the base, which is turned by 90 degrees about Z: the
      // front view's X becomes Y. In paper space no base is set, so the world axes apply.
      EXPECT_EQ(xAxis, KvGeVector3d(x).rotateBy(isPaper ? 0 : M_PI / 2, kZ));
      EXPECT_EQ(yAxis, KvGeVector3d(y).rotateBy(isPaper ? 0 : M_PI / 2, kZ));
    }
  // Front is 3 and left is 5. The model-space origin is still 0, so the two spaces don't share
  // their values.
  EXPECT_TRUE(database->getPUCSORGFRONT().x == 3 && database->getPUCSORGLEFT().x == 5 &&
              database->getUCSORGLEFT().x == 0);
  KvDb::OrthographicView side;
  // The loop ended with the right side in model space, which is orthographic relative to the base
  // set above.
  EXPECT_TRUE(view->isUcsOrthographic(side, database));
  // Without the base the same axes are measured against the world and no longer fit, though the
  // record still tells which side was asked for.
  database->setUCSBASE(KvDbObjectId());
  EXPECT_TRUE(!view->isUcsOrthographic(side, database) && side == KvDb::kRightView);
}

TEST_F(Views, whatIsRefusedLeavesTheRecordUntouched) {
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  const KvDbViewportTableRecordPtr tile = openAs<Tile>(addTile());
  KvGePoint3d origin;
  KvGeVector3d axis;
  // The two records stay open for write during the calls, so their modified flags, checked after
  // the loop, cover each refusal made on them.
  const std::pair<KvResult, std::function<void()>> cases[] = {
      {eInvalidInput, [&] { view->setHeight(-1); }},
      {eInvalidInput, [&] { view->setWidth(NAN); }},
      {eInvalidInput,
       [&] {
         // Corners are fractions of the screen from 0 to 1, and there is no tolerance beyond the
         // edge.
         tile->setLowerLeftCorner({1.0000001, 0});
       }},
      {eInvalidInput,
       [&] {
         tile->setUpperRightCorner({1, NAN});
       }},
      {eInvalidInput, [&] { view->setUcs(KvDb::kNonOrthoView); }},
      {eAxesNotPerpendicular,
       [&] {
         // The product of the two axes is 1 instead of 0.
         view->setUcs(origin, kX, {1, 1, 0});
       }},
      {eNotThatKindOfClass, [&] { view->setUcs(database->getLayerZeroId()); }},
      {eNoUcs, [&] { view->getUcs(origin, axis, axis); }},
      {eNoDatabase, [&] { View::createObject()->setUcs(KvDb::kTopView); }},
      {eNoDatabase, [&] { View::createObject()->setCategoryName(L"Lost"); }},
      {eNoDatabase, [&] { View::createObject()->setSun(nullptr); }},
      {eKeyNotFound, [&] { tiles()->SetActiveViewport(view->objectId()); }},
      {eKeyNotFound, [&] { tiles()->DeleteConfiguration(L"Nobody's"); }},
      {eNotThatKindOfClass, [&] { tiles()->add(View::createObject()); }},
      {eEmptyName, [&] { tiles()->add(Tile::createObject()); }},
      {eWrongClass, [&] { addRecord<Tile>(database->getViewTableId(), L"Tile"); }},
      {eWrongClass, [&] { addRecord<View>(database->getUCSTableId(), L"View"); }}};
  for (const auto& [code, call] : cases) EXPECT_EQ(errorCodeOf(call), code);
  EXPECT_FALSE(view->isModified() || tile->isModified());
  // The asterisk is allowed in "*Active" but not in a name of one's own.
  EXPECT_EQ(errorCodeOf([&] { tile->setName(L"*Other"); }), eInvalidName);
}

TEST_F(Views, aNamedSystemIsKnownByItsRecordWhileTheViewHasOne) {
  const KvDbObjectId ucs = addUcs(), id = addView();
  openAs<Tile>(database->activeViewportId())->setUcs(ucs);
  EXPECT_EQ(database->getUCSNAME(), ucs);
  // The id is that of a view, not of a UCS, so it is refused with an exception as well as an
  // assertion.
  EXPECT_THROW(database->setPUCSNAME(id), KvError);
  EXPECT_EQ(asserted("Invalid Execution."), 1);
  openAs<View>(id)->setUcs(ucs);
  EXPECT_EQ(openAs<View>(id)->ucsName(), ucs);
  openAs<View>(id)->disassociateUcsFromView();
  EXPECT_TRUE(openAs<View>(id)->ucsName().isNull());
  database->startUndoRecord();
  // The view has lost its system by now, and the elevation belongs to that system. Undo has to
  // record the change all the same.
  openAs<View>(id)->setElevation(3);
  database->undo();
  EXPECT_EQ(openAs<View>(id)->elevation(), 0) << "though no file would hold it";
}

TEST_F(Views, aBaseOriginAtTheOriginOfTheWorldIsNone) {
  const KvDbUCSTableRecordPtr ucs = openAs<Ucs>(addUcs());
  for (const KvGePoint3d& point : {KvGePoint3d(4, 5, 6), KvGePoint3d(7, 8, 9)}) {
    ucs->setUcsBaseOrigin(point, KvDb::kFrontView);
    EXPECT_EQ(ucs->ucsBaseOrigin(KvDb::kFrontView), point);
  }
  // So near to zero that it counts as zero, which removes the entry: the record answers its own
  // origin again, and not the (7, 8, 9) set before.
  ucs->setUcsBaseOrigin({1e-301, 0, 0}, KvDb::kFrontView);
  EXPECT_EQ(ucs->ucsBaseOrigin(KvDb::kFrontView), ucs->origin());
}

TEST_F(Views, aConfigurationIsDeletedUpToARecordThatRefuses) {
  // Refuses to be erased, which stops the deletion of a configuration halfway.
  struct Stubborn : Tile {
    KvResult subErase(bool) override { return eVetoed; }
  };
  const KvDbObjectId a = addTile(L"Two"), b = addTile(L"Other");
  // Now both records have the same name but for case, and the deletion asks for it in a third
  // spelling.
  openAs<Tile>(b)->setName(L"TWO");
  tiles()->DeleteConfiguration(L"two");
  EXPECT_TRUE(a.isErased() && b.isErased() && !database->activeViewportId().isNull());

  const KvSmartPtr<Stubborn> stubborn = KvDbNewObject<Stubborn>::createObject();
  stubborn->setName(L"*Active");
  const KvDbObjectId id = tiles()->add(stubborn);
  // The ordinary tile in front is already erased when the stubborn one refuses. It is not brought
  // back, so the stubborn one is what remains active.
  EXPECT_EQ(errorCodeOf([&] { tiles()->DeleteConfiguration(L"*Active"); }), eVetoed);
  EXPECT_EQ(database->activeViewportId(), id);
}

// Whoever asks for the current view gets a new tile if the drawing has none.
TEST_F(Views, undoRestoresDeletedTilesInPlaceOfTheNewOne) {
  for (const size_t stepsKept : {0, 1000})
    for (const int variant : {0, 1, 2, 3}) {
      // The lowest bit of the variant chooses the transaction and the next one the renaming, so
      // variant 3 renames in a transaction.
      const bool isInTransaction = variant % 2 != 0, isRenamed = variant >= 2;
      SCOPED_TRACE(testing::Message() << stepsKept << " steps" << (isInTransaction ? ", in a transaction" : "")
                                      << (isRenamed ? ", renamed" : ""));
      services.stepsKept = stepsKept;
      // Made after stepsKept was set, and anew in each round, so that no history is left over from
      // the round before.
      database = services.createDatabase();
      const KvDbObjectId tile = database->activeViewportId();
      openAs<Tile>(tile)->setUcs({1, 2, 3}, kY, kZ);
      database->setELEVATION(7);
      isInTransaction ? database->startTransaction() : database->startUndoRecord();
      isRenamed ? openAs<Tile>(tile)->setName(L"Saved") : tiles()->DeleteConfiguration(L"*Active");
      // This question is what makes the new tile, since the old one is gone or has another name.
      // The undo has to take it away again along with the change.
      EXPECT_NE(database->activeViewportId(), tile);
      if (isInTransaction) database->endTransaction();
      database->undo();
      const KvDbDatabasePtr saved = throughFile(database, {});
      for (const KvDbDatabasePtr& drawing : {database, saved}) {
        const KvDbViewportTablePtr table = drawing->getViewportTableId().safeOpenObject();
        // Had the new tile survived next to the old one, one of the two ids would differ from the
        // active one.
        for (const KvDbObjectId& id : table->ids()) EXPECT_EQ(id, drawing->activeViewportId()) << "the only one";
        EXPECT_EQ(drawing->getUCSORG(), KvGePoint3d(1, 2, 3));
        EXPECT_EQ(drawing->getELEVATION(), 7);
      }
    }
  database = services.createDatabase();
  // No undo record has been started, so the undo below can't bring this tile back.
  tiles()->DeleteConfiguration(L"*Active"); // for good, since nothing can be undone yet
  database->startUndoRecord();
  database->setLTSCALE(2);
  database->undo();
  // A tile has to be made here, right after an undo. Recording it as a step of the user would
  // throw away the redo that is checked next.
  EXPECT_FALSE(database->activeViewportId().isNull());
  EXPECT_TRUE(database->hasRedo());
}

// Otherwise an application that reads the view after each undo could never undo further.
TEST_F(Views, whatTheLibrarySuppliesIsNoStepOfItsOwn) {
  using Get = KvDbObjectId (*)(const KvDbDatabase*);
  // Two things are made on demand: the active tile and the Defpoints layer. The casts turn both
  // lambdas into the same pointer type, as the list needs.
  for (const Get get : {Get([](const KvDbDatabase* drawing) { return drawing->activeViewportId(); }),
                        Get([](const KvDbDatabase* drawing) { return drawing->getLayerDefpointsId(true); })})
    for (const bool isInTransaction : {false, true}) {
      services.stepsKept = 1000;
      database = services.createDatabase();
      const auto read = [&] {
        if (isInTransaction) database->startTransaction();
        const KvDbObjectId id = get(database);
        if (isInTransaction) database->endTransaction();
        return id;
      };
      const KvDbObjectId id = read();
      // From here on there are two steps, the erasing and the change of LTSCALE. Two undos must
      // therefore reach the start, however often read() is called in between.
      database->startUndoRecord();
      EXPECT_EQ(openAs(id)->erase(), eOk);
      database->startUndoRecord();
      database->setLTSCALE(2);
      // The original is erased, so this supplies a replacement.
      EXPECT_NE(read(), id);
      database->undo();
      EXPECT_NE(read(), id);
      database->undo();
      // With the erasing undone, the original has to win over the replacement.
      EXPECT_EQ(read(), id);
      EXPECT_FALSE(database->hasUndo());
    }
}

TEST_F(Views, informationKeepsItsFourSlotsAndTheThumbnailItsChunks) {
  const KvChar *kInfo = L"ADSK_XREC_VTRVIEWINFO", *kThumbnail = L"ADSK_XREC_VTRTHUMBNAIL";
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  const KvDbObjectId layout = database->findLayoutNamed(L"Layout1");
  KvBinaryData image;
  // An empty image where there was none must not create a record, or even the extension dictionary
  // for it.
  view->setThumbnail(&image);
  EXPECT_TRUE(view->getCategoryName().isEmpty() && view->getLayout().isNull() && view->extensionDictionary().isNull());
  view->setLayout(layout);
  view->setLayerState(L"Night");
  view->setViewAssociatedToViewport(true);
  // One code for each of the four slots, in the fixed order category, layer state, layout,
  // viewport association. A reader goes by position, so a slot without a value still needs an
  // item: the layout is 330 here, and 293 once it is set to null.
  EXPECT_EQ(codesIn(view, kInfo), "290 302 330 294 ");
  EXPECT_TRUE(view->getLayout() == layout && view->getLayerState() == L"Night" && view->isViewAssociatedToViewport());
  view->setCategoryName(L"");
  view->setLayerState(L"");
  view->setLayout(KvDbObjectId());
  EXPECT_EQ(codesIn(view, kInfo), "300 292 293 294 ");

  // A chunk holds 127 bytes at most: 255 is 127 + 127 + 1 and takes three, while exactly 127 must
  // not add an empty second one. With 0 bytes the record from the round before has to go.
  for (const auto& [size, codes] : {std::pair(255u, "310 310 310 "), std::pair(127u, "310 "), std::pair(0u, "")}) {
    const KvBinaryData given = bytes(size);
    view->setThumbnail(&given);
    view->getThumbnail(&image);
    EXPECT_EQ(image, given);
    EXPECT_EQ(codesIn(view, kThumbnail), codes);
  }
}

TEST_F(Views, theToneOperatorComesBackInTheKindThatIsAskedFor) {
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  KvStaticRxObject<KvGiPhotographicExposureParameters> camera, read;
  KvStaticRxObject<KvGiToneOperatorParameters> plain;
  camera.setIsActive(true);
  camera.setBrightness(10);
  camera.setWhiteColor({250, 240, 230});
  camera.setExposure(8);
  camera.setWhitePoint(6500);
  view->setToneOperatorParameters(camera);
  EXPECT_EQ(codesIn(view, L"ADSK_XREC_TONE_OPERATOR_INFO"), "70 40 71 72 62 420 291 73 41 42 43 74 ");
  // The record was written by the photographic kind; the plain kind takes from it the part that
  // both have.
  view->toneOperatorParameters(plain);
  EXPECT_TRUE(plain.isActive() && plain.brightness() == 10 && plain.whiteColor() == camera.whiteColor());

  plain.setBrightness(20);
  // Writing the plain kind changes the common values to 20 and keeps the photographic ones already
  // in the record, here the exposure 8 and the white point 6500.
  view->setToneOperatorParameters(plain);
  view->toneOperatorParameters(read);
  EXPECT_TRUE(read.brightness() == 20 && read.exposure() == 8 && read.whitePoint() == 6500);
  openAs<KvDbDictionary>(view->extensionDictionary())->remove(L"ADSK_XREC_TONE_OPERATOR_INFO");
  // The object still holds the values of the last call, and they must not survive: the brightness
  // 20 becomes 10, and the white 250, 240, 230 becomes 255, 255, 255.
  view->toneOperatorParameters(read);
  EXPECT_TRUE(read.isActive() && read.brightness() == 10 && read.whiteColor() == KvCmEntityColor(255, 255, 255));
}

TEST_F(Views, graphicsHearsOfLightingAndOfTheRenderSettingsThatThereAre) {
  // Writes down each call as a word, so comparing one string checks which calls came, in what
  // order and with what numbers. The render settings are kept apart as an id.
  struct Traits : KvStaticRxObject<KvGiViewportTraits> {
    std::string heard;
    KvDbStub* settings = nullptr;
    void setDefaultLightingOn(bool on) override { heard += on ? "on " : "off "; }
    void setDefaultLightingType(DefaultLightingType) override { heard += "type "; }
    void setAmbientLightColor(const KvCmEntityColor&) override { heard += "ambient "; }
    void setBrightness(double value) override { heard += std::to_string(int(value)) + " "; }
    void setContrast(double value) override { setBrightness(value); }
    void setBackground(KvDbStub*) override { heard += "background "; }
    void setRenderEnvironment(KvDbStub*) override { heard += "environment "; }
    void setRenderSettings(KvDbStub* id) override { settings = id; }
    void setToneOperatorParameters(const KvGiToneOperatorParameters& tone) override {
      setBrightness(tone.brightness());
    }
  } plain, full;
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  view->setAttributes(&plain);
  // The numbers are brightness, contrast and the brightness of the tone operator. No background or
  // environment is announced because there is none.
  EXPECT_EQ(plain.heard, "on type ambient 0 0 65 ");
  EXPECT_TRUE(!plain.settings && view->extensionDictionary().isNull());

  // Puts a placeholder under the key. Graphics gets just the id, so the class of the object does
  // not matter to it.
  const auto enter = [&](const KvChar* key) {
    return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())->setAt(key, KvDbPlaceHolder::createObject());
  };
  enter(L"ACAD_RENDER_ENVIRONMENT");
  enter(L"ACAD_RENDER_ACTIVE_SETTINGS");
  // Entered besides the general active settings, and preferred to them, as the comparison below
  // shows.
  const KvDbObjectId rayTraced = enter(L"ACAD_RENDER_ACTIVE_RAPIDRT_SETTINGS"), style = addAnything<KvDbVisualStyle>();
  view->setVisualStyle(style);
  view->setBackground(addAnything());
  view->setDefaultLightingOn(false);
  view->setBrightness(3);
  view->setContrast(4);
  view->setAttributes(&full);
  // With the default lighting off, its type is left out.
  EXPECT_EQ(full.heard, "background off ambient 3 4 environment 65 ");
  EXPECT_TRUE(rayTraced == full.settings && style == full.visualStyle());
  // This function gives a typed object and so answers null for the placeholder, although graphics
  // was told its id.
  EXPECT_TRUE(kvdbGetRenderEnvironmentObject(database, KvDb::kForRead, false).isNull()) << "it is of another class";
}

TEST_F(Views, renderEntriesAreMadeOnlyWhenAskedAndOnlyOfClassesThatThereAre) {
  EXPECT_TRUE(kvdbGetRenderEntriesDictionaryId(database, false).isNull());
  // Without a database there is nowhere to create the dictionary, and even a request to create it
  // is answered with a null id.
  EXPECT_TRUE(kvdbGetRenderEntriesDictionaryId(nullptr, true).isNull());
  const KvDbObjectId made = kvdbGetRenderEntriesDictionary(database, KvDb::kForRead, true)->objectId();
  EXPECT_EQ(kvdbGetRenderEntriesDictionaryId(database, true), made);
  // Asking for an object whose class is not available is an error when it should be created, and
  // just a null id when it should only be looked up.
  EXPECT_EQ(errorCodeOf([&] { kvdbGetRenderGlobalObjectId(database, true); }), eTextError);
  EXPECT_TRUE(kvdbGetRenderGlobalObjectId(database, false).isNull());
}

namespace {
// Stands in for the camera module and counts the calls. The counter is static because the test has
// no pointer to the registered module.
struct Cameras : KvDbCameraModule {
  static inline int updates = 0;
  void initModule() override {}
  void uninitModule() override {}
  void updateCamera(KvDbViewTableRecord*) override { ++updates; }
};
} // namespace
KV_REGISTER_STATIC_MODULE("ACCAMERA", Cameras);

TEST_F(Views, theCameraHearsOfItsViewAndGoesWithIt) {
  // The counter outlives a test, so it starts again from 0 here.
  Cameras::updates = 0;
  const KvDbObjectId view = addView(), other = addView(L"Other"), camera = addAnything();
  // The view has no camera yet, so this change adds nothing to the two updates from its creation
  // and that of the other view.
  openAs<View>(view)->setHeight(2);
  EXPECT_EQ(Cameras::updates, 2) << "of new views, and of changed ones only when they have a camera";
  openAs<View>(view)->setCamera(camera);
  EXPECT_EQ(Cameras::updates, 3);
  // After the swap the id stands for the other record, but the camera has to stay with the id.
  openAs<View>(view)->swapIdWith(other);
  EXPECT_EQ(openAs<View>(view)->camera(), camera);
  database->startUndoRecord();
  // The view takes its camera along, in the same step, so one undo restores both.
  EXPECT_EQ(openAs<View>(view)->erase(), eOk);
  EXPECT_TRUE(camera.isErased());
  database->undo();
  EXPECT_FALSE(camera.isErased() || view.isErased());
}
