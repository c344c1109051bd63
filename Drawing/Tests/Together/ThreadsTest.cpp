// Eight threads work at the same moment: servers convert drawings with common services, and programs read, draw and
// copy the drawing that a user looks at. KV_THREADS_ROUNDS sets the number of random rounds, for longer runs, and
// KV_THREADS_FIRST the first seed.
#include "DailyWork.h"
#include "DbCircle.h"
#include "DrawingWithEverything.h"
#include "FromEnvironment.h"
#include "RealDrawings.h"
#include "SameDrawings.h"
#include <barrier>
#include <thread>

namespace {

// Seeds are round * kThreads + thread, so no two threads of a run share one: thread 3 of round 2
// has seed 19.
constexpr int kThreads = 8;

// One object serves all threads at once. Overriding one overload of `warning` would hide the
// others, so the using declaration brings them back.
struct CommonServices : KvDbHostAppServices {
  using KvDbHostAppServices::warning;
  void warning(const char*, const KvString&) override {}
};

class WorkInThreads : public KvTestHost {
protected:
  // Everything the threads share on disk and in `files` is made here, before any thread starts.
  // Afterwards they just read it.
  WorkInThreads() {
    std::filesystem::create_directories(m_folder);
    const KvDbDatabasePtr site = services.createDatabase();
    KvDbBlockTableRecordPtr(site->getModelSpaceId().safeOpenObject(KvDb::kForWrite))
        ->appendKvDbEntity(KvDbCircle::createObject());
    site->writeFile(pathOfSite());
    // This drawing is always files[0]. It also keeps the list from being empty when there are no
    // real drawings, so the remainder in readFile never divides by zero.
    files.push_back(fileOf(drawingWithEverything(services), {}));
    constexpr size_t kLargest = 200000;
    for (const char* type : {".dwg", ".dxf"})
      for (const RealDrawing& real : realDrawings(type))
        if (std::string bytes = real.bytes(); bytes.size() < kLargest) files.push_back(std::move(bytes));
  }
  ~WorkInThreads() override { std::filesystem::remove_all(m_folder); }
  KvString pathOfSite() const { return KvString::fromUtf8((m_folder / "site.dwg").string()); }

  // Calls `work` with the numbers from 0, each in a thread of its own.
  template<class Work> static void inThreads(Work work) {
    // No thread begins its work until all eight have arrived. Otherwise the first could be done
    // before the last is even created, and little would overlap.
    std::barrier start(kThreads);
    std::vector<std::thread> threads;
    // The lambda copies `i`, as the loop goes on changing it while the threads run. The rest is
    // captured by reference, which holds because the threads are joined before this function
    // returns.
    for (int i = 0; i < kThreads; ++i)
      threads.emplace_back([&, i] {
        start.arrive_and_wait();
        // An exception that left the thread's function would end the whole process, so it is
        // reported as a failure of this thread instead.
        try {
          work(i);
        } catch (const KvError& error) {
          ADD_FAILURE() << "thread " << i << ": " << error.description().toUtf8();
        }
      });
    for (std::thread& thread : threads) thread.join();
  }
  // Stops after the first round that fails. To repeat round 41 alone, set the first seed to 41 and
  // the number of rounds to 1.
  template<class Work> static void inRounds(Work work) {
    const int first = fromEnvironment("KV_THREADS_FIRST", 0), rounds = fromEnvironment("KV_THREADS_ROUNDS", 2);
    for (int round = first; round < first + rounds && !HasFailure(); ++round) {
      SCOPED_TRACE(testing::Message() << "round " << round);
      work(static_cast<unsigned>(round));
    }
  }
  // The same seed always gives the same file and options, but a new drawing. With 5 files, seed 9
  // reads files[4] and passes true as the last argument, since 9 is divisible by 3.
  KvDbDatabasePtr readFile(unsigned seed) {
    return services.readFile(streamOf(files[seed % files.size()]).get(), false, seed % 3 == 0);
  }

