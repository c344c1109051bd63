// The round-trip record: where an object keeps, in files of older versions, the values that these have no place for.
// It is the xrecord "ACAD_XREC_ROUNDTRIP" of the extension dictionary and holds groups, each a key (102) and values.
// Several classes may share one record; each takes only its own groups back.
//
//   // decomposeForSave, when kvdbSavesRoundTrip(object)     // composeForLoad
//   RoundTripWriter out(object);                             RoundTripReader in(object);
//   out.group(L"BRIGHTNESS", 141, m_brightness);             in.group(L"BRIGHTNESS", 141, m_brightness);
//   out.key(L"UCS").value(10, m_origin).value(79, m_view);   if (in.key(L"UCS") && in.value(10, m_origin)) ...
//   out.append();                                            in.finish();
//
// The group code decides how a number is stored: flags, enumerations and integers of any width go as they are.
#pragma once

#include "DbXrecord.h"
#include "Objects/Conversion.h"
#include "ResBuf.h"
#include <map>
#include <type_traits>
#include <vector>

inline constexpr KvConstString kRoundTripRecordName = L"ACAD_XREC_ROUNDTRIP";

template<class T>
concept RoundTripInteger = std::is_integral_v<T> || std::is_enum_v<T>;

class RoundTripWriter {
public:
  explicit RoundTripWriter(KvDbObject* owner) : m_pOwner(owner) {} // open for write

  RoundTripWriter& key(const KvString& key) { return value(102, key); }
  template<class T> RoundTripWriter& value(int code, const T& value) {
    if constexpr (RoundTripInteger<T>)
      return integer(code, static_cast<KvInt64>(value));
    else
      return items(KvResBuf::newRb(code, value));
  }
  RoundTripWriter& value(int code, const KvBinaryData& bytes); // at most 255
  RoundTripWriter& items(KvResBuf* chain);                     // ready-made values; may be null

  template<class T> void group(const KvString& name, int code, const T& content) { key(name).value(code, content); }
  void idGroup(const KvString& name, int code, const KvDbObjectId& id); // none for a null or erased id
  void ownedGroup(const KvString& name, const KvDbObjectId& id); // the same with 360; the record becomes its owner

  // Stores the groups behind or before those that the record holds. Without groups nothing is made.
  void append();
  void prepend();

private:
  RoundTripWriter& integer(int code, KvInt64 value);
  KvDbXrecordPtr makeRecord();

  KvDbObject* m_pOwner;
  KvResBufPtr m_pFirst, m_pLast;
  std::vector<KvDbObjectId> m_owned;
};

// Keys and values that were read are taken out by finish(); everything else stays. Without it the record is unchanged.
class RoundTripReader {
public:
  enum KeyCase { kExact, kAfterFirstLetter }; // the second: only the first letter must have the case
  explicit RoundTripReader(KvDbObject* owner, KeyCase keyCase = kExact); // open for write
  bool hasRecord() const { return !m_pRecord.isNull(); }

  bool key(const KvString& key); // goes to the first such group that was not read yet; false: there is none
  // The next value of the group. False, and it stays the next, when it has another code or the group is at its end.
  template<class T> bool value(int code, T& value) {
    const KvResBuf* found = item(code);
    if (found) get(*found, value);
    return found != nullptr;
  }
  const KvResBuf* item(int code); // the same as it is stored, or null
  int nextCode() const;           // 0 at the end of the group
  void skipGroup();               // its remaining values count as read

  template<class T> bool group(const KvString& name, int code, T& content) { return key(name) && value(code, content); }
  // The object gets its owner back: the record's own, unless another is named.
  bool ownedGroup(const KvString& name, KvDbObjectId& id, const KvDbObjectId& owner = KvDbObjectId());

  void finish(); // a record without items is erased, and so is an extension dictionary that held nothing else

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
  size_t m_next = SIZE_MAX; // in no group
  bool m_isChanged = false;
};

// The first item of the chain with this code and exactly this text, and the item before it (null for the first).
// False when there is none: `found` is unchanged then, and `previous` the last item.
bool kvdbFindKeyedResBuf(KvResBufPtr chain, KvResBufPtr& found, KvResBufPtr& previous, const KvString& key,
                         int restype);
