// A drawing is saved as a DWG file, opened again without reading all of it, changed, and saved once more.
#include "Chapters.h"
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include <filesystem>
#include <random>

namespace {

// Fills a drawing with 1000 concentric circles, saves it, and changes one circle in a partially
// opened copy before saving and reading it again. The handle returned here links the steps: it is
// stored in the file, whereas an object id is valid only in the drawing that gave it out.
KvDbHandle drawRings(KvDbDatabase* drawing) { // returns the handle of the last ring
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  KvDbObjectId last;
  for (int radius = 1; radius <= 1000; ++radius) {
    const KvDbCirclePtr ring = KvDbCircle::createObject();
    ring->setRadius(radius);
    last = model->appendKvDbEntity(ring);
  }
  return last.getHandle();
}

} // namespace

void showDwgFiles(KvDbHostAppServices& services) {
  // The random number keeps runs from overwriting each other's file.
  const auto file =
      std::filesystem::temp_directory_path() / ("rings-" + std::to_string(std::random_device()()) + ".dwg");
  const KvString path = KvString::fromUtf8(file.string());
  KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbHandle outer = drawRings(drawing);
  drawing->writeFile(path);
  std::printf("1000 circles saved in %ju bytes.\n", std::filesystem::file_size(file));

  drawing = services.readFile(path, false, true);
  const KvDbObjectId ring = drawing->getKvDbObjectId(outer);
  std::printf("Opened partially: the outer circle is %s.\n", ring.objectLeftOnDisk() ? "still in the file" : "read");
  // Opening the circle loads it if it was still in the file. Its radius grows from 1000 to 1200,
  // which the extents printed at the end show.
  KvDbCirclePtr(ring.safeOpenObject(KvDb::kForWrite))->setRadius(1200);
  drawing->save(path, true);

  drawing = services.readFile(path);
  printExtents("Widened, saved and opened again", drawing->getModelSpaceId().safeOpenObject());
  std::filesystem::remove(file);
}
