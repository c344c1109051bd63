// KvDrawingIds: owns the stubs behind the object ids of one database. Every object of the database holds a reference to
// it, so ids never point to freed memory. When the database is destroyed, its ids report that they are erased and
// belong to no database.
#pragma once

#include "KvRefCounter.h"
#include <memory>
#include <utility>

class KvDbDatabase;
class KvDbStub;
class KvDbStubFactory;
class KvHandleTree;

class KvDrawingIds {
public:
  class Holder {
  public:
    Holder() = default;
    Holder(const Holder& other) : m_pIds(other.m_pIds) {
      if (m_pIds) ++m_pIds->m_holders;
    }
    Holder(Holder&& other) noexcept : m_pIds(std::exchange(other.m_pIds, nullptr)) {}
    Holder& operator=(Holder other) noexcept {
      std::swap(m_pIds, other.m_pIds);
      return *this;
    }
    ~Holder() {
      if (m_pIds && --m_pIds->m_holders == 0) destroy(m_pIds);
    }
    KvDrawingIds* operator->() const { return m_pIds; }
    explicit operator bool() const { return m_pIds != nullptr; }
    bool operator==(const Holder&) const = default;

  private:
    KvDrawingIds* m_pIds = nullptr;
    friend class KvDrawingIds;
  };
  static Holder create(KvDbDatabase* drawing);

  // References for one thread that creates many objects. It takes them in batches, so that several such threads do not
  // compete for the counter.
  class Supply {
  public:
    explicit Supply(const Holder& ids) : m_ids(ids) {}
    Supply(const Supply&) = delete;
    Supply& operator=(const Supply&) = delete;
    ~Supply() { m_ids->m_holders += -m_left; }
    Holder next() {
      if (m_left == 0) m_ids->m_holders += m_left = 1000;
      --m_left;
      Holder holder;
      holder.m_pIds = m_ids.m_pIds;
      return holder;
    }

  private:
    const Holder m_ids;
    KvInt32 m_left = 0;
  };

  KvDbDatabase* drawing() const { return m_pDrawing; } // null when it has been destroyed
  KvHandleTree& tree() const { return *m_pTree; }
  KvDbStub* ownStub() const { return m_pOwnStub; } // of the database itself; it has no handle
  void endDrawing();                               // releases all objects

private:
  explicit KvDrawingIds(KvDbDatabase* drawing);
  ~KvDrawingIds();
  static void destroy(KvDrawingIds* ids);

  KvDbDatabase* m_pDrawing;
  KvDbStubFactory* m_pFactory; // belongs to the tree
  std::unique_ptr<KvHandleTree> m_pTree;
  KvDbStub* m_pOwnStub;
  alignas(64) KvRefCounter m_holders{1}; // in a cache line of its own: the others are read all the time
};
