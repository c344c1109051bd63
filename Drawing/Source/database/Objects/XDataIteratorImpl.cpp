/*
 * Reads and writes typed values packed one after another in a byte array, each a restype followed
 * by its data. m_form selects the layout: xrecords have two-byte codes, other data has one-byte
 * codes that count from 1000. Readers get their bytes through curRestype() and data(), which throw
 * eBadTypedData beyond end(). Writers call beforeWriteItem(), which replaces the current entry or
 * appends one, and then fill in the value.
 */
#include "XDataIteratorImpl.h"

#include "DwgStream.h"

// Grows or shrinks a value at its tail, so that what follows it moves along. With position 10,
// size 4 and newSize 2, bytes 12 to 13 are removed; with newSize 6, two are inserted at 14.
void kvResizeBytes(KvBinaryData& bytes, KvUInt32 position, KvUInt32 size, KvUInt32 newSize) {
  if (newSize > size)
    bytes.insert(std::as_const(bytes).begin() + position + size, newSize - size, 0xCD);
  else if (newSize < size)
    bytes.removeSubArray(position + newSize, position + size - 1);
}

void KvXDataIteratorImpl::init(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form) {
  m_pBytes = bytes;
  m_position = position;
  m_end = end;
  m_form = form;
}

// An m_end of 0 means that the data reaches to the end of the array.
KvUInt64 KvXDataIteratorImpl::end() const { return m_end ? std::min(m_end, m_pBytes->size()) : m_pBytes->size(); }

// --- reading

int KvXDataIteratorImpl::curRestype() const {
  if (m_position + KvUInt64(restypeSize()) > end()) throw KvError(eBadTypedData);
  const KvUInt8* code = std::as_const(*m_pBytes).getPtr() + m_position;
  // In an xrecord, the bytes 0x2C 0x01 give 300; elsewhere, a byte of 5 gives 1005.
  return m_form & kXrecord ? code[0] | code[1] << 8 : code[0] + 1000;
}

KvDxfCode::Type KvXDataIteratorImpl::typeOf(int restype) const {
  const KvDxfCode::Type type = KvDxfCode::_getType(restype);
  const bool isText = m_form & kXrecord && (type == KvDxfCode::LayerName || type == KvDxfCode::Handle);
  return isText || type == KvDxfCode::Name ? KvDxfCode::String : type;
}

const KvUInt8* KvXDataIteratorImpl::data(KvUInt32 n) const {
  const KvUInt64 start = KvUInt64(m_position) + restypeSize();
  if (start + n > end()) throw KvError(eBadTypedData);
  return std::as_const(*m_pBytes).getPtr() + start;
}

KvUInt32 KvXDataIteratorImpl::dataSize() const {
  KvUInt32 size = 0;
  switch (type()) {
  case KvDxfCode::Name:
  case KvDxfCode::String:
    // For five characters, this is 5 + 3 = 8 with a code page (count, code page, text), or 5 * 2 +
    // 2 = 12 in UTF-16.
    size = isBrace(curRestype()) ? 1 : m_form & kAnsiText ? get<KvUInt16>() + 3 : get<KvUInt16>() * 2 + 2;
    break;
  case KvDxfCode::Bool:
  case KvDxfCode::Integer8: size = 1; break;
  case KvDxfCode::Integer16: size = 2; break;
  case KvDxfCode::Integer32: size = 4; break;
  case KvDxfCode::Point: size = 24; break;
  case KvDxfCode::BinaryChunk: size = get<KvUInt8>() + 1; break;
  case KvDxfCode::Unknown: KV_FAIL_ONCE(); throw KvError(eBadTypedData);
  default: size = 8; // reals, handles, references, long integers
  }
  // Called for its bounds check: it throws if the value runs past the end.
  data(size);
  return size;
}

KvString KvXDataIteratorImpl::getString() const {
  if (isBrace(curRestype())) return get<KvUInt8>() ? L"}" : L"{";
  const KvUInt32 count = get<KvUInt16>();
  if (!(m_form & kAnsiText)) return KvString::fromUtf16(data(2 + 2 * count) + 2, count);
  const KvCodePageId codePage = static_cast<KvCodePageId>(get<KvUInt8>(2));
  const char* text = reinterpret_cast<const char*>(data(3 + count) + 3);
  return KvCharMapper::convertCIFcoding(KvString(text, static_cast<int>(count), codePage)); // "\U+XXXX": not in the code page
}

KvDbHandle KvXDataIteratorImpl::getHandle() const {
  const KvUInt64 bytes = get<KvUInt64>();
  return m_form & kXrecord ? bytes : kvBigEndian(bytes);
}

// --- writing

KvUInt8* KvXDataIteratorImpl::beforeWriteItem(int restype, KvUInt32 size) {
  const int code = m_form & kXrecord ? restype : restype - 1000;
  if (code < 0 || code > (m_form & kXrecord ? 0xFFFF : 0xFF)) {
    KV_FAIL();
    throw KvError(eBadTypedData);
  }
  KV_ASSERT(m_position <= m_pBytes->size());
  const KvUInt32 value = m_position + restypeSize();
  if (m_position >= m_pBytes->size()) {
    m_pBytes->resize(value + size);
  } else {
    // The old size follows from the old restype, so it must be taken before the code is
    // overwritten below.
    const KvUInt32 oldSize = dataSize();
    kvResizeBytes(*m_pBytes, value, oldSize, size);
    if (m_end) m_end += size - oldSize;
  }
  // Fetched only now, since resizing may have moved the array.
  KvUInt8* entry = m_pBytes->asArrayPtr() + m_position;
  for (KvUInt32 i = 0; i < restypeSize(); ++i) entry[i] = static_cast<KvUInt8>(code >> 8 * i);
  return entry + restypeSize();
}

void KvXDataIteratorImpl::setString(int restype, const KvString& text) {
  if (isBrace(restype)) return put<KvUInt8>(restype, !text.isEmpty() && text[0] == L'}');
  const auto write = [&](const void* characters, size_t count, size_t width, size_t headSize) {
    // The count is stored in 16 bits. Checking it before beforeWriteItem leaves the data unchanged
    // if the text is too long.
    if (count > 0xFFFF) throw KvError(eXdataSizeExceeded);
    KvUInt8* value = beforeWriteItem(restype, static_cast<KvUInt32>(headSize + count * width));
    const KvUInt16 stored = static_cast<KvUInt16>(count);
    std::memcpy(value, &stored, sizeof stored);
    std::memcpy(value + headSize, characters, count * width);
    return value;
  };
  if (m_form & kAnsiText) {
    const KvAnsiString bytes(text, kvSystemCodePage());
    write(bytes.c_str(), bytes.getLength(), 1, 3)[2] = static_cast<KvUInt8>(bytes.codePage());
  } else {
    const std::u16string units = text.toUtf16();
    write(units.data(), units.size(), 2, 2);
  }
}

void KvXDataIteratorImpl::setHandle(int restype, const KvDbHandle& handle) {
  put<KvUInt64>(restype, m_form & kXrecord ? KvUInt64(handle) : kvBigEndian(handle));
}
