// A plan that is larger than memory: what nobody has open is kept in a file.
#include "Chapters.h"
#include "DbBlockTable.h"
#include "DbBlockTableRecord.h"
#include "DbPageController.h"
#include "KvRxSystemServices.h"
#include "KvToolKit.h"
#include <algorithm>
#include <filesystem>
#include <random>

namespace {

// Stores pages one after the other in a temporary file. Lets objects leave memory until only `kMost` are left. Pages
// that have been read are no longer needed; an application that runs for long would use their room again.
class PageFile : public KvDbPageController {
public:
  static constexpr long kMost = 40;

  PageFile()
      : m_path(std::filesystem::temp_directory_path() / ("pages-" + std::to_string(std::random_device()()))),
        m_pFile(kvSystemServices()->openFile(KvString::fromUtf8(m_path.string()),
                                             Kvg::FileAccessMode(Kvg::kFileRead | Kvg::kFileWrite), Kvg::kShareDenyNo,
                                             Kvg::kCreateAlways)) {}
  ~PageFile() override {
    m_pFile.release();
    std::filesystem::remove(m_path);
  }
  long numInMemory() const { return m_pDrawing->approxNumObjects() - m_numInFile; }

  int pagingType() const override { return KvDb::kPage; }
  void setDatabase(KvDbDatabase* drawing) override { m_pDrawing = drawing; }
  KvDbDatabase* database() const override { return m_pDrawing; }
  KvResult subPage(const KvDbObjectId&) override { return numInMemory() > kMost ? eOk : eStopPaging; }
  bool write(KvInt64& key, KvStreamBuf* page) override {
    key = static_cast<KvInt64>(m_pFile->seek(0, KvDb::kSeekFromEnd));
    page->copyDataTo(m_pFile);
    ++m_numInFile;
    return true;
  }
  KvSmartPtr<KvStreamBuf> read(KvInt64 key) override {
    m_pFile->seek(key, KvDb::kSeekFromStart);
    --m_numInFile;
    return m_pFile;
  }

private:
  std::filesystem::path m_path;
  KvSmartPtr<KvStreamBuf> m_pFile;
  KvDbDatabase* m_pDrawing = nullptr;
  long m_numInFile = 0;
};

struct PagingServices : KvDbHostAppServices {
  KvSmartPtr<KvDbPageController> newPageController() override {
    pages = KvRxObjectImpl<PageFile>::createObject();
    return KvSmartPtr<KvDbPageController>(pages.get());
  }
  KvSmartPtr<PageFile> pages; // of the last drawing
};

} // namespace

void showPages(KvDbHostAppServices&) {
  KvStaticRxObject<PagingServices> services;
  const KvDbDatabasePtr plan = createPlan(services);
  plan->pageObjects();
  long most = 0, visited = 0;
  const KvDbBlockTablePtr blocks = plan->getBlockTableId().safeOpenObject();
  for (const KvDbObjectId& block : blocks->ids()) {
    const KvDbBlockTableRecordPtr open = block.safeOpenObject();
    for (const KvDbObjectId& entity : open->ids()) {
      entity.safeOpenObject();
      most = std::max(most, services.pages->numInMemory());
      plan->pageObjects();
      ++visited;
    }
  }
  std::printf("%ld entities visited; at most %ld of %ld objects were in memory.\n", visited, most,
              plan->approxNumObjects());
}
