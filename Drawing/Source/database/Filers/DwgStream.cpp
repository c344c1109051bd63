/*
 * Reads and writes the values of the DWG format as a stream of bits in a byte array, starting with
 * the highest bit of each byte. Opening sets the buffer and its end in bits, the typed functions
 * move m_position through it, and close() cuts a written array to size. Frequent numbers have
 * short forms chosen by a two-bit prefix, so each reader must mirror its writer exactly.
 * KvDwgR21Stream differs in storing text as UTF-16 instead of bytes in a code page.
 */
#include "DwgStream.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbFilerController.h"
#include "DbRoot/KvAuditInfo.h"
#include <algorithm>
#include <cmath>

KV_DEFINE_ABSTRACT_CLASS(KvDwgStream, KvDbDwgFiler);

namespace {

// Raw values are stored in little-endian order.
KvUInt64 turned(KvUInt64 value, unsigned bytes) { return bytes ? __builtin_bswap64(value) >> (64 - 8 * bytes) : 0; }

// Rounds the bit count up to bytes: 0 gives 7 / 8 = 0, 255 gives 15 / 8 = 1 and 256 gives 16 / 8 =
// 2.
unsigned significantBytes(KvUInt64 value) { return (71 - std::countl_zero(value)) / 8; }

// Tests the bits before they are used as a number. A pattern that fails the test is read as 0
// instead of stopping the load.
double normalOrZero(KvUInt64 bits) {
  return kvIsNormalDoubleBits(reinterpret_cast<const KvUInt8*>(&bits)) ? std::bit_cast<double>(bits) : 0.0;
}

// Limits what is read, so 1e200 becomes 1e100.
double coordinate(double value) { return std::clamp(value, -1e100, 1e100); }

// Lengths are stored in 16 bits. Those above 32767 pass through wrInt16() as negative numbers, and
// the readers cast them back to unsigned.
KvUInt32 storedLength(size_t units) {
  KV_ASSERT(units <= 0xffff);
  if (units > 0xFFFF) throw KvError(eInvalidInput);
  return static_cast<KvUInt32>(units);
}

} // namespace

// --- opening

void KvDwgStream::open(const KvBinaryData* pBuffer, KvUInt64 endBit) {
  KV_ASSERT(pBuffer != NULL);
  // Comes before the null check, so a failed opening leaves the stream closed instead of attached
  // to the previous buffer.
  detach();
  if (!pBuffer) return;
  m_pBuffer = pBuffer;
  m_pData = const_cast<KvUInt8*>(pBuffer->getPtr());
  m_size = pBuffer->size();
  // The end never lies beyond the buffer. This is why openR() can pass a value with all bits set
  // to mean the whole array.
  setEndBit(std::min(endBit, KvUInt64(m_size) * 8));
}

// With an end of 0 and no target, a later read fails in checkBits() and a later write in grow().
void KvDwgStream::detach() {
  m_position = m_wholeWordsEnd = m_nStreamEndBit = 0;
  m_pData = nullptr;
  m_size = m_appendable = 0;
  m_pBuffer = m_pTarget = nullptr;
}

void KvDwgStream::openR(const KvBinaryData* data) { open(data, ~KvUInt64(0)); }
void KvDwgStream::openR(const KvBitBinaryData* data) { open(data, data ? data->bitSize() : 0); }

// An end of 0 makes the stream start empty, whatever the array holds. m_pTarget is set after
// open(), which clears it.
void KvDwgStream::openW(KvBinaryData* data) {
  open(data, 0);
  m_pTarget = data;
  if (!data) return;
  if (data->isEmpty()) {
    data->resize(4096);
    data->setGrowLength(-100);
  }
  // Resizes nothing, but replaces the pointer from getPtr() with the one from asArrayPtr(),
  // through which the array is written.
  grow(0);
}

// Does nothing for a stream opened for reading, as only openW() sets a target.
void KvDwgStream::close() {
  if (!m_pTarget) return;
  // At position 13 the last byte has 5 used bits, so 0xFF >> 5 = 7 masks out the lower 3. Before
  // the end of the stream, those bits are data.
  if (m_position % 8 && m_position == m_nStreamEndBit) // clears unused bits of the last byte
    m_pData[m_position / 8] &= static_cast<KvUInt8>(~(0xFF >> m_position % 8));
  m_pTarget->resize(static_cast<KvUInt32>((m_position + 7) / 8));
  detach();
}

