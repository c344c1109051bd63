/*
 * Measures, reads and replaces typed entries directly in a byte array. look() finds the code, type
 * and size of the current entry and checks them against end(); dataSize() turns its failure into
 * an exception, and next() and beforeWriteItem() rely on that size. Setters go through
 * beforeWriteItem(), which makes room, writes the group code and returns the address for the
 * value, but leaves the position alone. Such an address, like one from data(), is invalid once the
 * array changes its size.
 */
#include "XDataIteratorImpl.h"

#include "DwgStream.h"
#include <algorithm>

// The gap opens or closes at the end of the old value. Growing from 4 to 8 bytes at position 10
// inserts 4 bytes at 14; shrinking from 8 to 4 removes the bytes 14 to 17, both included.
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
  // 0 means that the value contains its size, or that there is no value
  constexpr KvUInt8 kSizes[] = {0, 0, 0, 1, 1, 2, 4, 8, 8, 24, 0, 8, 8, 8, 8, 8, 8, 8, 8};
  static_assert(std::size(kSizes) == KvDxfCode::Integer64 + 1);
  const KvUInt64 value = KvUInt64(m_position) + restypeSize(), stop = end();
  // Leaves the entry as it was. In a fresh one the type is still String, so dataSize() does not
  // take missing bytes for an unknown code.
  if (value > stop) return false;
  entry.restype = curRestype();
  entry.type = type();
  entry.size = kSizes[entry.type];
  if (entry.type == KvDxfCode::String) {
    const bool brace = isBrace(entry.restype);
    if (value + (brace ? 1 : textHeadSize()) > stop) return false;
    entry.size = brace ? 1 : unwrappedSize(textSize());
  } else if (entry.type == KvDxfCode::BinaryChunk) {
    if (value == stop) return false;
    entry.size = get<KvUInt8>() + 1;
  }
  // Size 0 remains for codes without a known value. An empty text still has its head, and an empty
  // chunk its length byte.
  return entry.size > 0 && value + entry.size <= stop;
}

int KvXDataIteratorImpl::curRestype() const {
  if (m_position + KvUInt64(restypeSize()) > end()) throw KvError(eBadTypedData);
  return isNamedLayer() ? kLayer : storedRestype();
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
  // Includes the head: 5 UTF-16 units give 2 + 10 = 12 bytes. If an xrecord ends after 8 bytes of
  // the value, the result is 8, and getString() returns 3 units.
  const KvUInt32 size = textHeadSize() + get<KvUInt16>() * characterSize();
  if (!(m_form & kXrecord)) return size;
  return std::clamp(static_cast<KvUInt32>(end() - m_position - restypeSize()), textHeadSize(), size);
}

// Old programs also stored the size of texts with more than 65535 bytes in 16 bits. The real end of such a text is
// found by the next group code.
KvUInt32 KvXDataIteratorImpl::unwrappedSize(KvUInt32 size) const {
  constexpr KvUInt32 kWrap = 0x10000;
  if (m_form != (kXrecord | kAnsiText) || end() < kWrap) return size;
  // A copy tries the possible ends, 65536 bytes apart. A text of 70000 bytes has the stored length
  // 4464: with the head, the first try is 4467 bytes and the second 70003. The first end that is
  // followed by a known code or by nothing is taken; without one, the stored size remains.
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
  const KvUInt32 count = (textSize() - textHeadSize()) / characterSize();
  if (!(m_form & kAnsiText)) return KvString::fromUtf16(data(2 + 2 * count) + 2, count);
  const KvCodePageId codePage = static_cast<KvCodePageId>(get<KvUInt8>(2));
  const char* text = reinterpret_cast<const char*>(data(3 + count) + 3);
  // "\U+XXXX" is a character that is not in the code page
  return KvCharMapper::convertCIFcoding(KvString(text, static_cast<int>(count), codePage));
}

// A named layer has a text instead of the 8 bytes of a handle, hence 0. In extended data, the
// handle 0x2A ends with the byte 2A; in an xrecord, it begins with it.
KvDbHandle KvXDataIteratorImpl::getHandle() const {
  if (isNamedLayer()) return 0;
  const KvUInt64 bytes = get<KvUInt64>();
  return m_form & kXrecord ? bytes : kvBigEndian(bytes);
}

// --- writing

