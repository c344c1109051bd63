// KvStreamBuf: a stream of bytes in memory or in a file. Reading or seeking outside the data throws eEndOfData and
// leaves the position unchanged; getBytes reads all the bytes or none. Writing past the end extends the stream. Only
// one thread at a time may use a stream.
#pragma once

#include "KvRxDefs.h"

class KvStreamBuf : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvStreamBuf);
  // A function that a stream does not support throws eNotImplemented.
  virtual KvString fileName() const; // empty for memory
  virtual bool isEof() const;
  virtual KvUInt64 tell() const;
  virtual KvUInt64 length() const;
  virtual void truncate(); // ends the stream at the current position
  virtual void rewind();
  virtual KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from); // returns the new position
  virtual KvUInt8 getByte();
  virtual void getBytes(void* buffer, KvUInt32 n);
  virtual void putByte(KvUInt8 value);
  virtual void putBytes(const void* buffer, KvUInt32 n);
  // Writes the bytes [from, to) of this stream to `dest` at its current position; to = 0 means the end. The position of
  // this stream is restored. Throws eInvalidInput if `dest` is null or this stream, or if from > to.
  virtual void copyDataTo(KvStreamBuf* dest, KvUInt64 from = 0, KvUInt64 to = 0);
  virtual Kvg::FileShareMode shareMode() const;
  virtual void setShareMode(Kvg::FileShareMode mode);
  // Writes buffered data. Call it before releasing a stream that was written to: the destructor cannot report a
  // failure.
  virtual void flush(); // default: nothing is buffered
  // Returns when everything that was written has reached the disk, so that a crash of the machine cannot undo it.
  // flush() does not wait for that. Default: calls flush().
  virtual void waitForDisk();
  // Makes sure that there is room for the next n bytes, so that old data need not be overwritten in vain. Throws
  // eWriteFailed if there is none; the stream is then unchanged. Otherwise it may have grown by zeros. Has no effect on
  // streams that can only be written to.
  virtual void secureRoom(KvUInt64 n);
  // A number that is different after the data have been changed, also by another program. Default: the length.
  virtual KvUInt64 stamp() const;
};
