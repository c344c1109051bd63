/*
 * Reads and writes values in a compact binary form: a string is a 16-bit byte count followed by
 * its bytes. Object ids and a controller are not supported, and asking for them throws.
 */
#include "FlatFiler.h"

#include <bit>
#include <limits>

// Values are written as they are in memory.
static_assert(std::endian::native == std::endian::little);

KvDbFilerController* KvFlatFiler::controller() const { throw KvError(eNotImplemented); }

// A bit pattern that kvIsNormalDoubleBits rejects is read as 0.0.
double KvFlatFiler::rdDouble() {
  const double value = KvCopyFilerImpl::rdDouble();
  return kvIsNormalDoubleBits(reinterpret_cast<const KvUInt8*>(&value)) ? value : 0.0;
}

KvString KvFlatFiler::rdString() {
  const KvInt16 length = rdInt16();
  if (length < 0) throw KvError_DwgObjectImproperlyRead();
  // Comes before the allocation, so that a length it rejects costs no memory.
  checkLeft(static_cast<KvUInt64>(length));
  std::string bytes(static_cast<size_t>(length), 0);
  rdBytes(bytes.data(), static_cast<KvUInt32>(length));
  return KvAnsiString(bytes.data(), length, kCpInternal);
}

void KvFlatFiler::wrString(const KvString& value) {
  const KvAnsiString bytes(value);
  // Counts the bytes after conversion, not the characters, because the stored length is a signed
  // 16-bit number: 32767 bytes fit, 32768 throw.
  if (bytes.getLength() > std::numeric_limits<KvInt16>::max()) throw KvError(eInvalidInput);
  wrInt16(static_cast<KvInt16>(bytes.getLength()));
  wrBytes(bytes.c_str(), static_cast<KvUInt32>(bytes.getLength()));
}

KvDbObjectId KvFlatFiler::rdId(KvDb::ReferenceType) { throw KvError(eNotImplemented); }
void KvFlatFiler::wrId(KvDb::ReferenceType, const KvDbObjectId&) { throw KvError(eNotImplemented); }
