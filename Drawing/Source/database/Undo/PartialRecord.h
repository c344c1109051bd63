// KvPartialRecord: the filer that receives the data of a partial undo record. Null if no record is due.
//
//   if (const KvPartialRecord undo = beginUndoRecord(desc(), kUndoName)) undo->wrString(name);
//
// If something throws while it exists, for example because memory is short, the record is incomplete, and undo drops
// it.
#pragma once

#include "KvTypes.h"

class KvDbDwgFiler;
class KvDbUndoFilerImpl;

class KvPartialRecord {
public:
  KvPartialRecord(KvDbDwgFiler* undoFiler); // with the head of the record as the last that was written
  ~KvPartialRecord();
  KvPartialRecord(const KvPartialRecord&) = delete;
  KvPartialRecord& operator=(const KvPartialRecord&) = delete;
  operator KvDbDwgFiler*() const;
  KvDbDwgFiler* operator->() const { return *this; }
  KvDbUndoFilerImpl* undoFiler() const { return m_pFiler; }

private:
  KvDbUndoFilerImpl* const m_pFiler;
  const KvInt64 m_record;
  const int m_exceptions;
};
