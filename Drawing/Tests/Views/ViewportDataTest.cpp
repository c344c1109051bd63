/*
 * Runs the same checks of camera, clipping, coordinate system, lighting and extents over named
 * views, tiles and viewport windows. A test usually takes a kind from kKinds, lets add() put an
 * object of it into the drawing, and changes and reads it through Data, the common interface to
 * the three. Two tests copy from each kind to each kind. Where the kinds differ on purpose, the
 * expected value depends on the kind: named views hold no aids and don't zoom to extents, and a
 * place on the screen passes just between tiles.
 */
#include "Audits.h"
#include "DbDatabaseReactor.h"
#include "DbSun.h"
#include "ResBuf.h"
#include "TestCameras.h"
#include <numbers>

namespace {

class AllCameras : public Cameras {
protected:
  enum Kind { kNamedView, kTile, kViewport };
  static constexpr Kind kKinds[] = {kNamedView, kTile, kViewport};

  // Names come from a counter that only grows, so repeated calls within a test don't clash.
  // Windows are left at the size addWindow gives them, which has to be the same 8 by 4: tests
  // below expect that width, height and ratio from the three kinds alike.
  KvDbObjectPtr add(Kind kind) { // 8 by 4
    if (kind == kViewport) return addWindow();
    const KvString name = KvString().format(L"View %d", ++m_count);
    const auto record = openAs<KvDbAbstractViewTableRecord>(kind == kTile ? addTile(name) : addView(name));
    record->setWidth(8);
    record->setHeight(4);
    return record;
  }
  int m_count = 0;
};

TEST_F(AllCameras, eyeCoordinatesBeginInTheMiddleOfTheView) {
  const KvDbViewportTableRecordPtr view = tile();
  const Data data(view);
  view->setTarget({10, 20, 30});
  // The centre is measured along the axes of the view. With the twist of 90 degrees below, the
  // view's x axis is -Y and its y axis is X, so (2, 3) moves the target by 2 * -Y + 3 * X, from
  // (10, 20, 30) to (13, 18, 30).
  view->setCenterPoint({2, 3});
  view->setViewDirection({0, 0, 0}); // treated as the Z axis
  view->setViewTwist(std::numbers::pi / 2);
  EXPECT_TRUE(near(data->upVector(view), kX));
  EXPECT_TRUE(near(data->target(view), KvGePoint3d(13, 18, 30)));
  // Relative to the middle (13, 18, 30) the point is (-3, 2, 5), and along the axes -Y, X and Z
  // that gives (-2, -3, 5).
  EXPECT_TRUE(near(data->worldToEye(view) * KvGePoint3d(10, 20, 35), KvGePoint3d(-2, -3, 5)));
  // The length 7 must not scale the depth. From the front the axes are X, Z and -Y and the middle
  // is (12, 20, 33), so one step along each axis ends at (13, 19, 34).
  view->setViewDirection({0, -7, 0});
  view->setViewTwist(0);
  EXPECT_TRUE(near(data->eyeToWorld(view) * KvGePoint3d(1, 1, 1), KvGePoint3d(13, 19, 34)));
}

TEST_F(AllCameras, aViewCopiedToAnyOtherShowsTheSame) {
  const KvDbObjectId style = openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true))->getAt(L"Hidden");
  const KvDbObjectId background = addAnything();
  // The two are perpendicular, 3 - 1 - 2 = 0, so the copy can be expected to return this very up
  // vector.
  const KvGeVector3d direction(1, -1, 2), up = KvGeVector3d(3, 1, -1).normal();
  for (const Kind from : kKinds)
    for (const Kind to : kKinds) {
      // Kinds are printed as numbers: "0 to 2" is from a named view to a viewport window.
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const KvDbObjectPtr source = add(from), copy = add(to);
      const Data in(source), out(copy);
      // A width of 0 means that the ratio is kept: 8 by 4 is 2 to 1, so the height of 30 comes
      // with a width of 60.
      in->setView(source, {7, 8, 9}, direction, up, 0, 30, true, {1, 2});
      in->setLensLength(source, 35);
      in->setFrontClipOn(source, true);
      in->setFrontClipAtEyeOn(source, false);
      in->setFrontClipDistance(source, 11);
      in->setBackClipDistance(source, -12);
      in->setRenderMode(source, KvDb::kHiddenLine);
      in->setVisualStyle(source, style);
      in->setBackground(source, background);
      in->setDefaultLightingOn(source, false);
      in->setDefaultLightingType(source, KvGiViewportTraits::kOneDistantLight);
      in->setViewport(source, {0.25, 0}, {1, 0.5});
      // The source has its back clipping off. Turning it on in the copy first shows that the "off"
      // is handed over too, and not merely left as it was.
      out->setBackClipOn(copy, true);
      out->setView(copy, source);
      EXPECT_TRUE(near(out->target(copy), KvGePoint3d(7, 8, 9)));
      EXPECT_TRUE(near(out->upVector(copy), up));
      EXPECT_EQ(std::tuple(out->direction(copy), out->viewOffset(copy), out->fieldWidth(copy), out->fieldHeight(copy)),
                std::tuple(direction, KvGeVector2d(1, 2), 60., 30.));
      EXPECT_EQ(std::tuple(out->lensLength(copy), out->frontClipDistance(copy), out->backClipDistance(copy)),
                std::tuple(35., 11., -12.));
      EXPECT_TRUE(out->isPerspective(copy) && out->isFrontClipOn(copy));
      EXPECT_FALSE(out->isFrontClipAtEyeOn(copy) || out->isBackClipOn(copy) || out->isDefaultLightingOn(copy));
      EXPECT_TRUE(out->renderMode(copy) == KvDb::kHiddenLine && style == KvDbObjectId(out->visualStyle(copy)) &&
                  background == KvDbObjectId(out->background(copy)) &&
                  out->defaultLightingType(copy) == KvGiViewportTraits::kOneDistantLight);
      // The other kinds answer 0 for the corner, and a tile copied from one of them keeps its own
      // place on the screen.
      EXPECT_EQ(out->lowerLeftCorner(copy).x, from == kTile && to == kTile ? 0.25 : 0);
    }
}

