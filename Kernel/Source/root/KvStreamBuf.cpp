/*
 * Base of the byte streams: most elementary operations throw eNotImplemented until a derived
 * stream supplies them, and the two longer functions at the end are built on them. One extends a
 * stream with zeros ahead of a write, the other sends a range to another stream, and both return
 * to the position they started from.
 */
#include "KvStreamBuf.h"

#include "KvError.h"
#include <algorithm>

KV_NO_CONS_DEFINE_MEMBERS(KvStreamBuf, KvRxObject);

KvString KvStreamBuf::fileName() const { return KvString(); }
bool KvStreamBuf::isEof() const { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::tell() const { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::length() const { throw KvError(eNotImplemented); }
void KvStreamBuf::truncate() { throw KvError(eNotImplemented); }
void KvStreamBuf::rewind() { throw KvError(eNotImplemented); }
KvUInt64 KvStreamBuf::seek(KvInt64, KvDb::FilerSeekType) { throw KvError(eNotImplemented); }
KvUInt8 KvStreamBuf::getByte() { throw KvError(eNotImplemented); }
void KvStreamBuf::getBytes(void*, KvUInt32) { throw KvError(eNotImplemented); }
void KvStreamBuf::putByte(KvUInt8) { throw KvError(eNotImplemented); }
void KvStreamBuf::putBytes(const void*, KvUInt32) { throw KvError(eNotImplemented); }
Kvg::FileShareMode KvStreamBuf::shareMode() const { throw KvError(eNotImplemented); }
void KvStreamBuf::setShareMode(Kvg::FileShareMode) { throw KvError(eNotImplemented); }
void KvStreamBuf::flush() {}
void KvStreamBuf::waitForDisk() { flush(); }
// A change that keeps the length does not show in this default stamp.
KvUInt64 KvStreamBuf::stamp() const { return length(); }

void KvStreamBuf::secureRoom(KvUInt64 n) {
  KvUInt64 position, end;
  try {
    position = tell();
    end = length();
  } catch (const KvError& error) {
    // A stream that has no position or length cannot be extended in advance, so this is not an
    // error; other failures are passed on.
    if (error.code() != eNotImplemented) throw;
    return;
  }
  // A write at the very end gets no zeros in advance. With position 90, end 100 and n = 30, 90 +
  // 30 - 100 = 20 zeros are appended.
  if (position == end || position + n <= end) return;
  static constexpr KvUInt8 kZeros[0x2000] = {};
  seek(0, KvDb::kSeekFromEnd);
  try {
    for (KvUInt64 left = position + n - end; left;) {
      const auto part = static_cast<KvUInt32>(std::min<KvUInt64>(left, sizeof(kZeros)));
      putBytes(kZeros, part);
      left -= part;
    }
    // Flushing inside the try block lets an error that appears only now undo the extension too.
    flush();
  } catch (...) {
    // Cuts off the zeros already written, so that the caller finds the old length and position
    // along with the error.
    seek(static_cast<KvInt64>(end), KvDb::kSeekFromStart);
    truncate();
    seek(static_cast<KvInt64>(position), KvDb::kSeekFromStart);
    throw;
  }
  seek(static_cast<KvInt64>(position), KvDb::kSeekFromStart);
}

void KvStreamBuf::copyDataTo(KvStreamBuf* dest, KvUInt64 from, KvUInt64 to) {
  // As an end, 0 means the whole length, so from = 0 and to = 0 copy everything.
  if (to == 0) to = length();
  if (!dest || dest == this || from > to) throw KvError(eInvalidInput);
  if (to > length()) throw KvError(eEndOfData);
  struct PositionKeeper {
    KvStreamBuf& stream;
    const KvUInt64 position = stream.tell();
    // Runs after success and during unwinding alike. An exception that left this destructor would
    // end the program, so none may escape. The position of `dest` is not restored.
    ~PositionKeeper() {
      try {
        stream.seek(static_cast<KvInt64>(position), KvDb::kSeekFromStart);
      } catch (...) { // the stream has failed before and has already thrown
      }
    }
  } keeper{*this};
  seek(static_cast<KvInt64>(from), KvDb::kSeekFromStart);
  KvUInt8 part[0x2000];
  for (KvUInt64 left = to - from; left;) {
    const KvUInt32 n = static_cast<KvUInt32>(std::min<KvUInt64>(left, sizeof(part)));
    getBytes(part, n);
    dest->putBytes(part, n);
    left -= n;
  }
}
