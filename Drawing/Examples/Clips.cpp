// Clips: of a house, only one room is shown, and then everything except that room. Filters also find the entities on
// a layer.
#include "Chapters.h"
#include "DbBlockIterator.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbIndexFilterManager.h"
#include "DbLayerFilter.h"
#include "DbLayerTable.h"
#include "DbLayerTableRecord.h"
#include "DbLine.h"
#include "DbSpatialFilter.h"
#include "Gi/KvGiBaseVectorizer.h"
#include "Gi/KvGiGeometrySimplifier.h"
#include "GiContextForDbDatabase.h"

namespace {

// Builds a block of five straight walls, inserts it once and prints which pieces of it get drawn
// while a clip on the insertion is added, inverted and carried along by a move. The block's own
// lines stay as they are; the filter on the reference decides what is drawn. Each printout sends
// the reference through a vectorizer, whose simplified lines end in LinePrinter. The last part
// draws nothing: it walks the block through a layer filter, which works because the partition was
// put on a layer of its own here.
KvDbObjectId drawHouse(KvDbDatabase* drawing) { // 10 by 8, with a partition in the middle
  const KvDbLayerTableRecordPtr partitions = KvDbLayerTableRecord::createObject();
  partitions->setName(L"Partitions");
  KvDbLayerTablePtr(drawing->getLayerTableId().safeOpenObject(KvDb::kForWrite))->add(partitions);
  const KvDbBlockTableRecordPtr house = KvDbBlockTableRecord::createObject();
  house->setName(L"House");
  const KvDbObjectId id = KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(house);
  const KvGePoint3d walls[][2] = {{{0, 0, 0}, {10, 0, 0}},
                                  {{10, 0, 0}, {10, 8, 0}},
                                  {{10, 8, 0}, {0, 8, 0}},
                                  {{0, 8, 0}, {0, 0, 0}},
                                  {{6, 0, 0}, {6, 8, 0}}};
  for (const auto& [start, end] : walls) {
    const KvDbLinePtr wall = KvDbLine::createObject();
    wall->setStartPoint(start);
    wall->setEndPoint(end);
    house->appendKvDbEntity(wall);
    if (start.x == 6) kvThrowIfFailed(wall->setLayer(partitions->objectId()));
  }
  return id;
}

// Prints just the first and last point of each polyline, without z. That describes a straight wall
// fully, but a bent line would lose the points between.
class LinePrinter : public KvGiGeometrySimplifier {
public:
  void polylineOut(KvInt32 count, const KvGePoint3d* points) override {
    std::printf("  (%g, %g)-(%g, %g)", points[0].x, points[0].y, points[count - 1].x, points[count - 1].y);
  }
};

// The vectorizer is declared last, so it is destroyed before the context and the printer that it
// was given.
void printWhatIsSeen(const char* title, const KvDbBlockReference* house) {
  KvStaticRxObject<KvGiContextForDbDatabase> context;
  context.setDatabase(house->database(), false);
  LinePrinter printer;
  KvStaticRxObject<KvGiBaseVectorizer> vectorizer;
  vectorizer.setContext(&context);
  vectorizer.setDestGeometry(printer);
  printer.setDrawContext(&vectorizer);
  std::printf("%s:\n", title);
  vectorizer.draw(house);
  std::printf("\n");
}

} // namespace

void showClips(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  drawing->setXCLIPFRAME(0); // do not draw the outline of the clip itself
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const KvDbBlockReferencePtr house = KvDbBlockReference::createObject();
  house->setBlockTableRecord(drawHouse(drawing));
  model->appendKvDbEntity(house);
  printWhatIsSeen("The house", house);

  const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
  KvDbIndexFilterManager::addFilter(house, clip);
  // The rectangle covers the corner at (10, 8). Of the top wall x = 5 to 10 remains, of the right
  // wall and the partition y = 5 to 8; the bottom and left walls lie outside.
  clip->setDefinition({{5, 5}, {11, 9}}, KvGeVector3d::kZAxis); // two corners of a rectangle
  printWhatIsSeen("One corner of it", house);
  // Now the bottom and left walls are whole, and the partition runs from y = 0 to 5.
  clip->setFilterInverted(true);
  printWhatIsSeen("All the rest", house);
  house->setPosition({100, 0, 0});
  printWhatIsSeen("The clip moves with the house", house);

  const KvDbLayerFilterPtr filter = KvDbLayerFilter::createObject();
  filter->add(L"Partitions");
  const KvDbBlockTableRecordPtr block = house->blockTableRecord().safeOpenObject();
  const KvDbBlockIteratorPtr it = KvDbBlockIterator::newFilteredIterator(block, filter);
  // This goes through the block, not the reference, so neither the clip nor the move to x = 100
  // matters. A null id marks the end.
  for (it->start(); !it->currentId().isNull(); it->nextId()) {
    const KvDbLinePtr wall = it->currentId().safeOpenObject();
    std::printf("A partition of the house: %g long\n", wall->startPoint().distanceTo(wall->endPoint()));
  }
}