// Resizing can move the array, so the pointer and size are fetched again each time. A stream
// without a target is rejected here, which is where writing to a read-only stream fails.
void KvDwgStream::grow(KvUInt64 size) {
  if (!m_pTarget) throw KvError(eNotOpenForWrite);
  if (size > 0xFFFFFFFFu) throw KvError(eOutOfMemory);
  if (size > m_pTarget->size()) {
    m_pTarget->resize(static_cast<KvUInt32>(size));
    m_pTarget->resize(m_pTarget->physicalLength()); // uses all memory that the array has reserved
  }
  m_pData = m_pTarget->asArrayPtr();
  m_size = m_pTarget->size();
}

// --- reading and writing bits

void KvDwgStream::checkBits(KvUInt64 n) const {
  // The end counts bits, not bytes: in a stream of 13 bits, reading 4 bits at position 10 fails
  // although the buffer has 16.
  if (m_position + n > m_nStreamEndBit) throw KvError_DwgObjectImproperlyRead();
}

KvUInt64 KvDwgStream::rdLastBits(unsigned n) {
  checkBits(n);
  const KvUInt64 byte = m_position / 8;
  // Near the end of the buffer, a wider load would run past it, so the remaining bytes are copied
  // into a zeroed array. Nine bytes are needed because 64 bits that start at bit 7 of a byte
  // extend over 71 bits.
  KvUInt8 ending[9] = {};
  if (byte < m_size) std::memcpy(ending, m_pData + byte, std::min<KvUInt64>(m_size - byte, sizeof ending));
  const KvUInt64 value = bitsAt(ending, m_position % 8, n);
  m_position += n;
  return value;
}

// Makes room for a full write at the position. If data follow the position, their bytes are saved
// first, because the write can spill over bits it does not own; finishOverwriting() puts them
// back.
void KvDwgStream::prepareWriting() {
  const KvUInt64 byte = m_position / 8, end = byte + sizeof m_overwrittenBytes;
  if (!m_pTarget || end > m_size) grow(end);
  const bool overwrites = m_position < m_nStreamEndBit;
  m_appendable = overwrites ? 0 : m_size;
  if (overwrites) std::memcpy(m_overwrittenBytes, m_pData + byte, sizeof m_overwrittenBytes);
}

void KvDwgStream::finishOverwriting(KvUInt64 position) { // restores the bits after the written ones
  // m_position is still the start of the write here, so `from` is the index of the last touched
  // byte within the saved ones.
  const KvUInt64 from = position / 8 - m_position / 8;
  const int rest = 0xFF >> position % 8;
  KvUInt8* to = m_pData + position / 8;
  // After 4 bits written at bit 2, `position % 8` is 6 and `rest` is 3: the upper 6 bits come from
  // the new byte and the lower 2 from the saved one.
  m_overwrittenBytes[from] = static_cast<KvUInt8>((*to & ~rest) | (m_overwrittenBytes[from] & rest));
  std::memcpy(to, m_overwrittenBytes + from, sizeof m_overwrittenBytes - from);
  m_position = position;
  m_nStreamEndBit = std::max(m_nStreamEndBit, position);
}

// --- position

KvUInt64 KvDwgStream::tell() const { return m_position; }

// Offsets are in bits. The end itself is a valid target, but nothing beyond it is.
void KvDwgStream::seek(KvInt64 offset, KvDb::FilerSeekType type) {
  const KvUInt64 from = type == KvDb::kSeekFromCurrent ? m_position : type == KvDb::kSeekFromEnd ? m_nStreamEndBit : 0;
  offset = static_cast<KvInt64>(from + static_cast<KvUInt64>(offset));
  KV_ASSERT(offset >= 0);
  if (offset < 0) throw KvError(eOutOfRange);
  KV_ASSERT((KvUInt64)offset <= m_nStreamEndBit);
  if ((KvUInt64)offset > m_nStreamEndBit) throw KvError(eOutOfRange);
  m_position = static_cast<KvUInt64>(offset);
  // The append limit belonged to the old position, so the next write must be prepared again.
  m_appendable = 0;
  setEndBit(m_nStreamEndBit); // data that have just been written can now be read
}

