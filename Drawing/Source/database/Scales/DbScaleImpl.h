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
