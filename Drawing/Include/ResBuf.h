// KvResBuf: one value with the code that says what it is, and a link to the next: lists of such values are how extended
// data, xrecords, filters and system variables travel. The code (restype) is a DXF group code or one of
// KvResBuf::ValueType.
//
//   KvResBufPtr list = KvResBuf::newRb(1000, L"Widget");
//   list->last()->setNext(KvResBuf::newRb(1040, 2.5));
//   for (const KvResBuf* item = list; item; item = item->next()) ...
//
// Each getter and setter takes only codes of its own kinds, and throws KvError_InvalidResBuf for others; points,
// vectors and bytes read under another kind are eBadTypedData. A call that failed has changed nothing.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGePoint3d.h"
#include "KvBinaryData.h"
#include "KvError.h"
#include "KvRxDefs.h"
#include <atomic>
#include <cstring>
#include <new>

class KvCmColor;
class KvDbDwgFiler;
class KvDbSelectionSet;
class KvResBuf;

using KvResBufPtr = KvSmartPtr<KvResBuf>;

class KvResBuf : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvResBuf);

  enum ValueType : int { // codes beside the DXF group codes
    kDxfEnd = -1,        // object id, as the next one
    kDxfFirstEntId = -2,
    kRtNone = 5000,
    kRtDouble = 5001,
    kRtPoint2d = 5002,
    kRtInt16 = 5003,
    kRtAngle = 5004,
    kRtString = 5005,
    kRtEntName = 5006, // object id
    kRtPickSet = 5007,
    kRtOrient = 5008, // angle
    kRtPoint3d = 5009,
    kRtInt32 = 5010,
    kRtColor = 5011,
    kRtResBuf = 5023
  };

  KvResBuf() = default;
  ~KvResBuf() override;

  // --- making one, empty (zero, empty text, null id, by layer ...) or with its value
  static KvResBufPtr newRb(int restype = kRtNone);
  static KvResBufPtr newRb(int restype, const KvString& value);
  static KvResBufPtr newRb(int restype, const KvChar* value) { return newRb(restype, KvString(value)); }
  static KvResBufPtr newRb(int restype, const KvUInt16* value); // UTF-16
  static KvResBufPtr newRb(int restype, bool value);
  static KvResBufPtr newRb(int restype, KvInt8 value);
  static KvResBufPtr newRb(int restype, KvUInt8 value) { return newRb(restype, static_cast<KvInt8>(value)); }
  static KvResBufPtr newRb(int restype, KvInt16 value);
  static KvResBufPtr newRb(int restype, KvUInt16 value) { return newRb(restype, static_cast<KvInt16>(value)); }
  static KvResBufPtr newRb(int restype, KvInt32 value);
  static KvResBufPtr newRb(int restype, KvUInt32 value) { return newRb(restype, static_cast<KvInt32>(value)); }
  static KvResBufPtr newRb(int restype, KvInt64 value);
  static KvResBufPtr newRb(int restype, KvUInt64 value) { return newRb(restype, static_cast<KvInt64>(value)); }
  static KvResBufPtr newRb(int restype, double value);
  static KvResBufPtr newRb(int restype, const KvGePoint2d& value); // z is 0
  static KvResBufPtr newRb(int restype, const KvGePoint3d& value);
  static KvResBufPtr newRb(int restype, const KvGeVector2d& value);
  static KvResBufPtr newRb(int restype, const KvGeVector3d& value);
  static KvResBufPtr newRb(int restype, const KvDbObjectId& value);
  static KvResBufPtr newRb(int restype, const KvCmColor& value);
  static KvResBufPtr newRb(int restype, const KvResBuf* value);          // shared, not copied
  static KvResBufPtr newRb(int restype, const KvRxObject* selectionSet); // shared, not copied

  // --- the code. A value stays, bytes and all, when the new code keeps it in the same way; otherwise it starts anew.
  int restype() const { return m_nRestype; }
  void setRestype(int restype);

  // --- text and numbers. Integer getters also take narrower and wider integers: widened with their sign, or cut.
  KvString getString() const;
  bool getBool() const;
  KvInt8 getInt8() const;
  KvInt16 getInt16() const;
  KvInt32 getInt32() const;
  KvInt64 getInt64() const;
  double getDouble() const; // also angles
  void setString(const KvString& value);
  void setBool(bool value);
  void setInt8(KvInt8 value);
  void setInt16(KvInt16 value);
  void setInt32(KvInt32 value);
  void setInt64(KvInt64 value);
  void setDouble(double value);

  // --- points, vectors, bytes, colours. References stay good until the buffer changes; the 2D setters leave z alone.
  KvGePoint2d getPoint2d() const;
  const KvGePoint3d& getPoint3d() const;
  KvGeVector2d getVector2d() const;
  KvGeVector3d getVector3d() const;
  const KvBinaryData& getBinaryChunk() const;
  const KvCmColor& getColor() const;
  void setPoint2d(const KvGePoint2d& value);
  void setPoint3d(const KvGePoint3d& value);
  void setVector2d(const KvGeVector2d& value) { setPoint2d(value.asPoint()); }
  void setVector3d(const KvGeVector3d& value) { setPoint3d(value.asPoint()); }
  void setBinaryChunk(const KvBinaryData& value);
  void setColor(const KvCmColor& value);

  // --- objects of the drawing. Entity names (5006, -1, -2) hold the id; group codes of references hold the handle, so
  // that they can be made and read without a database. A handle without a database has no id (eNoDatabase).
  const KvDbObjectId& getEntName() const;
  KvDbObjectId getObjectId(const KvDbDatabase* database) const; // null for an unknown handle
  KvDbHandle getHandle() const;                                 // null for a text that is no handle
  void setObjectId(const KvDbObjectId& value);
  void setHandle(const KvDbHandle& value);

  // --- shared objects; KvError_NotThatKindOfClass when the one held is of another class
  KvResBufPtr getResBuf() const;
  void setResBuf(const KvResBuf* value);
  template<class Set = KvDbSelectionSet> // the caller includes its header
  KvSmartPtr<Set> getPickSet() const {
    return heldObject(kRtPickSet);
  }
  void setPickSet(const KvRxObject* selectionSet);

  // --- the list. A buffer that leads back here is refused (eInvalidInput): no list is a ring.
  KvResBufPtr next() const { return m_pNext; }
  KvResBufPtr setNext(KvResBuf* buffer); // lets the old rest of the list go; answers `buffer`
  KvResBufPtr last() const;              // this one when nothing follows
  KvResBufPtr insert(KvResBuf* list);    // the whole list, between this and the next; eNullObject for null

  // --- copying and comparing code and value; the link does not count
  void copyFrom(const KvRxObject* source) override; // eBadTypedData for a code that carries no known value
  bool operator==(const KvResBuf& other) const; // reals within 1e-10, points within KvGeContext::gTol, the rest exactly
  bool operator!=(const KvResBuf& other) const { return !(*this == other); }

  // For finding where a buffer comes from: the call of newRb with this number, counted from now, reports an assertion.
  static void setAssertIndexByNewRb(int index);

