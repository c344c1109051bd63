// KvObjectContainer: the ordered list of objects that one object owns; a base class of the owner's implementation
// object. Until the owner is added to a database, the list holds the objects themselves. They are added with the owner,
// and from then on the list holds their ids. Erased objects stay in the list, and an object that moves elsewhere leaves
// a null entry.
//
// Nothing here checks whether the owner is open, or records undo: the owner's operations do that. For entities see
// Blocks/EntityContainer.h.
#pragma once

#include "DbObject.h"
#include "ErasedRow.h"
#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

class KvObjectContainer {
public:
  using Entries = std::vector<KvDbStub*>;
  static bool isLive(const KvDbStub* entry) { return KvErasedRow::isLive(entry); }
  // Returns the index of `id`, or -1. Searches outwards from `from`, because consecutive searches are mostly for
  // neighbours.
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
  virtual const KvDbObjectImpl* dbObjectImpl() const = 0; // of the owner

  // --- contents
  bool isDBROContent() const { return !m_pFree; } // whether it holds ids, or is empty
  KvUInt32 numEntries() const;                    // erased and null ones too
  const Entries& entries() const { return m_entries; }
  long indexOf(const KvDbObjectId& id) const; // in entries(); -1 if it is not there
  bool isListed(const KvDbObjectId& id);      // stays fast if it is called before each addition to a long list
  size_t nextLive(size_t index, bool isForward, KvUInt64* highest = nullptr) const; // see KvErasedRow
  // Differs after each change, and from the stamps of all other lists. Use it to see whether cached data is out of
  // date.
  KvUInt64 stamp() const;

  // --- joining and leaving a database, with the owner
  // Throws eDifferentDatabase or eWrongOwner if an object has been added elsewhere meanwhile.
  void checkJoining(const KvDbDatabase* database) const;
  // Called before the owner joins a drawing: notifies reactors of the object that changes with it, and returns that, or
  // null.
  virtual KvDbObjectPtr announceJoining() { return nullptr; }
  virtual void makeDBROList();
  virtual void forgetOwned(); // when the owner leaves the database: what it owned stays there, or is erased with it

  // --- changing the list only, not the objects or their owners
  void insertId(size_t index, const KvDbObjectId& id); // appends if the list is shorter
  void appendId(const KvDbObjectId& id) { insertId(m_entries.size(), id); }
  bool remove(const KvDbObjectId& id);               // returns false if it is not in the list
  bool remove(const KvDbObject* object);             // for a list without ids; returns false if it is not in the list
  void vacate(size_t index);                         // leaves a null entry
  void refill(size_t index, const KvDbObjectId& id); // inserts if there is no null entry at `index`
  void clearEntityList();
  // Positions count only entries that are not erased.
  long getEntityPosition(const KvDbObjectId& id) const;       // -1 if it is not in the list
  void insertEntityAt(long position, const KvDbObjectId& id); // does nothing if it is in the list

  // --- undo: the number of entries, then all entries
  void writePartialUndo(KvDbDwgFiler* filer) const;
  void readPartialUndo(KvDbDwgFiler* filer);

protected:
  bool isDBROObject() const;
  const std::vector<KvDbObjectPtr>& freeObjects() const; // of a list without ids
  long indexOf(const KvDbObject* object) const;          // -1 if it is not in the list
  void checkObject(const KvDbObject* object) const;      // throws as KvDbBlockTableRecord::appendKvDbEntity does
  // Adds the object to the list and to the owner, unless it is in the list. Returns its id, null while the owner has
  // none.
  KvDbObjectId insertObject(size_t index, KvDbObject* object);
  void assign(Entries entries);

private:
  struct FreeObjects;
  struct Lookup;
  void noteEntry(size_t index, KvDbStub* entry);
  void forgetEntry(size_t index);
  KvDbObjectId appendObject(KvDbObject* object);
  void changed(size_t index); // there, and maybe behind it

  Entries m_entries;
  std::unique_ptr<FreeObjects> m_pFree; // null if the list holds ids
  std::unique_ptr<Lookup> m_pLookup;    // created when isListed has searched a long list without success
  KvUInt64 m_highestHandle = 0;         // that was ever in the list: objects with higher handles need no search
  mutable std::atomic<KvUInt64> m_stamp{0};
  mutable std::atomic<size_t> m_lastFound{0};
  KvErasedRow m_erased;
};

KvObjectContainer* kvdbContainerOf(KvDbObjectImpl* impl); // calls entContainer()
void kvdbForgetEntLast(const KvDbDatabase* database);     // call it when an entity is unerased: it may be the last now
