// Saving a large plan after a small change. Only the change is added to the file.
#include "Chapters.h"
#include "DbArc.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbLine.h"
#include "Ge/KvGeMatrix3d.h"
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numbers>
#include <random>

namespace {

// Measures how much of a file changes when a large drawing is saved again. drawHouse() fills the
// model space with 5000 walls and doors and returns the id of the last door. showSavingInPlace()
// writes this drawing to a temporary file, moves that door, saves to the same path, and compares
// the two contents byte by byte. The first content has to be read before save() changes the file.
KvDbObjectId drawHouse(KvDbDatabase* drawing) { // returns a door
  const KvDbBlockTableRecordPtr door = KvDbBlockTableRecord::createObject();
  door->setName(L"Door");
  const KvDbArcPtr swing = KvDbArc::createObject();
  swing->setRadius(90);
  swing->setEndAngle(std::numbers::pi / 2);
  door->appendKvDbEntity(swing);
  // The block is added once, and the 5000 references share its id instead of repeating the arc.
  const KvDbObjectId block = KvDbBlockTablePtr(drawing->getBlockTableId().safeOpenObject(KvDb::kForWrite))->add(door);

  const KvDbBlockTableRecordPtr plan = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  KvDbObjectId last;
  for (int room = 0; room < 5000; ++room) {
    const KvDbLinePtr wall = KvDbLine::createObject();
    wall->setStartPoint({400.0 * room, 0, 0});
    wall->setEndPoint({400.0 * room, 500, 0});
    plan->appendKvDbEntity(wall);
    const KvDbBlockReferencePtr entrance = KvDbBlockReference::createObject();
    entrance->setBlockTableRecord(block);
    entrance->setPosition({400.0 * room + 100, 0, 0});
    last = plan->appendKvDbEntity(entrance);
  }
  return last;
}

std::string contentOf(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(in), {}};
}

} // namespace

void showSavingInPlace(KvDbHostAppServices& services) {
  const auto file =
      std::filesystem::temp_directory_path() / ("house-" + std::to_string(std::random_device()()) + ".dwg");
  const KvString path = KvString::fromUtf8(file.string());
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbObjectId door = drawHouse(drawing);
  drawing->writeFile(path);
  const std::string before = contentOf(file);

  // The pointer is a temporary, so the door is no longer held open for writing when save() runs.
  KvDbBlockReferencePtr(door.safeOpenObject(KvDb::kForWrite))->setPosition({50, 500, 0});
  drawing->save(path);

  const std::string after = contentOf(file);
  // Bytes beyond the old end all count; in the common part, only those that differ do. If 100
  // bytes become 130 and 4 of the old ones change, the result is 34. The minimum keeps the
  // subtraction from wrapping around if the file shrinks.
  size_t written = after.size() - std::min(before.size(), after.size());
  for (size_t i = 0; i < std::min(before.size(), after.size()); ++i) written += before[i] != after[i];
  std::printf("A house with 5000 doors has %zu bytes. Moving a door and saving wrote %zu.\n", before.size(), written);
  std::filesystem::remove(file);
}