KvUInt8* KvXDataIteratorImpl::beforeWriteItem(int restype, KvUInt32 size) {
  const int code = m_form & kXrecord ? restype : restype - 1000;
  if (code < 0 || code > (m_form & kXrecord ? 0xFFFF : 0xFF)) {
    KV_REFUSE();
    throw KvError(eBadTypedData);
  }
  KV_ASSERT(m_position <= m_pBytes->size());
  const KvUInt32 value = m_position + restypeSize();
  if (m_position >= m_pBytes->size()) {
    m_pBytes->resize(value + size);
  } else {
    const KvUInt32 oldSize = dataSize();
    kvResizeBytes(*m_pBytes, value, oldSize, size);
    // Unsigned arithmetic also works for a shorter value: from 12 to 8 bytes, the sum wraps around
    // to m_end - 4. An end of 0 must stay 0, since it stands for the end of the array.
    if (m_end) m_end += size - oldSize;
  }
  // Taken after the size has changed, because that may have moved the bytes in memory.
  KvUInt8* entry = m_pBytes->asArrayPtr() + m_position;
  for (KvUInt32 i = 0; i < restypeSize(); ++i) entry[i] = static_cast<KvUInt8>(code >> 8 * i);
  return entry + restypeSize();
}

KvUInt8* KvXDataIteratorImpl::beforeWriteText(int restype, size_t count, KvCodePageId codePage) {
  if (count > 0xFFFF) throw KvError(eXdataSizeExceeded);
  KvUInt8* value = beforeWriteItem(restype, static_cast<KvUInt32>(textHeadSize() + count * characterSize()));
  const KvUInt16 stored = static_cast<KvUInt16>(count);
  std::memcpy(value, &stored, sizeof stored);
  if (m_form & kAnsiText) value[2] = static_cast<KvUInt8>(codePage);
  return value + textHeadSize();
}

void KvXDataIteratorImpl::setString(int restype, const KvString& text) {
  if (isBrace(restype)) return put<KvUInt8>(restype, !text.isEmpty() && text[0] == L'}');
  if (m_form & kAnsiText) {
    const KvAnsiString bytes(KvCharMapper::protectCIFcoding(text), kvCodePageForFiles(kvSystemCodePage()));
    std::memcpy(beforeWriteText(restype, bytes.getLength(), bytes.codePage()), bytes.c_str(), bytes.getLength());
  } else {
    const std::u16string units = text.toUtf16();
    std::memcpy(beforeWriteText(restype, units.size(), kCpUtf16), units.data(), 2 * units.size());
  }
}

// ASCII text without escape sequences is the same in all single-byte code pages and in UTF-16, except for the size of
// characters.
bool KvXDataIteratorImpl::copyPlainText(const KvXDataIteratorImpl& from) {
  // With curRestype(), a named layer would be written as 1003 and its text then be read as a
  // handle.
  const int restype = from.storedRestype();
  if (from.isBrace(restype) || isBrace(restype)) return false;
  const KvCodePageId codePage = kvCodePageForFiles(kvSystemCodePage());
  if (codePage == kCpUtf16 || (from.m_form & kAnsiText && from.get<KvUInt8>(2) == kCpUtf16)) return false;
  const size_t fromStep = from.characterSize(), step = characterSize();
  const KvUInt32 size = from.textSize();
  const KvUInt8* source = from.data(size) + from.textHeadSize();
  const size_t count = (size - from.textHeadSize()) / fromStep;
  if (count > 0xFFFF) return false;
  // Looks at the whole text before writing, so that false leaves the array unchanged. A backslash
  // may begin an escape sequence, which has to be converted.
  for (size_t i = 0; i < count; ++i) {
    const KvUInt8 low = source[i * fromStep];
    if (low == 0 || low >= 0x80 || low == '\\' || (fromStep == 2 && source[2 * i + 1] != 0)) return false;
  }
  KvUInt8* target = beforeWriteText(restype, count, codePage);
  // Clears the high bytes of UTF-16 units: "A" becomes 41 00. `source` lies in the other array, so
  // making room has not moved it.
  std::fill_n(target, count * step, 0);
  for (size_t i = 0; i < count; ++i) target[i * step] = source[i * fromStep];
  return true;
}

void KvXDataIteratorImpl::setHandle(int restype, const KvDbHandle& handle) {
  put<KvUInt64>(restype, m_form & kXrecord ? KvUInt64(handle) : kvBigEndian(handle));
}
