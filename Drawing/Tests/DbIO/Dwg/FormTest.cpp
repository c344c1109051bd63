// The DWG files of other programs, our saves of them and new drawings all have the same form.
#include "DrawingWithEverything.h"
#include "DwgForm.h"
#include "RealDrawings.h"
#include <optional>

namespace {

// The zone is set for the whole process, and the destructor brings back the one before. In the
// POSIX notation, XYZ-5:30 lies five and a half hours east of universal time.
class InAnotherTimeZone { // the times in files are universal
public:
  InAnotherTimeZone() {
    // The value must be copied before set(), as setenv may invalidate what getenv returned.
    // Without a TZ the optional stays empty, and the destructor removes the variable instead of
    // leaving it empty.
    if (const char* zone = std::getenv("TZ")) m_before = zone;
    set("XYZ-5:30");
  }
  ~InAnotherTimeZone() { set(m_before); }

private:
  static void set(const std::optional<std::string>& zone) {
    zone ? setenv("TZ", zone->c_str(), 1) : unsetenv("TZ");
    tzset();
  }
  std::optional<std::string> m_before;
};

struct DwgForms : Host {
  InAnotherTimeZone zone;
};

TEST_F(DwgForms, ofNewDrawingsAreTheUsualOnes) {
  const std::pair<KvDb::DwgVersion, unsigned> kMaintenance[] = {
      {KvDb::vAC15, 15}, {KvDb::vAC18, 104}, {KvDb::vAC24, 37}, {KvDb::vAC27, 55}, {KvDb::vAC32, 4}};
  for (const auto& [version, maintenance] : kMaintenance)
    for (const KvDbDatabasePtr& drawing : {services.createDatabase(), drawingWithEverything(services)}) {
      const DwgForm form(fileOf(drawing, {KvDb::kDwg, version}));
      EXPECT_EQ(form.faults(), "") << "version " << version;
      EXPECT_EQ(form.maintenance(), maintenance);
      const KvDbDate created = drawing->getTDUCREATE();
      // If one side were in local time, the two would lie 19,800,000 milliseconds apart.
      EXPECT_EQ(form.header().created, (dwgform::Time{created.julianDay(), created.msecsPastMidnight()}));
    }
}

TEST_F(RealDrawings, haveTheSameFormBeforeAndAfterTheyAreSaved) {
  const InAnotherTimeZone zone;
  for (const RealDrawing& drawing : all(".dwg")) {
    SCOPED_TRACE(drawing.name);
    const std::string bytes = drawing.bytes();
    const DwgForm original(bytes);
    EXPECT_EQ(original.faults(), "");
    const KvDbDatabasePtr database = services.readFile(streamOf(bytes).get());
    // Saved in the version it was read from, since the expected maintenance number differs from
    // version to version.
    const DwgForm saved(fileOf(database, {KvDb::kDwg, database->originalFileVersion()}));
    EXPECT_EQ(saved.faults(), "") << "saved";
    EXPECT_EQ(saved.maintenance(), original.maintenance());
    EXPECT_EQ(saved.header().created, original.header().created);
  }
}

} // namespace
