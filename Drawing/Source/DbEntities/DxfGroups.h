// Common functions of entities in DXF files. Their implementation objects read groups in dxfReadData, so they accept
// groups after any subclass marker, or without markers.
#pragma once

#include "DbDxfFiler.h"
#include "Entities/DbEntityImpl.h"

inline void wrSubclass(KvDbDxfFiler* filer, const KvString& name) {
  if (filer->dwgVersion() > KvDb::vAC12) filer->wrSubclassMarker(name);
}

inline void rdSubclass(KvDbDxfFiler* filer, const KvString& name, KvDbEntityImpl* impl) {
  if (!filer->atSubclassData(name)) return;
  while (!filer->atEOF()) (void)impl->dxfReadData(filer, filer->nextItem(), nullptr);
}

// Reads all groups of an entity in a file up to AC1009. Returns the elevation, which the oldest files contain instead
// of the z coordinates of points; 0 if there is none.
inline double rdGroupsOfR12(KvDbDxfFiler* filer, KvDbEntityImpl* impl) {
  double elevation = 0;
  while (!filer->atEndOfObject() && !filer->atExtendedData()) {
    const int code = filer->nextItem();
    if (code == 38)
      elevation = filer->rdDouble();
    else
      (void)impl->dxfReadData(filer, code, nullptr);
  }
  return elevation;
}

inline void wrNormal(KvDbDxfFiler* filer, const KvGeVector3d& normal) {
  filer->wrVector3dOpt(210, normal, KvGeVector3d::kZAxis);
}