// Moves only the end. An end beyond the buffer is ignored, and m_position stays where it is.
void KvDwgStream::curtailEndBit(KvUInt64 endBit) {
  if (!m_pBuffer) return;
  KV_ASSERT(endBit <= (KvUInt64)m_pBuffer->size() << 3);
  if (endBit <= KvUInt64(m_size) * 8) setEndBit(endBit);
  m_appendable = 0;
}

// A stream in memory counts as the newest version, so forms that depend on the version, such as
// the one-bit thickness, are used unless a derived class overrides this.
KvDb::DwgVersion KvDwgStream::dwgVersion(KvDb::MaintReleaseVer* maintRelease) const {
  if (maintRelease) *maintRelease = KvDb::kMReleaseCurrent;
  return KvDb::vAC32;
}

// --- integers

bool KvDwgStream::rdBool() { return rdBits(1); }
// The modulo limits `n` to 15; 16 would read nothing.
unsigned KvDwgStream::rdBools(unsigned n) { return static_cast<unsigned>(rdBits(n % 16)); }
KvUInt8 KvDwgStream::rdUInt8() { return static_cast<KvUInt8>(rdBits(8)); }
KvInt8 KvDwgStream::rdInt8() { return static_cast<KvInt8>(rdBits(8)); }
// Bits arrive with the first byte on top. The bytes 34 12 are read as 0x3412 and turned into
// 0x1234.
KvUInt16 KvDwgStream::rdRawUInt16() { return static_cast<KvUInt16>(turned(rdBits(16), 2)); }
KvUInt32 KvDwgStream::rdRawUInt32() { return static_cast<KvUInt32>(turned(rdBits(32), 4)); }

void KvDwgStream::wrBool(bool value) { wrBits(value, 1); }
void KvDwgStream::wrBools(unsigned values, unsigned n) { wrBits(values, n % 16); }
void KvDwgStream::wrUInt8(KvUInt8 value) { wrBits(value, 8); }
void KvDwgStream::wrInt8(KvInt8 value) { wrBits(static_cast<KvUInt8>(value), 8); }
void KvDwgStream::wrRawUInt16(KvUInt16 value) { wrBits(turned(value, 2), 16); }
void KvDwgStream::wrRawUInt32(KvUInt32 value) { wrBits(turned(value, 4), 32); }

// Prefix 1 holds an unsigned byte, so 200 stays 200. Prefixes 2 and 3 stand for 0 and 256 and have
// no further bits.
KvInt16 KvDwgStream::rdInt16() {
  switch (rdBits(2)) {
  case 0: return static_cast<KvInt16>(rdRawUInt16());
  case 1: return static_cast<KvInt16>(rdBits(8));
  case 2: return 0;
  default: return 256;
  }
}

// Prefix and value are written together: 5 becomes 01 00000101. Negative numbers are large when
// unsigned, so they take the 18-bit form, whose top two zero bits are prefix 0.
void KvDwgStream::wrInt16(KvInt16 value) {
  const KvUInt16 bits = static_cast<KvUInt16>(value);
  if (bits == 0)
    wrBits(2, 2);
  else if (bits < 256)
    wrBits(1 << 8 | bits, 10);
  else if (bits == 256)
    wrBits(3, 2);
  else
    wrBits(turned(bits, 2), 18);
}

// Unlike the 16-bit form, prefix 3 has no meaning here and marks damaged data.
KvInt32 KvDwgStream::rdInt32() {
  switch (rdBits(2)) {
  case 0: return static_cast<KvInt32>(rdRawUInt32());
  case 1: return static_cast<KvInt32>(rdBits(8));
  case 2: return 0;
  default: throw KvError_DwgObjectImproperlyRead();
  }
}

void KvDwgStream::wrInt32(KvInt32 value) {
  const KvUInt32 bits = static_cast<KvUInt32>(value);
  if (bits > 255) return wrBits(turned(bits, 4), 34);
  wrBits(bits ? 1 << 8 | bits : 2, bits ? 10 : 2);
}

