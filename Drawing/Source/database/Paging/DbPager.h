// KvDbPager: removes closed objects of a database from memory and brings them back. It exists as long as paging is on;
// see DbPageController.h. KvDbDrawingPages is its place in the database.
//
// The objects that may leave memory form a queue, the one that was closed longest ago first. Its links are stored with
// the stubs.
#pragma once

#include "Database/DrawingPart.h"
#include "DbPageController.h"
#include "KvBlocks.h"
#include <deque>
#include <functional>
#include <map>
#include <memory>

class KvDbDrawingPages;
class KvDbDwgFiler;
class KvDbFilerController;
class KvDbObject;
class KvDbObjectImpl;
class KvDbPager;
class KvDbStubExt;

// While an object of this class exists, the objects that come into memory leave it again when others follow. For work
// that needs every object, such as saving: it must not need memory for the whole drawing. Does nothing while paging is
// off.
class KvDbPassage {
public:
  static constexpr size_t kNumKept = 256; // objects before the last one, which may be needed again soon
  explicit KvDbPassage(const KvDbDatabase* database, size_t numKept = kNumKept);
  ~KvDbPassage();
  KvDbPassage(const KvDbPassage&) = delete;
  KvDbPassage& operator=(const KvDbPassage&) = delete;

private:
  friend KvDbDrawingPages;
  KvDbDrawingPages& m_pages;
  const size_t m_numKept;
  KvDbPassage* m_pOuter = nullptr;
};

class KvDbPager {
public:
  KvDbPager(KvDbDatabase* database, const KvSmartPtr<KvDbPageController>& controller, int pagingType);
  ~KvDbPager();

  // An id that is already in the queue moves to its end. `offset` is the place of the object in the file of the
  // drawing, if it has been read from there.
  void enqueue(KvDbStub* id, KvUInt32 offset = 0);
  bool allows(KvDb::PagingType type) const { return (m_pagingType & type) != 0; }
  void pageObjects();
  // Throws if the page cannot be read; it can be tried again. `complete` adds what the page does not contain.
  KvSmartPtr<KvDbObject> pageIn(KvDbStubExt* id, KvInt64 key, const std::function<void(KvDbObject*)>& complete);

  // --- passages
  void arrived(KvDbStub* id) {
    if (m_pPassage) m_arrived.push_back(id);
  }
  void makeRoom(size_t numKept);

private:
  friend KvDbPassage;
  friend KvDbDrawingPages;
  struct Node {
    KV_BLOCK_OPERATORS();
    KvDbStub *previous = nullptr, *next = nullptr;
    KvUInt32 offset = 0;
  };
  static Node* nodeOf(KvDbStub* id);
  void unlink(Node* node);
  void dequeue(KvDbStub* id);

  enum Place { kNone, kFile, kPage };
  Place placeFor(KvDbStubExt* id) const; // kNone if the object must stay in memory
  KvResult pageObject(KvDbStubExt* id);
  bool pageOut(KvDbObject* object, KvInt64& key);

  KvDbDatabase* const m_pDatabase;
  const KvSmartPtr<KvDbPageController> m_pController;
  const int m_pagingType;
  KvDbStub* const m_pRoot;     // the stub of the database: both ends of the queue
  KvDbStub* m_pNext = nullptr; // the next object that the running pageObjects looks at
  size_t m_length = 0;
  bool m_isPaging = false; // objects are leaving memory
  struct Reader;
  KvDbDwgFiler& readPage(KvDbStub* id, KvInt64 key);
  std::map<KvDbStub*, std::unique_ptr<Reader>> m_unread; // pages that have been read, until their objects are back
  KvDbPassage* m_pPassage = nullptr;
  KvSmartPtr<KvDbFilerController> m_pLoader; // see KvDbDrawingPages::keepLoader
  std::deque<KvDbStub*> m_arrived;           // since the passage began
  struct Writer;
  const std::unique_ptr<Writer> m_pWriter; // kept, because creating its stream for each object would take time
};

class KvDbDrawingPages : public KvDrawingPart<KvDbDrawingPages> {
public:
  KvDbDrawingPages();
  ~KvDbDrawingPages();
  void initializePaging(); // does nothing if paging is on already, or if the application does not want it
  void finalizePaging();   // brings objects back whose reactors must be notified of the end of the drawing
  bool isPagingSupported() const { return m_pPager != nullptr; }
  // These do nothing and return false while paging is off.
  bool attachUnloadingData(const KvDbObjectId& id, KvUInt32 offset); // for an object that has been read from the file
  void detachUnloadingData(const KvDbObjectId& id);                  // the object no longer equals what was read
  bool enqueuePagingOnClose(const KvDbObjectId& id);
  bool pageObjects();

  KvSmartPtr<KvDbObject> pageIn(const KvDbObjectId& id, KvInt64 key, const std::function<void(KvDbObject*)>& complete);
  // If an object cannot be read, these throw, and can be called again.
  void readFromFile(); // before the file is closed: what could not be read later
  void bringBack();    // before several threads use the drawing
  void makeRoom();     // after an object has come into memory

  // --- after the file has been closed
  // If the application has no pages, unchanged objects can still be unloaded, but only if the loader keeps a copy of
  // the file, which is much smaller than the objects.
  bool needsFile() const { return m_pPager && !m_pPager->allows(KvDb::kPage); }
  void keepLoader(KvDbFilerController* loader); // until the drawing ends
  KvDbFilerController* keptLoader() const;      // null if there is none

private:
  friend KvDbPassage;
  bool canPage() const;
  std::unique_ptr<KvDbPager> m_pPager;
};
