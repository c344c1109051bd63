// KvDbIdMapping: what becomes of each object while objects are copied: the source's id, the copy's, and how the copy
// came about. The caller of a copy brings one, and asks it afterwards:
//
//   KvDbIdMappingPtr copies = KvDbIdMapping::createObject();
//   drawing->deepCloneObjects({door, handle}, drawing->getModelSpaceId(), *copies);
//   KvDbIdPair pair(door);
//   if (copies->lookup(pair)) use(pair.value());
//
// It holds neither the drawings nor their objects, and other copies do not disturb it.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbDatabase;

namespace KvDb {
enum DeepCloneType : int { // what the copying is for
  kDcBetweenBlocks = 0,
  kDcIntoPieces = 1, // a reference is exploded
  kDcBinding = 3,
  kDcSymTableMerge = 4,
  kDcMoving = 6, // refused: no object leaves its drawing
  kDcWblock = 7,
  kDcChosenObjects = 8,
  kDcBindingAsInserted = 9,
  kDcInserting = 10,
  kDcIntoOtherDrawing = 11 // chosen objects
};
}

class KvDbIdPair {
public:
  explicit KvDbIdPair(const KvDbObjectId& key = KvDbObjectId()) : m_key(key) {}
  KvDbIdPair(const KvDbObjectId& key, const KvDbObjectId& value, bool isCloned, bool isOwnerXlated, bool isPrimary)
      : m_key(key), m_value(value), m_isCloned(isCloned), m_isOwnerXlated(isOwnerXlated), m_isPrimary(isPrimary) {}

  const KvDbObjectId& key() const { return m_key; }
  const KvDbObjectId& value() const { return m_value; }  // null while there is none yet
  bool isCloned() const { return m_isCloned; }           // false: the value was there before
  bool isOwnerXlated() const { return m_isOwnerXlated; } // came with its owner, and stays with it
  bool isPrimary() const { return m_isPrimary; }         // named by the caller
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

// Walks the pairs in the order in which their keys came. It must not outlive its mapping.
class KvDbIdMappingIter : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbIdMappingIter);
  virtual void start() = 0;
  virtual void getPair(KvDbIdPair& pair) = 0; // eOutOfRange at the end; as the next
  virtual void next() = 0;
  virtual bool done() const = 0;
};
using KvDbIdMappingIterPtr = KvSmartPtr<KvDbIdMappingIter>;

class KvDbIdMapping : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbIdMapping);
  static KvSmartPtr<KvDbIdMapping> createObject(KvDb::DeepCloneType context); // without one: kDcChosenObjects

  virtual void assign(const KvDbIdPair& pair) = 0; // in place of the key's pair, if any
  // completes the pair of its key; false and unchanged when there is none
  virtual bool lookup(KvDbIdPair& pair) const = 0;
  virtual bool remove(const KvDbObjectId& key) = 0;
  virtual KvDbIdMappingIterPtr newIterator() = 0;
  virtual KvDbDatabase* destDb() const = 0; // the source's until it is set
  virtual void setDestDb(KvDbDatabase* database) = 0;
  virtual KvDbDatabase* origDb() const = 0;
  virtual KvDbObjectId insertingXrefBlockId() const = 0;
  virtual KvDb::DeepCloneType deepCloneContext() const = 0;
  virtual KvDb::DuplicateRecordCloning duplicateRecordCloning() const = 0;
};
using KvDbIdMappingPtr = KvSmartPtr<KvDbIdMapping>;

// The second half of a copy, for who has called deepClone or wblockClone himself: each copy joins its owner, taken
// names are settled, and the ids of originals in the copies give way to those of their copies. Copies that have found
// no place are gone afterwards, and what a copy has replaced is erased. eInvalidOwner when an owner cannot take one.
void kvdbTranslateClonedIds(KvDbIdMapping& idMap);

namespace KvDbClone {
// The copies of the first block's entities that lie in the second are drawn in the order of their originals.
void updateSortentsTable(KvDbIdMapping& idMap, const KvDbObjectId& sourceBlock, const KvDbObjectId& destinationBlock);
} // namespace KvDbClone
