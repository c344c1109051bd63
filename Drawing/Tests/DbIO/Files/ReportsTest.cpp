// The notifications that the application receives while a file is read or written: progress, and events of DWG files.
#include "DrawingWithEverything.h"
#include "Editor.h"
#include "Files.h"
#include "KvRxSystemServices.h"
#include "TestDrawing.h"
#include <cstdio>
#include <functional>

namespace {

// Is both the host and the meter it hands out. Each call adds one character to calls, so a
// complete run in the right order reads "(<>)": created, started, stopped, released.
struct MeteringHost : HostServices, KvDbHostAppProgressMeter {
  KvDbHostAppProgressMeter* newProgressMeter() override {
    calls += '(';
    return this;
  }
  // A question mark betrays a meter other than the one that was handed out.
  void releaseProgressMeter(KvDbHostAppProgressMeter* meter) override { calls += meter == this ? ')' : '?'; }
  void start(const KvString&) override { calls += '<'; }
  void stop() override { calls += '>'; }
  void meterProgress() override {
    // Counts before calling onStep, which thus sees the number of the current step, beginning with
    // 1, and may throw to cancel the work.
    ++steps;
    if (onStep) onStep();
  }
  void setLimit(int count) override { limit = count; }

  std::string calls;
  int steps = 0, limit = 0;
  std::function<void()> onStep;
};

// Is registered for exactly as long as it lives, since the event source must not call a destroyed
// object.
struct OpeningAndSaving : KvStaticRxObject<KvEditorReactor> {
  OpeningAndSaving() { kvrxEvent()->addReactor(this); }
  ~OpeningAndSaving() override { kvrxEvent()->removeReactor(this); }
// Each reaction adds its own name and a space, which is why the expected texts end with a space.
#define HEARS(name, ...)                                                                                               \
  void name(__VA_ARGS__) override { events += #name " "; }
  HEARS(beginDwgOpen, const KvString&)
  HEARS(dwgFileOpened, KvDbDatabase*, const KvString&)
  HEARS(partialOpenNotice, KvDbDatabase*)
  HEARS(initialDwgFileOpenComplete, KvDbDatabase*)
  HEARS(endDwgOpen, const KvString&)
  HEARS(beginSave, KvDbDatabase*, const KvString&)
  HEARS(saveComplete, KvDbDatabase*, const KvString&)
  HEARS(abortSave, KvDbDatabase*)
#undef HEARS
  std::string events;
};

} // namespace

TEST_F(KvTestHost, aMeterAccompaniesEachFileToItsEnd) {
  KvStaticRxObject<MeteringHost> services;
  const KvDbDatabasePtr drawing = services.createDatabase();
  // Resets the meter and runs the work, which must make exactly as many steps as the limit it
  // announced.
  const auto expectMetered = [&](const char* what, const auto& work) {
    services.calls.clear();
    services.steps = services.limit = 0;
    work();
    EXPECT_EQ(services.calls, "(<>)") << what;
    EXPECT_GT(services.limit, 0) << what;
    EXPECT_EQ(services.steps, services.limit) << what;
  };
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    SCOPED_TRACE(type);
    std::string bytes;
    expectMetered("writing", [&] { bytes = fileOf(drawing, {type}); });
    expectMetered("reading", [&] { services.readFile(streamOf(bytes).get()); });
    services.calls.clear();
    // Half of the file cannot be read, but the meter must still be stopped and released before the
    // error arrives.
    EXPECT_THROW(services.readFile(streamOf(bytes.substr(0, bytes.size() / 2)).get()), KvError);
    EXPECT_EQ(services.calls, "(<>)") << "a damaged file";
  }
}

// The loaders take errors for damage and pass over some of them, and a save tries again after this one.
struct Cancelled : KvError {
  Cancelled() : KvError(eOutOfRange) {}
};

