// Several threads draw one drawing at once.
#include "DrawingWithEverything.h"
#include "DrawnLines.h"
#include "GiContextForDbDatabase.h"
#include "XRef/TestXrefs.h"
#include <thread>

namespace {

class DrawingThreads : public TestXrefs {
protected:
  // Context and vectorizer are local to the call, so threads that call this share the drawing and
  // nothing else from here.
  static std::vector<DrawnLine> linesOf(KvDbDatabase* drawing) {
    KvStaticRxObject<KvGiContextForDbDatabase> context;
    context.setDatabase(drawing, false);
    DrawnLines lines(context);
    const KvGiViewport camera;
    lines.vectorizer.setView(camera, nullptr);
    lines.draw(KvDbObjectPtr(drawing->getModelSpaceId().safeOpenObject()));
    return lines.all;
  }
};

TEST_F(DrawingThreads, receiveTheSameLines) {
  constexpr int kThreads = 8;
  const KvDbDatabasePtr plan = drawingWithEverything(services);
  plan->setFilename(pathOf("plan"));
  write("site", newSite());
  write("garden", newSite(3));
  // Loaded while there is one thread, because drawing must not load files in the rendering mode
  // below.
  for (const char* name : {"site", "garden"})
    ASSERT_EQ(KvDbXRefMan::load(openAs<KvDbBlockTableRecord>(attach(plan, name)).get()), eOk);
  // No file is written under this name, so the reference stays unresolved.
  const KvDbObjectId missing = attach(plan, "missing");

  // The mode is set and the threads are announced before the first one starts. Both are undone
  // after the last one has been joined.
  plan->setMultiThreadedMode(KvDb::kMTRendering);
  kvThreadsStart(kThreads);
  std::vector<DrawnLine> drawn[kThreads];
  std::vector<std::thread> threads;
  // A vector for each thread, so the results need no lock. They are read after the join.
  for (std::vector<DrawnLine>& own : drawn)
    threads.emplace_back([&] {
      // Repeated so that the threads overlap for longer. The last pass is kept.
      for (int i = 0; i < 10; ++i) own = linesOf(plan);
      KvStaticRxObject<KvGiContextForDbDatabase> context;
      DrawnLines alone(context);
      alone.draw(KvDbObjectPtr(missing.safeOpenObject())); // must not load anything now
    });
  for (std::thread& thread : threads) thread.join();
  kvThreadsStop(kThreads);
  plan->setMultiThreadedMode(KvDb::kSTMode);
  const std::vector<DrawnLine> expected = linesOf(plan); // only now, since drawing fills caches
  EXPECT_GT(expected.size(), 20u);
  for (const std::vector<DrawnLine>& own : drawn) EXPECT_TRUE(own == expected);
  // An attempt to load the file would have changed the status.
  EXPECT_EQ(openAs<KvDbBlockTableRecord>(missing)->xrefStatus(), KvDb::kXrfUnresolved);
}

} // namespace
