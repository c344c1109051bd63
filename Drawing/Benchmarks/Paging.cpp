// Lines that leave memory and come back: the time, compared with copying each line, and the memory that they take
// meanwhile. Then an application that keeps a tenth of a drawing in memory walks through it, changes some lines, and
// saves it over its own file.
#include "DbCopyFiler.h"
#include "DbHostAppServices.h"
#include "DbPageController.h"
#include "KvMemoryStreamImpl.h"
#include "KvToolKit.h"
#include "RandomLines.h"
#include "Timing.h"
#include <algorithm>
#include <filesystem>

namespace {

const int kLines = sized(1000000);

// Keeps the pages one after the other, in memory that is allocated before the measurements. Starts at the beginning
// again when no page is left.
class Pages : public KvDbPageController {
public:
  Pages() { m_pStream->reserve(m_memory); }
  int pagingType() const override { return type; }
  void setDatabase(KvDbDatabase* database) override { m_pDrawing = database; }
  KvDbDatabase* database() const override { return m_pDrawing; }
  KvResult subPage(const KvDbObjectId&) override { return numToGo > 0 ? --numToGo, eOk : eStopPaging; }
  bool write(KvInt64& key, KvStreamBuf* page) override {
    if (m_numOut++ == 0) m_end = 0;
    key = static_cast<KvInt64>(m_pStream->seek(m_end, KvDb::kSeekFromStart));
    page->copyDataTo(m_pStream);
    m_end = static_cast<KvInt64>(m_pStream->tell());
    m_memory = std::max(m_memory, m_pStream->tell());
    return true;
  }
  KvSmartPtr<KvStreamBuf> read(KvInt64 key) override {
    --m_numOut;
    m_pStream->seek(key, KvDb::kSeekFromStart);
    return m_pStream;
  }
  double heapWithoutPages() const { return static_cast<double>(heapInUse()) - static_cast<double>(m_memory); }
  void noteHeap() { mostHeap = std::max(mostHeap, heapWithoutPages()); }

  int type = KvDb::kUnload | KvDb::kPage;
  long numToGo = 0; // how many objects may still leave
  double mostHeap = 0;

private:
  using Stream = KvRxObjectImpl<KvMemoryStreamImpl<KvStreamBuf>>;
  const KvSmartPtr<Stream> m_pStream = Stream::createObject();
  KvUInt64 m_memory = KvUInt64(kLines) * 300;
  KvInt64 m_end = 0;
  long m_numOut = 0;
  KvDbDatabase* m_pDrawing = nullptr;
};

struct PagingServices : KvDbHostAppServices, KvDbHostAppProgressMeter {
  explicit PagingServices(int type = KvDb::kUnload | KvDb::kPage) { pages->type = type; }
  KvSmartPtr<KvDbPageController> newPageController() override {
    return KvSmartPtr<KvDbPageController>(pages->type ? pages.get() : nullptr);
  }
  KvSmartPtr<Pages> pages = KvRxObjectImpl<Pages>::createObject();

