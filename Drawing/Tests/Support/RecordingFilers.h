// Filers that store the written values as a list of typed items, which can be compared as text and read again. If a
// value is read with another type than it was written with, std::bad_any_cast is thrown, so mismatches between reader
// and writer are found immediately.
#pragma once

#include "DbDwgFiler.h"
#include "DbDxfFiler.h"
#include "DbFilerController.h"
#include <any>
#include <vector>

// Items are only added at the end, and reading moves one position, m_next, forward without
// removing anything. Both filers below hold a tape through FILER_OF_TAPE but walk over it
// differently. The binary filer writes with code -1 and takes one item per read, so reads must
// follow the order of the writes. The DXF filer first steps to a group with nextItem and then
// reads the value of this current group, if needed more than once. The public fields are what the
// filers report about themselves, so they must be set before an object asks for them.
class Tape {
public:
  KvDb::DwgVersion version = KvDb::kDHL_CURRENT;
  KvDbFiler::FilerType type = KvDbFiler::kFileFiler;
  KvDbFilerController* controller = nullptr;
  KvDbDatabase* database = nullptr;

  // Returns for example "62:5 420:..." or, without codes, only the values. Supports only integers, strings and handles.
  std::string text() const {
    std::string all;
    for (const Item& item : m_items) all += (all.empty() ? "" : " ") + item.text;
    return all;
  }
  // The text is made at once, so text() shows a handle as it was at the time of writing.
  void put(int code, std::any value) { m_items.push_back({code, value, textOf(code, value)}); }
  const std::any& take() { return m_items.at(m_next++).value; } // for binary items
  // The item that next() or take() passed last. Before the first of them the index wraps around
  // and at() throws std::out_of_range.
  const std::any& current() const { return m_items.at(m_next - 1).value; }
  int next() { return m_items.at(m_next++).code; }
  // Needs a next() or take() before it, whose item is then offered again.
  void back() { --m_next; }
  bool isAtEnd() const { return m_next == m_items.size(); }
  // The -1 at the end equals no group code that the DXF filer looks for, so it can compare the
  // result without asking isAtEnd() first.
  int nextCode() const { return isAtEnd() ? -1 : m_items[m_next].code; }

private:
  struct Item {
    int code;
    std::any value;
    std::string text;
  };
  // any_cast on a pointer gives null unless the type is exactly T, so a value of another type
  // leaves the text alone. The result is also true if the text was set before, which ends the ||
  // chain in textOf early.
  template<class T> static bool number(const std::any& value, std::string& text) {
    if (const T* n = std::any_cast<T>(&value)) text = std::to_string(*n);
    return !text.empty();
  }
  static std::string textOf(int code, const std::any& value) {
    std::string text;
    if (const KvString* s = std::any_cast<KvString>(&value)) text = s->toUtf8();
    if (const KvDbObjectId* id = std::any_cast<KvDbObjectId>(&value)) text = id->getHandle().ascii().toUtf8();
    number<bool>(value, text) || number<KvInt16>(value, text) || number<KvInt32>(value, text) ||
        number<KvInt64>(value, text) || number<KvUInt8>(value, text) || number<KvInt8>(value, text) ||
        number<double>(value, text);
    // A KvInt16 of 5 gives "62:5" with code 62 and "5" with code -1. A type that is not handled
    // above, such as a point, leaves only the code, for example "10:".
    return code < 0 ? text : std::to_string(code) + ":" + text;
  }
  std::vector<Item> m_items;
  size_t m_next = 0;
};

// FilerType is looked up in the class that expands the macro. The pointer for the maintenance
// release is ignored, so nothing is stored through it.
#define FILER_OF_TAPE                                                                                                  \
  Tape tape;                                                                                                           \
  FilerType filerType() const override { return tape.type; }                                                           \
  KvDbFilerController* controller() const override { return tape.controller; }                                         \
  KvDbDatabase* database() const override { return tape.database; }                                                    \
  KvDb::DwgVersion dwgVersion(KvDb::MaintReleaseVer*) const override { return tape.version; }

