/*
 * Checks how lists of values act on viewports, layouts and a UCS, where a setting can stand in two
 * places of the list or involve other objects. Tests read a list, change or insert items, and give
 * it to the same object or another one. Then they ask the object, its reactors or an audit of the
 * drawing for the outcome.
 */
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbLayout.h"
#include "DbObjectReactor.h"
#include "DbViewport.h"
#include "ValueLists.h"

namespace {

class ValueListViews : public ValueLists {
protected:
  static Items::iterator mviewOf(Items& items) { // the view in the extended data
    // Returns an iterator to the name itself, from which callers count on to the values. Without
    // such an item it is the end, which must not be dereferenced.
    return std::ranges::find_if(
        items, [](const auto& item) { return item->restype() == 1000 && item->getString() == L"MVIEW"; });
  }
  // From the marker of the first class on, as for a new object.
  static Items withoutHead(const Items& items) {
    // What stands before the first 100 item belongs to the object that was read; leaving it out
    // lets the list go to another one. Without a marker the result is empty.
    return Items(std::ranges::find(items, 100, [](const auto& item) { return item->restype(); }), items.end());
  }
};

struct Notices : KvStaticRxObject<KvDbObjectReactor> {
  void modified(const KvDbObject*) override { ++number; }
  int number = 0;
};

} // namespace

TEST_F(ValueListViews, ChangeTheViewOfAViewport) {
  const KvDbViewportPtr viewport = openAs<KvDbViewport>(firstOf(L"AcDbViewport"));
  Items items = ValueList::of(viewport);
  itemOf(items, L"AcDbViewport", 45)->setDouble(12);
  itemOf(items, L"AcDbViewport", 51)->setDouble(0.75);
  EXPECT_EQ(ValueList::give(viewport, items), eOk);
  EXPECT_EQ(viewport->viewHeight(), 12);
  EXPECT_EQ(viewport->twistAngle(), 0.75);

  constexpr size_t kHeight = 6; // after the name "MVIEW"
  // Read again, so that both places where the height stands hold 12 and just the extended data
  // changes, to 30. In the step before it was the other way round: the value that was changed
  // wins.
  items = ValueList::of(viewport);
  const auto name = mviewOf(items);
  name[kHeight]->setDouble(30);
  EXPECT_EQ(ValueList::give(viewport, items), eOk);
  EXPECT_EQ(viewport->viewHeight(), 30);
}

TEST_F(ValueListViews, ChangeAViewportAtOnceAndKeepItsOtherExtendedData) {
  const KvDbObjectId id = firstOf(L"AcDbViewport");
  openAs<KvDbViewport>(id)->setSnapIsoPair(2);
  openAs<KvDbViewport>(id)->setXData(everything::list(
      {KvResBuf::newRb(1001, L"ACAD"), KvResBuf::newRb(1000, L"Own"), KvResBuf::newRb(1070, KvInt16(7))}));
  Notices notices;
  openAs(id)->addReactor(&notices);
  for (const bool changesView : {false, true}) {
    const Items items = ValueList::of(openAs(id));
    if (changesView) itemOf(items, L"AcDbViewport", 45)->setDouble(12);
    notices.number = 0;
    EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
    // The temporary pointer closed the viewport at the end of the statement above, so the notice
    // has arrived: one for class values and extended data together.
    EXPECT_EQ(notices.number, 1);
    const KvDbViewportPtr viewport = openAs<KvDbViewport>(id);
    EXPECT_EQ(viewport->viewHeight() == 12, changesView);
    EXPECT_EQ(viewport->snapIsoPair(), 2);
    EXPECT_EQ(viewport->xData(L"ACAD")->last()->getInt16(), 7);
  }
  openAs(id)->removeReactor(&notices);
}

TEST_F(ValueListViews, CopyAViewportThatIsNotInADrawingYet) {
  const KvDbViewportPtr original = openAs<KvDbViewport>(firstOf(L"AcDbViewport")), copy = KvDbViewport::createObject();
  original->setTwistAngle(0.5);
  EXPECT_EQ(ValueList::give(copy, withoutHead(ValueList::of(original)), drawing), eOk);
  EXPECT_EQ(copy->viewHeight(), original->viewHeight());
  EXPECT_EQ(copy->twistAngle(), 0.5);
  openAs<KvDbBlockTableRecord>(original->ownerId())->appendKvDbEntity(copy);
  // Without a sun in the original, the next check would prove little. The copy must not share it.
  EXPECT_FALSE(original->sunId().isNull());
  EXPECT_NE(copy->sunId(), original->sunId());
}

