/*
 * Checks that a viewport record's sun is made, replaced, repaired and stored along with its tile.
 * The first test uses a drawing without the entities module and expects a null sun id and an audit
 * without errors. The others share a fixture whose constructor asks for that module; they change
 * tiles through short-lived pointers and look at the ids and owners that result.
 */
#include "Audits.h"
#include "CoreOnlyDrawing.h"
#include "DbEntitiesModule.h"
#include "DbSun.h"
#include "SaveAndLoad.h"
#include "TestViews.h"

namespace {
struct Sun : Views {
  Sun() { kvdbEntitiesModule(); }
};
} // namespace

TEST_F(KvTestHost, aTileIsClosedWithoutASunWhereNobodyHasTheClass) {
  const KvDbDatabasePtr drawing = newCoreOnlyDrawing();
  // The temporary pointer lets go of the tile at the end of this statement, so the drawing can
  // have taken over the elevation by the next line.
  KvDbViewportTableRecordPtr(drawing->activeViewportId().safeOpenObject(KvDb::kForWrite))->setElevation(2);
  EXPECT_EQ(drawing->getELEVATION(), 2);
  const KvDbViewportTableRecordPtr tile = drawing->activeViewportId().safeOpenObject();
  EXPECT_TRUE(tile->sunId().isNull());
  KvDbAuditInfo info;
  tile->audit(&info);
  EXPECT_TRUE(info.numErrors() == 0 && info.reports().size() == 1) << "a line that says what was not checked";
}

TEST_F(Sun, theActiveTileGetsOneAndANewOneReplacesIt) {
  const KvDbObjectId tile = database->activeViewportId();
  openAs<Tile>(tile)->setHeight(2);
  const KvDbObjectId first = openAs<Tile>(tile)->sunId();
  EXPECT_EQ(first.objectClass(), KvDbSun::desc());
  // setSun makes the given object a new child of the tile, so one that already has an id is
  // refused.
  EXPECT_EQ(errorCodeOf([&] { openAs<Tile>(tile)->setSun(openAs<KvDbSun>(first)); }), eAlreadyInDb);
  EXPECT_TRUE(KvDbViewportTableRecordPtr(openAs(tile)->clone())->sunId().isNull()) << "it would have two owners";

  // The record starts after the first sun was made, so one undo takes back just the replacement.
  database->startUndoRecord();
  const KvDbObjectId second = openAs<Tile>(tile)->setSun(KvDbSun::createObject());
  EXPECT_TRUE(first.isErased() && second->ownerId() == tile);
  database->undo();
  EXPECT_TRUE(!first.isErased() && second.isErased() && openAs<Tile>(tile)->sunId() == first);
}

TEST_F(Sun, anAuditReplacesWhatIsNoSunButErasesOnlyItsOwn) {
  for (const bool isOwn : {true, false}) {
    const KvDbObjectId tile = addTile(L"Other"), wrong = addAnything(isOwn ? tile : KvDbObjectId());
    // Plants the id directly in the record, because setSun takes an object and would make it the
    // tile's own.
    recordOf(openAs(tile))->m_sunId = wrong;
    expectAuditRepairs(tile, 1);
    EXPECT_EQ(openAs<Tile>(tile)->sunId().objectClass(), KvDbSun::desc());
    EXPECT_EQ(wrong.isErased(), isOwn);
  }
}

TEST_F(Sun, comesBackFromEveryFiler) {
  const KvDbSunPtr sun = KvDbSun::createObject();
  openAs<View>(addView())->setSun(sun);
  KvCmColor color;
  color.setRGB(255, 240, 200);
  KvDbDate moment;
  moment.setJulianDate(2460000, 34567891);
  const KvDbSun::Shadows shadows{false, 1, 1024, 7};
  sun->setOn(true);
  sun->setSunColor(color);
  // 0.75 is exact in binary, so the == below is fair even after text.
  sun->setIntensity(0.75);
  sun->setDateTime(moment);
  sun->setDayLightSavingsOn(true);
  sun->setShadows(shadows);
  for (const Way& way : kAllWays) {
    const KvDbSunPtr read = roundTrip(sun, way);
    EXPECT_TRUE(read->isOn() && read->sunColor() == color && read->intensity() == 0.75 && read->dateTime() == moment &&
                read->isDayLightSavingsOn() && read->shadows() == shadows)
        << way;
  }
}
