// The round-trip record: the xrecord "ACAD_XREC_ROUNDTRIP" in the extension dictionary of an object. It stores values
// that the format of older files does not support, so that they are restored when such a file is loaded. It consists of
// groups, each with a key (102) and values. Several classes may share one record; each removes only its own groups.
//
//   // decomposeForSave, when kvdbSavesRoundTrip(object)     // composeForLoad
//   KvRoundTripWriter out(object);                             KvRoundTripReader in(object);
//   out.group(L"BRIGHTNESS", 141, m_brightness);             in.group(L"BRIGHTNESS", 141, m_brightness);
//   out.key(L"UCS").value(10, m_origin).value(79, m_view);   if (in.key(L"UCS") && in.value(10, m_origin)) ...
//   out.append();                                            in.finish();
//
// The group code determines how a number is stored, so flags, enumerations and integers of any width can be passed
// directly.
#pragma once

#include "DbXrecord.h"
#include "Objects/Conversion.h"
#include "ResBuf.h"
#include <map>
#include <type_traits>
#include <vector>

constexpr KvConstString kRoundTripRecordName = L"ACAD_XREC_ROUNDTRIP";

template<class T>
concept RoundTripInteger = std::is_integral_v<T> || std::is_enum_v<T>;

class KvRoundTripWriter {
public:
  explicit KvRoundTripWriter(KvDbObject* owner) : m_pOwner(owner) {} // must be open for write

  KvRoundTripWriter& key(const KvString& key) { return value(102, key); }
  template<class T> KvRoundTripWriter& value(int code, const T& value) {
    if constexpr (RoundTripInteger<T>)
      return integer(code, static_cast<KvInt64>(value));
    else
      return items(KvResBuf::newRb(code, value));
  }
  KvRoundTripWriter& value(int code, const KvBinaryData& bytes); // at most 255 bytes
  KvRoundTripWriter& items(KvResBuf* chain);                     // a chain of values; may be null

  template<class T> void group(const KvString& name, int code, const T& content) { key(name).value(code, content); }
  void idGroup(const KvString& name, int code, const KvDbObjectId& id); // writes nothing if the id is null or erased
  // The same with code 360; the record becomes the owner of the object. Writes nothing for an object of another class:
  // damaged files can have one that the drawing needs where it is.
  void ownedGroup(const KvString& name, const KvString& className, const KvDbObjectId& id);

  // Stores the groups after or before those in the record. Without groups, no record is created.
  void append();
  void prepend();

private:
  KvRoundTripWriter& integer(int code, KvInt64 value);
  KvDbXrecordPtr makeRecord();

  KvDbObject* m_pOwner;
  KvResBufPtr m_pFirst, m_pLast;
  std::vector<KvDbObjectId> m_owned;
};

// Reads groups. finish() removes what has been read from the record and keeps the rest; without it the record is
// unchanged.
class KvRoundTripReader {
public:
  enum KeyCase { kExact, kAfterFirstLetter }; // kAfterFirstLetter: only the first letter must match in case
  explicit KvRoundTripReader(KvDbObject* owner, KeyCase keyCase = kExact); // must be open for write
  bool hasRecord() const { return !m_pRecord.isNull(); }

  // Goes to the first unread group with this key. Returns false if there is none.
  bool key(const KvString& key);
  // Reads the next value of the group. Returns false, and does not advance, if the value has another code or the group
  // ends.
  template<class T> bool value(int code, T& value) {
    const KvResBuf* found = item(code);
    if (found) get(*found, value);
    return found != nullptr;
  }
  const KvResBuf* item(int code); // returns the stored item, or null
  int nextCode() const;           // 0 at the end of the group
  void skipGroup();               // marks the remaining values as read

  template<class T> bool group(const KvString& name, int code, T& content) { return key(name) && value(code, content); }
  // Also restores the owner of the object: `owner` or, if that is null, the object that has the record. Reads null for
  // an object of another class.
  bool ownedGroup(const KvString& name, const KvString& className, KvDbObjectId& id,
                  const KvDbObjectId& owner = KvDbObjectId());

  // Erases the record if it is empty, and then the extension dictionary if that is empty.
  void finish();

private:
  template<RoundTripInteger T> static void get(const KvResBuf& item, T& value) {
    value = static_cast<T>(integer(item));
  }
  static void get(const KvResBuf& item, double& value) { value = item.getDouble(); }
  static void get(const KvResBuf& item, KvString& value) { value = item.getString(); }
  static void get(const KvResBuf& item, KvGePoint3d& value) { value = item.getPoint3d(); }
  static void get(const KvResBuf& item, KvGeVector3d& value) { value = item.getVector3d(); }
  static void get(const KvResBuf& item, KvBinaryData& value) { value = item.getBinaryChunk(); }
  void get(const KvResBuf& item, KvDbObjectId& value) const { value = item.getObjectId(m_pOwner->database()); }
  static KvInt64 integer(const KvResBuf& item);
  void takeNext();

  struct Item {
    KvResBufPtr value;
    bool isRead = false;
  };
  KvDbObject* m_pOwner;
  KeyCase m_keyCase;
  KvDbXrecordPtr m_pRecord;
  std::vector<Item> m_items;
  std::multimap<KvString, size_t, KvString::lessnocase> m_unreadKeys;
  size_t m_next = SIZE_MAX; // SIZE_MAX: not in a group
  bool m_isChanged = false;
};

// Searches for the first item with this code and exactly this text. `previous` receives the item before it, or null if
// it is the first one. Returns false if there is none; `found` is then unchanged, and `previous` is the last item.
bool kvdbFindKeyedResBuf(KvResBufPtr chain, KvResBufPtr& found, KvResBufPtr& previous, const KvString& key,
                         int restype);