protected:
  void swapWith(KvResBuf& other) noexcept; // code, value and link

private:
  template<class T> const T& value() const { // one that lives in the slot
    return *std::launder(reinterpret_cast<const T*>(m_value));
  }
  template<class T> T& value() { return *std::launder(reinterpret_cast<T*>(m_value)); }
  template<class T> T raw() const { // a number
    T number;
    std::memcpy(&number, m_value, sizeof number);
    return number;
  }
  template<class T> void setRaw(T number) { std::memcpy(m_value, &number, sizeof number); }
  KvInt64 integer() const; // of any integer kind
  const KvRxObjectPtr& heldObject(int restype) const;
  bool isReachedFrom(const KvResBuf* buffer) const;
  KvResBufPtr exchangeNext(KvResBuf* buffer); // answers the old one

  int m_nRestype = kRtNone;
  std::atomic<KvUInt32> m_nLinks{0}; // buffers whose next this one is
  alignas(8) unsigned char m_value[8] = {};
  KvResBufPtr m_pNext;
  // Where last() has got to before. It still belongs to the list while no link has been cut since.
  mutable std::atomic<const KvResBuf*> m_pReached{nullptr};
  mutable std::atomic<KvUInt64> m_cutsThen{0};
};

// Whether two lists are equal item by item; either may be null.
bool kvdbCompareRbChains(const KvResBuf* a, const KvResBuf* b);

// Files one buffer, its code and its value, without the rest of its list. Lists end with a buffer of the code kDxfEnd.
// Reading throws eBadTypedData for a code that carries no known value.
void kvdbDwgOutResBufChain(KvDbDwgFiler* filer, const KvResBuf* buffer);
KvResBufPtr kvdbDwgInResBufChain(KvDbDwgFiler* filer);

class KvError_InvalidResBuf : public KvError {
public:
  KvError_InvalidResBuf();
  ~KvError_InvalidResBuf() override;
};
