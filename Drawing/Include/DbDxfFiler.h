// KvDbDxfFiler: reads and writes objects as pairs of group code and value, as in DXF files. To read, call nextItem(),
// which returns the group code, then the rd function for its type; pushBackItem() makes the next nextItem() return the
// same item again. Each wr function writes one item. X11 defines the macro Bool, so include its headers after this one.
#pragma once

#include "DbFiler.h"
#include "DbObjectId.h"
#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"
#include "Ge/KvGeScale3d.h"
#include "Ge/KvGeVector2d.h"
#include "Ge/KvGeVector3d.h"
#include "KvBinaryData.h"
#include "KvDbHandle.h"

class KvResBuf;

// The type of value that belongs to a group code.
struct KvDxfCode {
  enum Type : int {
    Unknown = 0,
    Name,
    String,
    Bool,
    Integer8,
    Integer16,
    Integer32,
    Double,
    Angle,
    Point,
    BinaryChunk,
    LayerName,
    Handle,
    ObjectId,
    SoftPointerId,
    HardPointerId,
    SoftOwnershipId,
    HardOwnershipId,
    Integer64
  };
  static Type _getType(int groupCode);
};

class KvDbDxfFiler : public KvDbFiler {
public:
  KV_DECLARE_MEMBERS(KvDbDxfFiler);

  virtual void seek(KvInt64 offset, KvDb::FilerSeekType type);
  virtual KvUInt64 tell() const;
  virtual int precision() const;
  virtual void setPrecision(int precision);
  virtual void writeXDataStart() {}
  virtual bool includesDefaultValues() const { return false; }

  // --- position in the input. atEOF returns true at the end of a class: before a marker, extended data, or the end.
  virtual bool atEOF();
  virtual bool atEndOfObject();
  virtual bool atExtendedData();
  virtual bool atSubclassData(const KvString& subclassName);
  virtual bool atEmbeddedObjectStart();
  virtual int nextItem();
  virtual KvSmartPtr<KvResBuf> nextRb();
  virtual void writeRb(const KvResBuf* item);
  virtual void pushBackItem();
  bool nextIs(int code); // reads the next item if it has this code; otherwise leaves it for the next call of nextItem()

  // --- for dxfInFields:
  //
  //   if (!filer->enterSubclass(desc()->name())) return eOk;
  //   while (!filer->atEOF()) {
  //     switch (filer->nextItem()) {
  //     case 1: text = filer->rdString(); break;
  //     default: filer->reportUnknownGroup();
  //
  // enterSubclass returns false if the subclass marker is missing. That and an unknown group are not errors, because
  // older files may have them; in versions after AC1021 they are reported as a failed assertion, once for each place in
  // the code.
  bool enterSubclass(const KvString& name, const char* file = __builtin_FILE(), int line = __builtin_LINE());
  void reportUnknownGroup(const char* file = __builtin_FILE(), int line = __builtin_LINE()) const;

  // --- value of the current item
  KvString rdString() {
    KvString value;
    rdString(value);
    return value;
  }
  virtual void rdString(KvString& value) = 0;
  KvString rdName() { return rdString().trimLeft(L' ').trimRight(L' '); } // some programs write blanks beside names
  virtual bool rdBool() = 0;
  virtual KvInt8 rdInt8() = 0;
  virtual KvInt16 rdInt16() = 0;
  virtual KvInt32 rdInt32() = 0;
  virtual KvInt64 rdInt64() = 0;
  virtual KvUInt8 rdUInt8() = 0;
  virtual KvUInt16 rdUInt16() = 0;
  virtual KvUInt32 rdUInt32() = 0;
  virtual KvUInt64 rdUInt64() = 0;
  virtual KvDbHandle rdHandle() = 0;
  virtual KvDbObjectId rdObjectId() = 0;
  // Returns the table record whose name is the value; null if there is none.
  virtual KvDbObjectId rdRecordOf(const KvDbObjectId& table);
  virtual double rdAngle() = 0;
  virtual double rdDouble() = 0;
  virtual void rdPoint2d(KvGePoint2d& value) = 0;
  virtual void rdPoint3d(KvGePoint3d& value) = 0;
  virtual void rdVector2d(KvGeVector2d& value) = 0;
  virtual void rdVector3d(KvGeVector3d& value) = 0;
  virtual void rdScale3d(KvGeScale3d& value) = 0;
  virtual void rdBinaryChunk(KvBinaryData& value) = 0;

  virtual void copyItem(KvDbDxfFiler* source); // reads the next item of `source` and writes it here