// A byte count of 7 means 8 bytes, except in some old files.
KvInt64 KvDwgStream::rdInt64() {
  unsigned bytes = static_cast<unsigned>(rdBits(3));
  if (bytes == 7) {
    const KvDbFilerController* own = controller();
    // With oldInt64() set, the count stays at 7 and seven bytes are read. The audit, if there is
    // one, counts this as an error found and fixed.
    if (!own || !own->oldInt64()) {
      bytes = 8;
    } else if (KvDbAuditInfo* audit = own->getAuditInfo()) {
      audit->errorsFound(1);
      audit->errorsFixed(1);
    }
  }
  return static_cast<KvInt64>(turned(rdBits(8 * bytes), bytes));
}

void KvDwgStream::wrInt64(KvInt64 value) {
  const KvUInt64 bits = static_cast<KvUInt64>(value);
  // A number that needs 7 bytes is written with 8, since the count 7 stands for 8. Zero takes just
  // the three bits of the count.
  const unsigned needed = significantBytes(bits), bytes = needed < 7 ? needed : 8;
  wrBits(std::min(bytes, 7u), 3);
  wrBits(turned(bits, bytes), 8 * bytes);
}

void KvDwgStream::rdBytes(void* buffer, KvUInt32 n) {
  // Checking the whole length first means that a failed read changes neither the buffer nor the
  // position.
  checkBits(KvUInt64(n) * 8);
  if (!n) return;
  KvUInt8* to = static_cast<KvUInt8*>(buffer);
  if (m_position % 8 == 0) {
    std::memcpy(to, m_pData + m_position / 8, n);
    m_position += KvUInt64(n) * 8;
    return;
  }
  for (; n >= 8; n -= 8, to += 8) {
    // Between byte boundaries, 64 bits are taken at a time. kvBigEndian() puts the first byte of
    // the stream at the lowest address on any processor.
    const KvUInt64 word = kvBigEndian(rdBits(64));
    std::memcpy(to, &word, 8);
  }
  for (; n; --n) *to++ = rdUInt8();
}

void KvDwgStream::wrBytes(const void* buffer, KvUInt32 n) {
  wrBitString(static_cast<const KvUInt8*>(buffer), KvUInt64(n) * 8);
}

// Takes the bits of each byte from the highest down. Whole bytes are copied directly if the
// position is on a byte boundary and there are at least 8 of them.
void KvDwgStream::wrBitString(const KvUInt8* bytes, KvUInt64 n) {
  if (const KvUInt64 whole = n / 8; whole >= 8 && m_position % 8 == 0) {
    const KvUInt64 byte = m_position / 8;
    if (!m_pTarget || byte + whole > m_size) grow(byte + whole);
    std::memcpy(m_pData + byte, bytes, whole);
    m_position += whole * 8;
    m_nStreamEndBit = std::max(m_nStreamEndBit, m_position);
    bytes += whole;
    n %= 8;
  }
  for (; n >= 64; n -= 64, bytes += 8) {
    KvUInt64 word;
    std::memcpy(&word, bytes, 8);
    wrBits(kvBigEndian(word), 64);
  }
  if (n == 0) return;
  KvUInt64 rest = 0;
  // Gathers the last 1 to 63 bits. For n = 13, two bytes are collected and (0 - 13) % 8 = 3 shifts
  // out the unused low bits.
  for (unsigned taken = 0; taken < n; taken += 8) rest = rest << 8 | *bytes++;
  wrBits(rest >> (0 - n) % 8, static_cast<unsigned>(n));
}

// --- reals

double KvDwgStream::rdRawDouble(bool check) {
  // Without `check`, the bits are returned unchanged, even if they are not a normal number.
  const KvUInt64 bits = turned(rdBits(64), 8);
  return check ? normalOrZero(bits) : std::bit_cast<double>(bits);
}

void KvDwgStream::wrRawDouble(double value) { wrBits(turned(std::bit_cast<KvUInt64>(value), 8), 64); }

inline double KvDwgStream::rdPrefixedDouble(bool check) {
  switch (rdBits(2)) {
  case 0: return KvDwgStream::rdRawDouble(check);
  case 1: return 1;
  case 2: return 0;
  default: throw KvError_DwgObjectImproperlyRead();
  }
}

double KvDwgStream::rdDouble() { return rdPrefixedDouble(true); }
double KvDwgStream::rdDoubleNoCheck() { return rdPrefixedDouble(false); }

