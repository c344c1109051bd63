// Spoils the values of random objects, or bytes of a file, and repairs the drawing while reports throw and overrules
// refuse. Afterwards it is as it was or sound; a sound drawing can be saved and read. KV_AUDIT_SEEDS sets the number of
// rounds, for longer runs, and KV_AUDIT_FIRST the first seed.
#include "Damage.h"
#include "Database/DbDatabaseState.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "DbCopyFiler.h"
#include "DbObjectOverrule.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbRoot/KvHandleTree.h"
#include "DrawingWithEverything.h"
#include "Files.h"
#include "HostServices.h"
#include "SameDrawings.h"
#include <cmath>

namespace {

// Gives an object its own values back, but some of them wrong.
class SpoilingFiler : public KvDbMemoryCopyFiler {
public:
  // Both pointers must be set before anything is read, as the reading methods use them unchecked.
  // The list of ids must not be empty.
  std::mt19937* random = nullptr;
  const std::vector<KvDbObjectId>* ids = nullptr;

  double rdDouble() override { return spoiled(KvDbMemoryCopyFiler::rdDouble()); }
  // The true value is read first even if it is then replaced, which keeps the filer in step with
  // the data. A replacement lies between 0 and 599.
  KvInt16 rdInt16() override {
    const KvInt16 value = KvDbMemoryCopyFiler::rdInt16();
    return isHit() ? static_cast<KvInt16>((*random)() % 600) : value;
  }
  // Each coordinate is spoiled or kept by itself. The braces fix the order of evaluation from left
  // to right, so a seed gives the same result again.
  KvGePoint3d rdPoint3d() override {
    const KvGePoint3d p = KvDbMemoryCopyFiler::rdPoint3d();
    return {spoiled(p.x), spoiled(p.y), spoiled(p.z)};
  }
  KvGeVector3d rdVector3d() override {
    const KvGeVector3d v = KvDbMemoryCopyFiler::rdVector3d();
    return {spoiled(v.x), spoiled(v.y), spoiled(v.z)};
  }

protected:
  // A replacement can be an object of a quite different class, or null if the list contains a null
  // id.
  KvDbObjectId rdId(KvDb::ReferenceType kind) override {
    const KvDbObjectId id = KvDbMemoryCopyFiler::rdId(kind);
    return isHit() ? (*ids)[(*random)() % ids->size()] : id;
  }

private:
  bool isHit() { return (*random)() % 6 == 0; }
  double spoiled(double value) {
    // 1e200 is finite, but its square overflows a double.
    constexpr double kWrong[] = {NAN, INFINITY, -1, 0, 1e200, -0.5};
    return isHit() ? kWrong[(*random)() % std::size(kWrong)] : value;
  }
};

// Registered for the base class of all objects and switched on globally for as long as it lives,
// so its scope must end before a test needs undisturbed access.
class RefusingOverrule : public KvStaticRxObject<KvDbObjectOverrule> {
public:
  explicit RefusingOverrule(std::mt19937& random) : m_random(random) {
    KvRxOverrule::addOverrule(KvDbObject::desc(), this, KvRx::kObjectOverrule);
    KvRxOverrule::s_bIsOverruling = true;
  }
  ~RefusingOverrule() override {
    KvRxOverrule::s_bIsOverruling = false;
    KvRxOverrule::removeOverrule(KvDbObject::desc(), this, KvRx::kObjectOverrule);
  }
  bool isApplicable(const KvRxObject*) const override { return true; }
  KvResult open(KvDbObject* object, KvDb::OpenMode mode) override {
    // Writing is refused one time in 3 but reading only one time in 50, so the audit still reaches
    // most objects and the refusals mainly hit its repairs.
    const unsigned rarity = mode == KvDb::kForWrite ? 3 : 50;
    return m_random() % rarity == 0 ? eNotApplicable : KvDbObjectOverrule::open(object, mode);
  }
  KvResult erase(KvDbObject* object, bool erasing) override {
    return m_random() % 3 == 0 ? eNotApplicable : KvDbObjectOverrule::erase(object, erasing);
  }

private:
  std::mt19937& m_random;
};

// Lets the given number of reports through and throws at the next: with 2 the third one throws,
// with 0 the first.
class ThrowingInfo : public KvDbAuditInfo {
public:
  explicit ThrowingInfo(int reportsLeft) : m_reportsLeft(reportsLeft) { setFixErrors(true); }
  using KvDbAuditInfo::reportError;
  void reportError(const KvString& name, const KvString& value, const KvString& validation,
                   const KvString& repair) override {
    if (--m_reportsLeft < 0) throw std::runtime_error("The report cannot be written");
    KvDbAuditInfo::reportError(name, value, validation, repair);
  }

private:
  int m_reportsLeft;
};

struct RandomAudits : Host {
  // The info is local, so the texts are kept in last for the failure messages. Each run overwrites
  // them.
  int audit(KvDbDatabase* drawing, bool fix) {
    KvDbAuditInfo info;
    info.setFixErrors(fix);
    drawing->auditDatabase(&info);
    last.clear();
    for (const KvAuditInfo::Report& each : info.reports())
      last += "\n  " + each.name.toUtf8() + ": " + each.value.toUtf8() + " - " + each.defaultValue.toUtf8();
    return info.numErrors();
  }

