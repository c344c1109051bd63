// KvDwgStream: writes and reads the bit-packed values of the DWG format in a buffer in memory:
//
//   KvBinaryData buffer;
//   KvStaticRxObject<KvDwgStream> stream;
//   stream.openW(&buffer);
//   object->dwgOutFields(&stream);
//   stream.close();
//
// Read functions throw KvError_DwgObjectImproperlyRead at the end of the data and for invalid codes. At most the prefix
// of the value has been read then, and the stream can still be used. The streams of drawing files are derived from this
// class, and differ in their version, object ids and controller.
#pragma once

#include "BitBinaryData.h"
#include "DbDwgFiler.h"
#include <algorithm>
#include <bit>
#include <cstring>

struct KvProxyStuff;

class KvDwgStream : public KvFilerWithTypedIds<KvDbDwgFiler> {
public:
  KV_DECLARE_MEMBERS(KvDwgStream);

  // --- opening. Do not change the buffer while the stream is open, nor read it while the stream writes. Writing starts
  // at bit 0, and the previous contents of the buffer are lost.
  virtual void openR(const KvBitBinaryData* data);
  virtual void openR(const KvBinaryData* data);
  virtual void openW(KvBinaryData* data);
  virtual void close(); // after writing, truncates the buffer at the current position; after reading, does nothing
  bool isOpenForWrite() const { return m_pTarget != nullptr; }
  const KvBinaryData* buffer() const { return m_pBuffer; }

  // --- position and length in bits. seek throws eOutOfRange, without moving, if the target is outside the length.
  void seek(KvInt64 offset, KvDb::FilerSeekType type) override;
  KvUInt64 tell() const override;
  KvUInt64 length() const { return m_nStreamEndBit; }
  bool isEof() const { return m_position >= m_nStreamEndBit; }
  void curtailEndBit(KvUInt64 endBit); // sets the length; asserts and does nothing if the buffer is shorter
  // For reading: sets position and length. Throws eOutOfRange if they are not in order or beyond the buffer.
  void readBetween(KvUInt64 startBit, KvUInt64 endBit);
  void startOver(); // for writing: discards everything that has been written

  FilerType filerType() const override { return kCopyFiler; }
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer* maintRelease = nullptr) const override;

  // --- integers. Booleans take one bit, 8-bit and raw integers their bytes; the others have a prefix and take fewer
  // bits for small values.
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

  // --- reals. Infinite, NaN and denormal values are read as 0, except by rdDoubleNoCheck and rdRawDouble(false).
  virtual double rdRawDouble(bool check);
  double rdDouble() override;
  double rdDoubleNoCheck() override;
  double rdDoubleWithDefault(double defaultValue); // only the bytes that differ from the default value are stored
  virtual void wrRawDouble(double value);
  void wrDouble(double value) override;
  void wrDoubleWithDefault(double value, double defaultValue);

  // --- geometry. The coordinates that are read for points and vectors are limited to +-1e100.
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

  // --- handles. They consist of a byte with a 4-bit code and a 4-bit byte count, followed by the significant bytes of
  // the value, highest first.
  KvUInt8 rdHandleParts(KvUInt64& value); // returns the first byte, with the code in its upper 4 bits
  KvDbHandle rdDbHandle() override;
  void wrHandleParts(KvUInt8 code, KvUInt64 value);
  void wrDbHandle(const KvDbHandle& value) override;

  // --- object ids. This class stores them as pointers, which are valid only in this process. File filers must override
  // rdObjectId and wrId; otherwise both throw eNotImplemented there.
  virtual KvDbObjectId rdObjectId(KvDb::ReferenceType* type); // `type` receives the kind of reference; may be null

  // --- text. This class stores 8-bit text in the code page of the drawing, or in UTF-8 if it has no database;
  // KvDwgR21Stream stores UTF-16. wrString throws eInvalidInput if the text has more than 65535 code units.
  KvString rdString() override;
  void wrString(const KvString& value) override;

  // --- copying data without interpreting them
  // These read or write all bits up to the end, and return their number.
  virtual KvUInt64 rdEndBits(KvBitBinaryData& data);
  virtual KvUInt64 wrEndBits(const KvBitBinaryData& data);
  // For unknown data in the middle of an object: read everything except the last `bits` bits and `texts` texts,
  // together with the remaining object ids, and write it back. Only the streams of DWG files support this; here,
  // reading throws KvError_DwgObjectImproperlyRead and writing throws eNotApplicable.
  virtual void rdUnknownDataBefore(KvProxyStuff& stuff, unsigned bits, unsigned texts);
  virtual void wrUnknownData(const KvProxyStuff& stuff);

