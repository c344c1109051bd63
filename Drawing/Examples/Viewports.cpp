// A plan in a layout: the whole house at 1:50, and its door at 1:10 without the furniture.
#include "Chapters.h"
#include "DbAnnotationScale.h"
#include "DbBlockTableRecord.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbViewport.h"
#include "Ge/KvGeMatrix3d.h"

namespace {

// Centre and size are in paper units, `inModel` is the model point shown at the centre, and
// `scale` is the denominator: 50 means 1:50. The viewport goes to the current paper space, so the
// layout must be chosen before the call. It is returned still open for writing.
KvDbViewportPtr placeViewport(KvDbDatabase* drawing, const KvGePoint3d& onPaper, const KvGePoint2d& inModel,
                              int scale) {
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  viewport->setDatabaseDefaults(drawing);
  viewport->setCenterPoint(onPaper);
  viewport->setWidth(120);
  viewport->setHeight(160);
  viewport->setViewCenter(inModel);
  // Paper units per model unit: at 1:50 the factor is 0.02, so 120 by 160 on the paper show 6000
  // by 8000 of the model.
  viewport->setCustomScale(1.0 / scale);
  KvDbBlockTableRecordPtr(drawing->getPaperSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(viewport);
  return viewport;
}

void printViewport(const KvDbViewport* viewport) {
  const KvGeVector3d half(viewport->width() / 2, viewport->height() / 2, 0);
  // Maps the paper back to the model, so that two opposite corners of the frame give the visible
  // area. At 1:50 around (2500, 3500) that is (-500, -500) to (5500, 7500).
  const KvGeMatrix3d toModel = viewport->msWcsToPsWcs().inverse();
  const KvGePoint3d from = toModel * (viewport->centerPoint() - half), to = toModel * (viewport->centerPoint() + half);
  KvDbObjectIdArray frozen;
  viewport->getFrozenLayerList(frozen);
  std::printf("  viewport %d at 1:%g shows (%g, %g) to (%g, %g), frozen layers: %d\n", viewport->number(),
              1 / viewport->customScale(), from.x, from.y, to.x, to.y, int(frozen.size()));
}

} // namespace

void showViewports(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  const KvDbLayerTableRecordPtr furniture = KvDbLayerTableRecord::createObject();
  furniture->setName(L"Furniture");
  KvDbObjectIdArray hidden;
  hidden.append(KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(furniture));

  drawing->setCurrentLayout(L"Layout1");
  placeViewport(drawing, {65, 95, 0}, {2500, 3500}, 50);
  KvDbObjectId detail;
  {
    // The inner block closes the viewport at its end, before the loop below opens it again for
    // reading. The id outlives it and serves to activate the viewport later.
    const KvDbViewportPtr door = placeViewport(drawing, {195, 95, 0}, {1500, 400}, 10);
    door->freezeLayersInViewport(hidden);
    door->setUcs({1000, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
    detail = door->objectId();
  }

  const KvDbLayoutPtr sheet = drawing->currentLayoutId().safeOpenObject(KvDb::kForWrite);
  // The overall viewport stands for the sheet itself and is no window to the model, so it is left
  // out.
  for (const KvDbObjectId& id : sheet->getViewportArray())
    if (id != sheet->overallVportId()) printViewport(KvDbViewportPtr(id.safeOpenObject()));
  sheet->setActiveViewportId(detail);
  drawing->setCANNOSCALE(
      drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(L"1:10"));
  std::printf("  working at the door: UCSORG x = %g, CANNOSCALE %s\n", drawing->getUCSORG().x,
              drawing->getCANNOSCALE()->getName().toUtf8().c_str());
}
