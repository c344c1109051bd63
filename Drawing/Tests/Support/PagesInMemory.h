// A page controller for tests. It keeps pages in memory, can be full, and counts.
#pragma once

#include "DbHostAppServices.h"
#include "DbPageController.h"
#include "KvMemoryStream.h"
#include "KvRxObjectImpl.h"
#include <functional>
#include <map>
#include <string>

// Each page is written under a new key and can be read once, since reading erases it; `pages` thus
// shows what is still paged out. Tests steer the controller through its public fields, which can
// refuse writes, make reads return null or choose the result of subPage. WithPages hands out the
// same controller at each request, so a test can inspect it while drawings use it.
class PagesInMemory : public KvDbPageController {
public:
  static KvSmartPtr<PagesInMemory> create(int type = KvDb::kPage) {
    KvSmartPtr<PagesInMemory> made = KvRxObjectImpl<PagesInMemory>::createObject();
    made->type = type;
    return made;
  }
  int pagingType() const override { return type; }
  void setDatabase(KvDbDatabase* database) override { m_pDatabase = database; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  KvResult subPage(const KvDbObjectId& id) override {
    asked.push_back(id);
    return answer ? answer(id) : eOk;
  }
  bool write(KvInt64& key, KvStreamBuf* stream) override {
    // A refused write uses up no key and leaves the stream unread.
    if (onWrite && !onWrite()) return false;
    std::string& page = pages[key = nextKey++];
    // Only the rest of the stream belongs to the page: with length 100 and position 40, it gets 60
    // bytes.
    page.resize(stream->length() - stream->tell());
    stream->getBytes(page.data(), static_cast<KvUInt32>(page.size()));
    return true;
  }
  KvSmartPtr<KvStreamBuf> read(KvInt64 key) override {
    if (isOffline) return nullptr;
    // The key must come from write() and not have been read before.
    const auto page = pages.find(key);
    const KvSmartPtr<KvMemoryStream> stream = KvMemoryStream::createNew();
    stream->putBytes(page->second.data(), static_cast<KvUInt32>(page->second.size()));
    stream->rewind();
    pages.erase(page);
    return KvSmartPtr<KvStreamBuf>(stream.get());
  }

  int type = KvDb::kPage;
  bool isOffline = false;
  std::function<bool()> onWrite;
  std::function<KvResult(const KvDbObjectId&)> answer;
  std::vector<KvDbObjectId> asked;
  std::map<KvInt64, std::string> pages; // those that have not been read
  KvInt64 nextKey = 1;

private:
  KvDbDatabase* m_pDatabase = nullptr;
};

// Application services whose drawings use these pages.
template<class Services> struct WithPages : Services {
  KvSmartPtr<KvDbPageController> newPageController() override { return KvSmartPtr<KvDbPageController>(pages.get()); }
  KvSmartPtr<PagesInMemory> pages; // null switches paging off
};
