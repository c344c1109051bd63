// KvObjectContainer: the ordered list of what one object owns, as a base of that object's record. While the owner is in
// no drawing the list holds the objects themselves; they join the drawing with it, and from then on it holds their ids.
// Erased objects keep their places, and one that has moved elsewhere leaves a null entry.
//
// Nothing here checks how the owner is open or writes undo: the owner's operations do. Entities:
// Blocks/EntityContainer.h.
#pragma once

#include "DbObject.h"
#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

class KvObjectContainer {
public:
  using Entries = std::vector<KvDbStub*>;
  static bool isLive(const KvDbStub* entry) { return entry && !entry->flags(kErasedMask); }
  // Outward from a place, since who asks again mostly asks for a neighbour; -1 when it is not there.
  template<class Ids> static long search(const Ids& ids, const KvDbStub* id, size_t from) {
    const size_t size = id ? ids.size() : 0;
    const auto isAt = [&, first = ids.begin()](size_t i) {
      return static_cast<KvDbStub*>(first[static_cast<long>(i)]) == id;
    };
    for (size_t above = std::min(from, size), below = above; above < size || below > 0; ++above) {
      if (above < size && isAt(above)) return static_cast<long>(above);
      if (below > 0 && isAt(--below)) return static_cast<long>(below);
    }
    return -1;
  }

  KvObjectContainer();
  virtual ~KvObjectContainer();
  virtual const KvDbObjectImpl* dbObjectImpl() const = 0; // the owner's record

  // --- what it holds
  bool isDBROContent() const { return !m_pFree; } // ids, or nothing
  KvUInt32 numEntries() const;                    // erased and null ones too
  const Entries& entries() const { return m_entries; }
  long indexOf(const KvDbObjectId& id) const; // among the entries; -1 when it is not there
  bool isListed(const KvDbObjectId& id);      // for who is about to add it: many such questions make no long searches
  // Another after each change, and never that of another list: for who keeps what follows from the entries.
  KvUInt64 stamp() const;

  // --- joining and leaving a drawing, with the owner
  // eDifferentDatabase or eWrongOwner for an object that has found another place meanwhile
  void checkJoining(const KvDbDatabase* database) const;
  virtual void makeDBROList();
  virtual void forgetIds(); // they end with the drawing

  // --- entries only: the objects and their owners stay as they are
  void insertId(size_t index, const KvDbObjectId& id); // at the end, if the list is shorter
  void appendId(const KvDbObjectId& id) { insertId(m_entries.size(), id); }
  bool remove(const KvDbObjectId& id);   // false when it is not there; as the next
  bool remove(const KvDbObject* object); // of a list without ids
  void vacate(size_t index);
  void refill(size_t index, const KvDbObjectId& id); // inserts when the place is not vacant
  void clearEntityList();
  // Positions count the entries that are not erased. An id that is in the list keeps its place.
  long getEntityPosition(const KvDbObjectId& id) const; // -1 when it is not there
  void insertEntityAt(long position, const KvDbObjectId& id);

  // --- all entries after their number
  void writePartialUndo(KvDbDwgFiler* filer) const;
  void readPartialUndo(KvDbDwgFiler* filer);

protected:
  bool isDBROObject() const;
  const std::vector<KvDbObjectPtr>& freeObjects() const; // of a list without ids
  long indexOf(const KvDbObject* object) const;          // by its id or, without one, by itself
  void checkObject(const KvDbObject* object) const;      // throws what KvDbBlockTableRecord::appendKvDbEntity tells
  // Makes it the owner's and lists it, unless it is listed; its id, null while the owner has none.
  KvDbObjectId insertObject(size_t index, KvDbObject* object);
  void assign(Entries entries);

private:
  struct FreeObjects;
  struct Lookup;
  void noteEntry(KvDbStub* entry);
  void forgetEntry(KvDbStub* entry);
  KvDbObjectId appendObject(KvDbObject* object);
  void changed() { m_stamp.store(0, std::memory_order_relaxed); }

  Entries m_entries;
  std::unique_ptr<FreeObjects> m_pFree; // null: none
  std::unique_ptr<Lookup> m_pLookup;    // null until isListed has searched a long list in vain
  KvUInt64 m_highestHandle = 0;         // that was ever listed: a new object needs no search
  mutable std::atomic<KvUInt64> m_stamp{0};
  mutable std::atomic<size_t> m_lastFound{0};
};

KvObjectContainer* kvdbContainerOf(KvDbObjectImpl* impl); // entContainer(), for rooms that know no entities
void kvdbForgetEntLast(const KvDbDatabase* database);     // what has come back may be the last entity now