protected:
  // All other functions are based on these two. n is from 0 to 64. The most significant bit comes first.
  KvUInt64 rdBits(unsigned n);
  void wrBits(KvUInt64 value, unsigned n);            // value < 2^n
  void wrBitString(const KvUInt8* bytes, KvUInt64 n); // writes the first n bits
  void checkBits(KvUInt64 n) const; // throws KvError_DwgObjectImproperlyRead if fewer than n bits are left
  KvDbObjectId rdId(KvDb::ReferenceType) override { return rdObjectId(nullptr); }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override;

private:
  // Writes several numbers in succession without updating the members of the stream. It overwrites up to 10 bytes
  // behind them with zeros.
  struct Pen {
    KvUInt8* data;
    KvUInt64 position;
    KvUInt64 begun; // the bits of the current byte before the position, in the most significant bits
    void put(KvUInt64 value, unsigned n, unsigned zeros = 0); // writes up to 2 zero bits first
    void putDouble(double value);
    void putDoubleWithDefault(double value, double defaultValue);
  };
  static constexpr unsigned kLongestRun = 3 * 66; // maximum number of bits that a pen may write
  template<class Write> void withPen(Write write);
  // The slow path of withPen: enlarges the buffer, or overwrites data in the middle of the stream.
  template<class Write> void withPenSlowPath(Write write);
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
  KvUInt64 m_wholeWordsEnd = 0; // values that end before this bit can be read without checking the end of the buffer
  // The readable length; while writing, the highest position reached. Writing stores m_position and this member
  // together. They are deliberately not adjacent: the compiler would merge the stores, which delays the next load of
  // m_position.
  KvUInt64 m_nStreamEndBit = 0;
  KvUInt8* m_pData = nullptr; // the bytes of the buffer; never modified while reading
  KvUInt32 m_size = 0;
  KvUInt32 m_appendable = 0; // m_size if the position is at the end of the written data, otherwise 0
  const KvBinaryData* m_pBuffer = nullptr;
  KvBinaryData* m_pTarget = nullptr;                // the buffer while writing, otherwise null
  KvUInt8 m_overwrittenBytes[kLongestRun / 8 + 11]; // saves the bytes at the position while a pen overwrites them
};

// The same stream with UTF-16 text, as used in files since AC1021.
class KvDwgR21Stream : public KvDwgStream {
public:
  void openW(KvBinaryData* data) override;
  KvString rdString() override;
  void wrString(const KvString& value) override;
};

// For objects that store the unknown end of their data as it was read: rdEndBits and wrEndBits of the filer. Throw
// KvError_NotThatKindOfClass if the filer is not a KvDwgStream.
KvUInt64 kvDwgReadEndBits(KvDbDwgFiler* filer, KvBitBinaryData& data);
KvUInt64 kvDwgWriteEndBits(KvDbDwgFiler* filer, const KvBitBinaryData& data);

// --- inline functions: transfer of up to 64 bits at any bit position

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
  if (m_position / 8 + sizeof m_overwrittenBytes > m_appendable) [[unlikely]]
    return withPenSlowPath(write);
  Pen own = pen();
  write(own);
  m_position = m_nStreamEndBit = own.position;
}

template<class Write> [[gnu::noinline]] void KvDwgStream::withPenSlowPath(Write write) {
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
