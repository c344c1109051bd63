// KvDbDwgFiler: binary filing, one operation for each kind of value. Files, copies, undo, pages and clones all
// implement it; an object's dwgOutFields and dwgInFields use nothing else.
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
  virtual unsigned rdBools(unsigned n); // up to 8 in a row, as a number: the first is its highest bit
  virtual KvString rdString() = 0;
  virtual void rdBytes(void* buffer, KvUInt32 n) = 0;
  virtual KvInt8 rdInt8() = 0;
  virtual KvUInt8 rdUInt8() = 0;
  virtual KvInt16 rdInt16() = 0;
  virtual KvInt32 rdInt32() = 0;
  virtual KvInt64 rdInt64() = 0;
  virtual void* rdAddress(); // a pointer of this process; eNotImplemented in a file, as wrAddress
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
  virtual void wrBools(unsigned values, unsigned n); // values < 2^n
  virtual void wrString(const KvString& value) = 0;
  virtual void wrBytes(const void* buffer, KvUInt32 n) = 0;
  virtual void wrInt8(KvInt8 value) = 0;
  virtual void wrUInt8(KvUInt8 value) = 0;
  virtual void wrInt16(KvInt16 value) = 0;
  virtual void wrInt32(KvInt32 value) = 0;
  virtual void wrInt64(KvInt64 value) = 0;
  virtual void wrAddress(const void* value);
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

  // --- references outside the object's fields
  virtual bool usesReferences() const { return true; }
  virtual void addReference(KvDbObjectId id, KvDb::ReferenceType type); // goes to the controller, if any
  virtual bool isPersistentMode() const { return false; }

  // False: a file filer that takes only the fields of derived classes, as a proxy keeps them.
  virtual bool filesCommonData() const { return true; }
};

// For filers to which the kind of a reference is a value: they file all ids in two operations.
template<class TFiler> class KvIdsByKind : public TFiler {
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

// An object id with the kind of reference it is.
struct KvDbTypedId {
  KvDbTypedId(const KvDbObjectId& i = KvDbObjectId(), KvDb::ReferenceType k = KvDb::kSoftPointerRef) : id(i), kind(k) {}
  KvDbObjectId id;
  KvDb::ReferenceType kind;
};

// Lists of soft pointers, as reactors are filed. A file keeps neither erased nor null ids.
void kvdbDwgOutSoftPointerIds(KvDbDwgFiler* filer, const KvDbObjectIdArray& ids);
// unique: from a file each id once
void kvdbDwgInSoftPointerIds(KvDbDwgFiler* filer, KvDbObjectIdArray& ids, bool unique);
void kvdbWriteSoftPointerId(KvDbDwgFiler* filer, const KvDbObjectId& id);
KvDbObjectId kvdbReadSoftPointerId(KvDbDwgFiler* filer);

// Bytes after their number.
void kvdbDwgOutBytes(KvDbDwgFiler* filer, const KvBinaryData& bytes);
KvBinaryData kvdbDwgInBytes(KvDbDwgFiler* filer);

// Normals. One along the Z axis is filed with length 1.
KvGeVector3d kvdbReadNormalVector(KvDbDwgFiler* filer, KvGeVector3d& normal);
void kvdbWriteNormalVector(KvDbDwgFiler* filer, const KvGeVector3d& normal);

// False for zero, denormal and infinite numbers and for no number at all; 8 bytes, lowest first.
inline bool kvIsNormalDoubleBits(const KvUInt8* bytes) {
  KvUInt64 bits;
  std::memcpy(&bits, bytes, sizeof bits);
  return (((bits >> 52) + 1) & 0x7FE) != 0; // the exponents 0 and 2047 become 1 and 0
}

// A filer in memory that takes an object's fields and gives them back to the same or another object of the process. The
// flags mean nothing yet.
KvSmartPtr<KvDbDwgFiler> kvdbCreateCopyFiler(KvDbDatabase* database, KvUInt32 flags);
