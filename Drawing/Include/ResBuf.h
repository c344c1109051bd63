// KvResBuf: a result buffer, which contains a value, a code for its type, and a link to the next buffer. Lists of
// result buffers are used for extended data, xrecords, filters and system variables. The code (restype) is a DXF group
// code or one of KvResBuf::ValueType.
//
//   KvResBufPtr list = KvResBuf::newRb(1000, L"Widget");
//   list->last()->setNext(KvResBuf::newRb(1040, 2.5));
//   for (const KvResBuf* item = list; item; item = item->next()) ...
//
// Getters and setters throw KvError_InvalidResBuf if the code is not of their type; the getters of points, vectors and
// binary data throw eBadTypedData instead. A setter that throws does not change the buffer.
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

  enum ValueType : int { // codes in addition to the DXF group codes
    kDxfEnd = -1,        // object id
    kDxfFirstEntId = -2, // object id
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

  // --- creation, with a default value (zero, empty text, null id, colour by layer ...) or with the given value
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

  // --- the code. setRestype keeps the bytes of the value if both codes use the same storage (text, number, id, point
  // ...), and otherwise resets it to the default.
  int restype() const { return m_nRestype; }
  void setRestype(int restype);

  // --- text and numbers. Integer getters also accept values of other integer types, which are sign-extended or
  // truncated.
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

  // --- points, vectors, binary data and colours. References are valid until the buffer changes. The 2D setters do not
  // change z.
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

  // --- database objects. Buffers with the codes 5006, -1 and -2 (entity names) store the object id. Buffers with group
  // codes of object references store the handle, so that they can be created and read without a database.
  const KvDbObjectId& getEntName() const;
  // Returns null if the database has no object with the stored handle. Throws eNoDatabase if the buffer stores a handle
  // and `database` is null.
  KvDbObjectId getObjectId(const KvDbDatabase* database) const;
  KvDbHandle getHandle() const; // null if the value is a text that is not a valid handle
  // A handle cannot refer to a block that is only listed in the drawing (see XRefMan.h): throws eDifferentDatabase.
  void setObjectId(const KvDbObjectId& value);
  void setHandle(const KvDbHandle& value);

  // --- shared objects. The getters throw KvError_NotThatKindOfClass if the stored object is of another class.
  KvResBufPtr getResBuf() const;
  void setResBuf(const KvResBuf* value);
  template<class Set = KvDbSelectionSet> // the caller must include the header of the class
  KvSmartPtr<Set> getPickSet() const {
    return heldObject(kRtPickSet);
  }
  void setPickSet(const KvRxObject* selectionSet);

  // --- the list. setNext and insert throw eInvalidInput if the list would become circular.
  KvResBufPtr next() const { return m_pNext; }
  KvResBufPtr setNext(KvResBuf* buffer); // replaces everything that followed by `buffer`, and returns it
  KvResBufPtr last() const;              // the last buffer of the list; this one if nothing follows
  // Inserts a whole list behind this buffer and returns it. Throws eNullObject if `list` is null.
  KvResBufPtr insert(KvResBuf* list);

  // --- copying and comparison of code and value, without the link to the next buffer. Both throw eBadTypedData if the
  // code has no known type.
  void copyFrom(const KvRxObject* source) override;
  // Compares reals with a tolerance of 1e-10, and points with KvGeContext::gTol.
  bool operator==(const KvResBuf& other) const;
  bool operator!=(const KvResBuf& other) const { return !(*this == other); }

  // For debugging, to find out where a buffer is created: triggers an assertion in the call of newRb with this index,
  // counted from now; 0 is the next call.
  static void setAssertIndexByNewRb(int index);

protected:
  void swapWith(KvResBuf& other) noexcept; // code, value and link

private:
  template<class T> const T& value() const { // a value whose object or pointer is in m_value
    return *std::launder(reinterpret_cast<const T*>(m_value));
  }
  template<class T> T& value() { return *std::launder(reinterpret_cast<T*>(m_value)); }
  template<class T> T raw() const { // a number
    T number;
    std::memcpy(&number, m_value, sizeof number);
    return number;
  }
  template<class T> void setRaw(T number) { std::memcpy(m_value, &number, sizeof number); }
  KvInt64 integer() const; // the value of any integer type
  const KvRxObjectPtr& heldObject(int restype) const;
  bool isReachedFrom(const KvResBuf* buffer) const;
  KvResBufPtr exchangeNext(KvResBuf* buffer); // returns the old one

  int m_nRestype = kRtNone;
  std::atomic<KvUInt32> m_nLinks{0}; // number of buffers that link to this one
  alignas(8) unsigned char m_value[8] = {};
  KvResBufPtr m_pNext;
  // The last result of last(), from which the next call continues, and the number of links that had been removed in all
  // lists at that time. If more have been removed since, the buffer may no longer belong to this list.
  mutable std::atomic<const KvResBuf*> m_pReached{nullptr};
  mutable std::atomic<KvUInt64> m_cutsThen{0};
};

// Returns whether the lists have equal length and equal items. Both arguments may be null.
bool kvdbCompareRbChains(const KvResBuf* a, const KvResBuf* b);

// Write and read the code and the value of a single buffer, despite their names. To store a list, write each buffer,
// and then one with the code kDxfEnd to mark the end. Reading throws eBadTypedData if the code has no known type.
void kvdbDwgOutResBufChain(KvDbDwgFiler* filer, const KvResBuf* buffer);
KvResBufPtr kvdbDwgInResBufChain(KvDbDwgFiler* filer);
// Stores a reference that an object of the drawing already has. Unlike KvResBuf::setObjectId, accepts blocks that the
// host drawing lists, and if the drawing is a loaded xref, stores the handles that its objects have there.
void kvdbSetExistingReference(KvResBuf* buffer, const KvDbObjectId& id, const KvDbDatabase* drawing);

class KvError_InvalidResBuf : public KvError {
public:
  KvError_InvalidResBuf();
  ~KvError_InvalidResBuf() override;
};
