// KvHandleTree: all stubs of one database, sorted by handle. Several threads may look up and create stubs at once, but
// only a thread that is alone in using the database may iterate over them.
#pragma once

#include "KvDbStub.h"
#include "KvThreads.h"
#include <bit>
#include <map>
#include <memory>
#include <vector>

class KvHandleTree {
public:
  explicit KvHandleTree(KvDbStubFactory* factory); // takes ownership of the factory
  ~KvHandleTree();                                 // releases all objects before it frees the first stub
  KvHandleTree(const KvHandleTree&) = delete;
  KvHandleTree& operator=(const KvHandleTree&) = delete;

  KvDbStub* getObjectId(const KvDbHandle& handle) const { // null if there is none
    KvReaderLock lock(m_mutex);
    return find(handle);
  }
  // The same without a lock, which is safe only as long as no stub can be created.
  KvDbStub* getObjectIdUnlocked(const KvDbHandle& handle) const { return find(handle); }
  // Returns the stub of the handle, and creates it if necessary. Returns null for the null handle, or if the factory
  // fails to create a stub.
  KvDbStub* createObjectId(KvRxObject* database, const KvDbHandle& handle);
  // Creates many stubs. While it lives, no other operation can use the tree.
  class Filling {
  public:
    explicit Filling(KvHandleTree& tree) : m_tree(tree), m_lock(tree.m_mutex) {}
    KvDbStub* createObjectId(KvRxObject* database, const KvDbHandle& handle) { return m_tree.make(database, handle); }

  private:
    KvHandleTree& m_tree;
    const KvWriterLock<KvMutexAux> m_lock;
  };
  // Returns an unused handle above all others. Handles with the highest bit set are ignored, so that a single damaged
  // handle does not use up the range.
  KvDbHandle nextHandle() const;
  KvUInt64 numObjects() const;
  void releaseObjects(); // for all stubs, before destruction; they must not get new ones

private:
  friend class KvHandleTreeIterator;
  static constexpr KvUInt64 kPageSize = 64;
  struct Page { // the stubs of 64 successive handles; only existing stubs take up memory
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
  KvDbStub* make(KvRxObject* database, KvUInt64 handle); // the lock must be held
  Page& makePage(KvUInt64 number);
  KvDbStub* firstFrom(KvUInt64 handle) const; // the stub with the lowest handle that is not below this one
  void advanceNextHandle(KvUInt64 used);
  void freeStubs(const Page& page);

  std::unique_ptr<KvDbStubFactory> m_pFactory;
  // Handles are usually dense, so page n is element n of m_pages. Pages far above the others would leave long gaps
  // there: they are stored in the map until the others come close to them. All pages in the map are above those in
  // m_pages.
  std::vector<Page> m_pages;
  std::map<KvUInt64, Page> m_farPages;
  KvUInt64 m_nStubs = 0;
  KvUInt64 m_nextHandle = 1;
  bool m_areObjectsReleased = false;
  mutable KvMutexAux m_mutex;
};

// Iterates in ascending order of handles. Stubs may be created during the iteration; those with higher handles are
// visited.
class KvHandleTreeIterator {
public:
  explicit KvHandleTreeIterator(const KvHandleTree& tree, KvUInt64 first = 0) : m_tree(tree) {
    moveTo(tree.firstFrom(first));
  }
  bool done() const { return !m_pCurrent; }
  bool next() { // false at the end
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
  KvUInt64 m_handle = 0; // of m_pCurrent; a step can thus begin before the stub is loaded from memory
};
