// KvStreamBuf: bytes with a position, in memory or in a file. Reading or seeking outside the data throws eEndOfData and
// moves nothing; a block read delivers all its bytes or none; writing past the end extends. A stream belongs to one
// thread at a time.
#pragma once

#include "KvRxDefs.h"

class KvStreamBuf : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvStreamBuf);
  // What a stream does not offer answers eNotImplemented.
  virtual KvString fileName() const; // empty for memory
  virtual bool isEof() const;
  virtual KvUInt64 tell() const;
  virtual KvUInt64 length() const;
  virtual void truncate(); // cuts at the position
  virtual void rewind();
  virtual KvUInt64 seek(KvInt64 offset, KvDb::FilerSeekType from); // the new position
  virtual KvUInt8 getByte();
  virtual void getBytes(void* buffer, KvUInt32 n);
  virtual void putByte(KvUInt8 value);
  virtual void putBytes(const void* buffer, KvUInt32 n);
  // Writes bytes [from, to) of this stream at dest's position, to = 0 meaning the end; the own position is restored.
  virtual void copyDataTo(KvStreamBuf* dest, KvUInt64 from = 0, KvUInt64 to = 0);
  virtual Kvg::FileShareMode shareMode() const;
  virtual void setShareMode(Kvg::FileShareMode mode);
  // Hands over what is still buffered. Writers call it before they drop the stream: a destructor reports no failure.
  virtual void flush(); // default: nothing is buffered
};
