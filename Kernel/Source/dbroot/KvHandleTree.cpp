#include "DbRoot/KvHandleTree.h"

#include "KvAlloc.h"
#include <algorithm>
#include <new>

namespace {
constexpr KvUInt64 kTopBit = KvUInt64(1) << 63;
} // namespace

// --- pages. Each has memory for its number of stubs, rounded up to a power of two, or for more.

KvDbStub* KvHandleTree::Page::firstFrom(unsigned slot) const {
  const KvUInt64 rest = present & ~KvUInt64(0) << slot;
  return rest ? at(static_cast<unsigned>(std::countr_zero(rest))) : nullptr;
}

void KvHandleTree::Page::reserveOne(bool followsFullPage) {
  const size_t count = static_cast<size_t>(std::popcount(present));
  if (count & (count - 1)) return; // not a power of two: there is still room
  // Growing a page step by step would fragment the heap.
  const size_t room = followsFullPage ? kPageSize : count ? 2 * count : 1;
  void* grown = kvrxRealloc(stubs, room * sizeof(KvDbStub*), count * sizeof(KvDbStub*));
  if (!grown) throw std::bad_alloc();
  stubs = static_cast<KvDbStub**>(grown);
}

void KvHandleTree::Page::insert(unsigned slot, KvDbStub* stub) {
  KvDbStub** end = stubs + std::popcount(present);
  KvDbStub** place = present >> slot ? stubs + placeOf(slot) : end;
  std::copy_backward(place, end, end + 1);
  *place = stub;
  present |= KvUInt64(1) << slot;
}

KvHandleTree::Page& KvHandleTree::makePage(KvUInt64 number) {
  if (number < m_pages.size()) return m_pages[number];
  // m_pages may have up to four pages for each stub, and a few more: these take no more memory than one page in the
  // map.
  if (number > 4 * m_nStubs + 64) return m_farPages[number];
  m_pages.resize(number + 1);
  while (!m_farPages.empty() && m_farPages.begin()->first <= number) {
    m_pages[m_farPages.begin()->first] = m_farPages.begin()->second;
    m_farPages.erase(m_farPages.begin());
  }
  return m_pages[number];
}

// --- the tree

KvHandleTree::KvHandleTree(KvDbStubFactory* factory) : m_pFactory(factory) {}

void KvHandleTree::releaseObjects() {
  if (std::exchange(m_areObjectsReleased, true)) return;
  for (KvHandleTreeIterator it(*this); !it.done(); it.next()) m_pFactory->releaseObject(it.getCurrentObjectId());
}

KvHandleTree::~KvHandleTree() {
  releaseObjects();
  for (const Page& page : m_pages) freeStubs(page);
  for (const auto& [number, page] : m_farPages) freeStubs(page);
}

void KvHandleTree::freeStubs(const Page& page) {
  std::for_each_n(page.stubs, std::popcount(page.present), [this](KvDbStub* stub) { m_pFactory->freeStub(stub); });
  kvrxFree(page.stubs);
}

KvDbStub* KvHandleTree::findFar(KvUInt64 handle) const {
  const auto far = m_farPages.find(handle / kPageSize);
  return far == m_farPages.end() ? nullptr : far->second.at(handle % kPageSize);
}

KvDbStub* KvHandleTree::createObjectId(KvRxObject* database, const KvDbHandle& handle) {
  if (handle.isNull()) return nullptr;
  if (KvDbStub* known = getObjectId(handle)) return known;
  KvWriterLock lock(m_mutex);
  return make(database, handle);
}

KvDbStub* KvHandleTree::make(KvRxObject* database, KvUInt64 handle) {
  const unsigned slot = handle % kPageSize;
  const KvUInt64 number = handle / kPageSize;
  Page& page = makePage(number);
  if (KvDbStub* known = page.at(slot)) return known;
  page.reserveOne(number > 0 && number <= m_pages.size() && m_pages[number - 1].isFull());
  KvDbStub* stub = m_pFactory->createStub(database, handle);
  if (!stub) return nullptr;
  page.insert(slot, stub);
  ++m_nStubs;
  advanceNextHandle(handle);
  return stub;
}

void KvHandleTree::advanceNextHandle(KvUInt64 used) {
  if (used < m_nextHandle || (used >= kTopBit && used != m_nextHandle)) return;
  m_nextHandle = used + 1;
  while (m_nextHandle >= kTopBit && find(m_nextHandle)) ++m_nextHandle;
}

KvDbHandle KvHandleTree::nextHandle() const {
  KvReaderLock lock(m_mutex);
  return m_nextHandle;
}

KvUInt64 KvHandleTree::numObjects() const {
  KvReaderLock lock(m_mutex);
  return m_nStubs;
}

KvDbStub* KvHandleTree::firstFrom(KvUInt64 handle) const {
  KvUInt64 number = handle / kPageSize;
  unsigned slot = handle % kPageSize;
  for (; number < m_pages.size(); ++number, slot = 0)
    if (KvDbStub* stub = m_pages[number].firstFrom(slot)) return stub;
  for (auto far = m_farPages.lower_bound(number); far != m_farPages.end(); ++far)
    if (KvDbStub* stub = far->second.firstFrom(far->first == number ? slot : 0)) return stub;
  return nullptr;
}
