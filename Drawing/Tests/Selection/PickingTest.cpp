// Picking with clicks, windows, fences and polygons, in model space and on the paper.
#include "DbIndexFilterManager.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbMInsertBlock.h"
#include "DbSelectionSet.h"
#include "DbSpatialFilter.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "Gi/KvAbstractViewPE.h"
#include "GiContextForDbDatabase.h"
#include "Gs/KvGsSelectionReactor.h"
#include "Gs/KvGsViewImpl.h"
#include "Gs/KvGsViewWrapper.h"
#include "TestReferences.h"
#include <map>

// A class of the application. The library must not use it in place of its own, whatever its name is.
class SelectionReactor : public KvGsSelectionReactor {
public:
  // The new count is returned as a bool, which is true as it is not zero.
  bool selected(const KvGiDrawableDesc&) override { return ++numSelected; }
  int numSelected = 0;
};

namespace {

using Pick = KvDbVisualSelection;
using Points = std::vector<KvGePoint3d>;

// PaperPicking has a member with the same name, which hides this function in its tests.
KvDbObjectId select(const KvDbSelectionSetPtr& set, size_t index) {
  return set->objectIdArray()[static_cast<KvUInt32>(index)];
}

// Each entity has a letter, so a selection can be compared with a short string. The letters follow
// the order in which the entities are added, and selections by an area return them in this order.
class Picking : public References {
protected:
  Picking() {
    const KvDbObjectId model = database->getModelSpaceId();
    names[addLine(model, {0, 0, 0}, {10, 0, 0})] = 'a';
    names[addLine(model, {0, 6, 0}, {10, 6, 0})] = 'b';
    names[addLine(model, {5, 0, 0}, {5, 6, 0})] = 'c';         // above the others
    names[doorId = place(door, {20, 0, 0})->objectId()] = 'd'; // a line to (22, 1)
    const KvDbTextPtr label = KvDbText::createObject();
    label->setTextString(L"HI HI");
    label->setHeight(4);
    label->setPosition({20, 10, 0});
    names[block(model)->appendKvDbEntity(label)] = 't';
    // With a width of 4 the wall covers y from 18 to 22, so a rectangle can lie inside it without
    // touching its outline.
    const KvDbPolylinePtr wall = KvDbPolyline::createObject();
    wall->addVertex({0, 20}, 0, 4, 4);
    wall->addVertex({10, 20}, 0, 4, 4);
    names[block(model)->appendKvDbEntity(wall)] = 'w';
    // Both lines run along y = 1 through most of the areas used below. They must not be found, and
    // their letters would tell which of the two layers was ignored.
    for (const bool isFrozen : {true, false}) {
      const auto layer = openAs<KvDbLayerTableRecord>(
          addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), isFrozen ? L"Frozen" : L"Off"));
      isFrozen ? layer->setIsFrozen(true) : layer->setIsOff(true);
      const KvDbObjectId id = addLine(model, {-1, 1, 0}, {11, 1, 0});
      kvThrowIfFailed(openAs<KvDbEntity>(id)->setLayer(layer->objectId()));
      names[id] = isFrozen ? 'f' : 'o';
    }
    look({0, 0, 1}, {0, 1, 0}, false);
  }
  // Looks at (10, 10, 0) with a field of 60 x 60, so the plan view shows x and y from -20 to 40.
  // The direction is not normalized, its length also counts in the distance of the camera.
  void look(const KvGeVector3d& direction, const KvGeVector3d& up, bool isPerspective) {
    const KvDbObjectPtr tile = openAs<KvDbObject>(database->activeViewportId());
    KvAbstractViewPEPtr(tile)->setView(tile, {10, 10, 0}, direction * 60, up, 60, 60, isPerspective);
  }
  // Points are in world coordinates, whatever the camera is. An empty vector is passed on as a
  // count of 0.
  std::string picked(Pick::Mode mode, const Points& points, const KvRxObject* filter = nullptr) {
    return namesOf(KvDbSelectionSet::select(database->activeViewportId(), static_cast<int>(points.size()),
                                            points.data(), mode, 0, filter));
  }
  std::string namesOf(const KvDbSelectionSet* set) {
    std::string all;
    const KvDbObjectIdArray ids = set->objectIdArray();
    // An entity without a letter becomes a question mark, so that an unexpected one also fails the
    // comparison. The map is asked first because the index operator would add an entry.
    for (const KvDbObjectId& id : ids) all += names.contains(id) ? names[id] : '?';
    return all;
  }
  // Keyed by the entity in the block that is picked from, thus by the reference and not by what is
  // inside it.
  std::map<KvDbObjectId, char> names;
  // The reference in model space, while door is the block that it shows.
  KvDbObjectId doorId;
};

