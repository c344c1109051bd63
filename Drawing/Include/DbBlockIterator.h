// KvDbBlockIterator: the ids of a block's living entities, through an interface that the indexes of a block implement
// too. KvDbFilteredBlockIterator: one that hands out only what a filter accepts.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbBlockTableRecord;

class KvDbBlockIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBlockIterator);
  // In the order of the list; eNullObject for null. Until it is started it is at its end.
  static KvSmartPtr<KvDbBlockIterator> newBlockIterator(const KvDbBlockTableRecord* block);

  virtual void start() = 0;
  virtual KvDbObjectId nextId() = 0; // steps, and answers the id that is current then; null at the end
  virtual KvDbObjectId currentId() const = 0;
  virtual bool seek(KvDbObjectId id) = 0;
};

class KvDbFilteredBlockIterator : public KvDbBlockIterator {
public:
  KV_DECLARE_MEMBERS(KvDbFilteredBlockIterator);
  virtual double hitShare() const = 0; // of the block's entities, that the filter is expected to accept
  virtual bool acceptsId(KvDbObjectId id) const = 0;
  // A walk through several filters hands its ids to an iterator that asks for them.
  virtual bool buffersForComposition() const { return false; }
  virtual void addToBuffer(KvDbObjectId) {}
};

using KvDbBlockIteratorPtr = KvSmartPtr<KvDbBlockIterator>;
