// What the entities of this module have in common in DXF files. Their records take their groups in dxfReadData, so it
// does not matter behind which marker a file has them, or whether it has markers.
#pragma once

#include "DbDxfFiler.h"
#include "Entities/DbEntityImpl.h"

inline void wrSubclass(KvDbDxfFiler* filer, const KvString& name) {
  if (filer->dwgVersion() > KvDb::vAC12) filer->wrSubclassMarker(name);
}

inline void rdSubclass(KvDbDxfFiler* filer, const KvString& name, KvDbEntityImpl* impl) {
  if (!filer->atSubclassData(name)) return;
  while (!filer->atEOF()) impl->dxfReadData(filer, filer->nextItem(), nullptr);
}

// All groups of an entity in a file up to AC1009. Answers the elevation, which the oldest files have in place of the z
// of points; 0 when there is none.
inline double rdGroupsOfR12(KvDbDxfFiler* filer, KvDbEntityImpl* impl) {
  double elevation = 0;
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    if (code == 38)
      elevation = filer->rdDouble();
    else
      impl->dxfReadData(filer, code, nullptr);
  }
  return elevation;
}

inline void wrNormal(KvDbDxfFiler* filer, const KvGeVector3d& normal) {
  constexpr int kAllDigits = 16; // fewer would turn the plane, and move all that lies far out on it
  filer->wrVector3dOpt(210, normal, KvGeVector3d::kZAxis, kAllDigits);
}