// Negative zero equals 0 and so loses its sign. NaN equals nothing and is stored in full.
inline void KvDwgStream::Pen::putDouble(double value) {
  if (value == 0)
    put(2, 2);
  else if (value == 1)
    put(1, 2);
  else
    put(turned(std::bit_cast<KvUInt64>(value), 8), 64, 2);
}

inline void KvDwgStream::Pen::putDoubleWithDefault(double value, double defaultValue) {
  // The highest differing bit decides how many low bytes are stored. With a default of 1.0, 1 +
  // 2^-52 differs in the low 32 bits and takes 34 bits, 1 + 2^-20 differs in bit 32 and takes 50,
  // and 1.5 differs in the top 16 bits and takes 66.
  const KvUInt64 bits = std::bit_cast<KvUInt64>(value), different = bits ^ std::bit_cast<KvUInt64>(defaultValue);
  if (value == defaultValue) {
    put(0, 2);
  } else if (different >> 48) {
    put(3, 2);
    put(turned(bits, 8), 64);
  } else if (different >> 32) {
    put(KvUInt64(2) << 48 | turned(bits >> 32, 2) << 32 | turned(bits, 4), 50);
  } else {
    put(KvUInt64(1) << 32 | turned(bits, 4), 34);
  }
}

void KvDwgStream::wrDouble(double value) {
  withPen([value](Pen& pen) { pen.putDouble(value); });
}

double KvDwgStream::rdDoubleWithDefault(double defaultValue) {
  const KvUInt64 bits = std::bit_cast<KvUInt64>(defaultValue);
  switch (rdBits(2)) {
  case 0: return defaultValue;
  case 1: return normalOrZero((bits & ~KvUInt64(0xFFFFFFFF)) | rdRawUInt32());
  case 2: {
    // Read in a statement of its own because the operands of | have no fixed order of evaluation,
    // and these 16 bits come first in the stream.
    const KvUInt64 middle = rdRawUInt16();
    return normalOrZero((bits & ~KvUInt64(0xFFFFFFFFFFFF)) | middle << 32 | rdRawUInt32());
  }
  default: return KvDwgStream::rdRawDouble(true);
  }
}

void KvDwgStream::wrDoubleWithDefault(double value, double defaultValue) {
  withPen([value, defaultValue](Pen& pen) { pen.putDoubleWithDefault(value, defaultValue); });
}

// --- geometry. Braced initializers are evaluated from left to right, which is the order in the stream.

KvGePoint2d KvDwgStream::rdPoint2d() { return {coordinate(rdRawDouble(true)), coordinate(rdRawDouble(true))}; }
KvGeVector2d KvDwgStream::rdVector2d() { return {coordinate(rdRawDouble(true)), coordinate(rdRawDouble(true))}; }
// Three-dimensional values use the prefixed form, so (0, 0, 5) takes 2 + 2 + 66 = 70 bits, whereas
// two-dimensional ones are raw and take 128.
KvGePoint3d KvDwgStream::rdPoint3d() {
  return {coordinate(rdPrefixedDouble(true)), coordinate(rdPrefixedDouble(true)), coordinate(rdPrefixedDouble(true))};
}
KvGeVector3d KvDwgStream::rdVector3d() { return KvDwgStream::rdPoint3d().asVector(); }
// Scale factors are not clamped as coordinates are.
KvGeScale3d KvDwgStream::rdScale3d() {
  return {rdPrefixedDouble(true), rdPrefixedDouble(true), rdPrefixedDouble(true)};
}

void KvDwgStream::wrPoint2d(const KvGePoint2d& value) {
  wrRawDouble(value.x);
  wrRawDouble(value.y);
}
void KvDwgStream::wrVector2d(const KvGeVector2d& value) { KvDwgStream::wrPoint2d(value.asPoint()); }
void KvDwgStream::wrPoint3d(const KvGePoint3d& value) {
  withPen([&value](Pen& pen) {
    pen.putDouble(value.x);
    pen.putDouble(value.y);
    pen.putDouble(value.z);
  });
}
void KvDwgStream::wrVector3d(const KvGeVector3d& value) { KvDwgStream::wrPoint3d(value.asPoint()); }
void KvDwgStream::wrScale3d(const KvGeScale3d& value) { KvDwgStream::wrPoint3d({value.sx, value.sy, value.sz}); }