const Points kAroundAll = {{-5, -5, 0}, {45, -5, 0}, {45, 30, 0}, {-5, 30, 0}};

} // namespace

TEST_F(Picking, findsWhatIsVisibleInRectangles) {
  // A window wants whole entities: the door runs to x = 22, so one that ends at 21 leaves it out.
  // Edges count as inside, and a crossing rectangle that ends at x = 20 touches the door at its
  // first point. A box from left to right acts as a window and finds just c, as a and b run on to
  // x = 10; from right to left it acts as a crossing window.
  const struct {
    const char* name;
    Pick::Mode mode;
    Points points;
    const char* expected;
  } cases[] = {
      {"window that cuts the block", Pick::kWindow, {{-1, -1, 0}, {21, 7, 0}}, "abc"},
      {"window around the block", Pick::kWindow, {{19, -1, 0}, {23, 2, 0}}, "d"},
      {"window with its edges on the lines", Pick::kWindow, {{0, 0, 0}, {10, 6, 0}}, "abc"},
      {"crossing window that touches the block", Pick::kCrossing, {{7, -1, 0}, {20, 2, 0}}, "ad"},
      {"box to the right", Pick::kBox, {{-1, -1, 0}, {7, 7, 0}}, "c"},
      {"box to the left", Pick::kBox, {{7, 7, 0}, {-1, -1, 0}}, "abc"},
      {"inside a wide line", Pick::kCrossing, {{4, 20, 0}, {5, 21, 0}}, "w"},
      {"inside a text, between its letters", Pick::kCrossing, {{27, 11, 0}, {27.1, 11.1, 0}}, "t"},
      {"nothing", Pick::kCrossing, {{1, 2, 0}, {4, 4, 0}}, ""},
      {"no points", Pick::kWindow, {}, ""},
      {"fence with one point", Pick::kFence, {{5, 0, 0}}, ""},
      {"polygon with two points", Pick::kCPoly, {{-1, -1, 0}, {21, 7, 0}}, ""},
  };
  for (const auto& c : cases) EXPECT_EQ(picked(c.mode, c.points), c.expected) << c.name;
  // A single point for a rectangle is an error, unlike no points at all or too few points for a
  // fence or polygon, which give an empty set.
  EXPECT_EQ(errorCodeOf([&] { picked(Pick::kBox, {{1, 1, 0}}); }), eInvalidInput);
}

TEST_F(Picking, isTheSameInAllCameras) {
  const struct {
    const char* name;
    KvGeVector3d direction, up;
    bool isPerspective;
  } cameras[] = {{"plan", {0, 0, 1}, {0, 1, 0}, false},
                 {"twisted", {0, 0, 1}, {1, 2, 0}, false},
                 {"tilted", {1, -1, 2}, {0, 0, 1}, false},
                 {"perspective", {1, -2, 3}, {0, 0, 1}, true}};
  // The fence goes down at x = 2 through a, along y = 3 through c, and back at x = 21 through d.
  // The second window polygon has a notch from x = 4 to 6 above y = 2: c runs up into it and b
  // passes through it, so only a is whole inside. The triangle is about 3.8 at y = 6, so it
  // crosses b but stays left of c at x = 5.
  const struct {
    Pick::Mode mode;
    Points points;
    const char* expected;
  } cases[] = {
      {Pick::kPoint, {{2, 0, 0}}, "a"},
      {Pick::kPoint, {{5, 0, 0}}, "c"}, // the line above
      {Pick::kPoint, {{21, 0.5, 0}}, "d"},
      {Pick::kPoint, {{30, 1, 0}}, ""},
      {Pick::kFence, {{2, -3, 0}, {2, 3, 0}, {21, 3, 0}, {21, -3, 0}}, "acd"},
      {Pick::kWPoly, {{-1, -1, 0}, {11, -1, 0}, {11, 7, 0}, {-1, 7, 0}}, "abc"},
      {Pick::kWPoly,
       {{-1, -1, 0}, {11, -1, 0}, {11, 7, 0}, {6, 7, 0}, {6, 2, 0}, {4, 2, 0}, {4, 7, 0}, {-1, 7, 0}},
       "a"},
      {Pick::kCPoly, {{2, -1, 0}, {3, -1, 0}, {4, 7, 0}}, "ab"},
      {Pick::kCPoly, kAroundAll, "abcdtw"},
  };
  for (const auto& camera : cameras) {
    look(camera.direction, camera.up, camera.isPerspective);
    // The number of the case is the distance of its address from the start of the array, so c has
    // to stay a reference.
    for (const auto& c : cases)
      EXPECT_EQ(picked(c.mode, c.points), c.expected) << camera.name << ", case " << &c - cases;
  }
}