  // --- writing one item. Precision is the number of decimals; -1 stands for the filer's own precision. 3D vectors and
  // scales have all digits, since points far from the origin would otherwise move, but wrVector2d rounds. Pass
  // kAllDigits for whatever is no length, coordinate or angle in degrees: a rounded factor changes the size of what it
  // scales.
  static constexpr int kAllDigits = 16;
  virtual void wrName(int code, const KvString& value) = 0;
  virtual void wrString(int code, const KvString& value) = 0;
  virtual void wrBool(int code, bool value) = 0;
  virtual void wrInt8(int code, KvInt8 value) = 0;
  virtual void wrUInt8(int code, KvUInt8 value) = 0;
  virtual void wrInt16(int code, KvInt16 value) = 0;
  virtual void wrUInt16(int code, KvUInt16 value) = 0;
  virtual void wrInt32(int code, KvInt32 value) = 0;
  virtual void wrUInt32(int code, KvUInt32 value) = 0;
  virtual void wrInt64(int code, KvInt64 value) = 0;
  virtual void wrUInt64(int code, KvUInt64 value) = 0;
  virtual void wrHandle(int code, KvDbHandle value) = 0;
  virtual void wrObjectId(int code, KvDbObjectId value) = 0;
  virtual void wrAngle(int code, double value, int precision = -1) = 0;
  virtual void wrDouble(int code, double value, int precision = -1) = 0;
  virtual void wrPoint2d(int code, const KvGePoint2d& value, int precision = -1) = 0;
  virtual void wrPoint3d(int code, const KvGePoint3d& value, int precision = -1) = 0;
  virtual void wrVector2d(int code, const KvGeVector2d& value, int precision = -1) = 0;
  virtual void wrVector3d(int code, const KvGeVector3d& value, int precision = -1) = 0;
  virtual void wrScale3d(int code, const KvGeScale3d& value, int precision = -1) = 0;
  virtual void wrBinaryChunk(int code, const KvUInt8* data, KvUInt32 length) = 0;

  void wrBinaryChunk(int code, const KvBinaryData& data) { wrBinaryChunk(code, data.getPtr(), data.size()); }
  void wrSubclassMarker(const KvString& name) { wrString(100, name); }
  void wrEmbeddedObjectStart() { wrString(101, L"Embedded Object"); }

  // --- writing optional items: left out if the value is the default, unless includesDefaultValues()
  void wrStringOpt(int code, const KvString& value) {
    if (writes(value.isEmpty())) wrString(code, value);
  }
  void wrObjectIdOpt(int code, KvDbObjectId value) {
    if (writes(value.isNull())) wrObjectId(code, value);
  }
#define KV_OPTIONAL_WRITER(Name, T)                                                                                    \
  void Name##Opt(int code, T value, T defaultValue) {                                                                  \
    if (writes(value == defaultValue)) Name(code, value);                                                              \
  }
  KV_OPTIONAL_WRITER(wrBool, bool)
  KV_OPTIONAL_WRITER(wrInt8, KvInt8)
  KV_OPTIONAL_WRITER(wrUInt8, KvUInt8)
  KV_OPTIONAL_WRITER(wrInt16, KvInt16)
  KV_OPTIONAL_WRITER(wrUInt16, KvUInt16)
  KV_OPTIONAL_WRITER(wrInt32, KvInt32)
  KV_OPTIONAL_WRITER(wrUInt32, KvUInt32)
  KV_OPTIONAL_WRITER(wrInt64, KvInt64)
  KV_OPTIONAL_WRITER(wrUInt64, KvUInt64)
#undef KV_OPTIONAL_WRITER
#define KV_OPTIONAL_WRITER(Name, T)                                                                                    \
  void Name##Opt(int code, T value, T defaultValue, int precision = -1) {                                              \
    if (writes(value == defaultValue)) Name(code, value, precision);                                                   \
  }
  KV_OPTIONAL_WRITER(wrAngle, double)
  KV_OPTIONAL_WRITER(wrDouble, double)
  KV_OPTIONAL_WRITER(wrPoint2d, const KvGePoint2d&)
  KV_OPTIONAL_WRITER(wrPoint3d, const KvGePoint3d&)
  KV_OPTIONAL_WRITER(wrVector2d, const KvGeVector2d&)
  KV_OPTIONAL_WRITER(wrVector3d, const KvGeVector3d&)
#undef KV_OPTIONAL_WRITER

private:
  bool writes(bool isDefault) const { return !isDefault || includesDefaultValues(); }
};

// Reads the rest of a group "{...}" whose opening brace has just been read. Returns the ids of all items with
// `wantedCode`.
KvDbObjectIdArray kvdbDxfInBracedIds(KvDbDxfFiler* filer, int wantedCode);
