#include "DbDwgFiler.h"

#include "Module/ClassTable.h"
#include "DbFilerController.h"
#include "UniqueIds.h"

KV_DEFINE_ABSTRACT_CLASS(KvDbDwgFiler, KvDbFiler);

unsigned KvDbDwgFiler::rdBools(unsigned n) {
  unsigned values = 0;
  while (n--) values = 2 * values + rdBool();
  return values;
}
void KvDbDwgFiler::wrBools(unsigned values, unsigned n) {
  while (n--) wrBool(values >> n & 1);
}

void* KvDbDwgFiler::rdAddress() {
  if (isFile()) throw KvError(eNotImplemented);
  void* value = nullptr;
  rdBytes(&value, sizeof value);
  return value;
}
void KvDbDwgFiler::wrAddress(const void* value) {
  if (isFile()) throw KvError(eNotImplemented);
  wrBytes(&value, sizeof value);
}

void KvDbDwgFiler::addReference(KvDbObjectId id, KvDb::ReferenceType type) {
  if (KvDbFilerController* own = controller()) own->addReference(id, type);
}

void kvdbWriteSoftPointerId(KvDbDwgFiler* filer, const KvDbObjectId& id) { filer->wrSoftPointerId(id); }
KvDbObjectId kvdbReadSoftPointerId(KvDbDwgFiler* filer) { return filer->rdSoftPointerId(); }

void kvdbDwgOutSoftPointerIds(KvDbDwgFiler* filer, const KvDbObjectIdArray& ids) {
  if (!filer->isFile()) {
    filer->wrInt32(static_cast<KvInt32>(ids.length()));
    for (const KvDbObjectId& id : ids) filer->wrSoftPointerId(id);
    return;
  }
  // Files store ids apart from other values, so the count is still read first.
  KvInt32 count = 0;
  for (const KvDbObjectId& id : ids) {
    if (!id.isNull() && id.isErased()) continue;
    filer->wrSoftPointerId(id);
    ++count;
  }
  filer->wrInt32(count);
}

void kvdbDwgInSoftPointerIds(KvDbDwgFiler* filer, KvDbObjectIdArray& ids, bool unique) {
  const bool fromFile = filer->isFile();
  const KvUInt32 count = static_cast<KvUInt32>(filer->rdInt32());
  if (!ids.isEmpty()) ids.clear();
  if (count == 0) return;
  KvUniqueIds once(ids);
  for (KvUInt32 i = 0; i < count; ++i) {
    // limits the memory for a damaged count
    if (i % 0xFFFF == 0) ids.reserve(ids.length() + std::min(count - i, KvUInt32(0xFFFF)));
    const KvDbObjectId id = filer->rdSoftPointerId();
    if (fromFile && id.isNull()) continue;
    if (fromFile && unique)
      once.add(id);
    else
      ids.push_back(id);
  }
}

void kvdbDwgOutBytes(KvDbDwgFiler* filer, const KvBinaryData& bytes) {
  filer->wrInt32(static_cast<KvInt32>(bytes.size()));
  filer->wrBytes(bytes.getPtr(), bytes.size());
}

// Reads in pieces, so that a damaged length does not allocate more memory than there is data.
KvBinaryData kvdbDwgInBytes(KvDbDwgFiler* filer) {
  constexpr KvUInt32 kPiece = 0x10000;
  const KvUInt32 length = static_cast<KvUInt32>(filer->rdInt32());
  KvBinaryData bytes;
  while (bytes.size() < length) {
    const KvUInt32 have = bytes.size(), n = std::min(length - have, kPiece);
    bytes.resize(have + n);
    filer->rdBytes(bytes.asArrayPtr() + have, n);
  }
  return bytes;
}

KvGeVector3d kvdbReadNormalVector(KvDbDwgFiler* filer, KvGeVector3d& normal) {
  normal = filer->rdVector3d();
  if (normal.x == 0 && normal.y == 0) normal.z = normal.z > 0 ? 1 : -1;
  return normal;
}

void kvdbWriteNormalVector(KvDbDwgFiler* filer, const KvGeVector3d& normal) {
  const bool isAlongZ = normal.x == 0 && normal.y == 0;
  filer->wrVector3d(isAlongZ ? KvGeVector3d(normal.x, normal.y, normal.z > 0 ? 1 : -1) : normal);
}