TEST_F(Picking, findsWhatTheClipOfAReferenceShows) {
  const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
  // The corners are in the coordinates of the block, which are 10 less in x than in the model: 9 +
  // 10 = 19 and 11 + 10 = 21. The line from (20, 0) to (22, 1) is thus cut at (21, 0.5).
  clip->setDefinition({{9, -1}, {11, 2}}, KvGeVector3d::kZAxis); // from (19, -1) to (21, 2): half of the line
  KvDbIndexFilterManager::addFilter(openAs<KvDbBlockReference>(doorId), clip);
  // The hidden part is on the line but beyond x = 21. The last window ends at 21.5, before the end
  // of the whole line at 22, so it finds the door just because the clipped part counts.
  const struct {
    const char* name;
    Pick::Mode mode;
    Points points;
    const char* expected;
  } cases[] = {
      {"visible part", Pick::kPoint, {{20.5, 0.25, 0}}, "d"},
      {"hidden part", Pick::kPoint, {{21.6, 0.8, 0}}, ""},
      {"frame, which can be picked even if it is hidden", Pick::kPoint, {{21, 1.5, 0}}, "d"},
      {"inside the frame", Pick::kPoint, {{20, 1.2, 0}}, ""},
      {"window around the visible part", Pick::kWindow, {{18.5, -1.5, 0}, {21.5, 2.5, 0}}, "d"},
  };
  for (const auto& c : cases) EXPECT_EQ(picked(c.mode, c.points), c.expected) << c.name;
}

TEST_F(Picking, endsAlsoForABillionNestedReferences) {
  KvDbObjectId inner = door;
  // Each level holds the one before twice, which makes 2^30 = 1,073,741,824 doors. A search that
  // visited each of them would not end in a reasonable time.
  for (int i = 0; i < 30; ++i) {
    const KvDbObjectId outer = addBlock(KvString().format(L"Level %d", i).c_str());
    for (const double x : {0.0, 0.1}) place(inner, {x, 0, 0}, outer);
    inner = outer;
  }
  // The shifts add up to at most 30 * 0.1 = 3 and a door is 2 long, so everything lies between x =
  // 20 and 25 and inside the window. The window is the harder case, as one hit is not enough for
  // it.
  names[place(inner, {20, -15, 0})->objectId()] = 'n';
  EXPECT_EQ(picked(Pick::kCrossing, {{19, -16, 0}, {30, -13, 0}}), "n");
  EXPECT_EQ(picked(Pick::kWindow, {{19, -16, 0}, {30, -13, 0}}), "n");
}

TEST_F(Picking, endsAlsoForABillionCells) {
  const KvDbMInsertBlockPtr grid = KvDbMInsertBlock::createObject();
  grid->setBlockTableRecord(door);
  grid->setPosition({20, -15, 0});
  // 32767 is the largest signed 16-bit number, and its square gives 1,073,676,289 cells.
  grid->setRows(32767);
  grid->setColumns(32767);
  names[openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(grid)] = 'g';
  EXPECT_EQ(picked(Pick::kCrossing, {{19, -16, 0}, {30, -13, 0}}), "g");
}

