// KvDwgStream: the bit-packed encodings of the DWG format over bytes in memory. Open it on a buffer, write or read
// values in order, close it:
//
//   KvBinaryData buffer;
//   KvStaticRxObject<KvDwgStream> stream;
//   stream.openW(&buffer);
//   object->dwgOutFields(&stream);
//   stream.close();
//
// Readers throw KvError_DwgObjectImproperlyRead at the end of the data and for bits that mean nothing; the value that
// failed has then taken no more than its prefix, and the stream stays usable. Streams of drawing files derive from this
// class and only change the version, the object ids and the controller.
#pragma once

#include "BitBinaryData.h"
#include "DbDwgFiler.h"
#include <algorithm>
#include <bit>
#include <cstring>

struct KvProxyStuff;

class KvDwgStream : public KvIdsByKind<KvDbDwgFiler> {
public:
  KV_DECLARE_MEMBERS(KvDwgStream);

  // --- opening. Until it is closed or opened again, the stream needs the buffer to itself. Writing starts at bit 0 and
  // gives up what lies behind the written end.
  virtual void openR(const KvBitBinaryData* data);
  virtual void openR(const KvBinaryData* data);
  virtual void openW(KvBinaryData* data);
  virtual void close(); // after writing: cuts the buffer at the position and lets it go; after reading: nothing
  bool isOpenForWrite() const { return m_pTarget != nullptr; }
  const KvBinaryData* buffer() const { return m_pBuffer; }

  // --- position and length in bits. Seeking outside the length throws eOutOfRange and moves nothing.
  void seek(KvInt64 offset, KvDb::FilerSeekType type) override;
  KvUInt64 tell() const override;
  KvUInt64 length() const { return m_nStreamEndBit; }
  bool isEof() const { return m_position >= m_nStreamEndBit; }
  void curtailEndBit(KvUInt64 endBit);                  // a length within the buffer; another one changes nothing
  void readBetween(KvUInt64 startBit, KvUInt64 endBit); // both in one, for a stream that is read
  void startOver();                                     // of one that is written: it is empty again

