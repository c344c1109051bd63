// KvDbDrawingSpaces: model space and the current paper space of a drawing, and the state of the iteration over their
// entities (DbEntitySequence.h).
#pragma once

#include "DbObjectId.h"
#include "Database/DrawingPart.h"
#include "KvString.h"
#include <atomic>

class KvDbDrawingSpaces : public KvDrawingPart<KvDbDrawingSpaces> {
public:
  // The block table updates these ids. A file reader may set them before the table has been read.
  KvDbObjectId modelSpaceId, paperSpaceId;
  KvDbObjectId addSpace(const KvString& name); // an empty block; see KvDbBlockTable::add for the meaning of its name

  // All present entities now count as old, and those of `space` come last among them. Called with model space when a
  // drawing has been read, and with the block of a layout when the layout becomes current.
  void updateEntLastCache(const KvDbObjectId& space);
  KvDbObjectId lastEntity;              // if null or erased, it must be searched for
  std::atomic<KvUInt64> numUnerased{0}; // how often any object was unerased; see KvErasedRow

private:
  class Walk;
  struct Place { // a position in the lists of the two spaces
    size_t next[2] = {};
    KvDbStub* passed[2] = {}; // the entries before `next`, to detect that a list has changed
    KvDbStub* current = nullptr;
    int list = 0; // index of the list that contains `current`
  };

  KvDbObjectId m_lastSpace;    // null: model space
  KvDbHandle m_firstNewHandle; // handles of new entities are not below this one
  Place m_place;               // after the entity that was returned last

  friend KvDbObjectId kvdbEntNext(KvDbObjectId, KvDbDatabase*);
  friend KvDbObjectId kvdbEntLast(KvDbDatabase*);
};
