// KvDbDxfFiler: filing by group codes, as in DXF files. Reading: nextItem() fetches an item and answers its code, then
// one typed reader takes its value; pushBackItem() hands the item out again. Writing: each writer emits one item.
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

// Which kind of value a group code carries.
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

  // --- where the reader stands
  virtual bool atEOF();
  virtual bool atEndOfObject();
  virtual bool atExtendedData();
  virtual bool atSubclassData(const KvString& subclassName);
  virtual bool atEmbeddedObjectStart();
  virtual int nextItem();
  virtual KvSmartPtr<KvResBuf> nextRb();
  virtual void writeRb(const KvResBuf* item);
  virtual void pushBackItem();
  bool nextIs(int code); // fetches the next item if it has this code; another one stays for the next reader

  // --- for dxfInFields:
  //
  //   if (!filer->enterSubclass(desc()->name())) return eOk;
  //   while (!filer->atEOF()) {
  //     switch (filer->nextItem()) {
  //     case 1: text = filer->rdString(); break;
  //     default: filer->reportUnknownGroup();
  //
  // A missing marker and an unknown group are passed over. In a version after AC1021, whose writers are known, they are
  // asserted, once for each place in the source.
  bool enterSubclass(const KvString& name, const char* file = __builtin_FILE(), int line = __builtin_LINE());
  void reportUnknownGroup(const char* file = __builtin_FILE(), int line = __builtin_LINE()) const;

  // --- the current item's value
  KvString rdString() {
    KvString value;
    rdString(value);
    return value;
  }
  virtual void rdString(KvString& value) = 0;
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
  virtual KvDbObjectId rdRecordOf(const KvDbObjectId& table); // the item is its name; null when the table has none
  virtual double rdAngle() = 0;
  virtual double rdDouble() = 0;
  virtual void rdPoint2d(KvGePoint2d& value) = 0;
  virtual void rdPoint3d(KvGePoint3d& value) = 0;
  virtual void rdVector2d(KvGeVector2d& value) = 0;
  virtual void rdVector3d(KvGeVector3d& value) = 0;
  virtual void rdScale3d(KvGeScale3d& value) = 0;
  virtual void rdBinaryChunk(KvBinaryData& value) = 0;

  virtual void copyItem(KvDbDxfFiler* source); // takes the source's next item over

  // --- one item each; precision -1 leaves the decimals to the filer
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

  // --- items that are left out when the value is the default, unless the filer includes defaults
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

// Reads a group "{...}" that has just begun to its end, and answers the ids of one code in it.
KvDbObjectIdArray kvdbDxfInBracedIds(KvDbDxfFiler* filer, int wantedCode);