TEST_F(KvTestHost, aMeterThatThrowsOnceCancelsTheWorkWithThatError) {
  KvStaticRxObject<MeteringHost> services;
  const KvDbDatabasePtr drawing = drawingWithEverything(services);
  // Runs the work once undisturbed to count its steps, then repeats it with an error thrown at
  // steps spread over that count.
  const auto expectCancelled = [&](const std::string& what, const auto& work) {
    services.steps = 0;
    work();
    const int last = services.steps;
    ASSERT_GT(last, 10);
    // Makes at most 50 attempts: 200 steps give a stride of 5 and 40 attempts, while fewer than 50
    // steps are all tried.
    for (int step = 1; step <= last; step += 1 + last / 50) {
      SCOPED_TRACE(what + ", step " + std::to_string(step));
      const auto cancelBy = [&](const auto& error) {
        services.steps = 0;
        services.onStep = [&] {
          // Throws at one step only. Work that swallows the error and goes on is not stopped
          // again, so the expectation below fails.
          if (services.steps == step) throw error;
        };
        // The decay removes const and the reference from the type of the parameter, leaving
        // Cancelled or int.
        EXPECT_THROW(work(), std::decay_t<decltype(error)>);
      };
      cancelBy(Cancelled());
      // An int has nothing to do with KvError, so handlers for that class do not catch it.
      cancelBy(step);
    }
    services.onStep = nullptr;
  };
  for (const KvDbWriteOptions& form : {KvDbWriteOptions{KvDb::kDwg}, {KvDb::kDwg, KvDb::vAC15}, {KvDb::kDxf}}) {
    // The first six characters label the messages; in a DWG file they are the version, such as
    // AC1015.
    const std::string bytes = fileOf(drawing, form), name = bytes.substr(0, 6);
    expectCancelled(name + " read", [&] { services.readFile(streamOf(bytes).get()); });
    expectCancelled(name + " recovered", [&] { services.recoverFile(streamOf(bytes).get()); });
    expectCancelled(name + " written", [&] { fileOf(drawing, form); });
  }
  const KvSmartPtr<KvMemoryStream> file = streamOf(fileOf(drawing, {}));
  const KvDbDatabasePtr read = services.readFile(file.get());
  expectCancelled("saved in place", [&] {
    const std::string before = contentOf(file.get());
    // Gives each attempt something to save. The changes add up, as a cancelled save does not take
    // them back.
    read->setLTSCALE(read->getLTSCALE() + 1);
    try {
      read->save(file.get());
    } catch (...) {
      // A cancelled save must leave the file as it was. Comparing inside EXPECT_TRUE keeps the
      // binary content out of the message, and the error is passed on to the caller that expects
      // it.
      EXPECT_TRUE(contentOf(file.get()) == before);
      throw;
    }
  });
  EXPECT_GT(asserted("false"), 0); // save also reports each failure in this way
  // After all those cancelled attempts, an undisturbed save must still work and store the latest
  // value.
  read->save(file.get());
  EXPECT_EQ(services.readFile(file.get())->getLTSCALE(), read->getLTSCALE());
}

TEST_F(TestDrawing, aFileThatIsSavedDuringItsRecoveryIsNotTakenForDamaged) {
  // The generated name keeps test runs from using the same file.
  const KvString path = KvString::fromUtf8(testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg");
  database->writeFile(path);
  KvStaticRxObject<MeteringHost> recovering;
  const auto recover = [&] {
    recovering.steps = 0;
    recovering.recoverFile(
        kvSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting).get());
  };
  recover();
  // The capture takes the step count of the first recovery before it is reset. At the last step of
  // the second one, the drawing is saved over the file being read, which was opened without
  // denying others access.
  recovering.onStep = [&, last = recovering.steps] {
    if (recovering.steps == last) database->save(path);
  };
  EXPECT_THROW(recover(), KvError);
  std::remove(path.toUtf8().c_str());
}

TEST_F(TestDrawing, editorsHearOfDrawingsThatAreOpenedAndSaved) {
  const KvString path = KvString::fromUtf8(testing::TempDir() + kvSystemServices()->generateGuid().toUtf8() + ".dwg");
  OpeningAndSaving editor;
  const auto eventsOf = [&](const auto& work) {
    editor.events.clear();
    work();
    return editor.events;
  };
  EXPECT_EQ(eventsOf([&] { database->writeFile(path); }), "beginSave saveComplete ");
  EXPECT_EQ(eventsOf([&] { database->save(path); }), "beginSave saveComplete ");
  EXPECT_EQ(eventsOf([&] { services.readFile(path); }),
            "beginDwgOpen dwgFileOpened initialDwgFileOpenComplete endDwgOpen ");
  // The third argument asks for a partial opening, which adds one notice to the events.
  EXPECT_EQ(eventsOf([&] { services.readFile(path, false, true); }),
            "beginDwgOpen dwgFileOpened partialOpenNotice initialDwgFileOpenComplete endDwgOpen ");
  std::remove(path.toUtf8().c_str());

  EXPECT_EQ(eventsOf([&] { EXPECT_EQ(errorCodeOf([&] { database->writeFile(path + L"/plan.dwg"); }), eFileNotFound); }),
            ""); // its folder does not exist

  // The first 1000 bytes are not enough for a drawing, so the opening begins and ends without any
  // event about a database.
  const std::string cut = fileOf(database, {}).substr(0, 1000);
  EXPECT_EQ(eventsOf([&] { EXPECT_THROW(services.readFile(streamOf(cut).get()), KvError); }),
            "beginDwgOpen endDwgOpen ");
  // One character more than the 0xffff that the assertion below allows. The save fails after it
  // has begun and must report that it was aborted.
  database->setHYPERLINKBASE(KvString(L'x', 0x10000)); // longer than a file can hold
  EXPECT_EQ(eventsOf([&] { EXPECT_THROW(fileOf(database, {}), KvError); }), "beginSave abortSave ");
  asserted("units <= 0xffff");
  asserted("Invalid Execution.");
}
