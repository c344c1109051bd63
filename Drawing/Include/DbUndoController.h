// KvDbUndoController: keeps the finished undo steps of a drawing, each as one segment of bytes, in memory or in a file.
// The host makes a new one at each call of KvDbHostAppServices::newUndoController, since a drawing has one for undo and
// one for redo, and decides there how many steps it keeps; without one only the newest step can be undone. Segments
// mean something to the running process only.
#pragma once

#include "KvRxIterator.h"
#include "KvStreamBuf.h"

class KvDbUndoController : public KvRxObject {
public:
  enum Option : int { kDefault = 0, kBlockBegin = 1, kBlockEnd = 2, kMarker = 3 };

  virtual void pushData(KvStreamBuf* stream, KvInt64 length,
                        int option) = 0; // keeps the next `length` bytes as the newest segment
  virtual bool hasData() const = 0;
  virtual int popData(
      KvStreamBuf* stream) = 0; // writes the newest segment to the stream, forgets it and answers its option
  virtual KvSmartPtr<KvRxIterator> newRecordIterator() const = 0; // a KvDbUndoControllerRecord each, newest first
  virtual void clearData() = 0;
};

class KvDbUndoControllerRecord : public KvRxObject {
public:
  virtual int option() const = 0; // with which the segment was kept
};
