// Selection: a window drawn in both directions, all entities of one type, and a click on a door that is seen through a
// viewport on the paper.
#include "Chapters.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbSelectionSet.h"
#include "DbViewport.h"

namespace {

// Selects entities by window, by type and by a click, and prints what was found. drawPlan()
// supplies the model space that the searches work on, so it runs first. The two windows have the
// same corners in opposite order. clickOnPaper() comes last, because it switches to a paper layout
// and adds a viewport there, through which it reaches a line inside the door block.
KvDbObjectId addLine(KvDbBlockTableRecord* block, const KvGePoint3d& start, const KvGePoint3d& end) {
  const KvDbLinePtr line = KvDbLine::createObject();
  line->setStartPoint(start);
  line->setEndPoint(end);
  return block->appendKvDbEntity(line);
}

void print(const char* what, const KvDbSelectionSet* selected) {
  std::printf("%s:", what);
  for (const KvDbObjectId& id : selected->objectIdArray())
    std::printf(" %s", id.safeOpenObject()->isA()->dxfName().toUtf8().c_str());
  std::printf("\n");
}

void drawPlan(KvDbDatabase* drawing) { // two walls, a column and a door
  const KvDbBlockTableRecordPtr door = KvDbBlockTableRecord::createObject();
  door->setName(L"Door");
  // The block joins the drawing before it gets its lines, and its objectId() is needed for the
  // reference below.
  KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(door);
  addLine(door, {0, 0, 0}, {0, 90, 0});
  addLine(door, {0, 90, 0}, {90, 0, 0});

  const KvDbBlockTableRecordPtr plan = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  addLine(plan, {0, 0, 0}, {300, 0, 0});
  addLine(plan, {0, 0, 0}, {0, 400, 0});
  const KvDbCirclePtr column = KvDbCircle::createObject();
  column->setCenter({150, 200, 0});
  column->setRadius(20);
  plan->appendKvDbEntity(column);
  const KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(door->objectId());
  reference->setPosition({300, 0, 0});
  plan->appendKvDbEntity(reference);
}

void clickOnPaper(KvDbDatabase* drawing) {
  // The layout is switched first, because the paper space and the layout id used below are those
  // of the current layout.
  drawing->setCurrentLayout(L"Layout1");
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  viewport->setDatabaseDefaults(drawing);
  viewport->setCenterPoint({100, 100, 0});
  viewport->setWidth(100);
  viewport->setHeight(100);
  viewport->setViewCenter({200, 200});
  viewport->setCustomScale(1.0 / 5);
  KvDbBlockTableRecordPtr(drawing->getPaperSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(viewport);

  const KvDbObjectId paper = KvDbLayoutPtr(drawing->currentLayoutId().safeOpenObject())->overallVportId();
  // The click is 29 to the right of the viewport's centre and 31 below it. At a scale of 1:5 this
  // is (200 + 145, 200 - 155) = (345, 45) in the plan. The door stands at (300, 0), so the point
  // is (45, 45) in its block, the middle of the line from (0, 90) to (90, 0).
  const KvGePoint3d click(129, 69, 0);
  const KvDbSelectionSetPtr picked =
      KvDbSelectionSet::select(paper, 1, &click, KvDbVisualSelection::kPoint,
                               KvDbSelectionSet::kThroughViewports | KvDbSelectionSet::kWithContainers);
  KvDbFullSubentPath path; // the viewport, the door, and the line in it
  if (!picked->getSubentity(viewport->objectId(), 0, path)) return;
  const KvDbLinePtr line = path.objectIds().last().safeOpenObject();
  // The line is opened in its block, so its end is printed as (90, 0) and not as (390, 0) in the
  // plan.
  std::printf("A click on the paper found the line to (%g, %g) of the door\n", line->endPoint().x, line->endPoint().y);
}

} // namespace

void showSelection(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  drawPlan(drawing);
  // The first wall and the column lie inside this window. The second wall ends at y = 400 and the
  // door reaches x = 390, so both cross its edge and are caught only when it is drawn to the left.
  const KvGePoint3d toTheRight[] = {{-10, -10, 0}, {310, 300, 0}}, toTheLeft[] = {{310, 300, 0}, {-10, -10, 0}};
  print("A window drawn to the right caught",
        KvDbSelectionSet::select(drawing->activeViewportId(), 2, toTheRight, KvDbVisualSelection::kBox));
  print("The same window drawn to the left caught",
        KvDbSelectionSet::select(drawing->activeViewportId(), 2, toTheLeft, KvDbVisualSelection::kBox));
  // Group code 0 holds the DXF name of an entity, the same name that print() writes.
  print("All lines", KvDbSelectionSet::select(drawing, KvResBuf::newRb(0, L"LINE")));
  clickOnPaper(drawing);
}
