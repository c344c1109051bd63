// KvDbDwgFiler: reads and writes an object's fields in binary form, with one operation for each type of value. There
// are filers for DWG files, copying, undo, paging and cloning; dwgOutFields and dwgInFields work with all of them.
#pragma once

#include "DbFiler.h"
#include "DbObjectId.h"
#include "Ge/KvGePoint2d.h"
#include "Ge/KvGePoint3d.h"
#include "Ge/KvGeScale3d.h"
#include "Ge/KvGeVector2d.h"
#include "Ge/KvGeVector3d.h"
#include "KvArray.h"
#include "KvBinaryData.h"
#include "KvDbHandle.h"
#include <cstring>

class KvDbDwgFiler : public KvDbFiler {
public:
  KV_DECLARE_MEMBERS(KvDbDwgFiler);

  virtual void seek(KvInt64 offset, KvDb::FilerSeekType type) = 0;
  virtual KvUInt64 tell() const = 0;

  // --- reading
  virtual bool rdBool() = 0;
  virtual unsigned rdBools(unsigned n); // reads up to 8 bools as one number, the first as its highest bit
  virtual KvString rdString() = 0;
  virtual void rdBytes(void* buffer, KvUInt32 n) = 0;
  virtual KvInt8 rdInt8() = 0;
  virtual KvUInt8 rdUInt8() = 0;
  virtual KvInt16 rdInt16() = 0;
  virtual KvInt32 rdInt32() = 0;
  virtual KvInt64 rdInt64() = 0;
  virtual void* rdAddress(); // a pointer of this process; throws eNotImplemented if isFile()
  virtual double rdDouble() = 0;
  virtual double rdDoubleNoCheck() { return rdDouble(); }
  virtual KvDbHandle rdDbHandle() = 0;
  virtual KvDbObjectId rdSoftOwnershipId() = 0;
  virtual KvDbObjectId rdHardOwnershipId() = 0;
  virtual KvDbObjectId rdHardPointerId() = 0;
  virtual KvDbObjectId rdSoftPointerId() = 0;
  virtual KvGePoint2d rdPoint2d() = 0;
  virtual KvGePoint3d rdPoint3d() = 0;
  virtual KvGeVector2d rdVector2d() = 0;
  virtual KvGeVector3d rdVector3d() = 0;
  virtual KvGeScale3d rdScale3d() = 0;
  virtual double rdThickness() { return rdDouble(); }
  virtual KvGeVector3d rdExtrusion() { return rdVector3d(); }

  // --- writing
  virtual void wrBool(bool value) = 0;
  virtual void wrBools(unsigned values, unsigned n); // writes the lowest n bits, highest first; values < 2^n
  virtual void wrString(const KvString& value) = 0;
  virtual void wrBytes(const void* buffer, KvUInt32 n) = 0;
  virtual void wrInt8(KvInt8 value) = 0;
  virtual void wrUInt8(KvUInt8 value) = 0;
  virtual void wrInt16(KvInt16 value) = 0;
  virtual void wrInt32(KvInt32 value) = 0;
  virtual void wrInt64(KvInt64 value) = 0;
  virtual void wrAddress(const void* value); // throws eNotImplemented if isFile()
  virtual void wrDouble(double value) = 0;
  virtual void wrDbHandle(const KvDbHandle& value) = 0;
  virtual void wrSoftOwnershipId(const KvDbObjectId& id) = 0;
  virtual void wrHardOwnershipId(const KvDbObjectId& id) = 0;
  virtual void wrSoftPointerId(const KvDbObjectId& id) = 0;
  virtual void wrHardPointerId(const KvDbObjectId& id) = 0;
  virtual void wrPoint2d(const KvGePoint2d& value) = 0;
  virtual void wrPoint3d(const KvGePoint3d& value) = 0;
  virtual void wrVector2d(const KvGeVector2d& value) = 0;
  virtual void wrVector3d(const KvGeVector3d& value) = 0;
  virtual void wrScale3d(const KvGeScale3d& value) = 0;
  virtual void wrThickness(double value) { wrDouble(value); }
  virtual void wrExtrusion(const KvGeVector3d& value) { wrVector3d(value); }