TEST_F(Picking, keepsTheMethodAndFollowsTheFilter) {
  const KvGePoint3d at(5, 0, 0);
  const KvDbSelectionSetPtr set = KvDbSelectionSet::select(database->activeViewportId(), 1, &at);
  // The set remembers for each entity how it was picked. The first one here is c, the upper line
  // at this point.
  const KvSmartPtr<KvDbVisualSelection> method = set->method(select(set, 0));
  EXPECT_EQ(method->mode(), Pick::kPoint);
  EXPECT_EQ(method->pickPoints(), KvArray<KvGePoint3d>{at});
  EXPECT_EQ(KvDbObjectId(method->viewportId()), database->activeViewportId());
  // The filter looks at the entities of the space itself: the door is a reference and is refused,
  // although it contains a line.
  EXPECT_EQ(picked(Pick::kCPoly, kAroundAll, KvResBuf::newRb(0, L"LINE")), "abc");
  // With colour 1 the upper line c no longer passes a filter for 256. The filter must be asked
  // before the topmost entity is chosen, otherwise the click would find nothing.
  kvThrowIfFailed(openAs<KvDbEntity>(select(set, 0))->setColorIndex(1));
  EXPECT_EQ(picked(Pick::kPoint, {at}, KvResBuf::newRb(62, KvInt16(256))), "a") << "the one below is accepted";
}

TEST_F(Picking, worksAfterTheViewportWasErased) {
  const KvGePoint3d corners[] = {{-1e3, -1e3, 0}, {1e3, 1e3, 0}};
  for (const bool knowsFormer : {false, true}) {
    // Read before the configuration is deleted, as afterwards the active viewport is another one.
    // The second round passes the id of the erased viewport on purpose, and the selection still
    // has to work.
    const KvDbObjectId former = database->activeViewportId();
    openAs<KvDbViewportTable>(database->getViewportTableId())->DeleteConfiguration(L"*Active");
    const KvDbObjectId viewport = knowsFormer ? former : database->activeViewportId();
    // The view set by look() belonged to the first viewport, so the test asks for a result but not
    // for certain letters.
    EXPECT_GT(KvDbSelectionSet::select(viewport, 2, corners, Pick::kCrossing)->numEntities(), 0u);
  }
}

TEST_F(Picking, usesTheViewOfTheApplication) {
  // Declared before the views, which use its address, so that it is destroyed after them.
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->setUserGiContext(&context);
  view->add(block(database->getModelSpaceId()), nullptr);
  view->setView({10, 10, 50}, {10, 10, 0}, {0, 1, 0}, 60, 60, KvGsView::kParallel);
  // The 60 x 60 units fill 300 x 300 pixels, 5 for each unit, and y points down. Pixel 0 is x =
  // -20 and pixel 150 is x = 10.
  view->setViewport(KvGsDCRect(0, 300, 300, 0));
  KvArray<KvDbStub*> frozen;
  // The entities that should be found are on layer 0, so freezing it in this view must hide them
  // all, although the drawing itself does not freeze it.
  frozen.push_back(database->getLayerZeroId());
  view->setFrozenLayers(frozen);
  struct Wrapper : KvGsViewWrapper<> {}; // a view that only takes whole pixels
  const auto wrapper = KvRxObjectImpl<Wrapper, KvGsView>::createObject();
  static_cast<Wrapper*>(wrapper.get())->setRedirection(view);
  // The wrapper passes calls on to the same view, so the layers are set on that view in both
  // rounds. They are frozen again at the start because a round ends with none frozen.
  for (KvGsView* shown : {static_cast<KvGsView*>(view), static_cast<KvGsView*>(wrapper)}) {
    KvDbViewportTableRecordPtr(database->activeViewportId().safeOpenObject())->setGsView(shown);
    view->setFrozenLayers(frozen);
    EXPECT_EQ(picked(Pick::kCPoly, kAroundAll), "");
    view->setFrozenLayers({});
    EXPECT_EQ(picked(Pick::kCPoly, kAroundAll), "abcdtw");
  }
  const int numCorners = 4;
  const KvGsDCPoint leftHalf[] = {{0, 0}, {150, 0}, {150, 300}, {0, 300}};
  // The wrapper from the last round is still in use here. The left half ends at x = 10, where a, b
  // and w end as well; the door and the text start at 20 and are cut off.
  view->setViewportClipRegion(1, &numCorners, leftHalf);
  EXPECT_EQ(picked(Pick::kCPoly, kAroundAll), "abcw");
  // The view calls the reactor directly, once for each of a, b, c and w. The class is outside the
  // unnamed namespace, as it needs a name that is visible to the linker to show a clash with one
  // in the library.
  SelectionReactor own;
  view->select(leftHalf, numCorners, &own, KvGsView::kCPoly);
  EXPECT_EQ(own.numSelected, 4);
  // The record must let go of the view before the local objects are destroyed.
  KvDbViewportTableRecordPtr(database->activeViewportId().safeOpenObject())->setGsView(nullptr);
}

// --- on the paper

