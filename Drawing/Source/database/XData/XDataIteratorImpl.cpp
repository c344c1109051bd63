#include "XDataIteratorImpl.h"

#include "DwgStream.h"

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

KvUInt64 KvXDataIteratorImpl::end() const { return m_end ? std::min(m_end, m_pBytes->size()) : m_pBytes->size(); }

// --- reading

bool KvXDataIteratorImpl::look(Entry& entry) const {
  // 0: it is in the value, or there is none
  constexpr KvUInt8 kSizes[] = {0, 0, 0, 1, 1, 2, 4, 8, 8, 24, 0, 8, 8, 8, 8, 8, 8, 8, 8};
  static_assert(std::size(kSizes) == KvDxfCode::Integer64 + 1);
  const KvUInt64 value = KvUInt64(m_position) + restypeSize(), stop = end();
  if (value > stop) return false;
  entry.restype = storedRestype();
  entry.type = typeOf(entry.restype);
  entry.size = kSizes[entry.type];
  if (entry.type == KvDxfCode::String) {
    const bool brace = isBrace(entry.restype);
    if (value + (brace ? 1 : textHeadSize()) > stop) return false;
    entry.size = brace ? 1 : unwrappedSize(textSize());
  } else if (entry.type == KvDxfCode::BinaryChunk) {
    if (value == stop) return false;
    entry.size = get<KvUInt8>() + 1;
  }
  return entry.size > 0 && value + entry.size <= stop;
}

int KvXDataIteratorImpl::curRestype() const {
  if (m_position + KvUInt64(restypeSize()) > end()) throw KvError(eBadTypedData);
  return storedRestype();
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
  Entry entry;
  if (look(entry)) return entry.size;
  if (entry.type == KvDxfCode::Unknown) KV_FAIL_ONCE();
  throw KvError(eBadTypedData);
}

KvUInt32 KvXDataIteratorImpl::textSize() const {
  const KvUInt32 size = textHeadSize() + get<KvUInt16>() * (m_form & kAnsiText ? 1 : 2);
  if (!(m_form & kXrecord)) return size;
  return std::clamp(static_cast<KvUInt32>(end() - m_position - restypeSize()), textHeadSize(), size);
}

// Old writers of xrecords counted texts of more than 65535 bytes in 16 bits all the same. The next group code tells
// where such a text ends.
KvUInt32 KvXDataIteratorImpl::unwrappedSize(KvUInt32 size) const {
  constexpr KvUInt32 kWrap = 0x10000;
  if (m_form != (kXrecord | kAnsiText) || end() < kWrap) return size;
  KvXDataIteratorImpl next = *this;
  for (KvUInt64 longer = size, start = m_position + restypeSize(); start + longer <= end(); longer += kWrap) {
    next.m_position = static_cast<KvUInt32>(start + longer);
    if (next.done() || (next.m_position + restypeSize() <= end() && next.type() != KvDxfCode::Unknown))
      return static_cast<KvUInt32>(longer);
  }
  return size;
}

KvString KvXDataIteratorImpl::getString() const {
  if (isBrace(curRestype())) return get<KvUInt8>() ? L"}" : L"{";
  const KvUInt32 count = (textSize() - textHeadSize()) / (m_form & kAnsiText ? 1 : 2);
  if (!(m_form & kAnsiText)) return KvString::fromUtf16(data(2 + 2 * count) + 2, count);
  const KvCodePageId codePage = static_cast<KvCodePageId>(get<KvUInt8>(2));
  const char* text = reinterpret_cast<const char*>(data(3 + count) + 3);
  // "\U+XXXX": not in the code page
  return KvCharMapper::convertCIFcoding(KvString(text, static_cast<int>(count), codePage));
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
    const KvUInt32 oldSize = dataSize();
    kvResizeBytes(*m_pBytes, value, oldSize, size);
    if (m_end) m_end += size - oldSize;
  }
  KvUInt8* entry = m_pBytes->asArrayPtr() + m_position;
  for (KvUInt32 i = 0; i < restypeSize(); ++i) entry[i] = static_cast<KvUInt8>(code >> 8 * i);
  return entry + restypeSize();
}

void KvXDataIteratorImpl::setString(int restype, const KvString& text) {
  if (isBrace(restype)) return put<KvUInt8>(restype, !text.isEmpty() && text[0] == L'}');
  const auto write = [&](const void* characters, size_t count, size_t width, size_t headSize) {
    if (count > 0xFFFF) throw KvError(eXdataSizeExceeded);
    KvUInt8* value = beforeWriteItem(restype, static_cast<KvUInt32>(headSize + count * width));
    const KvUInt16 stored = static_cast<KvUInt16>(count);
    std::memcpy(value, &stored, sizeof stored);
    std::memcpy(value + headSize, characters, count * width);
    return value;
  };
  if (m_form & kAnsiText) {
    const KvAnsiString bytes(KvCharMapper::protectCIFcoding(text), kvCodePageForFiles(kvSystemCodePage()));
    write(bytes.c_str(), bytes.getLength(), 1, 3)[2] = static_cast<KvUInt8>(bytes.codePage());
  } else {
    const std::u16string units = text.toUtf16();
    write(units.data(), units.size(), 2, 2);
  }
}

void KvXDataIteratorImpl::setHandle(int restype, const KvDbHandle& handle) {
  put<KvUInt64>(restype, m_form & kXrecord ? KvUInt64(handle) : kvBigEndian(handle));
}
