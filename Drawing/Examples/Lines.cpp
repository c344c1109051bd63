// Drawing: a program that knows nothing of entities, blocks and layers receives all the lines of a plan, each with its
// layer, colour, width and dashes. Programs that display or export drawings work in this way.
#include "Chapters.h"
#include "DbArc.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbLinetypeTable.h"
#include "DbLinetypeTableRecord.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "GiContextForDbDatabase.h"
#include <numbers>

class LinePrinter : public KvGiGeometrySimplifier {
public:
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    const KvGiStroke& stroke = drawContext()->stroke();
    const KvDbLayerTableRecordPtr layer = KvDbObjectId(stroke.layer).safeOpenObject();
    std::printf("%-6s #%06X  %.2f mm  %-10s", layer->getName().toUtf8().c_str(), stroke.color,
                stroke.lineWeight / 100.0, stroke.dashes.empty() ? "continuous" : "dashed");
    for (const double dash : stroke.dashes) std::printf(" %g", dash);
    std::printf("  %d points from (%.0f, %.0f) to (%.0f, %.0f)\n", count, points[0].x, points[0].y, points[count - 1].x,
                points[count - 1].y);
  }
};

static void printLines(KvDbDatabase* drawing) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(drawing, false);
  LinePrinter printer;
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer; // use KvGsViewImpl instead for a picture that is seen by a camera
  vectorizer.setContext(&context);
  vectorizer.setDestGeometry(printer);
  printer.setDrawContext(&vectorizer);
  vectorizer.draw(KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject()));
}

template<class Record> static KvSmartPtr<Record> addRecord(const KvDbObjectId& table, const KvChar* name) {
  const KvSmartPtr<Record> record = Record::createObject();
  record->setName(name);
  KvDbSymbolTablePtr(table.safeOpenObject(KvDb::kForWrite))->add(record);
  return record;
}

void showLines(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  const auto dashed = addRecord<KvDbLinetypeTableRecord>(drawing->getLinetypeTableId(), L"Dashed");
  dashed->setNumDashes(2);
  dashed->setDashLengthAt(0, 6);
  dashed->setDashLengthAt(1, -3);
  const auto doors = addRecord<KvDbLayerTableRecord>(drawing->getLayerTableId(), L"Doors");
  doors->setColorIndex(3);
  doors->setLineWeight(KvDb::LineWeight(50));

  const auto block = addRecord<KvDbBlockTableRecord>(drawing->getBlockTableId(), L"Door");
  const KvDbLinePtr leaf = KvDbLine::createObject(); // on layer "0", so it follows the layer of each door
  leaf->setEndPoint({0, 90, 0});
  block->appendKvDbEntity(leaf);
  const KvDbArcPtr swing = KvDbArc::createObject();
  swing->setRadius(90);
  swing->setEndAngle(std::numbers::pi / 2);
  kvThrowIfFailed(swing->setLinetype(dashed->objectId()));
  kvThrowIfFailed(swing->setLineWeight(KvDb::LineWeight(13)));
  kvThrowIfFailed(swing->setColorIndex(0)); // the colour of each door
  block->appendKvDbEntity(swing);

  for (const KvUInt16 color : {256, 1}) { // that of the layer, and red
    const KvDbBlockReferencePtr door = KvDbBlockReference::createObject();
    door->setBlockTableRecord(block->objectId());
    door->setPosition({color == 1 ? 100.0 : -100.0, 0, 0});
    kvThrowIfFailed(door->setColorIndex(color));
    KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(door);
    kvThrowIfFailed(door->setLayer(doors->objectId()));
  }
  printLines(drawing);
}