TEST_F(AllCameras, whatIsRefusedChangesNothing) {
  for (const Kind kind : kKinds) {
    const KvDbObjectPtr view = add(kind);
    const Data data(view);
    const KvGePoint3d target = data->target(view);
    // NaN fails every comparison, so a check written as "height <= 0" would let it through.
    for (const double height : {-1., HUGE_VAL, std::nan("")})
      EXPECT_THROW(data->setView(view, {1, 1, 1}, kX, kZ, 1, height, true), KvError);
    EXPECT_THROW(data->setView(view, openAs(addAnything())), KvError_NotThatKindOfClass);
    EXPECT_THROW(data->target(openAs(addAnything())), KvError_NotThatKindOfClass);
    // The first block holds no point and the second has no finite width. Neither can be shown,
    // which is answered with false and not with an exception.
    const KvGeBoundBlock3d empty, endless({0, 0, 0}, {HUGE_VAL, 1, 1});
    EXPECT_FALSE(data->zoomExtents(view, &empty) || data->zoomExtents(view, &endless));
    // The refused calls came with another target, direction and width, so a setter that stores
    // part of its arguments before it checks the rest would be noticed here.
    EXPECT_EQ(std::tuple(data->target(view), data->direction(view), data->fieldWidth(view)),
              std::tuple(target, kZ, 8.));
    EXPECT_FALSE(data->isPerspective(view));
  }
}

TEST_F(AllCameras, aViewOpenForReadIsChangedOnceAndUndone) {
  struct Changes : KvStaticRxObject<KvDbDatabaseReactor> {
    void objectModified(const KvDbDatabase*, const KvDbObject*) override { ++count; }
    int count = 0;
  } changes;
  for (const Kind kind : kKinds) {
    const KvDbObjectId id = add(kind)->objectId();
    // Starts after the object was added, so that the undo below takes back the change of the view
    // and not the view itself.
    database->startUndoRecord();
    {
      // Opened for read on purpose: setView has to get write access by itself and give it back.
      // The block closes the pointer before the undo.
      const KvDbObjectPtr view = id.safeOpenObject();
      // The reactor listens during setView alone, so neither the adding of the object nor the undo
      // is counted.
      database->addReactor(&changes);
      Data(view)->setView(view, tile(KvDb::kForRead));
      database->removeReactor(&changes);
      EXPECT_FALSE(view->isWriteEnabled());
      // The counter is shared by the three rounds and is therefore set back to 0 as it is read.
      EXPECT_EQ(std::exchange(changes.count, 0), 1);
      // 9 is the height of the tile in a new drawing; after the undo it is the 4 from add() again.
      EXPECT_EQ(Data(view)->fieldHeight(view), 9);
    }
    database->undo();
    const KvDbObjectPtr view = id.safeOpenObject();
    EXPECT_EQ(Data(view)->fieldHeight(view), 4);
  }
}

