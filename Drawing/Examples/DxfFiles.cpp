// A drawing is saved as a DXF file and read again, also from a damaged file.
#include "Chapters.h"
#include "DbBlockTableRecord.h"
#include "DbCircle.h"
#include "DbLine.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSymUtl.h"
#include "Ge/KvGeExtents3d.h"
#include "KvMemoryStream.h"
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>

namespace {

// Draws a wheel of one rim and seven spokes, writes it in two DXF versions and compares what is
// read back with the original. The comparison uses inventories, lists of text with one entry for
// each entity. The file left by the last version then serves as the source of a damaged copy,
// which is recovered.
KvDbDatabasePtr drawWheel(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
  const KvDbCirclePtr rim = KvDbCircle::createObject();
  rim->setRadius(31.5);
  model->appendKvDbEntity(rim);
  for (int i = 0; i < 7; ++i) {
    const KvDbLinePtr spoke = KvDbLine::createObject();
    // Most of these coordinates have no short decimal form, so digits lost in the file would show
    // up in the comparison. The layer name has a character outside ASCII for a similar reason.
    spoke->setEndPoint({31.5 * std::cos(i * 0.9), 31.5 * std::sin(i * 0.9), 0});
    kvThrowIfFailed(spoke->setLayer(KvDbSymUtil::getLayerId(drawing, L"Speichen \u2300 2")));
    model->appendKvDbEntity(spoke);
  }
  return drawing;
}

// Each entity with its handle, its layer, and its exact size.
std::vector<KvString> inventoryOf(const KvDbDatabase* drawing) {
  std::vector<KvString> inventory;
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
  for (const KvDbEntityPtr entity : model->entities()) {
    KvGeExtents3d box;
    kvThrowIfFailed(entity->getGeomExtents(box));
    const KvGeVector3d size = box.maxPoint() - box.minPoint();
    // 17 significant digits tell any two different doubles apart. The lists are compared in order,
    // so the entities must also come back in the same sequence.
    inventory.push_back(entity->handle().ascii() + entity->layer() +
                        KvString().format(L" %.17g %.17g", size.x, size.y));
  }
  return inventory;
}

void recoverWithABadRadius(KvDbHostAppServices& services, const std::filesystem::path& file) {
  std::ifstream sound(file, std::ios::binary);
  std::string text(std::istreambuf_iterator<char>(sound), {});
  // Turns the decimal point of the radius into a comma. Both texts are four characters long, so
  // nothing else shifts. If either search failed, replace would throw std::out_of_range. Only the
  // text in memory changes, not the file.
  text.replace(text.find("31.5", text.find("CIRCLE")), 4, "31,5");
  const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
  stream->putBytes(text.data(), static_cast<KvUInt32>(text.size()));
  KvDbAuditInfo audit;
  const KvDbDatabasePtr recovered = services.recoverFile(stream, &audit);
  for (const KvDbAuditInfo::Report& report : audit.reports()) std::printf("%s.\n", report.value.toUtf8().c_str());
  std::printf("Recovered: %zu entities.\n", inventoryOf(recovered).size());
}

} // namespace

void showDxfFiles(KvDbHostAppServices& services) {
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("wheel" + std::to_string(std::random_device()()) + ".dxf");
  const KvString path = KvString::fromUtf8(file.string());
  const KvDbDatabasePtr drawing = drawWheel(services);
  for (const auto& [version, name] : {std::pair(KvDb::vAC15, "AC1015"), std::pair(KvDb::vAC32, "AC1032")}) {
    // Both passes write to the same path, so the second replaces the first, and the recovery works
    // on AC1032.
    drawing->writeFile(path, {KvDb::kDxf, version});
    const KvDbDatabasePtr again = services.readFile(path);
    std::printf("%s: %ju bytes written, %zu entities read, and they are %s.\n", name, std::filesystem::file_size(file),
                inventoryOf(again).size(), inventoryOf(again) == inventoryOf(drawing) ? "the same" : "NOT the same");
  }
  recoverWithABadRadius(services, file);
  std::filesystem::remove(file);
}
