// What a window or a plot shows does not depend on the current tab.
#include "../Annotation/AnnotationScales.h"
#include "DbLayout.h"
#include "DbLinetypeTableRecord.h"
#include "DbLinetypeTable.h"
#include "DbViewport.h"
#include "OpenWindow.h"
#include "RealDrawings.h"

namespace {

// Builds a drawing in which a wrong scale is visible in the picture. Model space and the sheet
// each get a dashed line and three tags, one for each of the scales 1:50, 1:20 and 1:1. The
// viewport on the sheet has 1:50, the model tab 1:20 and the paper 1:1, so each view must show a
// different one of the tags. The tests then change the current tab and compare pictures.
class Tabs : public AnnotationScales {
protected:
  Tabs() {
    const auto linetype =
        openAs<KvDbLinetypeTableRecord>(addRecord<KvDbLinetypeTableRecord>(database->getLinetypeTableId(), L"Dashed"));
    linetype->setNumDashes(2);
    linetype->setDashLengthAt(0, 0.5);
    // A negative length is a gap. Dash and gap add up to the pattern length of 1.
    linetype->setDashLengthAt(1, -0.5);
    linetype->setPatternLength(1);
    dashed = linetype->objectId();
    database->setMSLTSCALE(true);
    database->setANNOALLVISIBLE(false);
    database->setCANNOSCALE(scale(L"1:20"));
    // Has to come before the blocks are used, since getPaperSpaceId() means the sheet that is
    // current.
    database->setCurrentLayout(sheet);
    const KvDbViewportPtr viewport = KvDbViewport::createObject();
    viewport->setCenterPoint({4, 4, 0});
    viewport->setWidth(6);
    viewport->setHeight(6);
    viewport->setViewHeight(300); // 1:50
    block(database->getPaperSpaceId())->appendKvDbEntity(viewport);
    viewport->setOn();
    EXPECT_EQ(viewport->setAnnotationScale(scale(L"1:50")), eOk);
    edit(sheet)->setDrawViewportsFirst(true);
    for (const KvDbObjectId& space : {database->getModelSpaceId(), database->getPaperSpaceId()}) {
      EXPECT_EQ(openAs<KvDbEntity>(addLine(space, {0, 0, 0}, {9, 5, 0}))->setLinetype(dashed), eOk);
      for (const KvChar* each : {L"1:50", L"1:20", L"1:1"}) {
        const KvDbBlockReferencePtr tag = place(door, {1, 1, 0}, space);
        // The wanted scale is added before the others are removed, so that the tag is at no time
        // without a scale.
        if (!has(tag, each)) {
          EXPECT_EQ(addScale(tag, each), eOk);
        }
        for (const KvChar* other : {L"1:50", L"1:20", L"1:1"})
          if (has(tag, other) && KvString(other) != each) {
            EXPECT_EQ(removeScale(tag, other), eOk);
          }
      }
    }
  }
  static KvDbLayoutPtr edit(const KvDbObjectId& id) { return openAs<KvDbLayout>(id); }

  const KvDbObjectId model = database->findLayoutNamed(L"Model"), sheet = database->findLayoutNamed(L"Layout1"),
                     other = database->findLayoutNamed(L"Layout2");
  KvDbObjectId dashed;
};

size_t count(const std::string& picture, const std::string& what) {
  size_t found = 0;
  for (size_t at = 0; (at = picture.find(what, at)) != std::string::npos; ++at) ++found;
  return found;
}

TEST_F(Tabs, showTheSameWhicheverIsCurrent) {
  for (const OpenWindow::Kind kind : {OpenWindow::kScreen, OpenWindow::kPlot})
    for (const KvDbObjectId& shown : {model, sheet}) {
      SCOPED_TRACE(testing::Message() << (kind == OpenWindow::kPlot ? "plot of " : "window on ")
                                      << edit(shown)->getLayoutName().toUtf8());
      database->setCurrentLayout(shown);
      // Opened while its own tab is current, this window gives the expected picture and then stays
      // open through all changes of tab.
      OpenWindow staying(shown, kind);
      staying.update();
      const std::string expected = staying.device->picture();
      // Each view has a dashed line and one of the tags. A sheet also has the border of its viewport and, on the
      // screen, that of the paper and of its margins.
      EXPECT_EQ(count(expected, "<polyline"), shown == model ? 2u : kind == OpenWindow::kPlot ? 5u : 7u);
      EXPECT_EQ(count(expected, "stroke-dasharray"), shown == model ? 1u : 2u);
      // Ends with the tab it began with, so that the way back is covered too.
      for (const KvDbObjectId& current : {model, sheet, other, model}) {
        database->setCurrentLayout(current);
        OpenWindow opened(shown, kind);
        for (OpenWindow* open : {&opened, &staying}) {
          open->update();
          EXPECT_EQ(open->device->picture(), expected) << edit(current)->getLayoutName().toUtf8();
        }
      }
    }
}

TEST_F(Tabs, leaveTheLinetypeScaleOfTheApplicationAlone) {
  database->setCurrentLayout(model);
  OpenWindow open(model);
  const KvGsViewPtr view = open.window->activeView();
  std::string pictures[2];
  // For each factor, the first picture is made with the model current and the second with the
  // sheet current, and both must be equal.
  for (const double factor : {2.0, 3.0})
    for (std::string& picture : pictures) {
      view->setLinetypeScaleMultiplier(factor);
      database->setCurrentLayout(&picture == pictures ? model : sheet);
      // The second update would show a scale that is multiplied again each time.
      for (int i = 0; i < 2; ++i) open.update();
      picture = open.device->picture();
      EXPECT_EQ(picture, pictures[0]);
    }
  database->setCurrentLayout(model);
  open.update();
  // The factor must come back unchanged, without the scale of the drawing in it.
  EXPECT_EQ(view->linetypeScaleMultiplier(), 3);
}

TEST_F(RealDrawings, lookTheSameOnEveryTab) {
  for (const RealDrawing& file : all(".dwg")) {
    const KvDbDatabasePtr drawing = services.readFile(streamOf(file.bytes()).get());
    const auto access = KvDbBaseDatabasePE::cast(drawing);
    std::vector<KvDbObjectId> layouts;
    for (const auto it = access->layouts(drawing); !it->done(); it->next())
      layouts.push_back(access->getId(it->object()));
    // At most four layouts keep the time for large drawings in bounds.
    if (layouts.size() > 4) layouts.resize(4);
    for (const KvDbObjectId& shown : layouts) {
      SCOPED_TRACE(file.name + ", " + KvDbLayoutPtr(shown.safeOpenObject())->getLayoutName().toUtf8());
      std::string first;
      // The first picture is made with the shown layout current, and the others are measured
      // against it.
      for (const KvDbObjectId& current : {shown, layouts.front(), layouts.back()}) {
        drawing->setCurrentLayout(current);
        OpenWindow plot(shown, OpenWindow::kPlot);
        plot.update();
        if (first.empty()) first = plot.device->picture();
        // Compared outside EXPECT_EQ, which would print both pictures in full on a failure.
        EXPECT_TRUE(plot.device->picture() == first);
      }
    }
  }
}

} // namespace