  // --- references outside the fields, such as the handles in extended data
  virtual bool usesReferences() const { return true; }
  virtual void addReference(KvDbObjectId id, KvDb::ReferenceType type); // forwards to the controller, if any
  virtual bool isPersistentMode() const { return false; }

  // Returns false if only the fields of derived classes are filed, without the data that all objects or entities share.
  // Proxies store their data that way.
  virtual bool filesCommonData() const { return true; }
};

// Base for filers that handle all four kinds of id alike: derived classes implement rdId and wrId, which get the kind
// as an argument.
template<class TFiler> class KvFilerWithTypedIds : public TFiler {
public:
  KvDbObjectId rdSoftPointerId() override { return rdId(KvDb::kSoftPointerRef); }
  KvDbObjectId rdHardPointerId() override { return rdId(KvDb::kHardPointerRef); }
  KvDbObjectId rdSoftOwnershipId() override { return rdId(KvDb::kSoftOwnershipRef); }
  KvDbObjectId rdHardOwnershipId() override { return rdId(KvDb::kHardOwnershipRef); }
  void wrSoftPointerId(const KvDbObjectId& id) override { wrId(KvDb::kSoftPointerRef, id); }
  void wrHardPointerId(const KvDbObjectId& id) override { wrId(KvDb::kHardPointerRef, id); }
  void wrSoftOwnershipId(const KvDbObjectId& id) override { wrId(KvDb::kSoftOwnershipRef, id); }
  void wrHardOwnershipId(const KvDbObjectId& id) override { wrId(KvDb::kHardOwnershipRef, id); }

protected:
  virtual KvDbObjectId rdId(KvDb::ReferenceType kind) = 0;
  virtual void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) = 0;
};

// An object id and the kind of reference that it is.
struct KvDbTypedId {
  KvDbTypedId(const KvDbObjectId& i = KvDbObjectId(), KvDb::ReferenceType k = KvDb::kSoftPointerRef) : id(i), kind(k) {}
  KvDbObjectId id;
  KvDb::ReferenceType kind;
};

// Lists of soft pointers, such as an object's reactors. Erased ids are not written to a file, and null ids in a file
// are skipped.
void kvdbDwgOutSoftPointerIds(KvDbDwgFiler* filer, const KvDbObjectIdArray& ids);
// `unique`: duplicate ids from a file are dropped.
void kvdbDwgInSoftPointerIds(KvDbDwgFiler* filer, KvDbObjectIdArray& ids, bool unique);
void kvdbWriteSoftPointerId(KvDbDwgFiler* filer, const KvDbObjectId& id);
KvDbObjectId kvdbReadSoftPointerId(KvDbDwgFiler* filer);

// A byte count (32 bits) followed by the bytes.
void kvdbDwgOutBytes(KvDbDwgFiler* filer, const KvBinaryData& bytes);
KvBinaryData kvdbDwgInBytes(KvDbDwgFiler* filer);

// Normals. A normal along the Z axis is written and read with length 1.
KvGeVector3d kvdbReadNormalVector(KvDbDwgFiler* filer, KvGeVector3d& normal);
void kvdbWriteNormalVector(KvDbDwgFiler* filer, const KvGeVector3d& normal);

// Returns false for zero, denormals, infinities and NaN. `bytes` holds a little-endian double.
inline bool kvIsNormalDoubleBits(const KvUInt8* bytes) {
  KvUInt64 bits;
  std::memcpy(&bits, bytes, sizeof bits);
  return (((bits >> 52) + 1) & 0x7FE) != 0; // the exponents 0 and 2047 become 1 and 0
}

// Creates a filer in memory: write an object's fields to it, seek to the start and read them into the same or another
// object. `flags` is not used.
KvSmartPtr<KvDbDwgFiler> kvdbCreateCopyFiler(KvDbDatabase* database, KvUInt32 flags);
