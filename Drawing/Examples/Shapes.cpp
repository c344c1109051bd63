// Drawing with the entity module: a slotted plate and its label. The example calculates their extents, mirrors and
// explodes them.
#include "Chapters.h"
#include "DbBlockTableRecord.h"
#include "DbPolyline.h"
#include "DbText.h"
#include "Ge/KvGeExtents3d.h"
#include "Ge/KvGeMatrix3d.h"
#include "Ge/KvGePlane.h"

void printExtents(const char* what, const KvGiDrawable* drawable) {
  KvGeExtents3d box;
  if (drawable->getGeomExtents(box) != eOk) return;
  const KvGePoint3d low = box.minPoint(), high = box.maxPoint();
  std::printf("%s: from (%.2f, %.2f) to (%.2f, %.2f)\n", what, low.x, low.y, high.x, high.y);
}

void showShapes(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(false);
  drawing->initialize(KvDb::kMetric);
  const KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);

  const KvDbPolylinePtr plate = KvDbPolyline::createObject();
  plate->addVertex({10, 0});
  plate->addVertex({50, 0}, 1); // a half circle to the next vertex
  plate->addVertex({50, 20});
  plate->addVertex({10, 20});
  plate->setClosed(true);
  space->appendKvDbEntity(plate);

  const KvDbTextPtr label = KvDbText::createObject();
  label->setDatabaseDefaults(drawing); // sets the current style, height and layer
  label->setTextString(L"%%c20");
  label->setHorizontalMode(KvDb::kTextMiddle);
  label->setAlignmentPoint({50, 10, 0});
  space->appendKvDbEntity(label);
  printExtents("The plate", plate);
  printExtents("Its label", label);

  kvThrowIfFailed(plate->transformBy(KvGeMatrix3d::mirroring(KvGePlane::kYZPlane)));
  KvArray<KvRxObjectPtr> pieces;
  kvThrowIfFailed(plate->explode(pieces));
  for (const KvRxObjectPtr& piece : pieces)
    printExtents(("Mirrored, " + piece->isA()->dxfName().toUtf8()).c_str(), KvDbEntityPtr(piece));
}