namespace {

// The first viewport shows the model at its real size, moved by (40, 40): the middle of the door
// at (21, 0.5) appears at (61, 40.5) on the paper. Most points below follow from this.
class PaperPicking : public Picking {
protected:
  PaperPicking() {
    // The layout is made current first, because the paper space of the database is that of the
    // current layout. Sheet and paper are then kept, so that a test can switch to another layout.
    database->setCurrentLayout(L"Layout1");
    sheet = database->currentLayoutId();
    paper = database->getPaperSpaceId();
    first = addViewport({50, 50, 0});
    names[addLine(paper, {0, 0, 0}, {10, 0, 0})] = 'p';
  }
  // The circle covers x and y from 30 to 70 at most, less than the rectangle from 20 to 80. It is
  // added after the viewport and so lies above it.
  KvDbCirclePtr clipByCircle() { // the first viewport
    const KvDbCirclePtr outline = KvDbCircle::createObject();
    outline->setCenter({50, 50, 0});
    outline->setRadius(20);
    const KvDbObjectId id = block(paper)->appendKvDbEntity(outline);
    openAs<KvDbViewport>(first)->setNonRectClipEntityId(id);
    openAs<KvDbViewport>(first)->setNonRectClipOn();
    return outline;
  }
  KvDbObjectId addViewport(const KvGePoint3d& center) { // 60 x 60, shows the model from (-20, -20) to (40, 40)
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    viewport->setDatabaseDefaults(database);
    viewport->setCenterPoint(center);
    viewport->setWidth(60);
    viewport->setHeight(60);
    viewport->setViewCenter({10, 10});
    // The height of the view equals the height on the paper, so the scale is 1. A test that sets 6
    // instead gets a scale of 10.
    viewport->setViewHeight(60);
    const KvDbObjectId id = block(paper)->appendKvDbEntity(viewport);
    viewport->setOn();
    return id;
  }
  // Takes the overall viewport from the stored layout, not from the current one.
  KvDbSelectionSetPtr select(Pick::Mode mode, const Points& points, KvUInt32 subentityMode) {
    const KvDbObjectId overall = openAs<KvDbLayout>(sheet, KvDb::kForRead)->overallVportId();
    return KvDbSelectionSet::select(overall, static_cast<int>(points.size()), points.data(), mode, subentityMode);
  }
  KvDbSelectionSetPtr click(const KvGePoint3d& at, KvUInt32 subentityMode) {
    return select(Pick::kPoint, {at}, subentityMode);
  }
  // The path runs from the outside in. For a hit through a viewport the selected object is the
  // viewport itself, and what was found in it follows in the path.
  static KvDbObjectIdArray pathOf(const KvDbSelectionSet* set, KvUInt32 index = 0) {
    KvDbFullSubentPath path;
    EXPECT_TRUE(set->getSubentity(set->objectIdArray()[index], 0, path));
    return path.objectIds();
  }
  KvDbObjectId sheet, paper, first;
};

constexpr KvUInt32 kInside = KvDbSelectionSet::kThroughViewports | KvDbSelectionSet::kWithContainers;

} // namespace

TEST_F(PaperPicking, findsTheLineOfADoorThroughAViewport) {
  const KvDbObjectId line = block(door)->newIterator()->objectId();
  // With containers the path goes down to the line, without them it ends at the reference. Without
  // kThroughViewports the same click finds nothing, since the paper is empty there and the border
  // of the viewport is far away.
  EXPECT_EQ(pathOf(click({61, 40.5, 0}, kInside)), (KvDbObjectIdArray{first, doorId, line}));
  EXPECT_EQ(pathOf(click({61, 40.5, 0}, KvDbSelectionSet::kThroughViewports)), (KvDbObjectIdArray{first, doorId}));
  EXPECT_EQ(click({61, 40.5, 0}, 0)->numEntities(), 0u);
  EXPECT_EQ(namesOf(click({5, 0, 0}, kInside)), "p") << "on the paper itself";
  EXPECT_EQ(click({150, 40.5, 0}, kInside)->numEntities(), 0u) << "beside the viewport";
  openAs<KvDbViewport>(first)->setOff();
  EXPECT_EQ(click({61, 40.5, 0}, kInside)->numEntities(), 0u) << "the viewport is off";
}