TEST_F(AllCameras, handOnTheirCoordinateSystemAsWellAsTheyCan) {
  database->startUndoRecord(); // so that erased objects can be restored
  const KvDbObjectId named = addUcs();
  for (const Kind from : kKinds)
    for (const Kind to : kKinds) {
      const KvDbObjectPtr source = add(from), copy = add(to);
      const Data in(source), out(copy);
      // Raises the elevation of the source by one before each copy, so a copy that does nothing
      // can't pass with the value of the previous call. The x axis is returned because it differs
      // between the systems tried below: Z, -X and Y.
      const auto copiedAxis = [&] {
        in->setElevation(source, in->elevation(source) + 1);
        out->setUcs(copy, source.get());
        EXPECT_EQ(out->elevation(copy), in->elevation(source));
        KvGePoint3d origin;
        KvGeVector3d x, y;
        out->getUcs(copy, origin, x, y);
        return x;
      };
      in->setUcs(source, {1, 2, 3}, kZ, kY);
      EXPECT_EQ(copiedAxis(), kZ);
      EXPECT_TRUE(in->setUcs(source, KvDb::kBackView));
      EXPECT_EQ(copiedAxis(), -kX);
      EXPECT_EQ(out->orthoUcs(copy), KvDb::kBackView);
      EXPECT_TRUE(in->setUcs(source, named));
      EXPECT_EQ(copiedAxis(), kY);
      EXPECT_EQ(KvDbObjectId(out->ucsName(copy)), named);
      // When the record is gone, the source still knows its axes and hands them on, but the copy
      // must not get the id of an erased record.
      EXPECT_EQ(openAs(named)->erase(), eOk);
      EXPECT_EQ(copiedAxis(), kY);
      EXPECT_EQ(out->ucsName(copy), nullptr);
      // The next pair uses the same record, so it is brought back; the last argument of
      // safeOpenObject lets an erased object be opened.
      EXPECT_EQ(named.safeOpenObject(KvDb::kForWrite, true)->erase(false), eOk);
    }
}

TEST_F(AllCameras, withoutACoordinateSystemOfTheirOwnTheyAnswerThatOfTheDrawing) {
  const KvDbObjectId named = addUcs();
  // This is the active tile, so its system and elevation become those of the drawing, which are
  // expected further down.
  tile()->setUcs(named);
  tile()->setElevation(5);
  for (const Kind kind : kKinds) {
    const KvDbObjectPtr view = add(kind), copy = add(kNamedView);
    Data(view)->setUcs(view, KvDb::kLeftView);
    // The left view set above stays in the record but is no longer in force. A tile or window then
    // answers the system of the drawing, whereas a named view answers that it has none.
    Data(view)->setUcsPerViewport(view, false);
    Data(copy)->setUcs(copy, view.get());
    EXPECT_EQ(Data(copy)->hasUcs(copy), kind != kNamedView);
    if (kind == kNamedView) continue;
    EXPECT_EQ(KvDbObjectId(Data(copy)->ucsName(copy)), named);
    EXPECT_EQ(Data(copy)->elevation(copy), 5);
  }
}

TEST_F(AllCameras, takeFromAnotherDrawingNoIdOfIt) {
  // Looks the style up by name, since the same style has a different id in each drawing.
  const auto styleOf = [](const KvDbDatabase* drawing) {
    return openAs<KvDbDictionary>(drawing->getVisualStyleDictionaryId(true))->getAt(L"Hidden");
  };
  const KvDbDatabasePtr other = services.createDatabase();
  const KvDbViewportTableRecordPtr copy = other->activeViewportId().safeOpenObject(), source = tile();
  source->setVisualStyle(styleOf(database));
  source->setBackground(addAnything());
  source->setUcs(addUcs());
  Data(copy)->setView(copy, source);
  Data(copy)->setUcs(copy, source.get());
  // The style becomes the one of the same name in the other drawing. The background and the UCS
  // record come out null instead of as ids that belong to the source's drawing, yet the axes of
  // the system still arrive.
  EXPECT_EQ(copy->visualStyle(), styleOf(other));
  EXPECT_TRUE(copy->background().isNull() && copy->ucsName().isNull());
  EXPECT_EQ(other->getUCSXDIR(), kY);

  EXPECT_EQ(openAs(styleOf(database))->erase(), eOk);
  const KvDbViewportPtr window = addWindow();
  Data(window)->setView(window, source); // all of it, but for the erased style
  EXPECT_TRUE(window->visualStyle().isNull() && window->background() == source->background());
}