  void spoilObjects(KvDbDatabase* drawing, std::mt19937& random) {
    std::vector<KvDbObjectId> ids;
    for (KvHandleTreeIterator it(KvDbDatabaseState::getImpl(drawing)->handleTree()); !it.done(); it.next())
      if (it.getCurrentObjectId() != drawing->objectId()) ids.push_back(it.getCurrentObjectId());
    // The null id goes last: the filer may draw it as a wrong reference, while the choice of an
    // object below leaves it out by taking the size less one.
    ids.push_back(KvDbObjectId());
    // One to four draws, which may hit the same object again.
    for (int n = static_cast<int>(random() % 4) + 1; n > 0; --n) {
      const KvDbObjectPtr object = ids[random() % (ids.size() - 1)].openObject(KvDb::kForWrite);
      if (object.isNull()) continue;
      KvStaticRxObject<SpoilingFiler> filer;
      filer.setDatabase(drawing);
      filer.random = &random;
      filer.ids = &ids;
      object->assertWriteEnabled();
      // The object writes its correct values; they are spoiled only when it reads them back after
      // the rewind.
      object->dwgOutFields(&filer);
      filer.rewind();
      try {
        (void)object->dwgInFields(&filer);
      } catch (const KvError&) { // some values are refused
      }
    }
    // The ids just spoiled may include those that lead to the standard dictionaries, so they have
    // to be looked up afresh.
    KvDbDrawingDictionaries::of(drawing).forgetStandardDictionaries();
  }

  // Repairs in up to three runs: one whose reports throw, one whose openings and erasures are
  // refused, and one left undisturbed. Only after the last must the drawing be sound.
  void repairInAllWays(KvDbDatabase* drawing, std::mt19937& random) {
    if (const int errors = audit(drawing, false); errors > 0) {
      const DrawingImage before(drawing);
      // With 5 errors, 0 to 4 reports get through before the throw.
      ThrowingInfo info(static_cast<int>(random() % static_cast<unsigned>(errors)));
      try { // some errors are mended together, so there may be fewer reports
        drawing->auditDatabase(&info);
      } catch (const std::runtime_error&) {
        // An audit that is broken off must leave no partial repair behind.
        EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing))) << last;
      }
    }
    if (random() % 2) {
      const RefusingOverrule overrule(random);
      // The result is not checked, as refusals may leave errors for the next run.
      audit(drawing, true);
    }
    audit(drawing, true);
    // Copied because the audit in the next line overwrites last.
    const std::string repaired = last;
    EXPECT_EQ(audit(drawing, false), 0) << last << "\nafter" << repaired;
    for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
      try {
        // The drawing read back is not compared; what counts is that neither writing nor reading
        // throws.
        throughFile(drawing, {type});
      } catch (const KvError& error) {
        ADD_FAILURE() << "type " << type << ": " << error.what() << "\nafter" << repaired;
      }
    }
  }

  template<class Make> void run(int usualCount, Make make) {
    // To repeat seed 37 alone, set the first seed to 37 and the number of rounds to 1.
    const int first = fromEnvironment("KV_AUDIT_FIRST", 0), count = fromEnvironment("KV_AUDIT_SEEDS", usualCount);
    for (int seed = first; seed < first + count && !HasFatalFailure(); ++seed) {
      SCOPED_TRACE(testing::Message() << "seed " << seed);
      // A new generator for each seed makes a round independent of those before it.
      std::mt19937 random(static_cast<unsigned>(seed));
      try {
        // A null drawing means that there is nothing to repair, and the round is skipped.
        if (const KvDbDatabasePtr drawing = make(random); !drawing.isNull()) repairInAllWays(drawing, random);
      } catch (const KvError& error) {
        ADD_FAILURE() << error.what();
      }
      asserted("");
      services.warnings.clear();
    }
  }

  std::string last;
};

} // namespace

TEST_F(RandomAudits, mendSpoiledObjects) {
  run(20, [&](std::mt19937& random) {
    const KvDbDatabasePtr drawing = drawingWithEverything(services);
    spoilObjects(drawing, random);
    return drawing;
  });
}

TEST_F(RandomAudits, mendDrawingsFromDamagedFiles) {
  // Written once; each round damages a copy of its own.
  const std::string file = fileOf(drawingWithEverything(services), {KvDb::kDxf});
  run(20, [&](std::mt19937& random) -> KvDbDatabasePtr {
    // The characters offered are those that numbers and handles in a DXF file consist of.
    const std::string changed = damaged(file, random, "0123456789ABCDEF-.");
    try {
      // Recovery may give up on a badly damaged file, which is no failure; but if it returns a
      // drawing, that must be repairable.
      return services.recoverFile(streamOf(changed).get());
    } catch (const KvError&) { // too little is left of it
      return nullptr;
    }
  });
}