class RecordingDwgFiler : public KvDbDwgFiler {
public:
  FILER_OF_TAPE
  void seek(KvInt64, KvDb::FilerSeekType) override {}
  // The position is an index in the tape, not a byte offset, so seek has no effect and differences
  // of tell() say nothing about lengths.
  KvUInt64 tell() const override { return 0; }
// T(value) fixes the stored type and the reader asks for exactly that type: after wrInt32(5),
// rdInt16 throws even though 5 would fit.
#define BINARY(Name, T, Parameter)                                                                                     \
  T rd##Name() override { return std::any_cast<T>(tape.take()); }                                                      \
  void wr##Name(Parameter value) override { tape.put(-1, T(value)); }
// Stores the id in the type that is named after the kind of reference, for example
// KvDbSoftPointerId, and the reader asks for the same one.
#define BINARY_ID(Name)                                                                                                \
  KvDbObjectId rd##Name() override { return std::any_cast<KvDb##Name>(tape.take()); }                                  \
  void wr##Name(const KvDbObjectId& id) override { tape.put(-1, KvDb##Name(id)); }
  BINARY(Bool, bool, bool)
  BINARY(String, KvString, const KvString&)
  BINARY(Int8, KvInt8, KvInt8)
  BINARY(UInt8, KvUInt8, KvUInt8)
  BINARY(Int16, KvInt16, KvInt16)
  BINARY(Int32, KvInt32, KvInt32)
  BINARY(Int64, KvInt64, KvInt64)
  BINARY(Double, double, double)
  BINARY(DbHandle, KvDbHandle, const KvDbHandle&)
  BINARY(Point2d, KvGePoint2d, const KvGePoint2d&)
  BINARY(Point3d, KvGePoint3d, const KvGePoint3d&)
  BINARY(Vector2d, KvGeVector2d, const KvGeVector2d&)
  BINARY(Vector3d, KvGeVector3d, const KvGeVector3d&)
  BINARY(Scale3d, KvGeScale3d, const KvGeScale3d&)
  BINARY_ID(SoftOwnershipId)
  BINARY_ID(HardOwnershipId)
  BINARY_ID(SoftPointerId)
  BINARY_ID(HardPointerId)
#undef BINARY
#undef BINARY_ID
  void rdBytes(void* buffer, KvUInt32 n) override { // must be read in the same pieces as they were written
    const auto bytes = std::any_cast<std::string>(tape.take());
    // The stored type is the same for every length, so the length needs its own check: 8 written
    // bytes cannot be read as 4 and 4. A mismatch throws the same exception as a wrong type.
    if (bytes.size() != n) throw std::bad_any_cast();
    bytes.copy(static_cast<char*>(buffer), n);
  }
  void wrBytes(const void* buffer, KvUInt32 n) override {
    const char* bytes = static_cast<const char*>(buffer);
    // Built from a range, so that zero bytes within the data do not end the string.
    tape.put(-1, std::string(bytes, bytes + n));
  }
};

