// KvDbIdMapping: records what happens to each object during a copy operation: the id of the original, the id of its
// copy, and how the copy was made. Pass one to a copy operation and look up the copies afterwards:
//
//   KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
//   drawing->deepCloneObjects({door, handle}, drawing->getModelSpaceId(), *copies);
//   KvDbIdPair pair(door);
//   if (copies->lookup(pair)) use(pair.value());
//
// A mapping keeps neither the drawings nor their objects alive.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbDatabase;

namespace KvDb {
enum DeepCloneType : int { // purpose of the copy operation
  kDcBetweenBlocks = 0,
  kDcExplode = 1, // exploding a block reference; also translates handles in extended data within one drawing
  kDcBinding = 3,
  kDcSymTableMerge = 4,
  kDcInsertMovingSource = 6, // not supported: wblockClone throws eNotApplicable
  kDcWblock = 7,
  kDcChosenObjects = 8,
  kDcBindingAsInserted = 9,
  kDcInserting = 10,
  kDcIntoOtherDrawing = 11 // copying chosen objects into another drawing
};
}

class KvDbIdPair {
public:
  explicit KvDbIdPair(const KvDbObjectId& key = KvDbObjectId()) : m_key(key) {}
  KvDbIdPair(const KvDbObjectId& key, const KvDbObjectId& value, bool isCloned, bool isOwnerXlated, bool isPrimary)
      : m_key(key), m_value(value), m_isCloned(isCloned), m_isOwnerXlated(isOwnerXlated), m_isPrimary(isPrimary) {}

  const KvDbObjectId& key() const { return m_key; }
  const KvDbObjectId& value() const { return m_value; }  // null if there is none yet
  bool isCloned() const { return m_isCloned; }           // false if the value is an object that existed before
  bool isOwnerXlated() const { return m_isOwnerXlated; } // the copy has been added to its owner
  bool isPrimary() const { return m_isPrimary; } // requested by the caller, not copied along with another object
  void setKey(const KvDbObjectId& key) { m_key = key; }
  void setValue(const KvDbObjectId& value) { m_value = value; }
  void setCloned(bool on) { m_isCloned = on; }
  void setOwnerXlated(bool on) { m_isOwnerXlated = on; }
  void setPrimary(bool on) { m_isPrimary = on; }
  void set(const KvDbObjectId& key, const KvDbObjectId& value, bool isCloned, bool isOwnerXlated, bool isPrimary) {
    *this = KvDbIdPair(key, value, isCloned, isOwnerXlated, isPrimary);
  }

private:
  KvDbObjectId m_key, m_value;
  bool m_isCloned = false, m_isOwnerXlated = false, m_isPrimary = false;
};

// Iterates over the pairs in the order in which their keys were added. Must not outlive the mapping.
class KvDbIdMappingIter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbIdMappingIter);
  virtual void start() = 0;
  virtual void getPair(KvDbIdPair& pair) = 0; // this and next() throw eOutOfRange at the end
  virtual void next() = 0;
  virtual bool done() const = 0;
};
using KvDbIdMappingIterPtr = KvSmartPtr<KvDbIdMappingIter>;

class KvDbIdMapping : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbIdMapping);
  static KvSmartPtr<KvDbIdMapping> createObject(KvDb::DeepCloneType context); // without an argument: kDcChosenObjects

  virtual void assign(const KvDbIdPair& pair) = 0; // replaces the pair with the same key, if there is one
  // Fills in the pair for pair.key(). Returns false and leaves `pair` unchanged if there is none.
  virtual bool lookup(KvDbIdPair& pair) const = 0;
  virtual bool remove(const KvDbObjectId& key) = 0;
  virtual KvDbIdMappingIterPtr newIterator() = 0;
  virtual KvDbDatabase* destDb() const = 0; // the source database until it is set
  virtual void setDestDb(KvDbDatabase* database) = 0;
  virtual KvDbDatabase* origDb() const = 0;
  virtual KvDbObjectId insertingXrefBlockId() const = 0;
  virtual KvDb::DeepCloneType deepCloneContext() const = 0;
  virtual KvDb::DuplicateRecordCloning duplicateRecordCloning() const = 0;
};
using KvDbIdMappingPtr = KvSmartPtr<KvDbIdMapping>;

// Completes a copy operation after calls of deepClone or wblockClone: adds each copy to its owner, resolves name
// conflicts, and replaces ids of originals in the copies by those of their copies. Copies that were not needed are
// deleted, and objects that were replaced by a copy are erased. Throws eInvalidOwner if an owner cannot hold a copy.
void kvdbTranslateClonedIds(KvDbIdMapping& idMap);

namespace KvDbClone {
// Sets the draw order of the copies in `destinationBlock` to that of their originals in `sourceBlock`.
void updateSortentsTable(KvDbIdMapping& idMap, const KvDbObjectId& sourceBlock, const KvDbObjectId& destinationBlock);
} // namespace KvDbClone