TEST_F(PaperPicking, findsTheDoorInAWindowOfTheApplication) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(database, false);
  const KvDbViewportPtr overall = openAs<KvDbLayout>(sheet, KvDb::kForRead)->overallVportId().safeOpenObject();
  const KvGsViewImplPtr view = KvGsViewImpl::createObject();
  view->setUserGiContext(&context);
  view->add(block(paper), nullptr);
  // 140 x 100 units on 1400 x 1000 pixels make 10 pixels for each unit. The second click is one
  // unit above the line, about 9 pixels away from it, and must miss.
  view->setView({50, 50, 1}, {50, 50, 0}, {0, 1, 0}, 140, 100, KvGsView::kParallel);
  view->setViewport(KvGsDCRect(0, 1000, 1400, 0)); // y points down
  overall->setGsView(view);
  EXPECT_EQ(pathOf(click({61, 40.5, 0}, KvDbSelectionSet::kThroughViewports)), (KvDbObjectIdArray{first, doorId}));
  EXPECT_EQ(click({61, 41.5, 0}, KvDbSelectionSet::kThroughViewports)->numEntities(), 0u);
  overall->setGsView(nullptr);
}

TEST_F(PaperPicking, findsWhatEachOfSeveralViewportsShows) {
  const KvDbObjectId second = addViewport({55, 50, 0});
  // The second viewport is moved by 5, so the same click means (8, 0) in the first and (3, 0) in
  // the second, both on line a. The second was added later, lies above and comes first.
  const auto both = click({48, 40, 0}, kInside); // line a in both
  ASSERT_EQ(both->numEntities(), 2u);
  // The assertion before ends the test if the number is wrong, so that these indexes exist.
  EXPECT_EQ(pathOf(both, 0)[0], second);
  EXPECT_EQ(pathOf(both, 1)[0], first);
}

TEST_F(PaperPicking, worksInALayoutThatIsNotCurrent) {
  // The click still uses the sheet stored by the constructor, Layout1, which is no longer current.
  database->setCurrentLayout(L"Layout2");
  EXPECT_EQ(namesOf(click({5, 0, 0}, 0)), "p");
  EXPECT_EQ(pathOf(click({61, 40.5, 0}, KvDbSelectionSet::kThroughViewports)), (KvDbObjectIdArray{first, doorId}));
}

TEST_F(PaperPicking, selectsAViewportWithItsClipEntity) {
  const KvDbObjectId id = clipByCircle()->objectId();
  // (70, 50) is on the circle, and the viewport itself is returned with it, below its outline.
  EXPECT_EQ(click({70, 50, 0}, 0)->objectIdArray(), (KvDbObjectIdArray{id, first}));
  // (42, 40) shows (2, 0) on line a. It is 12.8 from the centre, inside the radius of 20.
  EXPECT_EQ(click({42, 40, 0}, KvDbSelectionSet::kThroughViewports)->numEntities(), 1u);
  EXPECT_EQ(click({31, 40, 0}, KvDbSelectionSet::kThroughViewports)->numEntities(), 0u) << "outside the circle";
}

TEST_F(PaperPicking, findsOnlyWhatAViewportShows) {
  const KvDbObjectId model = database->getModelSpaceId();
  names[addLine(model, {0, -5, 0}, {60, -5, 0})] = 'l';         // leaves the viewport, which ends at x = 40
  names[addLine(model, {42, -9, 0}, {42, 9, 0})] = 'h';         // hidden
  kvThrowIfFailed(openAs<KvDbEntity>(first)->setLayer(L"Off")); // so that its border is not picked
  const KvDbObjectId layer = addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), L"Elsewhere");
  // Its layer is frozen in this viewport alone. It gets no letter, so if it were found the names
  // would contain a zero character and differ.
  const KvDbObjectId frozenHere = addLine(model, {0, -4, 0}, {30, -4, 0});
  kvThrowIfFailed(openAs<KvDbEntity>(frozenHere)->setLayer(layer));
  openAs<KvDbViewport>(first)->freezeLayersInViewport({layer});
  // On the paper the model is moved by 40, so the viewport ends at x = 80 and h lies at 82. The
  // window finds l although the line runs on to 100, because its visible part ends at 80 and is
  // whole inside.
  const struct {
    const char* name;
    Pick::Mode mode;
    Points points;
    const char* expected;
  } cases[] = {
      {"crossing rectangle", Pick::kCrossing, {{55, 30, 0}, {90, 42, 0}}, "dl"},
      {"window", Pick::kWindow, {{39, 30, 0}, {90, 42, 0}}, "adl"},
      {"fence", Pick::kFence, {{42, 30, 0}, {42, 42, 0}, {90, 42, 0}}, "acl"},
      {"polygon", Pick::kCPoly, {{55, 30, 0}, {90, 30, 0}, {90, 42, 0}, {55, 42, 0}}, "dl"},
      {"polygon that touches only what is hidden", Pick::kCPoly, {{70, 33, 0}, {90, 33, 0}, {90, 99, 0}}, ""},
  };
  const auto found = [&](const KvDbSelectionSet* set) {
    std::string all;
    KvDbFullSubentPath path;
    // Goes through the hits inside the viewport until there are no more. Entry 0 of a path is the
    // viewport, entry 1 the entity in the model. The count is checked first, for a set in which
    // the viewport is missing.
    for (KvUInt32 i = 0; set->numEntities() && set->getSubentity(first, i, path); ++i)
      all += names[path.objectIds()[1]];
    return all;
  };
  for (const auto& c : cases)
    EXPECT_EQ(found(select(c.mode, c.points, KvDbSelectionSet::kThroughViewports)), c.expected) << c.name;
}