  // Looks at the heap while drawings are read and saved.
  KvDbHostAppProgressMeter* newProgressMeter() override { return this; }
  void releaseProgressMeter(KvDbHostAppProgressMeter*) override {}
  void start(const KvString&) override {}
  void stop() override {}
  void setLimit(int) override {}
  void meterProgress() override {
    if (++m_steps % 1000 == 0) pages->noteHeap();
  }

private:
  long m_steps = 0;
};

using Ids = std::vector<KvDbObjectId>;

// As paging does, this creates and deletes as many objects as there are lines.
void copyEach(const Ids& lines) {
  std::vector<KvDbLinePtr> copies;
  copies.reserve(lines.size());
  for (const KvDbObjectId& id : lines) {
    const KvDbLinePtr line = id.safeOpenObject(), copy = KvDbLine::createObject();
    KvStaticRxObject<KvDbMemoryCopyFiler> filer;
    filer.setDatabase(line->database());
    line->dwgOutFields(&filer);
    filer.rewind();
    kvThrowIfFailed(copy->dwgInFields(&filer));
    copies.push_back(copy);
  }
}

void outAndIn(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  {
    KvStaticRxObject<PagingServices> services;
    Pages& pages = *services.pages;
    const KvDbDatabasePtr drawing = services.createDatabase();
    Ids lines;
    const double in =
        heapTakenBy([&] { lines = drawRandomLines(drawing, kLines); }) - double(lines.capacity() * sizeof lines[0]);
    double copying = 1e9, paging = 1e9, left = 0;
    for (auto _ : state) {
      copying = std::min(copying, secondsOf([&] { copyEach(lines); }));
      pages.numToGo = 2L * kLines;
      const double before = pages.heapWithoutPages();
      const double out = secondsOf([&] { drawing->pageObjects(); });
      left = in - (before - pages.heapWithoutPages());
      const double back = secondsOf([&] {
        for (const KvDbObjectId& id : lines) id.safeOpenObject();
      });
      for (const KvDb::MultiThreadedMode mode :
           {KvDb::kMTRendering, KvDb::kSTMode}) // brings the other objects back, too
        drawing->setMultiThreadedMode(mode);
      paging = std::min(paging, out + back);
      state.SetIterationTime(out + back);
    }
    state.counters["out and in/copying"] = paging / copying;
    state.counters["memory out/in"] = left / in;
  }
  kvUninitializeDbCore();
}
BENCHMARK(outAndIn)->Name("lines/outAndIn")->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

// Returns the largest use of the heap. The type is that of the page controller, or 0 without one.
double walkAndSave(const KvString& path, int type) {
  KvStaticRxObject<PagingServices> services(type);
  Pages& pages = *services.pages;
  const double before = pages.heapWithoutPages();
  const KvDbDatabasePtr drawing = services.readFile(path, false, true);
  const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
  for (int i = 0; const KvDbObjectId& id : model->ids()) {
    const KvDbLinePtr line = id.safeOpenObject(i % 100 ? KvDb::kForRead : KvDb::kForWrite);
    if (i++ % 100 == 0) line->setThickness(i);
    if (i % 1000 || i < kLines / 10) continue;
    pages.numToGo = 1000;
    drawing->pageObjects();
    pages.noteHeap();
  }
  pages.numToGo = 10L * kLines; // what is read for the file
  drawing->save(path);
  pages.noteHeap();
  return pages.mostHeap - before;
}

void saving(benchmark::State& state) {
  kvInitializeDbCore(nullptr);
  const std::filesystem::path file =
      std::filesystem::temp_directory_path() / ("kv-paged-" + std::to_string(std::random_device()()) + ".dwg");
  const KvString path = KvString::fromUtf8(file.string());
  for (auto _ : state) {
    {
      KvStaticRxObject<KvDbHostAppServices> services;
      const KvDbDatabasePtr drawing = services.createDatabase();
      drawRandomLines(drawing, kLines);
      drawing->writeFile(path);
    }
    double most = 0, mostPaged = 0, mostUnloaded = 0;
    const double plain = secondsOf([&] { most = walkAndSave(path, 0); });
    const double paged = secondsOf([&] { mostPaged = walkAndSave(path, KvDb::kUnload | KvDb::kPage); });
    const double unloaded = secondsOf([&] { mostUnloaded = walkAndSave(path, KvDb::kUnload); });
    state.SetIterationTime(paged);
    state.counters["time paged/not"] = paged / plain;
    state.counters["time unloaded/not"] = unloaded / plain;
    state.counters["memory paged/not"] = mostPaged / most;
    state.counters["memory unloaded/not"] = mostUnloaded / most;
    state.counters["bytes a line"] = mostPaged / kLines;
  }
  std::filesystem::remove(file);
  kvUninitializeDbCore();
}
BENCHMARK(saving)->Name("lines/walkAndSave")->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