TEST_F(ValueListViews, CheckTheValuesOfAViewportLikeTheSetters) {
  const KvDbObjectId id = firstOf(L"AcDbViewport");
  const DrawingImage before(drawing);
  for (const int size : {40, 41, 45}) {
    // A fresh list each time, so that a single zero causes the refusal.
    const Items items = ValueList::of(openAs(id));
    itemOf(items, L"AcDbViewport", size)->setDouble(0);
    EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(openAs(id), items); }), eInvalidInput) << size;
  }
  Items items = ValueList::of(openAs(id));
  itemOf(items, L"AcDbEntity", 8)->setString(L"a/b");
  EXPECT_EQ(errorCodeOf([&] { (void)ValueList::give(openAs(id), items); }), eInvalidName);
  itemOf(items, L"AcDbEntity", 8)->setString(L"0");
  itemOf(items, L"AcDbViewport", 14)->setPoint3d(KvGePoint3d());
  EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
  EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));

  const KvDbCirclePtr circle = KvDbCircle::createObject();
  circle->setRadius(20);
  const KvDbObjectId clip = openAs<KvDbBlockTableRecord>(openAs(id)->ownerId())->appendKvDbEntity(circle);
  const KvResBuf* const flags = itemOf(items, L"AcDbViewport", 90);
  // The position is found by address, since itemOf gives a bare pointer. The flags item keeps its
  // value: the clip entity alone switches clipping on.
  items.insert(std::ranges::find_if(items, [&](const auto& item) { return item.get() == flags; }),
               KvResBuf::newRb(340, clip));
  EXPECT_EQ(ValueList::give(openAs(id), items), eOk);
  EXPECT_EQ(openAs<KvDbViewport>(id)->nonRectClipEntityId(), clip);
  EXPECT_TRUE(openAs<KvDbViewport>(id)->isNonRectClipOn());
  EXPECT_TRUE(circle->hasPersistentReactor(id)); // so that the viewport follows it
}

TEST_F(ValueListViews, LeaveALayoutItsBlockAndItsViewports) {
  const KvDbObjectId model = layoutOf(L"Model"), sheet = layoutOf(L"Layout1"), other = layoutOf(L"Layout2");
  for (const KvDbObjectId& id : {model, sheet}) { // also with the list of another layout
    const Items items = ValueList::of(openAs(other));
    // The list comes from Layout2 and would otherwise carry that name to a layout that has its
    // own.
    itemOf(items, L"AcDbLayout", 1)->setString(openAs<KvDbLayout>(id)->getLayoutName());
    itemOf(items, L"AcDbLayout", 11)->setPoint3d({700, 500, 0});
    EXPECT_EQ(ValueList::give(openAs(id), withoutHead(items)), eOk);
    expectSound();
  }
  // The limits given to the Model layout are those of the drawing itself.
  EXPECT_EQ(drawing->getLIMMAX(), KvGePoint2d(700, 500));

  const KvDbObjectIdArray viewports = openAs<KvDbLayout>(sheet)->getViewportArray();
  for (const KvDbObjectId& viewport : viewports) {
    const Items items = ValueList::of(openAs(sheet));
    itemOf(items, L"AcDbLayout", 331)->setHandle(viewport.getHandle());
    EXPECT_EQ(ValueList::give(openAs(sheet), items), eOk);
    EXPECT_EQ(openAs<KvDbLayout>(sheet)->activeViewportId(), viewport);
  }
}

TEST_F(ValueListViews, KeepTheExtendedDataOfAUcsWithRepairedAxes) {
  const KvDbObjectPtr ucs = openAs(firstOf(L"AcDbUCSTableRecord"));
  ucs->setXData(everything::list({KvResBuf::newRb(1001, L"SURVEY"), KvResBuf::newRb(1070, KvInt16(7))}));
  const Items items = ValueList::of(ucs);
  itemOf(items, L"AcDbUCSTableRecord", 11)->setPoint3d({2, 0, 0});
  // An axis of length 2 is no unit vector. The result is returned, not thrown, and the extended
  // data stays.
  EXPECT_EQ(ValueList::give(ucs, items), eInvalidInput);
  EXPECT_TRUE(ucs->hasXData(L"SURVEY"));
}
