// Windows on model space and on layouts: which views they have, what they show, and when they end.
#include "Changes.h"
#include "DbAbstractViewportData.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "DbObjectOverrule.h"
#include "DbSelectionSet.h"
#include "DbUCSTable.h"
#include "DbViewportTable.h"
#include "Gs/KvGsViewImpl.h"
#include "OpenWindow.h"
#include "RealDrawings.h"
#include "ResBuf.h"
#include "TestLayouts.h"
#include <thread>

namespace {

// Checks windows against the drawing behind them. A layout gets its overall viewport, which stands
// for the paper, on its first visit or when a window opens on it, and many tests depend on when
// that happens and whether undo can take it back. visit() settles this before a test begins. The
// link between a viewport and its view, read by liveView(), is what carries changes from the
// drawing to the window and back.
class Windows : public Layouts {
protected:
  Windows() { kvdbEntitiesModule(); }
  // Clears undo after the visit, so that a test that undoes its own steps cannot take away the
  // overall viewport added here.
  void visit(const KvDbObjectId& layout) {
    database->setCurrentLayout(layout);
    database->clearUndo();
  }
  static KvDbObjectId addLine(const KvDbObjectId& block, const KvGePoint3d& end = {100, 100, 0}) {
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setEndPoint(end);
    return openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(line);
  }
  // Opens erased objects too, so that the link can be read after an erase. The lookup through
  // KvDbAbstractViewportData serves viewports of sheets and tiles of model space alike, and gives
  // null without a window.
  static KvGsView* liveView(const KvDbObjectId& viewport) {
    const KvDbObjectPtr object = viewport.safeOpenObject(KvDb::kForRead, true);
    return KvDbAbstractViewportDataPtr(object)->gsView(object);
  }
  // Counts the paper too: a sheet without viewports has one visible view.
  static int numVisible(const OpenWindow& open) { return static_cast<int>(open.views().size()); }
  static int numViewports(const OpenWindow& open) { // that are visible
    const auto views = open.views();
    return static_cast<int>(std::ranges::count_if(
        views, [](const auto& view) { return view.first.second == KvGsClientViewInfo::kForViewport; }));
  }
  // Asked anew on each call, because a test may make another tile active.
  KvDbObjectId tile() const { return look(model)->activeViewportId(); }
};

TEST_F(Windows, onModelSpaceShowEachTileInItsPlace) {
  addLine(database->getModelSpaceId());
  const KvDbViewportTableRecordPtr right = KvDbViewportTableRecord::createObject();
  // Tiles that belong to the current arrangement share this name, so the table holds two records
  // called *Active.
  right->setName(L"*Active");
  openAs<KvDbSymbolTable>(database->getViewportTableId())->add(right);
  // The corners are fractions of the window. On a device of 840 x 600 pixels, the right tile
  // begins at 0.5 * 840 = 420.
  right->setLowerLeftCorner({0.5, 0});
  right->setUpperRightCorner({1, 1});
  openAs<KvDbViewportTableRecord>(tile())->setUpperRightCorner({0.5, 1});

  OpenWindow open(model);
  open.update();
  ASSERT_EQ(open.window->numViews(), 2);
  KvGsDCRectDouble place;
  open.window->viewAt(1)->getViewport(place);
  EXPECT_EQ(place, KvGsDCRectDouble(420, 600, 840, 0));
  EXPECT_EQ(open.window->activeView(), open.window->viewAt(0));
  // 500 lies right of 420, so the right tile becomes active. The point with x = -1 lies in no tile
  // and changes nothing.
  EXPECT_TRUE(open.window->setActiveViewport(KvGePoint2d(500, 300)));
  EXPECT_EQ(open.window->activeView(), open.window->viewAt(1));
  EXPECT_FALSE(open.window->setActiveViewport(KvGePoint2d(-1, 300)));
  openAs<KvDbViewportTable>(database->getViewportTableId())->SetActiveViewport(right->objectId());
  EXPECT_EQ(open.window->activeView(), KvGsViewPtr(liveView(tile())));
}

// In some files, the UCS of the drawing is not that of the active viewport.
TEST_F(Windows, keepTheUcsAndTheLastStepOfTheDrawing) {
  // A trip through this old format leaves the tile without a sun. Opening a window adds one, which
  // is how the test knows that the drawing was written to.
  const KvDbDatabasePtr old = throughFile(database, {KvDb::kDxf, KvDb::vAC12});
  const KvDbObjectId ucs = addRecord<KvDbUCSTableRecord>(old->getUCSTableId(), L"Gable");
  old->setUCSNAME(ucs);
  const auto hasSun = [&] {
    return !openAs<KvDbViewportTableRecord>(old->activeViewportId(), KvDb::kForRead)->sunId().isNull();
  };
  EXPECT_FALSE(hasSun());
  // This transaction is the last step of the user. The undo below must take back LTSCALE and not
  // what the window has added.
  old->startTransaction();
  old->setLTSCALE(7);
  old->endTransaction();
  const OpenWindow open(old->findLayoutNamed(L"Model"));
  EXPECT_TRUE(hasSun());
  EXPECT_EQ(old->getUCSNAME(), ucs);
  old->undo(); // opening the window was no step
  EXPECT_EQ(old->getLTSCALE(), 1);
}

TEST_F(Windows, showLineweightsAsTheSettingsSay) {
  OpenWindow open(model);
  // Updates first, so that a setting changed since the last call takes effect before the width is
  // read.
  const auto width = [&](int lineweight) {
    open.update();
    return KvGsViewImplPtr(open.window->viewAt(0))->lineWidth(lineweight);
  };
  // The values are hundredths of a millimetre. While LWDISPLAY is off, even 2.11 mm gives 0, and
  // once it is on, a lineweight of 0 still has one pixel.
  EXPECT_EQ(width(211), 0);
  database->setLWDISPLAY(true);
  EXPECT_EQ(width(0), 1);
  EXPECT_EQ(width(30), 3);
  EXPECT_EQ(width(211), 17);
  open.context->enableConstantModelSpaceLineweights(true);
  const double constant = width(211);
  EXPECT_NE(constant, 17);
  open.context->enableConstantModelSpaceLineweights(false);
  EXPECT_EQ(width(211), 17);
  database->setLWDISPLAY(false);
  EXPECT_EQ(width(211), 0);

  visit(first);
  {
    const KvDbLayoutPtr layout = edit(first);
    const KvSmartPtr<KvDbSetPlotSettingsPE> raw = KvDbSetPlotSettingsPE::cast(layout);
    // A print scale with a 0 in it must still leave a usable lineweight scale on the sheet.
    ASSERT_EQ(raw->setPrintScale(layout, 0, 1), eOk);
    ASSERT_EQ(raw->setPlotLayoutFlags(layout, 0), eOk);
  }
  database->setLWDISPLAY(true);
  // The window named later is opened with lineweights on but not updated until they are off again,
  // so it has to follow a change from before its first update.
  OpenWindow paper(first), later(model);
  paper.update();
  EXPECT_LT(paper.window->viewAt(0)->lineweightToDcScale(), 1);
  database->setLWDISPLAY(false); // before the first update
  later.update();
  EXPECT_EQ(KvGsViewImplPtr(later.window->viewAt(0))->lineWidth(211), 0);
}

// A layout that was never visited gets its own paper, limits and overall viewport, whichever is current.
TEST_F(Windows, prepareALayoutOnce) {
  database->setCurrentLayout(first);
  // These limits belong to the current layout. Preparing the other one must not write to them.
  const KvGePoint2d limits = database->getPLIMMAX();
  OpenWindow open(second);
  open.update();
  EXPECT_EQ(database->getPLIMMAX(), limits);
  EXPECT_EQ(database->currentLayoutId(), first);
  EXPECT_GT(look(second)->getLIMMAX().x, 200);
  EXPECT_EQ(look(second)->stdScaleType(), Page::kScaleToFit);
  EXPECT_EQ(look(second)->plotType(), Page::kExtents);
  EXPECT_FALSE(look(second)->overallVportId().isNull());

  // The second window finds the layout prepared, so the reactor must hear of no change. It is a
  // local object and has to be removed before it ends.
  Changes changes;
  database->addReactor(&changes);
  OpenWindow again(second);
  again.update();
  EXPECT_EQ(again.device->picture(), open.device->picture());
  EXPECT_EQ(changes.count, 0);
  database->removeReactor(&changes);
}

TEST_F(Windows, showANewLayoutWithoutAnUndoStep) {
  // Runs with no undo steps kept and with many, since preparing a layout must stay out of the
  // history in both cases.
  for (const size_t stepsKept : {0, 1000})
    for (const OpenWindow::Kind kind : {OpenWindow::kScreen, OpenWindow::kPlot}) {
      SCOPED_TRACE(testing::Message() << stepsKept << " steps, " << (kind == OpenWindow::kPlot ? "plot" : "window"));
      services.stepsKept = stepsKept;
      const KvDbDatabasePtr drawing = services.createDatabase();
      const KvDbObjectId plan = drawing->findLayoutNamed(L"Layout1"), other = drawing->findLayoutNamed(L"Layout2");
      drawing->startTransaction(); // a step, since startUndoRecord has not been called
      edit(plan)->setLayoutName(L"Plan");
      drawing->endTransaction();
      OpenWindow open(plan, kind);
      open.update();
      const std::string picture = open.device->picture();
      // Takes back the new name but not the overall viewport, although the window added it after
      // that step.
      drawing->undo();
      EXPECT_EQ(look(plan)->getLayoutName(), L"Layout1");
      OpenWindow again(plan, kind);
      // On the screen, the window from before the undo is checked as well; for plots, the new one
      // takes its place.
      for (OpenWindow* shown : {kind == OpenWindow::kScreen ? &open : &again, &again}) {
        shown->update();
        EXPECT_EQ(shown->device->picture(), picture); // with the paper
      }
      EXPECT_TRUE(drawing->hasRedo());
      const KvDbObjectId overall = look(plan)->overallVportId();
      EXPECT_TRUE(overall.isValid() && !overall.isErased());
      // An added viewport must not be taken for the overall one, which would happen if the list of
      // viewports were empty here.
      addViewport(plan);
      EXPECT_EQ(look(plan)->overallVportId(), overall);

      // Inside a transaction that is aborted, the preparation goes too, and the next window has to
      // do it again.
      drawing->startTransaction();
      OpenWindow(other, kind).update();
      drawing->abortTransaction();
      EXPECT_TRUE(look(other)->getViewportArray().isEmpty());
      drawing->startUndoRecord();
      drawing->setLTSCALE(3);
      drawing->undo();
      OpenWindow(other, kind).update();
      EXPECT_FALSE(drawing->hasRedo()); // it could bring another overall viewport
    }
}

TEST_F(Windows, letTheUserUndoFurtherWhenANewLayoutIsShownAfterEachUndo) {
  for (const bool hasApplicationSteps : {true, false})
    for (const OpenWindow::Kind kind : {OpenWindow::kScreen, OpenWindow::kPlot}) {
      SCOPED_TRACE(testing::Message() << hasApplicationSteps << (kind == OpenWindow::kPlot ? ", plots" : ", windows"));
      const KvDbDatabasePtr drawing = services.createDatabase();
      const KvDbObjectId plan = drawing->findLayoutNamed(L"Layout1"), other = drawing->findLayoutNamed(L"Layout2");
      const auto step = [&](const std::function<void()>& change) {
        // Undo has to work with the records of an application and, where there are none, with
        // transactions as steps.
        hasApplicationSteps ? drawing->startUndoRecord() : drawing->startTransaction();
        change();
        if (!hasApplicationSteps) drawing->endTransaction();
      };
      constexpr int kSteps = 4;
      // These three steps set LTSCALE to 2, 3 and 4, which is why left + 1 is the value to expect
      // after each undo.
      for (int i = 1; i < kSteps; ++i) step([&] { drawing->setLTSCALE(i + 1); });
      step([&] { drawing->setCurrentLayout(plan); }); // adds the overall viewport
      // The first undo, with left = 3, takes the overall viewport of the plan away, so opening the
      // windows adds new ones and ends redo. From left = 2 on, both sheets have theirs, nothing is
      // added, and redo stays available.
      for (int left = kSteps; left-- > 0;) {
        drawing->undo();
        EXPECT_EQ(drawing->getLTSCALE(), left + 1);
        EXPECT_EQ(drawing->hasUndo(), left > 0);
        for (const KvDbObjectId& sheet : {plan, other}) OpenWindow(sheet, kind).update();
        // only a new overall viewport ends redo, which could bring a second one
        EXPECT_EQ(drawing->hasRedo(), left < kSteps - 1);
        for (const KvDbObjectId& sheet : {plan, other}) EXPECT_EQ(look(sheet)->getViewportArray().size(), 1u);
      }
    }
}

TEST_F(Windows, keepTheViewOfAnErasedViewport) {
  visit(first);
  const KvDbObjectId left = addViewport(first, {40, 100, 0}), right = addViewport(first, {200, 100, 0});
  OpenWindow open(first);
  ASSERT_EQ(open.window->numViews(), 3);
  // The order of the two views is not taken for granted, so the index is looked up.
  const int index = open.window->viewAt(1) == liveView(left) ? 1 : 2;
  // Holding the view keeps it alive while its viewport is erased. Otherwise another view could get
  // the same address and the comparisons below would prove nothing.
  const KvGsViewPtr view = open.window->viewAt(index);
  database->startUndoRecord();
  kvThrowIfFailed(openAs<KvDbViewport>(left)->erase());
  EXPECT_EQ(open.window->numViews(), 2);
  database->undo();
  // The same view has to come back, in the same position, with all that the application has set on
  // it.
  EXPECT_EQ(open.window->viewAt(index), view.get());
  EXPECT_EQ(liveView(left), view.get());
  EXPECT_NE(liveView(right), view.get());

  // Changing the viewport afterwards must not create a new view, which leaves those of the paper
  // and of the left viewport.
  open.window->eraseView(liveView(right)); // a view that the application removes does not come back
  openAs<KvDbViewport>(right)->setWidth(50);
  EXPECT_EQ(open.window->numViews(), 2);
}

TEST_F(Windows, drawNothingWithoutTheirPaperAndChangeNothing) {
  database->startUndoRecord();
  database->setCurrentLayout(first); // adds the overall viewport
  OpenWindow open(first);
  open.update();
  EXPECT_EQ(numVisible(open), 1);
  database->undo();
  // Without its overall viewport, the sheet is blank. The update must not add a new one, since
  // that would end redo, which is needed next.
  open.update();
  EXPECT_EQ(numVisible(open), 0);
  ASSERT_TRUE(database->hasRedo());
  database->redo();
  open.update();
  EXPECT_EQ(numVisible(open), 1);

  database->undo();
  // The viewport that comes now has another id than the one the window knew, so the window has to
  // find it anew.
  database->setCurrentLayout(first); // adds another overall viewport
  // The first update breaks off in the middle, and the next one must still arrive at the complete
  // picture.
  open.device->failsIn = 2;
  EXPECT_THROW(open.update(), DeviceFailed);
  open.update();
  EXPECT_EQ(numVisible(open), 1);
  // The layout is left before it is deleted, while its window stays open and has nothing more to
  // show.
  database->setCurrentLayout(model);
  database->deleteLayout(L"Layout1");
  open.update();
  EXPECT_EQ(numVisible(open), 0);
}

TEST_F(Windows, drawNoMoreViewportsThanMAXACTVP) {
  visit(first);
  addLine(database->getModelSpaceId());
  database->setMAXACTVP(10);
  OpenWindow open(first);
  open.update();
  std::vector<KvDbObjectId> viewports;
  // A grid of ten by ten. For i = 57, the centre is (20 + 7 * 22, 20 + 5 * 15) = (174, 95).
  for (int i = 0; i < 100; ++i) viewports.push_back(addViewport(first, {20.0 + i % 10 * 22, 20.0 + i / 10 * 15, 0}));
  // Its centre lies far off the sheet, so it takes none of the places allowed by MAXACTVP.
  const KvDbObjectId outside = addViewport(first, {1000, 100, 0});
  open.update();
  const auto views = open.views();
  EXPECT_EQ(numViewports(open), 9); // the paper is the tenth
  const auto isDrawn = [&](KvDbStub* id) { return views.contains({id, KvGsClientViewInfo::kForViewport}); };
  // The viewports added last get the nine places: 91 to 99.
  for (int i = 91; i < 100; ++i) EXPECT_TRUE(isDrawn(viewports[i])) << i;
  EXPECT_FALSE(isDrawn(outside));

  const KvSmartPtr<KvGsPaperLayoutHelper> sheet(open.window);
  using Sheet = KvGsPaperLayoutHelper;
  // Each call changes one filter and leaves the others as they are. Without the limit there are
  // 100 viewports, without the filter for those off the screen 101, and with a least size of 500
  // none is left.
  sheet->setViewportFilter(Sheet::kFilterMaxActive, Sheet::kBranchDisplay, Sheet::kFilterModeOff);
  open.update();
  EXPECT_EQ(numViewports(open), 100);
  sheet->setViewportFilter(Sheet::kFilterOffScreen, Sheet::kBranchDisplay, Sheet::kFilterModeMark);
  open.update();
  EXPECT_EQ(numViewports(open), 101);
  sheet->setViewportFilter(Sheet::kFilterTooSmall, Sheet::kBranchDisplay, Sheet::kFilterModeHide, 500);
  open.update();
  EXPECT_EQ(numViewports(open), 0);
}

TEST_F(Windows, takeFurtherViewsFromTheApplication) {
  visit(first);
  const KvDbObjectId id = addViewport(first);
  OpenWindow open(first), other(first);
  const KvSmartPtr<KvGsPaperLayoutHelper> sheet(open.window);
  const KvDbViewportPtr viewport = id.safeOpenObject();
  // This is a second view of a viewport that already has one, which makes three with the paper. It
  // also becomes the active view.
  const KvGsViewPtr paper = sheet->overallView(), added = sheet->addViewport(viewport);
  ASSERT_EQ(sheet->numViews(), 3);
  EXPECT_EQ(sheet->viewAt(2), added.get());
  EXPECT_EQ(sheet->activeView(), added);
  // Gives the added view a field height of 1, so that the 1000 after the sync can only come from
  // the viewport.
  added->setView({0, 0, 1}, {}, KvGeVector3d::kYAxis, 1, 1, KvGsView::kParallel);
  sheet->syncViewportView(added, viewport);
  EXPECT_NEAR(added->fieldHeight(), 1000, 1e-9);

  sheet->setOverallView(added);
  EXPECT_EQ(sheet->overallView(), added);
  sheet->setOverallView(paper);
  // A view of another window must be refused. The last check shows that the failed calls have left
  // the overall view alone.
  KvGsView* const foreign = other.window->viewAt(0);
  EXPECT_EQ(errorCodeOf([&] { sheet->setOverallView(foreign); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { sheet->syncViewportView(foreign, viewport); }), eInvalidInput);
  EXPECT_EQ(errorCodeOf([&] { sheet->addViewport(nullptr); }), eNullPointer);
  EXPECT_EQ(sheet->overallView(), paper);
}

TEST_F(Windows, shareTheLinkOfAViewport) {
  // A viewport links to one view at a time, that of the window opened last or relinked last. The
  // link is moved to window a, so closing a must pass it on to b, whereas closing b must leave it.
  // When the second window closes, it has to clear the link even with its reactors disabled.
  for (const bool firstClosesFirst : {true, false}) {
    auto a = std::make_unique<OpenWindow>(model), b = std::make_unique<OpenWindow>(model);
    // These pointers keep both views alive for the comparisons after their windows have closed.
    const KvGsViewPtr viewA = a->window->viewAt(0), viewB = b->window->viewAt(0);
    EXPECT_EQ(liveView(tile()), viewB.get());
    a->window->relinkViewsToDatabase();
    EXPECT_EQ(liveView(tile()), viewA.get());
    (firstClosesFirst ? a : b).reset();
    EXPECT_EQ(liveView(tile()), (firstClosesFirst ? viewB : viewA).get());
    (firstClosesFirst ? b : a)->context->disableLayoutHelperLinkReactors(true);
    (firstClosesFirst ? b : a).reset();
    EXPECT_EQ(liveView(tile()), nullptr);
  }
}

TEST_F(Windows, makeTheLiveCameraKnown) {
  visit(first);
  const KvDbObjectId id = addViewport(first);
  OpenWindow open(first);
  edit(first)->setActiveViewportId(id);
  EXPECT_EQ(open.window->activeView(), KvGsViewPtr(liveView(id)));
  KvGsView* const view = liveView(id);
  // The camera is changed in the view alone. The system variables must show it at once, without an
  // update.
  view->setView({7, 8, 1}, {7, 8, 0}, {0, 1, 0}, 60, 30, KvGsView::kParallel);
  EXPECT_EQ(database->getSysVar(L"VIEWSIZE")->getDouble(), 30);
  EXPECT_EQ(database->getSysVar(L"VIEWCTR")->getPoint3d(), KvGePoint3d(7, 8, 0));
  openAs<KvDbViewport>(id)->setViewHeight(50); // the drawing has the last word
  EXPECT_EQ(database->getSysVar(L"VIEWSIZE")->getDouble(), 50);
  // While the reactors are disabled, the view keeps its 50 although the viewport has 70. The next
  // update after they are enabled catches up.
  open.context->disableLayoutHelperLinkReactors(true);
  openAs<KvDbViewport>(id)->setViewHeight(70);
  EXPECT_EQ(view->fieldHeight(), 50);
  open.context->disableLayoutHelperLinkReactors(false);
  open.update();
  EXPECT_EQ(view->fieldHeight(), 70);
  // Visibility follows the viewport without an update in between.
  openAs<KvDbViewport>(id)->setOff();
  EXPECT_FALSE(view->isVisible());
  openAs<KvDbViewport>(id)->setOn();
  EXPECT_TRUE(view->isVisible());

  const KvSmartPtr<KvGsPaperLayoutHelper> sheet(open.window);
  // The overall view stays upright whatever twist its viewport has.
  openAs<KvDbViewport>(look(first)->overallVportId())->setTwistAngle(1);
  EXPECT_EQ(sheet->overallView()->upVector(), KvGeVector3d::kYAxis);
}

// A save converts the viewports and takes that back, while the application may have one open.
TEST_F(Windows, keepWhatTheUserSeesDuringSaves) {
  for (const KvDbObjectId& layout : {first, second}) visit(layout);
  const KvDbObjectId ids[] = {addViewport(first), addViewport(first, {200, 100, 0})};
  OpenWindow sheet(first), plan(model);
  KvGsView *const shown = liveView(ids[0]), *const hidden = liveView(ids[1]), *const tileView = plan.window->viewAt(0);
  // Stands for an application that moves the camera and changes the mode in the view without
  // writing to the drawing.
  const auto zoom = [](KvGsView* view, double height) {
    view->setView({7, 8, 1}, {7, 8, 0}, {0, 1, 0}, height, height, KvGsView::kParallel);
    view->setMode(KvDb::kHiddenLine);
  };
  for (OpenWindow* open : {&sheet, &plan}) open->update();
  hidden->hide();
  for (const KvDbWriteOptions& options : {KvDbWriteOptions(), {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC12}})
    for (const bool isChanging : {false, true, false}) {
      SCOPED_TRACE(testing::Message() << options.version << (isChanging ? ", with an open viewport" : ""));
      for (KvGsView* view : {shown, hidden, tileView}) zoom(view, 30);
      {
        const KvDbViewportPtr viewport = openAs<KvDbViewport>(ids[0]);
        const KvDbViewportTableRecordPtr record = openAs<KvDbViewportTableRecord>(tile());
        // Changes both objects while they are still open during the save. The views must then take
        // the 50 from the drawing, and the mode of the drawing with it.
        if (isChanging) viewport->setViewHeight(50), record->setHeight(50);
        fileOf(database, options);
      }
      for (OpenWindow* open : {&sheet, &plan}) open->update();
      for (const KvGsView* view : {shown, tileView}) {
        EXPECT_EQ(view->fieldHeight(), isChanging ? 50 : 30);
        EXPECT_EQ(view->mode() == KvDb::kHiddenLine, !isChanging);
      }
      // The viewport behind this view is not changed, so zoom and hiding must survive each save.
      EXPECT_EQ(hidden->fieldHeight(), 30);
      EXPECT_FALSE(hidden->isVisible());
    }
}

TEST_F(Windows, outliveTheirDrawing) {
  visit(first);
  addViewport(first);
  for (const KvDbObjectId& layout : {model, first}) {
    // Windows that closed long ago must leave nothing in the drawing that is called when it goes.
    for (int i = 0; i < 500; ++i) OpenWindow(layout).update();
  }
  std::vector<std::unique_ptr<OpenWindow>> windows;
  for (int i = 0; i < 10; ++i) windows.push_back(std::make_unique<OpenWindow>(i % 2 ? model : first));
  for (const auto& open : windows) open->update();
  // Ends the drawing under ten open windows. From here on, each call has to cope with its absence.
  database.release();
  for (const auto& open : windows) {
    EXPECT_TRUE(open->device->needsUpdate());
    // The device has asked for this update, which removes what it still showed of the drawing.
    open->device->update(nullptr);
    EXPECT_EQ(open->device->numViews(), 0);
    open->window->update();
    EXPECT_EQ(open->window->numViews(), 0);
    EXPECT_TRUE(open->window->activeView().isNull());
    EXPECT_TRUE(open->window->layoutId().isNull());
    open->window->eraseAllViews();
    open->window->relinkViewsToDatabase();
    EXPECT_FALSE(open->window->setActiveViewport(KvGePoint2d(1, 1)));
  }
}

// A class of the application may release the drawing while others read it.
TEST_F(Windows, andOtherReadersMayLoseTheirDrawing) {
  // Counts how often an object is opened and releases the drawing at the opening numbered last.
  // With last = 0 this cannot happen, since heard is at least 1 when they are compared.
  struct Overrule : KvStaticRxObject<KvDbObjectOverrule> {
    bool isApplicable(const KvRxObject*) const override { return true; }
    KvResult open(KvDbObject*, KvDb::OpenMode) override { return ++heard == last ? (drawing->release(), eOk) : eOk; }
    KvDbDatabasePtr* drawing;
    int heard = 0, last = 1;
  } overrule;
  overrule.drawing = &database;
  const std::pair<const char*, std::function<void(KvDbDatabase*)>> readers[] = {
      {"extents", [](KvDbDatabase* drawing) { drawing->updateExt(true); }},
      {"unused objects",
       [](KvDbDatabase* drawing) {
         KvDbObjectIdArray ids{drawing->getLayerZeroId()};
         drawing->purge(ids);
       }},
      {"references",
       [](KvDbDatabase* drawing) {
         KvUInt32 count = 0;
         drawing->countHardReferences({drawing->getLayerZeroId()}, &count);
       }},
      {"selection", [](KvDbDatabase* drawing) { (void)KvDbSelectionSet::select(drawing); }},
      {"window", [](KvDbDatabase* drawing) { OpenWindow(drawing->findLayoutNamed(L"Model")).update(); }},
  };
  KvRxOverrule::addOverrule(KvDbObject::desc(), &overrule, KvRx::kObjectOverrule);
  for (const auto& [name, read] : readers)
    for (bool isOver = false; !isOver; ++overrule.last) {
      SCOPED_TRACE(testing::Message() << name << ", " << overrule.last);
      // The release in the round before has ended the old drawing, so each round needs a new one.
      database = services.createDatabase();
      for (int i = 0; i < 3; ++i) addLine(database->getModelSpaceId());
      overrule.heard = 0;
      // Switched on for the reader alone, so that the openings during the preparation do not
      // count.
      KvRxOverrule::s_bIsOverruling = true;
      try {
        // The reader gets a plain pointer. A smart pointer held here would keep the drawing alive
        // and defeat the release.
        read(database.get());
      } catch (const KvError&) { // the drawing is gone
      }
      KvRxOverrule::s_bIsOverruling = false;
      isOver = overrule.heard < overrule.last;
      if (!isOver) continue;
      // A reader that opens nothing would pass without having been tested.
      EXPECT_GT(overrule.last, 1);
      // The loop adds 1 to this before it ends, so the next reader begins with the first opening.
      overrule.last = 0;
    }
  KvRxOverrule::removeOverrule(KvDbObject::desc(), &overrule, KvRx::kObjectOverrule);
}

TEST_F(Windows, leaveTheDeviceToTheNextOne) {
  visit(first);
  addViewport(first);
  edit(first)->setDrawViewportsFirst(true);
  OpenWindow open(first);
  open.update();
  // The new views are set up while the old window still exists. The device must end with the one
  // tile of model space and none of the views of the sheet.
  open.window = KvDbGsManager::setupLayoutViews(model, open.device, open.context);
  EXPECT_EQ(open.device->numViews(), 1);
  open.window.release();
  database.release();
  open.device->update(nullptr);
  EXPECT_EQ(open.device->numViews(), 0);
}

TEST_F(Windows, needNoApplicationServices) {
  // Created directly instead of through the services of the fixture, so that opening a window
  // cannot depend on them.
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  for (const KvChar* layout : {L"Model", L"Layout1"})
    EXPECT_NO_THROW(OpenWindow(drawing->findLayoutNamed(layout)).update());
}

TEST_F(Windows, leaveNoViewsIfTheyCannotBeOpened) {
  visit(first);
  addViewport(first);
  const auto device = KvRxObjectImpl<FragileDevice>::createObject(KvGsDCRect(0, 600, 840, 0));
  const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
  // The context has no drawing yet. Each of these three calls lacks something else and must report
  // it with its own error.
  EXPECT_EQ(errorCodeOf([&] { KvDbGsManager::setupActiveLayoutViews(device, context); }), eNoDatabase);
  context->setDatabase(database);
  EXPECT_EQ(errorCodeOf([&] { KvDbGsManager::setupActiveLayoutViews(nullptr, context); }), eNullPointer);
  EXPECT_EQ(errorCodeOf([&] { KvDbGsManager::setupLayoutViews({}, device, context); }), eNullObjectId);
  // Fails at the first to the fourth chance, which lie at different depths of the setup. The next
  // number is noted beforehand, so that it does not depend on what the device does to its counter.
  for (device->failsIn = 1; device->failsIn < 5;) {
    const int next = device->failsIn + 1;
    EXPECT_THROW(KvDbGsManager::setupActiveLayoutViews(device, context), DeviceFailed);
    EXPECT_EQ(device->numViews(), 0);
    device->failsIn = next;
  }
  // A failed setup must not leave a link from the drawing to a view that no longer exists.
  EXPECT_EQ(liveView(look(first)->overallVportId()), nullptr);
}

using WindowThreads = Windows;

// Several threads open, draw and close windows on one drawing. The pictures must equal those made
// before by a single thread. The other name of the fixture puts the test into a suite of its own,
// which a filter can pick out.
TEST_F(WindowThreads, showTheSame) {
  visit(first);
  addViewport(first);
  addLine(database->getModelSpaceId());
  const auto picturesOf = [&] {
    std::string pictures;
    for (const KvDbObjectId& layout : {model, first}) {
      OpenWindow open(layout);
      open.update();
      pictures += open.device->picture();
    }
    return pictures;
  };
  const std::string expected = picturesOf();
  constexpr int kThreads = 4;
  // The mode is set before the threads begin and taken back after the last one has been joined.
  database->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(kThreads);
  std::vector<std::thread> threads;
  std::atomic<int> numWrong{0};
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&] {
      // Wrong pictures are counted in an atomic and checked at the end, out of 4 * 20 = 80
      // comparisons.
      for (int round = 0; round < 20; ++round) numWrong += picturesOf() != expected;
    });
  for (std::thread& thread : threads) thread.join();
  kvThreadsStop(kThreads);
  database->setMultiThreadedMode(KvDb::kSTMode);
  EXPECT_EQ(numWrong, 0);
  EXPECT_EQ(liveView(tile()), nullptr);
}

TEST_F(RealDrawings, openInWindows) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& file : all(extension)) {
      SCOPED_TRACE(file.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(file.bytes()).get());
      const auto access = KvDbBaseDatabasePE::cast(drawing);
      // The ids are collected first, so that no iterator is in use while the windows prepare the
      // layouts.
      std::vector<KvDbObjectId> layouts;
      for (const auto it = access->layouts(drawing); !it->done(); it->next())
        layouts.push_back(access->getId(it->object()));
      for (const KvDbObjectId& layout : layouts) {
        OpenWindow open(layout);
        open.update();
        Changes changes;
        // Added after the first window, which may have to prepare the layout. The second one must
        // change nothing.
        drawing->addReactor(&changes);
        OpenWindow again(layout);
        again.update();
        EXPECT_TRUE(open.device->picture() == again.device->picture());
        EXPECT_EQ(changes.count, 0);
        drawing->removeReactor(&changes);
      }
    }
}

} // namespace
