// KvDbPager: removes closed objects of a database from memory and brings them back. It exists as long as paging is on;
// see DbPageController.h. KvDbDrawingPages is its place in the database.
//
// The objects that may leave memory form a queue, the one that was closed longest ago first. Its links are stored with
// the stubs.
#pragma once

#include "Database/DrawingPart.h"
#include "DbPageController.h"
#include "KvBlocks.h"
#include "KvThreads.h"
#include <memory>

class KvDbObject;
class KvDbObjectImpl;
class KvDbStubExt;

class KvDbPager {
public:
  KvDbPager(KvDbDatabase* database, const KvSmartPtr<KvDbPageController>& controller, int pagingType);
  ~KvDbPager();

  // An id that is already in the queue moves to its end. `offset` is the place of the object in the file of the
  // drawing, if it has been read from there.
  void enqueue(KvDbStub* id, KvUInt32 offset = 0);
  bool allows(KvDb::PagingType type) const { return (m_pagingType & type) != 0; }
  void pageObjects();
  KvSmartPtr<KvDbObject> pageIn(KvDbStubExt* id, KvInt64 key); // throws if the page cannot be read

private:
  struct Node {
    KV_BLOCK_OPERATORS();
    KvDbStub *previous = nullptr, *next = nullptr;
    KvUInt32 offset = 0;
  };
  static Node* nodeOf(KvDbStub* id);
  void unlink(Node* node);
  void dequeue(KvDbStub* id);

  KvResult pageObject(KvDbStubExt* id);
  bool pageOut(KvDbObject* object, KvInt64& key);

  KvDbDatabase* const m_pDatabase;
  const KvSmartPtr<KvDbPageController> m_pController;
  const int m_pagingType;
  KvDbStub* const m_pRoot;     // the stub of the database: both ends of the queue
  KvDbStub* m_pNext = nullptr; // the next object that the running pageObjects looks at
  size_t m_length = 0;
  struct Writer;
  const std::unique_ptr<Writer> m_pWriter; // kept, because creating its stream for each object would take time
  KvMutex m_mutex;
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
  bool enqueuePagingOnClose(const KvDbObjectId& id);
  bool enqueuePaging(const KvDbObjectId& id) { return enqueuePagingOnClose(id); }
  bool pageObjects();

  KvSmartPtr<KvDbObject> pageIn(const KvDbObjectId& id, KvInt64 key);
  // Bring back what is out of memory: before the file of the drawing is closed, or before several threads use the
  // drawing. If an object cannot be read, these throw, and can be called again.
  void bringBackUnloaded();
  void bringBackPages();

private:
  std::unique_ptr<KvDbPager> m_pPager;
};