void KvDwgStream::rdPointWithDefault(KvGePoint3d& point, const KvGePoint3d& defaultValue) {
  for (unsigned i = 0; i < 3; ++i) point[i] = rdDoubleWithDefault(defaultValue[i]);
}

void KvDwgStream::wrPointWithDefault(const KvGePoint3d& point, const KvGePoint3d& defaultValue) {
  for (unsigned i = 0; i < 3; ++i) wrDoubleWithDefault(point[i], defaultValue[i]);
}

// The coordinates of the second point are stored relative to the first. Z is omitted if it is 0 for both.
void KvDwgStream::rdPoint3PairWDef(KvGePoint3d& p1, KvGePoint3d& p2) {
  // The loop skips Z for a flat pair, so it is set beforehand.
  p1.z = p2.z = 0;
  const unsigned dimensions = rdBits(1) ? 2 : 3;
  for (unsigned i = 0; i < dimensions; ++i) {
    p1[i] = KvDwgStream::rdRawDouble(true);
    // The default is the coordinate just read, so the order is x1, x2, y1, y2. A flat pair of
    // equal points takes 1 + 2 * 66 = 133 bits.
    p2[i] = rdDoubleWithDefault(p1[i]);
  }
}

void KvDwgStream::wrPoint3PairWDef(const KvGePoint3d& p1, const KvGePoint3d& p2) {
  const bool isFlat = p1.z == 0 && p2.z == 0;
  wrBits(isFlat, 1);
  for (unsigned i = 0; i < (isFlat ? 2u : 3u); ++i)
    withPen([first = p1[i], second = p2[i]](Pen& pen) {
      pen.put(turned(std::bit_cast<KvUInt64>(first), 8), 64);
      pen.putDoubleWithDefault(second, first);
    });
}

// After AC1014, a single bit represents the default value.
double KvDwgStream::rdThickness() { return dwgVersion() > KvDb::vAC14 && rdBits(1) ? 0 : rdDouble(); }

void KvDwgStream::wrThickness(double value) {
  if (dwgVersion() > KvDb::vAC14) {
    // Values up to 1e-10 in size are stored as the default and read back as exactly 0. The negated
    // comparison treats NaN the same way.
    const bool isThin = !(std::fabs(value) > 1e-10);
    wrBits(isThin, 1);
    if (isThin) return;
  }
  wrDouble(value);
}

KvGeVector3d KvDwgStream::rdExtrusion() {
  // The && leaves the bit unread for versions up to AC1014, which have none.
  if (dwgVersion() > KvDb::vAC14 && rdBits(1)) return KvGeVector3d::kZAxis;
  KvGeVector3d normal;
  return kvdbReadNormalVector(this, normal);
}

void KvDwgStream::wrExtrusion(const KvGeVector3d& value) {
  if (dwgVersion() > KvDb::vAC14) {
    // The comparison is exact, so a normal that is only nearly the Z axis is stored in full.
    const bool isZAxis = value.x == 0 && value.y == 0 && value.z == 1;
    wrBits(isZAxis, 1);
    if (isZAxis) return;
  }
  kvdbWriteNormalVector(this, value);
}

// --- handles and ids

KvUInt8 KvDwgStream::rdHandleParts(KvUInt64& value) {
  const KvUInt8 first = static_cast<KvUInt8>(rdBits(8));
  const unsigned bytes = first & 15;
  if (bytes > 8) throw KvError_DwgObjectImproperlyRead();
  value = rdBits(8 * bytes);
  return first;
}

void KvDwgStream::wrHandleParts(KvUInt8 code, KvUInt64 value) {
  const unsigned bytes = significantBytes(value);
  const KvUInt64 first = static_cast<KvUInt8>(code << 4 | bytes);
  // Up to 7 bytes fit into one 64-bit write together with the first byte; 8 bytes would need 72
  // bits. The handle 0 is a single byte with count 0.
  if (bytes < 8) return wrBits(first << 8 * bytes | value, 8 + 8 * bytes);
  wrBits(first, 8);
  wrBits(value, 64);
}

KvDbHandle KvDwgStream::rdDbHandle() {
  KvUInt64 value;
  rdHandleParts(value);
  return value;
}

void KvDwgStream::wrDbHandle(const KvDbHandle& value) { wrHandleParts(0, value); }

