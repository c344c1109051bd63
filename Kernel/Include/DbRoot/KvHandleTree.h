// KvHandleTree: all stubs of one database by their handles. Look-up and creation may come from several threads; a walk
// belongs to the one thread that owns the database then.
#pragma once

#include "KvDbStub.h"
#include "KvThreads.h"
#include <bit>
#include <map>
#include <memory>
#include <vector>

class KvHandleTree {
public:
  explicit KvHandleTree(KvDbStubFactory* factory); // takes the factory over
  ~KvHandleTree();                                 // every stub lets go of its object before the first stub is freed
  KvHandleTree(const KvHandleTree&) = delete;
  KvHandleTree& operator=(const KvHandleTree&) = delete;

  KvDbStub* getObjectId(const KvDbHandle& handle) const { // null when there is none
    KvReaderLock lock(m_mutex);
    return find(handle);
  }
  // The stub of the handle, made when there is none yet. Null for the null handle, or when the factory has no stub.
  KvDbStub* createObjectId(KvRxObject* database, const KvDbHandle& handle);
  // A free handle above all others. Handles with the top bit set do not count: one damaged handle must not use up the
  // range.
  KvDbHandle nextHandle() const;
  KvUInt64 numObjects() const;
  void releaseObjects(); // ahead of the end; no stub gets another

private:
  friend class KvHandleTreeIterator;
  static constexpr KvUInt64 kPageSize = 64;
  struct Page { // the stubs of 64 successive handles; takes room only for those that are there
    KvUInt64 present = 0;
    KvDbStub** stubs = nullptr; // in order of handles

    bool isFull() const { return present == ~KvUInt64(0); }
    unsigned placeOf(unsigned slot) const { // number of stubs before the slot
      return isFull() ? slot : static_cast<unsigned>(std::popcount(present & ((KvUInt64(1) << slot) - 1)));
    }
    KvDbStub* at(unsigned slot) const { return present >> slot & 1 ? stubs[placeOf(slot)] : nullptr; }
    KvDbStub* firstFrom(unsigned slot) const;
    void reserveOne(bool followsFullPage);
    void insert(unsigned slot, KvDbStub* stub); // after reserveOne
  };

  KvDbStub* find(KvUInt64 handle) const {
    const KvUInt64 number = handle / kPageSize;
    return number < m_pages.size() ? m_pages[number].at(handle % kPageSize) : findFar(handle);
  }
  KvDbStub* findFar(KvUInt64 handle) const;
  Page& makePage(KvUInt64 number);
  KvDbStub* firstFrom(KvUInt64 handle) const; // the stub of the least handle not below this one
  void advanceNextHandle(KvUInt64 used);
  void freeStubs(const Page& page);

  std::unique_ptr<KvDbStubFactory> m_pFactory;
  // Handles are dense as a rule: page n lies at place n. Pages far above the rest would leave long gaps there, so they
  // wait in a map until the others have come near. All pages of the map lie above those of the row.
  std::vector<Page> m_pages;
  std::map<KvUInt64, Page> m_farPages;
  KvUInt64 m_nStubs = 0;
  KvUInt64 m_nextHandle = 1;
  bool m_areObjectsReleased = false;
  mutable KvMutexAux m_mutex;
};

// In ascending order of handles. Stubs may be created during the walk; those ahead of it are visited.
class KvHandleTreeIterator {
public:
  explicit KvHandleTreeIterator(const KvHandleTree& tree) : m_tree(tree) { moveTo(tree.firstFrom(0)); }
  bool done() const { return !m_pCurrent; }
  bool next() { // true while a stub is current
    if (!m_pCurrent) return false;
    if (const KvUInt64 number = ++m_handle / KvHandleTree::kPageSize;
        m_handle && number < m_tree.m_pages.size() && m_tree.m_pages[number].isFull())
      m_pCurrent = m_tree.m_pages[number].stubs[m_handle % KvHandleTree::kPageSize];
    else
      moveTo(m_handle ? m_tree.firstFrom(m_handle) : nullptr);
    return m_pCurrent;
  }
  KvDbStub* getCurrentObjectId() const { return m_pCurrent; }

private:
  void moveTo(KvDbStub* stub) {
    m_pCurrent = stub;
    if (stub) m_handle = stub->handle();
  }

  const KvHandleTree& m_tree;
  KvDbStub* m_pCurrent = nullptr;
  KvUInt64 m_handle = 0; // its handle: a step does not wait for the stub to be fetched
};
