// Random work on a drawing with open windows. After each step, every window shows what a new one would show.
// KV_WINDOW_ROUNDS sets the number of drawings.
#include "FromEnvironment.h"
#include "DbEntitiesModule.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbPolyline.h"
#include "DbViewportTable.h"
#include "OpenWindow.h"
#include "TestLayouts.h"
#include <random>

namespace {

// Compares long-lived windows with freshly opened ones while the drawing changes at random. step()
// undoes, redoes or begins a new undo step, and change() passes each new change on to one of the
// methods for lines, layers, settings, clip edges and viewports. All choices come from one
// generator that is seeded for each drawing, so the seed and the step in a failure message are
// enough to repeat it. An added or moved call of upTo() changes everything that follows for a
// seed.
class RandomWindows : public Layouts {
protected:
  RandomWindows() {
    kvdbEntitiesModule();
    for (const KvChar* name : {L"A", L"B", L"C"})
      layers.push_back(addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name));
    // Visiting both sheets gives them their overall viewports before the random work, and first
    // stays current.
    for (const KvDbObjectId& layout : {second, first}) database->setCurrentLayout(layout);
    // Undo must not reach back behind this point, or it would take away the layers whose ids are
    // kept here.
    database->clearUndo();
  }

  // Gives 0 to count - 1, so count must be above 0. The plain remainder gives the same numbers
  // with every standard library, which the distributions of <random> do not promise.
  int upTo(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
  bool chance() { return upTo(2) == 0; }
  // The list must not be empty; callers check that first or pass a fixed list.
  template<class List> auto any(const List& list) { return list[upTo(static_cast<int>(list.size()))]; }

  // The defaults come first, because they include a layer and would replace the chosen one. The
  // entity is returned open, so that the caller can go on changing it.
  template<class Entity> KvSmartPtr<Entity> add(const KvDbObjectId& block) {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    entity->setDatabaseDefaults(database);
    kvThrowIfFailed(entity->setLayer(any(layers)));
    openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(entity);
    return entity;
  }
  // Leaves out the overall viewports. They are viewports in the same blocks, but stand for the
  // sheet itself, and the random changes would erase them or turn them off.
  template<class Entity> std::vector<KvDbObjectId> allIn(const KvDbObjectId& block) {
    std::vector<KvDbObjectId> ids;
    for (const KvDbEntityPtr entity : openAs<KvDbBlockTableRecord>(block, KvDb::kForRead)->entities())
      if (entity->isKindOf(Entity::desc()) && entity->objectId() != overallOf(first) &&
          entity->objectId() != overallOf(second))
        ids.push_back(entity->objectId());
    return ids;
  }
  static KvDbObjectId overallOf(const KvDbObjectId& layout) { return look(layout)->overallVportId(); }

  void changeModel() {
    const KvDbObjectId model = database->getModelSpaceId();
    const std::vector<KvDbObjectId> lines = allIn<KvDbLine>(model);
    // The test for an empty list comes first and keeps any() from an empty list.
    const KvDbLinePtr line = lines.empty() || chance() ? add<KvDbLine>(model) : openAs<KvDbLine>(any(lines));
    line->setStartPoint({double(upTo(200)), double(upTo(200)), 0});
    line->setEndPoint({double(upTo(200)), double(upTo(200)), double(upTo(20))});
    // From nine lines on, a step adds a line in half of the cases and erases one in half of the
    // cases, so their number stays about there.
    if (lines.size() > 8 && chance()) kvThrowIfFailed(line->erase());
  }
  void changeViewport(const KvDbObjectId& block) {
    const std::vector<KvDbObjectId> viewports = allIn<KvDbViewport>(block);
    // Up to five viewports, a third of the calls add one. With six, the others have to erase one
    // before more can come.
    if (viewports.empty() || (viewports.size() < 6 && upTo(3) == 0)) return addViewport(block);
    const KvDbViewportPtr viewport = openAs<KvDbViewport>(any(viewports));
    KvDbObjectIdArray some;
    some.append(any(layers));
    switch (upTo(9)) {
    case 0: return viewport->setCenterPoint({double(upTo(250)), double(upTo(180)), 0});
    case 1: return viewport->setViewCenter({double(upTo(100)), double(upTo(100))});
    // The 1 in z keeps the direction from being a null vector; (0, 0, 1) is the plain view from
    // above.
    case 2: return viewport->setViewDirection({double(upTo(3)), double(upTo(3)), 1});
    case 3: return chance() ? viewport->setOn() : viewport->setOff();
    case 4: return chance() ? viewport->freezeLayersInViewport(some) : viewport->thawAllLayersInViewport();
    case 5: return clip(viewport, block);
    case 6: return chance() ? viewport->setNonRectClipOn() : viewport->setNonRectClipOff();
    case 7: return kvThrowIfFailed(viewport->erase());
    default: return viewport->setWidth(1 + upTo(100)); // 1 is too small to be shown
    }
  }
  // Takes a block and hides the inherited method, which takes a layout. The view is centred on the
  // area of the lines, whose coordinates run from 0 to 199.
  void addViewport(const KvDbObjectId& block) {
    const KvDbViewportPtr viewport = add<KvDbViewport>(block);
    viewport->setCenterPoint({double(upTo(250)), double(upTo(180)), 0});
    viewport->setWidth(20 + upTo(60));
    viewport->setHeight(20 + upTo(60));
    viewport->setViewCenter({100, 100});
    viewport->setViewHeight(100 + upTo(100));
  }
  void clip(const KvDbViewportPtr& viewport, const KvDbObjectId& block) {
    // The edge joins the block before the viewport refers to it, since it has no object id until
    // then. Its first corner is the lower left and its fourth the upper left, on which
    // changeOutline() relies.
    const KvDbPolylinePtr edge = add<KvDbPolyline>(block);
    const KvGePoint3d center = viewport->centerPoint();
    for (const KvGeVector2d corner : {KvGeVector2d(-20, -20), {20, -20}, {20, 20}, {-20, 20}})
      edge->addVertex(center.convert2d() + corner);
    edge->setClosed(true);
    viewport->setNonRectClipEntityId(edge->objectId());
    viewport->setNonRectClipOn();
  }
  // Clip entities may change within their box.
  void changeOutline(const KvDbObjectId& block) {
    const std::vector<KvDbObjectId> edges = allIn<KvDbPolyline>(block);
    if (edges.empty()) return;
    const KvDbPolylinePtr edge = openAs<KvDbPolyline>(any(edges));
    if (upTo(4) == 0) return kvThrowIfFailed(edge->erase());
    const KvGePoint2d first = edge->pointAt(0);
    // Slides the upper left corner along the upper side. For a first corner of (80, 80), it comes
    // to x = 80 to 119 at y = 120, and the other three corners keep the box at 80 to 120.
    edge->setPointAt(3, {first.x + upTo(40), first.y + 40});
  }
  void changeLayer() {
    const KvDbLayerTableRecordPtr layer = openAs<KvDbLayerTableRecord>(any(layers));
    chance() ? layer->setIsFrozen(chance()) : layer->setColorIndex(static_cast<KvUInt16>(1 + upTo(6)));
  }
  void changeSetting() {
    const KvDbObjectId tile = look(model)->activeViewportId();
    switch (upTo(6)) {
    case 4: return openAs<KvDbViewport>(overallOf(first))->setViewHeight(150 + upTo(200));
    case 5: return openAs<KvDbViewportTableRecord>(tile)->setCenterPoint({double(upTo(100)), double(upTo(100))});
    case 0: return database->setLTSCALE(1 + upTo(3));
    case 1: return database->setLWDISPLAY(chance());
    case 2: return edit(first)->setDrawViewportsFirst(chance());
    default: return database->setCurrentLayout(any(std::vector{model, first, second}));
    }
  }
  void change() {
    // Drawn even when the change concerns the model, a layer or a setting, which do not use it.
    const KvDbObjectId block = look(chance() ? first : second)->getBlockTableRecordId();
    switch (upTo(8)) {
    case 0: return changeModel();
    case 1: return changeLayer();
    case 2: return changeSetting();
    case 3: return changeOutline(block);
    default: return changeViewport(block);
    }
  }
  // Of ten cases, two undo and two redo. With nothing to undo, the first two try redo, and with
  // neither, a new step begins. Cases 6 to 9 make a single change, the remaining ones three in a
  // transaction, half of which are aborted.
  void step() {
    const int kind = upTo(10);
    if (kind < 2 && database->hasUndo()) return database->undo();
    if (kind < 4 && database->hasRedo()) return database->redo();
    database->startUndoRecord();
    if (kind > 5) return change();
    database->startTransaction();
    for (int i = 0; i < 3; ++i) change();
    chance() ? database->endTransaction() : database->abortTransaction();
  }

  std::mt19937 random;
  std::vector<KvDbObjectId> layers;
};

// Forgives one failure, as an application would that draws again. A second one leaves the function
// and ends the test.
void updateUntilItWorks(OpenWindow& open) {
  try {
    open.update();
  } catch (const DeviceFailed&) {
    open.update();
  }
}

TEST_F(RandomWindows, showWhatNewOnesShow) {
  const auto rounds = static_cast<unsigned>(fromEnvironment("KV_WINDOW_ROUNDS", 3));
  for (unsigned seed = 0; seed < rounds; ++seed) {
    random.seed(seed);
    const std::pair<KvDbObjectId, OpenWindow::Kind> kinds[] = {
        {first, OpenWindow::kScreen}, {model, OpenWindow::kScreen}, {second, OpenWindow::kPlot}};
    std::vector<OpenWindow> windows;
    for (const auto& [layout, kind] : kinds) windows.emplace_back(layout, kind);
    for (int i = 0; i < 150; ++i) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << i);
      // In a quarter of the steps, the device of a window is set to fail, at the first to the
      // sixth chance; 0 means no failure. It is set before step(), which must not let such a
      // failure out.
      for (OpenWindow& open : windows) open.device->failsIn = upTo(4) == 0 ? 1 + upTo(6) : 0;
      ASSERT_NO_THROW(step());
      for (size_t w = 0; w < windows.size(); ++w) {
        // A window that reports no need is compared as it stands, so a change that it has missed
        // shows up as a difference.
        if (windows[w].device->needsUpdate()) updateUntilItWorks(windows[w]);
        // A failure that was not reached must not carry over.
        windows[w].device->failsIn = 0;
        OpenWindow anew(kinds[w].first, kinds[w].second);
        anew.update();
        const auto views = windows[w].views(), newViews = anew.views();
        ASSERT_EQ(views.size(), newViews.size()) << "window " << w;
        // With equal sizes, finding each new key among the old ones proves that both have the same
        // views. A missing key makes at() throw, which also fails the test.
        for (const auto& [shown, drawn] : newViews) ASSERT_EQ(views.at(shown), drawn) << "window " << w;
      }
    }
  }
}

} // namespace