  FilerType filerType() const override { return kCopyFiler; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override;

  // --- whole numbers: one bit, raw bytes, or a prefix that saves bytes for small values
  bool rdBool() override;
  unsigned rdBools(unsigned n) override;
  void rdBytes(void* buffer, KvUInt32 n) override;
  KvInt8 rdInt8() override;
  KvUInt8 rdUInt8() override;
  KvUInt16 rdRawUInt16();
  KvUInt32 rdRawUInt32();
  KvInt16 rdInt16() override;
  KvInt32 rdInt32() override;
  KvInt64 rdInt64() override;
  void wrBool(bool value) override;
  void wrBools(unsigned values, unsigned n) override;
  void wrBytes(const void* buffer, KvUInt32 n) override;
  void wrInt8(KvInt8 value) override;
  void wrUInt8(KvUInt8 value) override;
  void wrRawUInt16(KvUInt16 value);
  void wrRawUInt32(KvUInt32 value);
  void wrInt16(KvInt16 value) override;
  void wrInt32(KvInt32 value) override;
  void wrInt64(KvInt64 value) override;

  // --- reals. What is neither a normal number nor zero reads as 0, except unchecked.
  virtual double rdRawDouble(bool check);
  double rdDouble() override;
  double rdDoubleNoCheck() override;
  double rdDoubleWithDefault(double defaultValue); // the bytes that equal the default's are not stored
  virtual void wrRawDouble(double value);
  void wrDouble(double value) override;
  void wrDoubleWithDefault(double value, double defaultValue);

  // --- geometry. Coordinates of points and vectors are read within +-1e100.
  KvGePoint2d rdPoint2d() override;
  KvGePoint3d rdPoint3d() override;
  KvGeVector2d rdVector2d() override;
  KvGeVector3d rdVector3d() override;
  KvGeScale3d rdScale3d() override;
  double rdThickness() override;
  KvGeVector3d rdExtrusion() override;
  void rdPointWithDefault(KvGePoint3d& point, const KvGePoint3d& defaultValue);
  void rdPoint3PairWDef(KvGePoint3d& p1, KvGePoint3d& p2);
  void wrPoint2d(const KvGePoint2d& value) override;
  void wrPoint3d(const KvGePoint3d& value) override;
  void wrVector2d(const KvGeVector2d& value) override;
  void wrVector3d(const KvGeVector3d& value) override;
  void wrScale3d(const KvGeScale3d& value) override;
  void wrThickness(double value) override;
  void wrExtrusion(const KvGeVector3d& value) override;
  void wrPointWithDefault(const KvGePoint3d& point, const KvGePoint3d& defaultValue);
  void wrPoint3PairWDef(const KvGePoint3d& p1, const KvGePoint3d& p2);

  // --- handles: a byte with code and byte count, then the value's significant bytes, highest first
  KvUInt8 rdHandleParts(KvUInt64& value); // the first byte; the code is its high half
  KvDbHandle rdDbHandle() override;
  void wrHandleParts(KvUInt8 code, KvUInt64 value);
  void wrDbHandle(const KvDbHandle& value) override;

  // --- object ids as pointers of this process: eNotImplemented in a file filer, which overrides this and wrId
  virtual KvDbObjectId rdObjectId(KvDb::ReferenceType* type); // with its kind, unless null

  // --- text: 8-bit here, in the code page of the drawing or, without one, in UTF-8; UTF-16 in KvDwgR21Stream. More
  // than 65535 units are refused with eInvalidInput.
  KvString rdString() override;
  void wrString(const KvString& value) override;

  // --- all that is left, bit by bit as it stands; answer the number of bits
  virtual KvUInt64 rdEndBits(KvBitBinaryData& data);
  virtual KvUInt64 wrEndBits(const KvBitBinaryData& data);
  // What an object does not understand in the middle of its record: all up to its last bits and texts, and the
  // references that are left. Only the record of a file, with its texts apart, has that: here reading throws
  // KvError_DwgObjectImproperlyRead, and writing eNotApplicable.
  virtual void rdUnreadUpToLast(KvProxyStuff& stuff, unsigned bits, unsigned texts);
  virtual void wrUnread(const KvProxyStuff& stuff);

protected:
  // What everything above is made of. n is 0 to 64; the first bit is the number's highest.
  KvUInt64 rdBits(unsigned n);
  void wrBits(KvUInt64 value, unsigned n);            // value < 2^n
  void wrBitString(const KvUInt8* bytes, KvUInt64 n); // the first n bits
  void checkBits(KvUInt64 n) const;                   // throws unless n bits are left
  KvDbObjectId rdId(KvDb::ReferenceType) override { return rdObjectId(nullptr); }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;

private:
  // Writes numbers in a row without going through the stream's fields. It clears up to 10 bytes behind them.
  struct Pen {
    KvUInt8* data;
    KvUInt64 position;
    KvUInt64 begun;                                           // the bits before the position in its byte, at the top
    void put(KvUInt64 value, unsigned n, unsigned zeros = 0); // zeros (up to 2) go ahead
    void putDouble(double value);
    void putDoubleWithDefault(double value, double defaultValue);
  };
  static constexpr unsigned kLongestRun = 3 * 66; // bits that a pen may write
  template<class Write> void withPen(Write write);
  template<class Write> void withPenAnywhere(Write write); // also at the end of the buffer, and over what is written
  Pen pen() const;
  void prepareWriting();
  void finishOverwriting(KvUInt64 position);

  void open(const KvBinaryData* data, KvUInt64 endBit);
  void detach();
  void setEndBit(KvUInt64 endBit);
  void grow(KvUInt64 size);
  static KvUInt64 bitsAt(const KvUInt8* from, unsigned used, unsigned n);
  KvUInt64 rdLastBits(unsigned n);
  double rdPrefixedDouble(bool check);
  KvCodePageId codePage() const; // of 8-bit text

  KvUInt64 m_position = 0;
  KvUInt64 m_wholeWordsEnd = 0; // a value that ends before it is read without looking at the end of the buffer
  // Readable length; while writing the highest position reached. Both positions are then stored together, and kept
  // apart here: one wide store would hold up the next load.
  KvUInt64 m_nStreamEndBit = 0;
  KvUInt8* m_pData = nullptr; // the buffer's bytes, not written while reading
  KvUInt32 m_size = 0;
  KvUInt32 m_appendable = 0; // m_size while the position is the end of what is written, else 0
  const KvBinaryData* m_pBuffer = nullptr;
  KvBinaryData* m_pTarget = nullptr;         // the buffer while it is written
  KvUInt8 m_following[kLongestRun / 8 + 11]; // what stands at the position while it is overwritten
};

// The same stream with UTF-16 text, as files since AC1021 have it.
class KvDwgR21Stream : public KvDwgStream {
public:
  void openW(KvBinaryData* data) override;
  KvString rdString() override;
  void wrString(const KvString& value) override;
};

// For objects that keep the end of their record as it was read. A filer that is no KvDwgStream throws
// KvError_NotThatKindOfClass.
KvUInt64 kvDwgReadEndBits(KvDbDwgFiler* filer, KvBitBinaryData& data);
KvUInt64 kvDwgWriteEndBits(KvDbDwgFiler* filer, const KvBitBinaryData& data);

// --- moving bits: a word at a time, at any bit position
// ---------------------------------------------------------------

inline KvUInt64 kvBigEndian(KvUInt64 word) {
  return std::endian::native == std::endian::little ? __builtin_bswap64(word) : word;
}

inline KvUInt64 KvDwgStream::bitsAt(const KvUInt8* from, unsigned used, unsigned n) {
  KvUInt64 word;
  std::memcpy(&word, from, 8);
  word = kvBigEndian(word) << used;
  if (n > 57) word |= from[8] >> (8 - used);
  return n ? word >> (64 - n) : 0;
}

[[gnu::always_inline]] inline KvUInt64 KvDwgStream::rdBits(unsigned n) {
  const KvUInt64 start = m_position;
  if (start + n > m_wholeWordsEnd) [[unlikely]]
    return rdLastBits(n);
  m_position = start + n;
  return bitsAt(m_pData + start / 8, start % 8, n);
}

[[gnu::always_inline]] inline void KvDwgStream::Pen::put(KvUInt64 value, unsigned n, unsigned zeros) {
  KvUInt8* at = data + position / 8;
  const unsigned used = position % 8 + zeros, end = used + n;
  value <<= (64 - n) % 64; // to the top
  const KvUInt64 first = begun | value >> used, last = n + zeros > 57 ? value << 1 << (63 - used) : 0;
  const KvUInt64 word = kvBigEndian(first);
  std::memcpy(at, &word, 8);
  if (n + zeros > 57) {
    at[8] = static_cast<KvUInt8>(last >> 56);
    at[9] = static_cast<KvUInt8>(last >> 48);
  }
  begun = end < 64 ? first << (end & 56) : last << (end & 8);
  position += zeros + n;
}

inline KvDwgStream::Pen KvDwgStream::pen() const {
  return {m_pData, m_position, KvUInt64(m_pData[m_position / 8] & ~(0xFF >> m_position % 8)) << 56};
}

template<class Write> [[gnu::always_inline]] inline void KvDwgStream::withPen(Write write) {
  if (m_position / 8 + sizeof m_following > m_appendable) [[unlikely]]
    return withPenAnywhere(write);
  Pen own = pen();
  write(own);
  m_position = m_nStreamEndBit = own.position;
}

template<class Write> [[gnu::noinline]] void KvDwgStream::withPenAnywhere(Write write) {
  prepareWriting();
  Pen own = pen();
  write(own);
  if (!m_appendable) return finishOverwriting(own.position);
  m_position = m_nStreamEndBit = own.position;
}

[[gnu::always_inline]] inline void KvDwgStream::wrBits(KvUInt64 value, unsigned n) {
  withPen([ value, n ](Pen & pen) __attribute__((always_inline)) { pen.put(value, n); });
}

inline void KvDwgStream::setEndBit(KvUInt64 endBit) {
  m_nStreamEndBit = endBit;
  m_wholeWordsEnd = m_size > 9 ? std::min(endBit, KvUInt64(m_size - 9) * 8) : 0;
}

inline void KvDwgStream::readBetween(KvUInt64 startBit, KvUInt64 endBit) {
  if (startBit > endBit || endBit > KvUInt64(m_size) * 8) throw KvError(eOutOfRange);
  m_position = startBit;
  setEndBit(endBit);
}

inline void KvDwgStream::startOver() { m_position = m_wholeWordsEnd = m_nStreamEndBit = 0; }