// Changes one property at a time, so that mixed-up properties are noticed.
TEST_F(AllCameras, handOnTheirAids) {
  // Gives a value sure to differ from the one passed in. The cast brings a short back from the int
  // that the addition makes of it, and points move by 1 and 2, so swapped coordinates would show.
  const auto other = []<class T>(T value) {
    if constexpr (std::is_same_v<T, bool>)
      return !value;
    else if constexpr (std::is_arithmetic_v<T>)
      return T(value + 1);
    else
      return value + KvGeVector2d(1, 2);
  };
  // ViewportAids.def is read twice in this test: here each entry becomes a getter call, below a
  // block that tries its setter. Contrast is added by hand in both places.
  const auto aids = [](const KvDbObject* view) {
    const Data data(view);
    return std::tuple{
#define KV_VIEWPORT_AID(Type, getter, ...) data->getter(view),
#include "ViewportAids.def"
        data->contrast(view)};
  };
  // Counts the positions at which two tuples differ. Both packs are expanded side by side, so the
  // tuples must have the same length.
  const auto differences = [](const auto& a, const auto& b) {
    return std::apply([&](auto... x) { return std::apply([&](auto... y) { return (int(x != y) + ...); }, b); }, a);
  };
  for (const Kind kind : kKinds) {
    const KvDbObjectPtr view = add(kind), copy = add(kTile);
    const Data data(view);
// A setter that writes to a neighbouring property as well gives 2 instead of 1, and one that
// writes only to the wrong one is caught because the value is taken from its own getter. Named
// views ignore these setters, hence 0.
#define KV_VIEWPORT_AID(Type, getter, setter, ...)                                                                     \
  {                                                                                                                    \
    const auto before = aids(view);                                                                                    \
    data->setter(view, other(data->getter(view)));                                                                     \
    EXPECT_EQ(differences(before, aids(view)), kind == kNamedView ? 0 : 1) << #setter;                                 \
  }
#include "ViewportAids.def"
    data->setContrast(view, 7);
    Data(copy)->setProps(copy, view);
    EXPECT_EQ(differences(aids(copy), aids(view)), 0);
  }
}

TEST_F(AllCameras, keepSunAndNavigationCube) {
  for (const Kind kind : kKinds) {
    const KvDbObjectPtr view = add(kind);
    const Data data(view);
    const KvDbObjectId sun = data->setSun(view, KvDbSun::createObject());
    EXPECT_TRUE(!sun.isNull() && KvDbObjectId(data->sunId(view)) == sun);
    EXPECT_EQ(data->setSun(view, KvDbPlaceHolder::createObject()), nullptr);
    // The refused 4 leaves no trace: 3 is the answer as long as nothing valid is stored.
    EXPECT_EQ(data->setNavvcubedisplay(view, 4), eOutOfRange);
    EXPECT_EQ(data->navvcubedisplay(view), 3);
    EXPECT_EQ(data->setNavvcubedisplay(view, 1), eOk);
    EXPECT_EQ(data->navvcubedisplay(view), 1);
    // Extended data under the name that the cube uses, but with a text where a number belongs. The
    // getter falls back to 3, and the next setter replaces the data.
    const KvResBufPtr foreign = KvResBuf::newRb(1001, L"ACAD_NAV_VCDISPLAY");
    foreign->setNext(KvResBuf::newRb(1000, L"text"));
    view->setXData(foreign);
    EXPECT_EQ(data->navvcubedisplay(view), 3);
    EXPECT_EQ(data->setNavvcubedisplay(view, 0), eOk);
    EXPECT_EQ(data->navvcubedisplay(view), 0);
  }
}

// --- extents of the visible entities

