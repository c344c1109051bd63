// Drawings without errors stay as they are.
#include "Audits.h"
#include "Changes.h"
#include "Database/DbDatabaseState.h"
#include "DbRoot/KvHandleTree.h"
#include "DrawingWithEverything.h"
#include "RealDrawings.h"
#include "SameDrawings.h"
#include "SaveAndLoad.h"

namespace {

std::string textOf(const KvAuditInfo& info) {
  std::string text;
  for (const KvAuditInfo::Report& each : info.reports())
    text += "\n  " + each.name.toUtf8() + " | " + each.value.toUtf8() + " | " + each.validation.toUtf8() + " | " +
            each.defaultValue.toUtf8();
  return text;
}

// Returns the total so that callers can set their own limit, but expects that total to consist of
// the tolerated kinds alone. With five errors of which four are tolerated, the expectation fails
// and the message lists every report.
int errorsIn(KvDbDatabase* drawing, bool fix) {
  KvDbAuditInfo info;
  info.setFixErrors(fix);
  drawing->auditDatabase(&info);
  // some programs write ids of reactors that the file does not contain, and the same sort handle for several entities
  const auto isCommon = [](const KvAuditInfo::Report& report) {
    return report.value.left(8) == L"Reactor " || report.validation == L"Sort handle order";
  };
  const int common = static_cast<int>(std::ranges::count_if(info.reports(), isCommon));
  EXPECT_EQ(info.numErrors(), common) << textOf(info);
  return info.numErrors();
}

// The objects that differ from those in the file.
std::set<KvDbStub*> changedObjects(const KvDbDatabase* drawing) {
  std::set<KvDbStub*> changed;
  for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
    if (!it.getCurrentObjectId()->flags(kObjectSameOnDisk)) changed.insert(it.getCurrentObjectId());
  return changed;
}

} // namespace

using SoundDrawings = Host;

TEST_F(SoundDrawings, haveNoErrorsAndStayAsTheyAre) {
  for (const KvDbDatabasePtr& drawing :
       {services.createDatabase(true, KvDb::kEnglish), drawingWithEverything(services)}) {
    // The image and the reactor must both be in place before the first audit. The reactor notices
    // a change that is later reversed, the image one that was never announced.
    const DrawingImage before(drawing);
    Changes changes;
    drawing->addReactor(&changes);
    for (const bool fix : {false, true}) EXPECT_EQ(errorsIn(drawing, fix), 0);
    drawing->removeReactor(&changes);
    EXPECT_EQ(changes.count, 0);
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing)));
  }
}

TEST_F(SoundDrawings, haveNoErrorsWhenTheyAreReadBack) {
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  for (const KvDb::DwgVersion version : kDxfVersions)
    for (const KvDb::SaveType type : {KvDb::kDxf, KvDb::kDwg}) {
      // These two versions are checked as DXF only.
      if (type == KvDb::kDwg && (version == KvDb::vAC12 || version == KvDb::vAC21)) continue;
      SCOPED_TRACE(testing::Message() << "type " << type << ", version " << version);
      EXPECT_EQ(errorsIn(throughFile(drawing, {type, version}), false), 0);
    }
}

TEST_F(RealDrawings, stayAsTheyAreInAnAudit) {
  for (const char* extension : {".dwg", ".dxf"})
    for (const RealDrawing& real : all(extension)) {
      SCOPED_TRACE(real.name);
      const KvDbDatabasePtr drawing = services.readFile(streamOf(real.bytes()).get());
      drawing->closeInput();
      // Reading alone can leave objects that differ from the file, so this set is the baseline for
      // the limit below.
      const std::set<KvDbStub*> before = changedObjects(drawing);
      errorsIn(drawing, false);
      const int reactors = errorsIn(drawing, true);
      // Each tolerated error may cost one changed object at most. With 2 objects changed before
      // and 3 errors repaired, up to 5 may differ. Changes made by the pass without fixing count
      // against the limit too.
      EXPECT_LE(changedObjects(drawing).size(), before.size() + static_cast<size_t>(reactors));
      // After the repair even the tolerated kinds must be gone.
      EXPECT_EQ(errorsIn(drawing, false), 0);
    }
}
