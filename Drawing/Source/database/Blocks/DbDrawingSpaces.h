// KvDbDrawingSpaces: model space and the current paper space of a drawing, and where the sequence of their entities
// (DbEntitySequence.h) stands.
#pragma once

#include "DbObjectId.h"
#include "Database/DrawingPart.h"
#include "KvString.h"

class KvDbDrawingSpaces : public KvDrawingPart<KvDbDrawingSpaces> {
public:
  // Those of the block table, which keeps them true. Who reads a file may know them before the table has come.
  KvDbObjectId modelSpaceId, paperSpaceId;
  KvDbObjectId addSpace(const KvString& name); // an empty block; see KvDbBlockTable::add for what its name makes it

  // The entities that there are now count as the old ones, and those of this space come last among them: model space
  // when a drawing has been read, the block of a sheet when that becomes the current one.
  void updateEntLastCache(const KvDbObjectId& space);
  KvDbObjectId lastEntity; // null or erased: to be found again

private:
  class Walk;
  struct Place { // in the lists of the two spaces
    size_t next[2] = {};
    KvDbStub* passed[2] = {}; // the entries before these, by which a changed list is known
    KvDbStub* current = nullptr;
    int list = 0; // that has it
  };
  KvDbObjectId m_lastSpace; // null: model space
  KvDbHandle m_boundary;    // the first handle of a new entity
  Place m_place;            // behind the entity that was handed out last

  friend KvDbObjectId kvdbEntNext(KvDbObjectId, KvDbDatabase*);
  friend KvDbObjectId kvdbEntLast(KvDbDatabase*);
};