TEST_F(AllCameras, zoomToAllThatIsNotHidden) {
  addHouse();
  const KvDbObjectId frozen = addLayer(L"Frozen"), off = addLayer(L"Off");
  // These lines reach 900 units out, so counting either of the hidden ones would make the view far
  // too large for the house.
  addLine({-900, 0, 0}, {0, 900, 0}, frozen);
  addLine({900, 0, 0}, {0, -900, 0}, off);
  openAs<KvDbLayerTableRecord>(frozen)->setIsFrozen(true);
  openAs<KvDbLayerTableRecord>(off)->setIsOff(true);
  const std::pair<KvGeVector3d, KvGeVector3d> cameras[] = {{kZ, kY}, {kZ, {3, 1, 0}}, {{1, -2, 3}, kZ}, {-kY, kZ}};
  for (const Kind kind : kKinds)
    for (const auto& [direction, up] : cameras) {
      const KvDbObjectPtr view = add(kind);
      const Data data(view);
      // Eye coordinates begin in the middle of the view, which lies off the stored target by the
      // view offset. With the offset (1, 1) the stored target is therefore the eye point (-1, -1,
      // 0). Zooming may change the offset but not this point.
      const auto storedTarget = [&] {
        return data->eyeToWorld(view) * (KvGePoint3d() - KvGeVector3d(data->viewOffset(view), 0));
      };
      data->setView(view, {5, 6, 7}, direction, up, 8, 4, false, {1, 1});
      const KvGePoint3d before = storedTarget();
      EXPECT_EQ(data->zoomExtents(view), kind != kNamedView);
      if (kind == kNamedView) continue;
      expectHouseFills(view);
      EXPECT_NEAR(data->fieldWidth(view) / data->fieldHeight(view), 2, 1e-9);
      EXPECT_TRUE(near(storedTarget(), before));
    }
}

TEST_F(AllCameras, aTileWithNothingToSeeShowsTheLimitsAndAPointOnlyMovesIt) {
  const KvDbViewportTableRecordPtr view = add(kTile);
  view->zoomExtents();
  // The limits reach from the origin to (12, 9). At 2 to 1 the tile is wider than they are, so
  // their height decides, with a margin of 2 percent: 9 * 1.02.
  EXPECT_TRUE(near(Data(view)->target(view), KvGePoint3d(6, 4.5, 0)));
  EXPECT_DOUBLE_EQ(view->height(), 9 * 1.02);
  KvGeBoundBlock3d limits;
  EXPECT_TRUE(Data(view)->viewExtents(view, limits) && limits.isBox());
  // Seen through a turned view, the limits no longer lie along its axes, and the block that comes
  // back is a slanted one.
  view->setViewTwist(0.5);
  EXPECT_TRUE(Data(view)->plotExtents(view, limits) && !limits.isBox());
  // Takes away the limits too, so there is nothing left to zoom to.
  database->setLIMMAX(database->getLIMMIN());
  EXPECT_FALSE(Data(view)->zoomExtents(view));
  // Seen from above, this vertical line is a point. It has no size to fit, so the tile moves to it
  // and keeps its height.
  addLine({3, 4, 0}, {3, 4, 10});
  view->zoomExtents();
  EXPECT_TRUE(near(Data(view)->target(view), KvGePoint3d(3, 4, 0)));
  EXPECT_DOUBLE_EQ(view->height(), 9 * 1.02);
}

TEST_F(AllCameras, aTileThatHasLostItsCenterIsRepairedToShowEverything) {
  addHouse();
  // The number is finite, so the setter takes it, but the audit counts it as one error and zooms
  // to the extents.
  tile()->setCenterPoint({1e200, 0});
  expectAuditRepairs(database->activeViewportId(), 1);
  expectHouseFills(tile());
}

TEST_F(AllCameras, aTileThatFollowsShowsEverythingInThePlanOfTheNewSystem) {
  addHouse();
  const KvDbObjectId follower = addTile();
  openAs<Tile>(follower)->setUcsFollowMode(true);
  const KvGeVector3d x = KvGeVector3d(3, 1, -1).normal(), y = KvGeVector3d(1, -1, 2).normal();
  // The follower is not touched here: setting the system of the active tile is what turns it.
  tile()->setUcs({1, 2, 3}, x, y);
  const KvDbObjectPtr view = follower.safeOpenObject();
  expectHouseFills(view);
  EXPECT_TRUE(near(Data(view)->upVector(view), y));
}

} // namespace