TEST_F(PaperPicking, findsTheSameThroughAllCameras) {
  const KvGePoint3d end(7, 5, 3);
  const KvDbObjectId line = addLine(database->getModelSpaceId(), {3, 9, 1}, end);
  const KvDbViewportPtr viewport = openAs<KvDbViewport>(first);
  viewport->setViewTarget({1, 2, 3});
  viewport->setViewCenter({2, 1});
  viewport->setViewHeight(30);
  for (const KvGeVector3d& direction : {KvGeVector3d(0, 0, 1), KvGeVector3d(1, -1, 2), KvGeVector3d(-1, 0, 0)})
    for (const double twist : {0.0, 0.7}) {
      viewport->setViewDirection(direction);
      viewport->setTwistAngle(twist);
      // The viewport itself calculates where the end of the line appears, so the click must find
      // it for each direction and twist without any numbers of its own.
      const KvGePoint3d onPaper = viewport->msWcsToPsWcs() * end;
      const KvDbSelectionSetPtr found = click(onPaper, KvDbSelectionSet::kThroughViewports);
      ASSERT_EQ(found->numEntities(), 1u) << direction.x << ' ' << twist;
      EXPECT_EQ(pathOf(found), (KvDbObjectIdArray{first, line}));
    }
}

TEST_F(PaperPicking, clicksThroughViewportsAsExactlyAsOnThePaper) {
  openAs<KvDbViewport>(first)->setViewHeight(6); // the model is shown ten times as large
  names[addLine(paper, {100, 50, 0}, {110, 50, 0})] = 'q';
  addLine(database->getModelSpaceId(), {9, 10, 0}, {11, 10, 0}); // at the same height on the paper
  int numHits = 0;
  // 23 distances from 0.001 to about 7.5, each tried beside a line on the paper and beside one
  // seen through the viewport. If the tolerance were applied in units of the model, the results
  // would differ by the scale of 10.
  for (double distance = 0.001; distance < 10; distance *= 1.5) {
    const bool isHit = click({105, 50 + distance, 0}, 0)->numEntities() > 0;
    numHits += isHit;
    EXPECT_EQ(click({50, 50 + distance, 0}, KvDbSelectionSet::kThroughViewports)->numEntities() > 0, isHit) << distance;
  }
  // Both hits and misses have to occur, otherwise the comparison above would prove nothing.
  EXPECT_TRUE(numHits > 0 && numHits < 20) << numHits;
}

TEST_F(PaperPicking, ignoresAClipEntityWhoseLayerIsFrozen) {
  const KvDbCirclePtr outline = clipByCircle();
  // It appears from (32, 32) to (34, 32). The click at (33, 32) is 24.8 from the centre, outside
  // the circle with radius 20, but inside the rectangle of the viewport. It is thus found just
  // when the circle no longer clips.
  addLine(database->getModelSpaceId(), {-8, -8, 0}, {-6, -8, 0}); // in the rectangle around the circle
  const auto numPicked = [&] { return click({33, 32, 0}, KvDbSelectionSet::kThroughViewports)->numEntities(); };
  EXPECT_EQ(numPicked(), 0u);
  kvThrowIfFailed(outline->setLayer(L"Frozen"));
  EXPECT_EQ(numPicked(), 1u);
}
