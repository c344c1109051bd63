// The implementation objects of context data. A derived class adds its own fields to the DWG form by overriding
// dwgInContextData and dwgOutContextData, and calls those of its parent first.
#pragma once

#include "DbObjectContextData.h"
#include "Objects/DbObjectImpl.h"

class KvDbObjectContextDataImpl : public KvDbObjectImpl {
public:
  virtual KvResult dwgInContextData(KvDbDwgFiler* filer);
  virtual void dwgOutContextData(KvDbDwgFiler* filer) const;
  KvInt16 versionFor(const KvDbFiler* filer) const; // the version of this format that a DXF file contains
  virtual bool isEqualTo(const KvDbObjectContextDataImpl* other) const; // both are of the same class
  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;

  KvInt16 m_version = 3;
  bool m_belongsToExtensionDictionary = true, m_isUserModified = false, m_isDefault = false;
  KvSmartPtr<KvDbObjectContext> m_pContext;
};

class KvDbAnnotScaleObjectContextDataImpl : public KvDbObjectContextDataImpl {
public:
  KvResult dwgInContextData(KvDbDwgFiler* filer) override;
  void dwgOutContextData(KvDbDwgFiler* filer) const override;
  bool isEqualTo(const KvDbObjectContextDataImpl* other) const override;

  KvDbObjectId m_scaleId;
};

class KvDbBlkRefObjectContextDataImpl : public KvDbAnnotScaleObjectContextDataImpl {
public:
  KvResult dwgInContextData(KvDbDwgFiler* filer) override;
  void dwgOutContextData(KvDbDwgFiler* filer) const override;
  bool isEqualTo(const KvDbObjectContextDataImpl* other) const override;

  KvGePoint3d m_position; // in the coordinate system of the reference's plane
  double m_rotation = 0;
  KvGeScale3d m_scale;
};
