#include "DbDatabaseCollection.h"

#include "DbDatabase.h"
#include "KvRxDictionary.h"
#include "KvThreads.h"
#include "RxEvent.h"
#include <algorithm>
#include <vector>

namespace {

class Drawings { // the list of all drawings, updated by application events
public:
  Drawings() : m_listener(*this) {
    if (const auto events = kvrxEvent()) events->addReactor(&m_listener);
  }
  ~Drawings() { // does not lock the mutex, because an event holds its own mutex while a callback waits for this one
    if (const auto events = kvrxEvent()) events->removeReactor(&m_listener);
  }

  KvMutex mutex;
  std::vector<KvDbDatabase*> list;

private:
  struct Listener : KvStaticRxObject<KvRxEventReactor> {
    explicit Listener(Drawings& own) : drawings(own) {}
    void databaseConstructed(KvDbDatabase* database) override {
      const KvMutexAutoLock lock(drawings.mutex);
      drawings.list.push_back(database);
    }
    void databaseToBeDestroyed(KvDbDatabase* database) override {
      const KvMutexAutoLock lock(drawings.mutex);
      std::erase(drawings.list, database);
    }
    Drawings& drawings;
  } m_listener;
};

// Iterates over the drawings that existed when it was created, and keeps them in memory. It holds no lock, so drawings
// can be created and released meanwhile.
class DrawingIterator : public KvRxIterator {
public:
  explicit DrawingIterator(Drawings* drawings) {
    const KvMutexAutoLock lock(drawings->mutex);
    m_list.assign(drawings->list.begin(), drawings->list.end());
  }
  bool done() const override { return m_place >= m_list.size(); }
  bool next() override {
    if (done()) return false;
    m_list[m_place++].release();
    return true;
  }
  KvRxObjectPtr object() const override { return done() ? KvRxObjectPtr() : KvRxObjectPtr(m_list[m_place]); }

private:
  std::vector<KvDbDatabasePtr> m_list;
  size_t m_place = 0;
};

class KvDbDatabaseCollectionImpl : public KvDbDatabaseCollection {
public:
  KvSmartPtr<KvRxIterator> newIterator() override {
    return KvRxObjectImpl<DrawingIterator, KvRxIterator>::createObject(&m_drawings);
  }
  int count() override {
    const KvMutexAutoLock lock(m_drawings.mutex);
    return static_cast<int>(m_drawings.list.size());
  }

private:
  Drawings m_drawings;
};

} // namespace

KV_CONS_DEFINE_MEMBERS(KvDbDatabaseCollection, KvRxObject, KvRxObjectImpl<KvDbDatabaseCollectionImpl>);

KvDbDatabaseCollection* kvdbDatabaseCollection() {
  const KvSmartPtr<KvRxDictionary> registry = kvrxSysRegistry();
  const KvRxClass* cls = KvDbDatabaseCollection::desc();
  if (registry.isNull() || !cls) return nullptr;
  return KvDbDatabaseCollection::cast(registry->getAt(cls->name())); // kept alive by the registry
}
