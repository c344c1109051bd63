// The scales of a drawing, adding another one, and the current scale.
#include "Chapters.h"
#include "DbAnnotationScale.h"

// Adds a scale, makes it current, removes another one, and takes all this back with a single undo.
// The local print() reads the collection and the current scale afresh at each call, so its three
// lines show the states before, after and undone.
void showScales(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase(true, KvDb::kMetric);
  KvDbObjectContextCollection* scales =
      drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  const auto print = [&](const char* title) {
    std::printf("%s, at %s:", title, drawing->getCANNOSCALE()->getName().toUtf8().c_str());
    for (const auto it = scales->newIterator(); !it->done(); it->next())
      std::printf(" %s", it->getContext()->getName().toUtf8().c_str());
    std::printf("\n");
  };
  print("A new drawing");

  // The record has to start before the first change, since undo() goes back to this point.
  drawing->startUndoRecord();
  const KvDbAnnotationScalePtr detail = KvDbAnnotationScale::createObject();
  kvThrowIfFailed(detail->setName(L"1:25"));
  kvThrowIfFailed(detail->setDrawingUnits(25));
  kvThrowIfFailed(scales->addContext(detail));
  drawing->setCANNOSCALE(detail);
  kvThrowIfFailed(scales->removeContext(L"1:16"));
  print("1:25 for 1:16");

  drawing->undo();
  print("Undone");
}
