// Audits a drawing with a million sound lines, ready to repair them, compared with writing the fields of each line to a
// filer that ignores them.
#include "DbBlockTableRecord.h"
#include "DbDatabase.h"
#include "DbEntitiesModule.h"
#include "DbLine.h"
#include "DbRoot/KvAuditInfo.h"
#include "Filers/IdFiler.h"
#include "KvToolKit.h"
#include "Timing.h"

namespace {

// One model space is filled with lines before any timing, and each turn then files all the lines
// first and audits the whole drawing second. Because the drawing belongs to an inner function, its
// pointer is gone before the library is shut down.
const size_t kLines = sized<size_t>(1000000);

class BlindFiler : public KvIdFiler {
  // An id passed to this filer is dropped, so the baseline stores none.
  void wrId(KvDb::ReferenceType, const KvDbObjectId&) override {}
};

void measure(benchmark::State& state) {
  const KvDbDatabasePtr drawing = KvDbDatabase::createObject();
  drawing->initialize(KvDb::kMetric);
  KvDbObjectIdArray lines;
  for (const KvDbBlockTableRecordPtr space = drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite);
       lines.size() < kLines;)
    lines.append(space->appendKvDbEntity(KvDbLine::createObject()));
  compareInTurns(
      state, "times_filing",
      [&] {
        KvStaticRxObject<BlindFiler> filer;
        for (const KvDbObjectId& id : lines) id.safeOpenObject()->dwgOutFields(&filer);
      },
      [&] {
        KvDbAuditInfo info;
        info.setFixErrors(true);
        drawing->auditDatabase(&info);
        // Errors would mean that time went into repairs, so the result would no longer stand for
        // sound lines.
        if (info.numErrors() > 0) state.SkipWithError("The drawing has errors");
      });
}

void audit(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  kvdbEntitiesModule();
  measure(state);
  kvUninitializeDbCore();
}
BENCHMARK(audit)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(7);

} // namespace
