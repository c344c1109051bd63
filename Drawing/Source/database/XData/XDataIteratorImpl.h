// KvXDataIteratorImpl: the format of typed values in a byte array, and a position in the array. An entry consists of a
// group code and a value of the code's type. Numbers are stored with the lowest byte first. Extended data and xrecords
// differ as follows:
//
//                      extended data                    xrecords
//   group code         one byte, less 1000              two bytes
//   layers, handles    handles, highest byte first      text
//   object ids         handles, highest byte first      handles, lowest byte first
//   1002               one byte: 0 for "{", 1 for "}"   text
//
// The extended data of an object outside of a drawing can name layers: such an entry has the code kNamedLayer and a
// text. It is read with the code of layers and the type of texts.
//
// Text is stored as a 16-bit length and UTF-16 units or, in older versions, as a length, the number of a code page, and
// bytes. Functions throw eBadTypedData if data would extend beyond the end. Only a text in an xrecord is read as far as
// it exists.
#pragma once

#include "DbDxfFiler.h"
#include <cstring>

class KvXDataIteratorImpl {
public:
  // The last two can be combined with the first two.
  enum Form : int { kXData = 0, kXrecord = 1, kAnsiText = 2, kNamesLayers = 4 };
  static constexpr int kLayer = 1003, kNamedLayer = 1255;

  // If `end` is 0, the end of the array is used, even after its size has changed.
  void init(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form);
  void start() { m_position = 0; }
  KvUInt32 position() const { return m_position; }
  bool done() const { return m_position >= end(); }

  // --- reading the header of each entry only once, for long loops: for (Entry entry; it.look(entry); it.next(entry))
  // ...
  struct Entry {
    int restype = 0;
    KvDxfCode::Type type = KvDxfCode::String;
    KvUInt32 size = 0; // of the value
  };
  bool look(Entry& entry) const; // false at the end, and for an incomplete entry or an unknown code
  void next(const Entry& entry) { m_position += restypeSize() + entry.size; }
  void next() { m_position += restypeSize() + dataSize(); }

  // --- current entry
  KvUInt32 restypeSize() const { return m_form & kXrecord ? 2 : 1; }
  int curRestype() const;
  KvDxfCode::Type type() const { return isNamedLayer() ? KvDxfCode::String : typeOf(curRestype()); }
  bool isNamedLayer() const { return m_form & kNamesLayers && storedRestype() == kNamedLayer; }
  KvDxfCode::Type typeOf(int restype) const; // String for all types that are stored as text
  KvUInt32 dataSize() const;
  const KvUInt8* data(KvUInt32 n) const; // the first n bytes of the value
  template<class T> T get(KvUInt32 offset = 0) const {
    T value;
    std::memcpy(&value, data(offset + sizeof value) + offset, sizeof value);
    return value;
  }
  KvString getString() const;
  KvDbHandle getHandle() const;

  // --- writing: appends a new entry at the end of the array; elsewhere, replaces the current one
  void toEnd() { m_position = m_pBytes->size(); }
  KvUInt8* beforeWriteItem(int restype, KvUInt32 size); // writes the code and returns the address for the value
  template<class T> void put(int restype, const T& value) {
    std::memcpy(beforeWriteItem(restype, sizeof value), &value, sizeof value);
  }
  // throws eXdataSizeExceeded if the length does not fit into 16 bits
  void setString(int restype, const KvString& text);
  // Writes the current entry of `from`, which must be a text in another array. Returns false, without any change, if
  // the text has to be converted.
  bool copyPlainText(const KvXDataIteratorImpl& from);
  void setHandle(int restype, const KvDbHandle& handle);

private:
  bool isBrace(int restype) const { return restype == 1002 && !(m_form & kXrecord); }
  KvUInt64 end() const;
  int storedRestype() const { // the bytes of the code must exist
    const KvUInt8* code = std::as_const(*m_pBytes).getPtr() + m_position;
    return m_form & kXrecord ? code[0] | code[1] << 8 : code[0] + 1000;
  }
  KvUInt32 textHeadSize() const { return m_form & kAnsiText ? 3 : 2; }
  KvUInt32 characterSize() const { return m_form & kAnsiText ? 1 : 2; }
  KvUInt32 textSize() const;
  KvUInt8* beforeWriteText(int restype, size_t count, KvCodePageId codePage); // returns the address for the characters
  KvUInt32 unwrappedSize(KvUInt32 size) const;

  KvBinaryData* m_pBytes = nullptr; // not owned
  KvUInt32 m_position = 0;
  KvUInt32 m_end = 0;
  int m_form = kXData;
  friend class KvXDataIterator;
};

// Replaces `size` bytes by `newSize` bytes, which the caller must write, and moves the bytes after them.
void kvResizeBytes(KvBinaryData& bytes, KvUInt32 position, KvUInt32 size, KvUInt32 newSize);
