// KvDbBlockChanges: records which blocks of a drawing have changed, so that an index can check whether it is up to
// date, and lists the changed entities for indexes that update themselves step by step. Only blocks with indexes are
// watched, from the first update of their indexes on.
#pragma once

#include "Database/DrawingPart.h"
#include "DbIndexUpdateData.h"
#include <memory>
#include <unordered_map>

class KvDbBlockTableRecord;

class KvDbBlockChanges : public KvDrawingPart<KvDbBlockChanges> {
public:
  // Is called before the first change of an entity since it was opened, and when it closes. What a save changes for its
  // file version does not count: it is restored afterwards.
  void note(const KvDbObjectId& entity);
  // All changes of the drawing are numbered. Returns false if the block is not watched.
  bool isUnchangedSince(const KvDbObjectId& block, KvInt64 change) const;

  void updateIndexes(const KvDbBlockTableRecord* block, KvDbIndexUpdateData& data);
  // Called when a drawing has been read: the list of changes also serves indexes that were up to date in the file.
  void beginList(const KvDbObjectId& blockId);

private:
  struct Watch {
    KvInt64 lastChange = 0;
    KvInt64 listStart = 0; // the list contains all changes after this one
    std::unique_ptr<KvDbBlockChangeIterator> pList;
  };
  bool isListing() const;
  Watch& watch(const KvDbObjectId& block);
  std::unique_ptr<KvDbBlockChangeIterator> restartList(Watch& watch); // returns the old list

  KvInt64 m_lastChange = 1;
  std::unordered_map<KvDbStub*, Watch> m_watched;
};
