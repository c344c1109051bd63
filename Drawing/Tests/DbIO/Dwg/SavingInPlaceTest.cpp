// Saving in place: only the changes of a drawing are added to its file.
#include "DrawingWithEverything.h"
#include "Files/DbFileFacts.h"
#include "RealDrawings.h"
#include "SameDrawings.h"
#include "UnreliableDisk.h"
#include "Variables/DbDrawingSettings.h"
#include <random>

namespace {

struct InPlace : Host {
  using Disk = KvStaticRxObject<UnreliableDisk>;

  InPlace() { services.stepsKept = 1000; }

  KvDbDatabasePtr read(const std::string& bytes) { return services.readFile(streamOf(bytes).get()); }

  // Returns true if only the changes were written.
  static bool saveInPlace(KvDbDatabase* drawing, Disk& disk) {
    const size_t before = disk.content.size();
    bool isInPlace = false;
    disk.beforeWaiting = [&] { isInPlace = disk.content.size() > before; };
    drawing->save(&disk);
    disk.beforeWaiting = {};
    return isInPlace;
  }

  // What a full save of the drawing would write. The next save can be in place nevertheless.
  static std::string fullFile(KvDbDatabase* drawing) {
    KvDbFileFacts& facts = KvDbFileFacts::of(drawing);
    KvDbDrawingSettings& settings = KvDbDrawingSettings::of(drawing);
    const auto saved = facts.savedFile;
    const auto saves = facts.saves();
    const KvDbDate time = settings.getTDUUPDATE();
    const KvString guid = settings.getVERSIONGUID();
    const std::string bytes = fileOf(drawing, {KvDb::kDwg});
    facts.savedFile = saved;
    facts.restoreSaves(saves);
    settings.setTDUUPDATE(time);
    settings.setVERSIONGUID(guid);
    return bytes;
  }

  // The file must load like a full save, with the same warnings.
  void expectLikeFullSave(const std::string& file, KvDbDatabase* drawing) {
    const std::string full = fullFile(drawing);
    services.warnings.clear();
    const KvDbDatabasePtr expected = read(full);
    const auto usual = std::exchange(services.warnings, {});
    const KvDbDatabasePtr loaded = read(file);
    EXPECT_EQ(services.warnings, usual);
    EXPECT_TRUE(sameDrawings(DrawingImage(expected), DrawingImage(loaded), [](const auto& difference) {
      return difference.name == "$TDUUPDATE" || difference.name == "$VERSIONGUID" || difference.name == "$HANDSEED";
    }));
  }
};

TEST_F(InPlace, addsOnlyTheChanges) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  Disk disk;
  drawing->save(&disk);
  const size_t full = disk.content.size();
  for (int i = 0; i < 3; ++i) {
    SCOPED_TRACE(i);
    disk.bytesWritten = 0;
    const KvDbLinePtr line = KvDbLine::createObject();
    line->setDatabaseDefaults(drawing);
    line->setEndPoint({1, double(i), 0});
    KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(line);
    EXPECT_TRUE(saveInPlace(drawing, disk));
    std::printf("%zu of %zu, gaps %u\n", disk.bytesWritten, full, getGapsAmount(drawing));
    expectLikeFullSave(disk.content, drawing);
  }
}

} // namespace