class RecordingDxfFiler : public KvDbDxfFiler {
public:
  FILER_OF_TAPE
  bool atEOF() override { // also at the end of the subclass data
    // Groups 100 and 101 start the next subclass or an embedded object. A class that reads its
    // groups until atEOF() thus stops in front of the marker, which stays on the tape for the next
    // check.
    return atEndOfObject() || atExtendedData() || tape.nextCode() == 100 || tape.nextCode() == 101;
  }
  // Group 0 would begin the next object, so it ends this one without being consumed.
  bool atEndOfObject() override { return tape.isAtEnd() || tape.nextCode() == 0; }
  bool atExtendedData() override { return tape.nextCode() == 1001; }
  // Consumes the marker only if it is there; otherwise the tape does not move.
  bool atEmbeddedObjectStart() override {
    if (tape.nextCode() != 101) return false;
    tape.next();
    return true;
  }
  // The marker must become the current item before its name can be read. If the name differs, it
  // is put back, so the caller can ask for another class.
  bool atSubclassData(const KvString& name) override {
    if (tape.nextCode() != 100) return false;
    tape.next();
    if (rdString() == name) return true;
    tape.back();
    return false;
  }
  int nextItem() override { return tape.next(); }
  void pushBackItem() override { tape.back(); }
// The writer keeps the type T, but the reader converts through currentAs, so integers may be read
// with another width than they were written with.
#define GROUP(Name, T)                                                                                                 \
  T rd##Name() override { return currentAs<T>(); }                                                                     \
  void wr##Name(int code, T value) override { tape.put(code, value); }
// The last parameter of the writers is ignored; the coordinates are stored unrounded.
#define GROUP_REAL(Name, T)                                                                                            \
  void rd##Name(T& value) override { value = currentAs<T>(); }                                                         \
  void wr##Name(int code, const T& value, int) override { tape.put(code, value); }
  GROUP(Bool, bool)
  GROUP(Int8, KvInt8)
  GROUP(Int16, KvInt16)
  GROUP(Int32, KvInt32)
  GROUP(Int64, KvInt64)
  GROUP(UInt8, KvUInt8)
  GROUP(UInt16, KvUInt16)
  GROUP(UInt32, KvUInt32)
  GROUP(UInt64, KvUInt64)
  GROUP(Handle, KvDbHandle)
  GROUP(ObjectId, KvDbObjectId)
  GROUP_REAL(Point2d, KvGePoint2d)
  GROUP_REAL(Point3d, KvGePoint3d)
  GROUP_REAL(Vector2d, KvGeVector2d)
  GROUP_REAL(Vector3d, KvGeVector3d)
  GROUP_REAL(Scale3d, KvGeScale3d)
#undef GROUP
#undef GROUP_REAL
  using KvDbDxfFiler::rdString;
  using KvDbDxfFiler::wrBinaryChunk;
  void rdString(KvString& value) override { value = std::any_cast<KvString>(tape.current()); }
  void wrString(int code, const KvString& value) override { tape.put(code, value); }
  void wrName(int code, const KvString& value) override { tape.put(code, value); }
  // Angles are stored and returned as they are, without a conversion of units in either direction.
  double rdAngle() override { return rdDouble(); }
  double rdDouble() override { return std::any_cast<double>(tape.current()); }
  void wrAngle(int code, double value, int) override { tape.put(code, value); }
  void wrDouble(int code, double value, int) override { tape.put(code, value); }
  void rdBinaryChunk(KvBinaryData& value) override { value = std::any_cast<KvBinaryData>(tape.current()); }
  // Each call makes one item, so a reader gets the chunks with the same lengths as they were
  // written.
  void wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) override {
    KvBinaryData chunk;
    for (KvUInt32 i = 0; i < length; ++i) chunk.append(data[i]);
    tape.put(code, chunk);
  }

private:
  // Files do not store the width of an integer, or whether coordinates are a point or a vector.
  template<class T> T currentAs() const {
    const std::any& item = tape.current();
    if constexpr (std::is_integral_v<T>) {
      return wholeAs<T, bool, KvInt8, KvUInt8, KvInt16, KvUInt16, KvInt32, KvUInt32, KvInt64, KvUInt64>(item);
    } else if constexpr (requires(T value) { value.x; }) {
      // A 2D point (1, 2) that is read as 3D becomes (1, 2, 0), and a 3D point that is read as 2D
      // loses its z.
      const KvGePoint3d point = coordinatesOf(item);
      if constexpr (requires(T value) { value.z; })
        return T(point.x, point.y, point.z);
      else
        return T(point.x, point.y);
    } else {
      return std::any_cast<T>(item);
    }
  }
  // Tries the integer types one after the other until one is the stored type, then converts. The
  // conversion does not check the range: a KvInt32 of 70000 read as KvInt16 gives 4464.
  template<class T, class Written, class... Others> static T wholeAs(const std::any& item) {
    // Without this condition the last step would instantiate wholeAs with no type left for
    // Written, which does not compile.
    if constexpr (sizeof...(Others) > 0)
      if (item.type() != typeid(Written)) return wholeAs<T, Others...>(item);
    // If the last type does not match either, the item is no integer and any_cast throws.
    return static_cast<T>(std::any_cast<Written>(item));
  }
  static KvGePoint3d coordinatesOf(const std::any& item) {
    if (const auto* p = std::any_cast<KvGePoint2d>(&item)) return {p->x, p->y, 0};
    if (const auto* v = std::any_cast<KvGeVector2d>(&item)) return {v->x, v->y, 0};
    if (const auto* v = std::any_cast<KvGeVector3d>(&item)) return {v->x, v->y, v->z};
    // Throws for everything that is not one of the four coordinate types.
    return std::any_cast<KvGePoint3d>(item);
  }
};
#undef FILER_OF_TAPE
