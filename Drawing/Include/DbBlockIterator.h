// KvDbBlockIterator: iterates over the ids of a block's entities, without erased ones. The indexes of a block implement
// the same interface. KvDbFilteredBlockIterator: returns only the entities that a filter accepts.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbBlockTableRecord;
class KvDbFilter;

class KvDbBlockIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBlockIterator);
  // Iterates in the order in which the entities are stored. Call start() before the first use. Throws eNullObject if
  // `block` is null.
  static KvSmartPtr<KvDbBlockIterator> newBlockIterator(const KvDbBlockTableRecord* block);

  // Iterates over the entities that a filter accepts. Uses the index of the block for this class of filter if it is up
  // to date (DbIndexFilterManager.h), otherwise looks at all entities first. Returns null if the filter cannot be used:
  // a KvDbLayerFilter whose layers do not all exist, every KvDbSpatialFilter, and a filter without an index class.
  // Throws eNullObject if an argument is null.
  static KvSmartPtr<KvDbBlockIterator> newFilteredIterator(const KvDbBlockTableRecord* block, const KvDbFilter* filter);
  // The same for a list of filters. Returns null for more than one, which cannot be combined. Throws eInvalidInput if
  // the list is empty.
  static KvSmartPtr<KvDbBlockIterator> newCompositeIterator(const KvDbBlockTableRecord* block,
                                                            const KvArray<KvSmartPtr<KvDbFilter>>& filters);

  virtual void start() = 0;
  virtual KvDbObjectId nextId() = 0;          // moves to the next entity and returns its id; null at the end
  virtual KvDbObjectId currentId() const = 0; // null at the end
  // Also finds erased entities. Returns false, and goes to the end, if the block does not contain the entity.
  virtual bool seek(KvDbObjectId id) = 0;
};

class KvDbFilteredBlockIterator : public KvDbBlockIterator {
public:
  KV_DECLARE_MEMBERS(KvDbFilteredBlockIterator);
  virtual double hitShare() const = 0; // the fraction of the block's entities that the filter is expected to accept
  virtual bool acceptsId(KvDbObjectId id) const = 0;
  // For combining several filters: ids are passed to addToBuffer if buffersForComposition returns true.
  virtual bool buffersForComposition() const { return false; }
  virtual void addToBuffer(KvDbObjectId) {}
};

using KvDbBlockIteratorPtr = KvSmartPtr<KvDbBlockIterator>;
