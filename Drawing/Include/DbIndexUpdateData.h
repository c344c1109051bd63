// What an index is given when it is updated. KvDbIndexUpdateData: the block, and a byte of flags and a number for each
// entity, which indexes may use as they like. KvDbBlockChangeIterator: the entities of the block that were added,
// changed, erased or moved to another block since the last update, also by undo, each once.
#pragma once

#include "DbObjectId.h"
#include <unordered_set>
#include <vector>

class KvDbIndexUpdateData {
public:
  // The flags are stored with the id of the entity until the database is destroyed. kErasedEntity is set if the entity
  // is erased, and the flag 1 is then 0. Indexes cannot change it. kProcessed is cleared before each index is updated.
  enum Flags : KvUInt8 { kErasedEntity = 2, kProcessed = 4 };

  KvDbObjectId objectBeingIndexedId() const { return m_block; } // the block
  void addId(const KvDbObjectId& id) { m_ids.insert(id); }

  // Return false, and do nothing, if the entity has not been added.
  bool setIdFlags(const KvDbObjectId& id, KvUInt8 flags);
  bool getIdFlags(const KvDbObjectId& id, KvUInt8& flags) const;
  bool setIdData(const KvDbObjectId& id, KvUInt32 data);
  bool getIdData(const KvDbObjectId& id, KvUInt32& data) const;
  bool getFlagsAndData(const KvDbObjectId& id, KvUInt8& flags, KvUInt32& data) const;

private:
  std::unordered_set<KvDbStub*> m_ids;
  KvDbObjectId m_block;
  friend class KvDbBlockChangeIterator;
  friend class KvDbBlockChanges;
  friend class KvDbBlockIterator;
};

// Iteration over the entities that were added is not supported: all functions throw eNotApplicable.
class KvDbIndexUpdateDataIterator {
public:
  explicit KvDbIndexUpdateDataIterator(const KvDbIndexUpdateData*) {}
  void start();
  bool done() const;
  void next();
  KvDbObjectId id() const;
  void currentData(KvDbObjectId& id, KvUInt8& flags, KvUInt32& data) const;
};

class KvDbBlockChangeIterator {
public:
  void start() { m_current = 0; }
  bool done() const { return m_current >= m_ids.size(); }
  void next() { ++m_current; }

  // --- the current entity. These functions must not be called if done() returns true.
  KvDbObjectId id() const { return m_ids.at(m_current); }
  void curIdInfo(KvDbObjectId& id, KvUInt8& flags, KvUInt32& data) const;
  void setCurIdInfo(KvUInt8 flags, KvUInt32 data);

  KvDbIndexUpdateData* updateData(); // contains the changed entities
  void clearProcessedFlags();

private:
  void add(KvDbStub* id);
  void removeRepeated();

  std::vector<KvDbStub*> m_ids; // may contain some repeatedly until removeRepeated() is called
  size_t m_current = 0, m_numUnique = 0;
  KvDbIndexUpdateData m_updateData;
  friend class KvDbBlockChanges;
};
