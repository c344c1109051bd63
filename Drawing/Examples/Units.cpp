// Architectural lengths, a linetype from a definition file, and a title for the drawing.
#include "Chapters.h"
#include "DbLinetypeTableRecord.h"
#include "DbSummaryInfo.h"
#include "DbSymUtl.h"
#include "DbUnits.h"
#include "DbUnitsFormatter.h"
#include <filesystem>
#include <fstream>
#include <random>

void showUnits(KvDbHostAppServices& services) {
  const KvDbDatabasePtr drawing = services.createDatabase();
  drawing->setLUNITS(KvUnitsFormatter::kArchitectural);
  // Architectural format counts in inches, so the metres are converted first: 2.35 * 39.37 is
  // about 92.52 inches, or 7 feet and 8.52 inches.
  const double inches = 2.35 * kvdbGetUnitsConversion(KvDb::kUnitsMeters, KvDb::kUnitsInches);
  std::printf("2.35 m are %s.\n", drawing->formatter().formatLinear(inches).toUtf8().c_str());

  const auto path =
      std::filesystem::temp_directory_path() / ("pipes" + std::to_string(std::random_device()()) + ".lin");
  // The stream is a temporary that closes at the end of this statement, so the file is complete
  // before it is loaded. The pattern is a dash of 0.5, a gap of 0.2, the text GAS and a gap of
  // 0.25.
  std::ofstream(path) << "*GAS,Gas line --GAS--\nA,.5,-.2,[\"GAS\",Standard,s=.1],-.25\n";
  drawing->loadLineTypeFile(L"*", KvString::fromUtf8(path.string()));
  std::filesystem::remove(path);
  const KvDbLinetypeTableRecordPtr gas = KvDbSymUtil::getLinetypeId(L"Gas", drawing).safeOpenObject();
  std::printf("Loaded \"%s\", %d dashes.\n", gas->comments().toUtf8().c_str(), gas->numDashes());

  const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(drawing);
  summary->setText1(L"Ground floor");
  // Stores the changed summary in the drawing, from which the title is then read again.
  kvdbPutSummaryInfo(summary);
  std::printf("The title is \"%s\".\n", kvdbGetSummaryInfo(drawing)->getText1().toUtf8().c_str());
}