// This form holds the address of the stub, not a handle, so it is valid only within the same
// process and while the stub exists.
KvDbObjectId KvDwgStream::rdObjectId(KvDb::ReferenceType* type) {
  const KvDb::ReferenceType stored = static_cast<KvDb::ReferenceType>(rdBits(2));
  KvDbStub* stub = static_cast<KvDbStub*>(rdAddress());
  if (type) *type = stored;
  return stub;
}

void KvDwgStream::wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) {
  wrBits(kind, 2);
  wrAddress(static_cast<KvDbStub*>(id));
}

// --- text

KvCodePageId KvDwgStream::codePage() const {
  const KvDbDatabase* drawing = database();
  return drawing ? kvCodePageForFiles(drawing->getDWGCODEPAGE()) : kCpInternal;
}

KvString KvDwgStream::rdString() {
  const KvUInt16 length = static_cast<KvUInt16>(rdInt16());
  // Checked before the string is allocated, so a damaged length fails without reserving memory for
  // it.
  checkBits(length * 8u);
  std::string bytes(length, 0);
  rdBytes(bytes.data(), length);
  const KvCodePageId page = codePage();
  const KvString text(bytes.data(), static_cast<int>(bytes.size()), page);
  // Characters that are not in the code page are stored as "\U+XXXX".
  return page == kCpInternal ? text : KvCharMapper::convertCIFcoding(text);
}

void KvDwgStream::wrString(const KvString& value) {
  const KvAnsiString bytes(value, codePage());
  // The length counts bytes after conversion to the code page, not characters. If it is too large,
  // the exception comes before anything is written.
  const KvUInt32 length = storedLength(bytes.getLength());
  wrInt16(static_cast<KvInt16>(length));
  wrBytes(bytes.c_str(), length);
}

void KvDwgR21Stream::openW(KvBinaryData* data) {
  KvDwgStream::openW(data);
  if (data && data->growLength() == 4096) data->setGrowLength(-5);
}

KvString KvDwgR21Stream::rdString() {
  // Counts UTF-16 units, so a character outside the basic plane counts as two.
  const KvUInt16 length = static_cast<KvUInt16>(rdInt16());
  checkBits(length * 16u);
  std::u16string units(length, 0);
  rdBytes(units.data(), length * 2u);
  return KvString::fromUtf16(units.data(), length);
}

void KvDwgR21Stream::wrString(const KvString& value) {
  const std::u16string units = value.toUtf16();
  const KvUInt32 length = storedLength(units.size());
  wrInt16(static_cast<KvInt16>(length));
  wrBytes(units.data(), length * 2);
}

// --- the remaining data of an object

KvUInt64 KvDwgStream::rdEndBits(KvBitBinaryData& data) {
  const KvUInt64 bits = isEof() ? 0 : m_nStreamEndBit - m_position;
  const KvUInt32 bytes = static_cast<KvUInt32>(bits / 8);
  const unsigned rest = bits % 8;
  // Gives the array its size before its bytes are filled.
  data.setBitSize(bits);
  rdBytes(data.asArrayPtr(), bytes);
  // The last bits are moved to the top of their byte, where wrBitString() expects them: of 13
  // bits, 8 fill the first byte and 5 are shifted left by 3.
  if (rest) data[bytes] = static_cast<KvUInt8>(rdBits(rest) << (8 - rest));
  return bits;
}

KvUInt64 KvDwgStream::wrEndBits(const KvBitBinaryData& data) {
  wrBitString(data.getPtr(), data.bitSize());
  return data.bitSize();
}

void KvDwgStream::rdUnknownDataBefore(KvProxyStuff&, unsigned, unsigned) { throw KvError_DwgObjectImproperlyRead(); }
void KvDwgStream::wrUnknownData(const KvProxyStuff&) { throw KvError(eNotApplicable); }

// The filer must be a KvDwgStream, as other filers have no bit position to read from.
KvUInt64 kvDwgReadEndBits(KvDbDwgFiler* filer, KvBitBinaryData& data) {
  return KvSmartPtr<KvDwgStream>(KvRxObjectPtr(filer))->rdEndBits(data);
}

KvUInt64 kvDwgWriteEndBits(KvDbDwgFiler* filer, const KvBitBinaryData& data) {
  return KvSmartPtr<KvDwgStream>(KvRxObjectPtr(filer))->wrEndBits(data);
}
