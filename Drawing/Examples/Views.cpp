// Named views, each with its own UCS, and a model-space viewport that shows them.
#include "Chapters.h"
#include "DbViewTable.h"
#include "DbViewportTable.h"
#include "Gi/KvAbstractViewPE.h"

namespace {

void print(const char* title, const KvGeVector3d& v) { std::printf("  %s (%g, %g, %g)", title, v.x, v.y, v.z); }

void addView(KvDbDatabase* drawing, const KvString& name, const KvGeVector3d& direction, KvDb::OrthographicView side) {
  const KvDbViewTableRecordPtr view = KvDbViewTableRecord::createObject();
  view->setName(name);
  KvDbViewTablePtr(drawing->getViewTableId().safeOpenObject(KvDb::kForWrite))->add(view);
  view->setViewDirection(direction);
  view->setUcs(side);
  view->setCategoryName(L"House");
}

// When the active viewport is closed, the UCS of the drawing is updated.
void goTo(KvDbDatabase* drawing, const KvDbViewTableRecord* view) {
  const KvDbViewportTableRecordPtr tile = drawing->activeViewportId().safeOpenObject(KvDb::kForWrite);
  const KvAbstractViewPEPtr camera(tile);
  camera->setView(tile, view);
  camera->setUcs(tile, view);
}

} // namespace

void showViews(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  drawing->setUCSBASEORG(KvDb::kFrontView, {0, -4000, 0}); // the position of the front wall
  addView(drawing, L"Plan", {0, 0, 1}, KvDb::kTopView);
  addView(drawing, L"Front", {0, -1, 0}, KvDb::kFrontView);

  const KvDbViewTablePtr views = drawing->getViewTableId().safeOpenObject();
  for (const KvDbViewTableRecordPtr view : views->records()) {
    goTo(drawing, view);
    std::printf("%s, %-6s", view->getCategoryName().toUtf8().c_str(), view->getName().toUtf8().c_str());
    print("seen from", view->viewDirection());
    print("UCSORG", drawing->getUCSORG().asVector());
    print("UCSXDIR", drawing->getUCSXDIR());
    print("UCSYDIR", drawing->getUCSYDIR());
    std::printf("\n");
  }
}