  KvStaticRxObject<CommonServices> services;
  std::vector<std::string> files;

private:
  // The random number keeps test processes that run at the same time out of each other's folder,
  // which the destructor deletes.
  const std::filesystem::path m_folder =
      std::filesystem::temp_directory_path() / ("threads-" + std::to_string(std::random_device()()));
};

// --- different drawings

class Conversion {
public:
  // The constructor does the whole conversion and leaves just the results to compare. The order
  // matters: the xref is loaded before the windows draw, and bound after that, so the saved file
  // holds its content itself.
  Conversion(KvDbDatabase* drawing, const KvString& xref) : m_drawing(drawing) {
    const KvDbBlockTableRecordPtr site = KvDbXRefManExt::addNewXRefDefBlock(drawing, xref, L"Site of this test");
    const KvDbBlockReferencePtr placed = KvDbBlockReference::createObject();
    placed->setBlockTableRecord(site->objectId());
    KvDbBlockTableRecordPtr(drawing->getModelSpaceId().safeOpenObject(KvDb::kForWrite))->appendKvDbEntity(placed);
    EXPECT_EQ(KvDbXRefMan::load(site), eOk);
    KvDbAuditInfo info;
    info.setFixErrors(true);
    drawing->auditDatabase(&info);
    drawing->setLTSCALE(2);
    const KvDbDictionaryPtr layouts = drawing->getLayoutDictionaryId(false).safeOpenObject();
    for (KvDbDictionaryIterator& entry : *layouts) {
      // The paper is set before the windows of this layout are made, so that they draw with it.
      choosePaper(entry.objectId());
      for (const OpenWindow::Kind kind : {OpenWindow::kScreen, OpenWindow::kPlot}) {
        OpenWindow window(entry.objectId(), kind);
        window.update();
        // Pictures are joined in the order of layouts and then kinds, so 3 layouts give 6
        // pictures, and two conversions of one file can be compared as plain text.
        pictures += window.device->picture();
      }
    }
    EXPECT_EQ(KvDbXRefMan::bind(site), eOk);
    saved = std::make_unique<DrawingImage>(throughFile(drawing, {KvDb::kDwg, KvDb::vAC32}));
  }
  std::string pictures;
  std::unique_ptr<DrawingImage> saved;

private:
  // The device is set first, because the list of paper names belongs to it. The list must have at
  // least four names, as the fourth is taken.
  void choosePaper(const KvDbObjectId& layout) const {
    KvDbPlotSettingsValidator* const papers = m_drawing->appServices()->plotSettingsValidator();
    const KvDbLayoutPtr setup = layout.safeOpenObject(KvDb::kForWrite);
    (void)papers->setPlotCfgName(setup, L"None");
    KvDbPlotSettingsValidator::Names names;
    EXPECT_EQ(papers->canonicalMediaNameList(setup, names), eOk);
    (void)papers->setCanonicalMediaName(setup, names[3]);
  }
  // Used during construction only. The caller's drawing may be gone once the constructor returns.
  KvDbDatabase* const m_drawing;
};

TEST_F(WorkInThreads, convertsDrawingsAsOneThreadDoes) {
  // Times of creation and update and GUIDs differ between any two conversions, even in one thread,
  // so they are left out of the comparison.
  const auto isNewEachTime = [](const DrawingImage::Difference& each) {
    return each.name == "$TDUCREATE" || each.name == "$TDUUPDATE" || each.name.ends_with("GUID");
  };
  const auto convert = [&](unsigned seed) { return Conversion(readFile(seed), pathOfSite()); };
  inRounds([&](unsigned round) {
    // Each thread fills a slot of its own, so no lock is needed, and the slots are read after
    // inThreads has joined the threads.
    std::optional<Conversion> made[kThreads];
    inThreads([&](int thread) { made[thread].emplace(convert(round * kThreads + thread)); });
    for (int i = 0; i < kThreads && !HasFailure(); ++i) {
      const Conversion alone = convert(round * kThreads + i);
      // A plain EXPECT_TRUE, because EXPECT_EQ would print both texts in full when they differ.
      EXPECT_TRUE(made[i]->pictures == alone.pictures) << i;
      EXPECT_TRUE(sameDrawings(*made[i]->saved, *alone.saved, isNewEachTime)) << i;
    }
  });
}

TEST_F(WorkInThreads, changesDifferentDrawings) {
  inRounds([&](unsigned round) {
    inThreads([&](int thread) {
      const unsigned seed = round * kThreads + thread;
      DailyWork::doAll(readFile(seed), seed);
    });
  });
}

// --- one drawing

// Reading must not change the drawing, not even by creating what is missing: other threads read it.
struct Unchanged : KvStaticRxObject<KvDbDatabaseReactor> {
  // Must be made after the drawing is prepared, as it reports every later change, and must outlive
  // the threads. The destructor returns the drawing to single-threaded mode.
  explicit Unchanged(KvDbDatabase* drawing) : drawing(drawing) {
    drawing->setMultiThreadedMode(KvDb::kMTRendering);
    drawing->addReactor(this);
  }
  ~Unchanged() override {
    drawing->removeReactor(this);
    drawing->setMultiThreadedMode(KvDb::kSTMode);
  }
  void objectAppended(const KvDbDatabase*, const KvDbObject* object) override { report("new", object); }
  // Opening an object for writing counts as a change, even if no value is then set.
  void objectOpenedForModify(const KvDbDatabase*, const KvDbObject* object) override { report("changed", object); }
  void headerSysVarWillChange(const KvDbDatabase*, const KvString& name) override { ADD_FAILURE() << name.toUtf8(); }
  static void report(const char* what, const KvDbObject* object) {
    ADD_FAILURE() << what << ": " << kvDbGetObjectName(object).toUtf8();
  }
  const KvDbDatabasePtr drawing;
};

// Removes what a drawing can do without, which getters create when they are called for the first time.
void removeDefaults(KvDbDatabase* drawing) {
  const KvDbDictionaryPtr all = drawing->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
  // The ids are gathered first, since removing entries during the loop would disturb its iterator.
  std::vector<KvDbObjectId> removed;
  for (KvDbDictionaryIterator& entry : *all)
    if (entry.name() != ACAD_LAYOUT) removed.push_back(entry.objectId());
  for (const KvDbObjectId& id : removed) {
    all->remove(id);
    EXPECT_EQ(id.safeOpenObject(KvDb::kForWrite)->erase(), eOk);
  }
}

TEST_F(WorkInThreads, readsWhatADrawingLacks) {
  for (size_t kind = 0; kind < DailyWork::kinds(); ++kind) {
    SCOPED_TRACE(kind);
    // Each kind of reading gets a fresh drawing. Otherwise something created by one kind would no
    // longer be missing for the next.
    const KvDbDatabasePtr drawing = readFile(0);
    removeDefaults(drawing);
    // Forgets the removals, so that the change of LTSCALE is the only step. Undoing it leaves a
    // redo and no undo, the state of a drawing whose user has just gone back one step.
    drawing->clearUndo();
    drawing->startUndoRecord();
    drawing->setLTSCALE(7);
    drawing->undo();
    const Unchanged unchanged(drawing);
    EXPECT_TRUE(drawing->hasRedo() && !drawing->hasUndo()) << "the user has changed nothing";
    inThreads([&](int thread) { DailyWork::read(kind, drawing, thread); });
  }
}

TEST_F(WorkInThreads, readsOneDrawingInEveryWay) {
  inRounds([&](unsigned round) {
    const KvDbDatabasePtr drawing = readFile(round);
    // Adding and loading the xref appends objects, so it is done before `unchanged` begins to
    // watch.
    if (KvDbXRefMan::load(KvDbXRefManExt::addNewXRefDefBlock(drawing, pathOfSite(), L"Site of this test")) != eOk)
      ADD_FAILURE() << "xref";
    const Unchanged unchanged(drawing);
    inThreads([&](int thread) { DailyWork::readAll(drawing, round * kThreads + thread); });
  });
}

} // namespace
