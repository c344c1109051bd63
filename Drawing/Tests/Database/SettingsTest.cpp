/*
 * Checks the settings of a drawing and what a change to them sets off: rounding and conversion,
 * the origins of orthographic views, writes that stay out of undo and notices, a dictionary made
 * on demand, and the moment at which changed objects are reported. The tests work on the
 * `database` of their fixture. Where notices matter, a local reactor is added before the changes,
 * collects what it hears, and is removed before the result is examined. Out of range values are
 * expected to give a neutral answer for units, but an error for views.
 */
#include "DbDatabaseAccess.h"
#include "DbDatabaseReactor.h"
#include "DbDictionary.h"
#include "DbPlaceHolder.h"
#include "DbUnits.h"
#include "TestDrawing.h"

namespace {

using Settings = TestDrawing;

TEST_F(Settings, roundLineweightsAndConvertUnits) {
  // Weights below the range become 0 and those above it 211. In between the nearer neighbour wins,
  // so 6 becomes 5, and 7, which is as far from 5 as from 9, goes up to 9.
  for (const auto& [weight, nearest] :
       {std::pair(-5, 0), {1, 0}, {3, 5}, {6, 5}, {7, 9}, {53, 53}, {210, 211}, {500, 211}})
    EXPECT_EQ(KvDbDatabase::getNearestLineWeight(weight), nearest) << weight;
  // The lower 16 bits are 5, a valid weight, so a check that cut the value down to 16 bits first
  // would wrongly accept it.
  EXPECT_FALSE(KvDbDatabase::isValidLineWeight(0x10005));
  EXPECT_DOUBLE_EQ(kvdbGetUnitsConversion(KvDb::kUnitsInches, KvDb::kUnitsMillimeters), 25.4);
  EXPECT_DOUBLE_EQ(kvdbGetUnitsConversion(KvDb::UnitsValue(24), KvDb::UnitsValue(21)), 5280);
  // Units that are unknown convert with the factor 1, which leaves lengths as they are.
  for (const int none : {-1, 0, 25}) {
    EXPECT_EQ(kvdbGetUnitsConversion(KvDb::kUnitsMiles, KvDb::UnitsValue(none)), 1);
    EXPECT_STREQ(kvdbGetUnitsName(KvDb::UnitsValue(none)), L"kNone");
  }
}

TEST_F(Settings, includeAnOriginForEachOrthographicView) {
  const struct {
    KvDb::OrthographicView view;
    KvGePoint3d (KvDbDatabase::*model)() const;
    KvGePoint3d (KvDbDatabase::*paper)() const;
  } views[] = {{KvDb::kTopView, &KvDbDatabase::getUCSORGTOP, &KvDbDatabase::getPUCSORGTOP},
               {KvDb::kBottomView, &KvDbDatabase::getUCSORGBOTTOM, &KvDbDatabase::getPUCSORGBOTTOM},
               {KvDb::kFrontView, &KvDbDatabase::getUCSORGFRONT, &KvDbDatabase::getPUCSORGFRONT},
               {KvDb::kBackView, &KvDbDatabase::getUCSORGBACK, &KvDbDatabase::getPUCSORGBACK},
               {KvDb::kLeftView, &KvDbDatabase::getUCSORGLEFT, &KvDbDatabase::getPUCSORGLEFT},
               {KvDb::kRightView, &KvDbDatabase::getUCSORGRIGHT, &KvDbDatabase::getPUCSORGRIGHT}};
  // All origins are written before one is read, so a setter that hits the place of another view is
  // noticed. The number of the view goes into x for model space and into y for paper space, which
  // also reveals a mix-up of the two.
  for (const auto& [view, model, paper] : views) {
    database->setUCSBASEORG(view, {double(view), 0, 0});
    database->setPUCSBASEORG(view, {0, double(view), 0});
  }
  for (const auto& [view, model, paper] : views) {
    const double number = view;
    EXPECT_TRUE((database->*model)().x == number && database->getUCSBASEORG(view).x == number) << view;
    EXPECT_TRUE((database->*paper)().y == number && database->getPUCSBASEORG(view).y == number) << view;
  }
  for (const int none : {0, 7}) {
    const auto view = KvDb::OrthographicView(none);
    EXPECT_EQ(errorCodeOf([&] { database->getUCSBASEORG(view); }), eInvalidInput);
    EXPECT_EQ(errorCodeOf([&] { database->setPUCSBASEORG(view, {}); }), eInvalidInput);
  }
}

TEST_F(Settings, areChangedInSilenceByModulesThatMaintainThem) {
  struct Listener : KvDbDatabaseReactor {
    void headerSysVarChanged(const KvDbDatabase*, const KvString& name) override { heard += name; }
    KvString heard;
  };
  KvStaticRxObject<Listener> listener;
  database->addReactor(&listener);
  // With a record open, an ordinary change could be undone; that hasUndo() is false afterwards
  // shows that these functions record nothing.
  database->startUndoRecord();
  kvDbSetUCSORG(*database, {1, 2, 3});
  kvDbSetUCSXDIR(*database, KvGeVector3d::kYAxis);
  kvDbSetPSTYLEMODE(*database, false);
  KvDbDate date;
  date.setDate(2, 3, 2001);
  kvDbSetTDINDWG(*database, date);
  EXPECT_FALSE(database->hasUndo());
  database->removeReactor(&listener);
  EXPECT_EQ(listener.heard, L"");
  EXPECT_EQ(database->getUCSORG(), KvGePoint3d(1, 2, 3));
  EXPECT_EQ(database->getUCSXDIR(), KvGeVector3d::kYAxis);
  EXPECT_FALSE(database->getPSTYLEMODE());
  EXPECT_EQ(database->getTDINDWG(), date);
}

TEST_F(Settings, makeTheDataLinksOnlyForAWriter) {
  EXPECT_TRUE(database->dataLinkDictionary(KvDb::kForRead).isNull());
  // Asking for write access creates the dictionary once; the second request finds the same id, and
  // reading succeeds from then on.
  const KvDbObjectId made = database->dataLinkDictionary(KvDb::kForWrite)->objectId();
  EXPECT_EQ(database->dataLinkDictionary(KvDb::kForWrite)->objectId(), made);
  EXPECT_TRUE(database->dataLinkDictionary(KvDb::kForRead)->isTreatElementsAsHard());
}

TEST_F(Settings, tellEarlierChangesBeforeAssociationsAreSilenced) {
  using Disabler = KvDbAssocDependencyNotificationDisabler;
  struct Listener : KvDbDatabaseReactor {
    void objectModified(const KvDbDatabase* drawing, const KvDbObject* object) override {
      // Notes whether associations were silenced at the moment of the notice, not at the moment of
      // the change. Notices about the drawing itself are left out.
      if (object != drawing) heard.push_back(Disabler::isDisabled(drawing));
    }
    std::vector<bool> heard;
  };
  KvStaticRxObject<Listener> listener;
  KvDbHandle handle;
  kvDbMakeDBR(database, KvDbPlaceHolder::createObject(), handle);
  database->addReactor(&listener);
  database->startTransaction();
  // The pointer is a temporary, so the object is closed again at the end of the statement, while
  // the transaction stays open.
  openAs(database->getKvDbObjectId(handle))->assertWriteEnabled();
  {
    // The change made before has to be told before the silence begins. It is heard as false, and
    // the one made inside this scope as true, which gives the expected pair.
    const Disabler silence(database);
    openAs(database->getKvDbObjectId(handle))->assertWriteEnabled();
  }
  database->endTransaction();
  database->removeReactor(&listener);
  EXPECT_EQ(listener.heard, (std::vector{false, true}));
  EXPECT_FALSE(Disabler::isDisabled(database));
}

} // namespace
