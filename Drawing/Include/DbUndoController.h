// KvDbUndoController: stores the completed undo steps of a drawing, each as one segment of bytes, in memory or in a
// file. Applications implement it and decide how many steps to keep. KvDbHostAppServices::newUndoController must return
// a new one at each call, since a drawing uses one for undo and another one for redo. Without a controller, only the
// last step can be undone. The segments are only valid in the process that created them.
#pragma once

#include "KvRxIterator.h"
#include "KvStreamBuf.h"

class KvDbUndoController : public KvRxObject {
public:
  enum Option : int { kDefault = 0, kBlockBegin = 1, kBlockEnd = 2, kMarker = 3 };

  // Stores the next `length` bytes of the stream as the newest segment.
  virtual void pushData(KvStreamBuf* stream, KvInt64 length, int option) = 0;
  virtual bool hasData() const = 0;
  // Writes the newest segment to the stream, removes it, and returns its option.
  virtual int popData(KvStreamBuf* stream) = 0;
  // Returns an iterator over KvDbUndoControllerRecord objects, one for each segment, newest first.
  virtual KvSmartPtr<KvRxIterator> newRecordIterator() const = 0;
  virtual void clearData() = 0;
};

class KvDbUndoControllerRecord : public KvRxObject {
public:
  virtual int option() const = 0; // the option that was passed to pushData
};
