#pragma once

#include "DbScale.h"
#include "DbAnnotationScaleImpl.h"
#include "Objects/DbObjectImpl.h"

class KvDbScaleImpl : public KvDbObjectImpl {
public:
  void updateCollections(); // call this after every change of m_values
  void setErased(bool erased) override;
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;

  KvScaleValues m_values;
};

// For scales and what refers to them. Files up to AC1014 cannot contain these: a DXF file gets proxies, and if the
// application does not want those, and in AC1009, they are left out.
void kvdbDecomposeScaleObject(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version);
