// KvXDataIteratorImpl: how typed values lie one behind another in a byte array, and where in it an iterator stands. An
// entry is a group code and a value of the code's type; numbers have their lowest byte first. The two users differ in
// this:
//
//                      extended data                    xrecords
//   group code         one byte, less 1000              two bytes
//   layers, handles    handles, highest byte first      text
//   references         handles, highest byte first      handles, lowest byte first
//   1002               one byte: 0 for "{", 1 for "}"   text
//
// Text is a 16-bit count and UTF-16 units or, for older versions, a count, the number of a code page, and bytes.
// Whatever would reach beyond the end is refused with eBadTypedData; but of a text in an xrecord, what is there is
// taken.
#pragma once

#include "DbDxfFiler.h"
#include <cstring>

class KvXDataIteratorImpl {
public:
  enum Form : int { kXData = 0, kXrecord = 1, kAnsiText = 2 }; // kAnsiText goes with either

  // End 0: the end of the array, wherever it comes to be.
  void init(KvBinaryData* bytes, KvUInt32 position, KvUInt32 end, int form);
  void start() { m_position = 0; }
  bool done() const { return m_position >= end(); }

  // --- looking at an entry once, for long walks: for (Entry entry; it.look(entry); it.next(entry)) ...
  struct Entry {
    int restype = 0;
    KvDxfCode::Type type = KvDxfCode::String;
    KvUInt32 size = 0; // of the value
  };
  bool look(Entry& entry) const; // false at the end, and at an entry that is cut off or has an unknown code
  void next(const Entry& entry) { m_position += restypeSize() + entry.size; }
  void next() { m_position += restypeSize() + dataSize(); }

  // --- the entry at the position
  KvUInt32 restypeSize() const { return m_form & kXrecord ? 2 : 1; }
  int curRestype() const;
  KvDxfCode::Type type() const { return typeOf(curRestype()); }
  KvDxfCode::Type typeOf(int restype) const; // String for all that is text here
  KvUInt32 dataSize() const;
  const KvUInt8* data(KvUInt32 n) const; // the first n bytes of the value
  template<class T> T get(KvUInt32 offset = 0) const {
    T value;
    std::memcpy(&value, data(offset + sizeof value) + offset, sizeof value);
    return value;
  }
  KvString getString() const;
  KvDbHandle getHandle() const;

  // --- writing: a new entry at the end of the array, elsewhere in place of the one that stands there
  void toEnd() { m_position = m_pBytes->size(); }
  KvUInt8* beforeWriteItem(int restype, KvUInt32 size); // writes the code; the place for the value
  template<class T> void put(int restype, const T& value) {
    std::memcpy(beforeWriteItem(restype, sizeof value), &value, sizeof value);
  }
  void setString(int restype, const KvString& text); // eXdataSizeExceeded for a text that cannot be counted
  // The text and code at its position, in another array. False, with nothing done, when the text needs converting.
  bool copyPlainText(const KvXDataIteratorImpl& from);
  void setHandle(int restype, const KvDbHandle& handle);

private:
  bool isBrace(int restype) const { return restype == 1002 && !(m_form & kXrecord); }
  KvUInt64 end() const;
  int storedRestype() const { // two bytes or one are there
    const KvUInt8* code = std::as_const(*m_pBytes).getPtr() + m_position;
    return m_form & kXrecord ? code[0] | code[1] << 8 : code[0] + 1000;
  }
  KvUInt32 textHeadSize() const { return m_form & kAnsiText ? 3 : 2; }
  KvUInt32 characterSize() const { return m_form & kAnsiText ? 1 : 2; }
  KvUInt32 textSize() const;
  KvUInt8* beforeWriteText(int restype, size_t count, KvCodePageId codePage); // the place for the characters
  KvUInt32 unwrappedSize(KvUInt32 size) const;

  KvBinaryData* m_pBytes = nullptr; // not owned
  KvUInt32 m_position = 0;
  KvUInt32 m_end = 0;
  int m_form = kXData;
  friend class KvXDataIterator;
};

// Replaces `size` bytes by `newSize` ones that are still to be written; what follows moves.
void kvResizeBytes(KvBinaryData& bytes, KvUInt32 position, KvUInt32 size, KvUInt32 newSize);
