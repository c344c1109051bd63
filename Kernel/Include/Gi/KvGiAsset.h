// KvGiAsset: an optional service that completes the traits of a material with the FBX asset data stored in the
// material. The module that implements it puts it into the service dictionary under the name m_serviceDictionary.
#pragma once

#include "KvMemoryStream.h"
#include "KvRxDefs.h"
#include "KvString.h"

class KvDbBaseHostAppServices;
class KvGiMaterialTraits;

class KvMaterialFBXAssetXData {
public:
  virtual ~KvMaterialFBXAssetXData() = default;
};

// The values of the asset data, named after their group codes: only the service can interpret them.
class KvMaterialFBXAssetXDataImpl : public KvMaterialFBXAssetXData {
public:
  KvInt16 m_value70 = -1;
  KvInt16 m_value71 = -1;
  KvInt32 m_value90 = -1;
  KvString m_text;
  KvSmartPtr<KvMemoryStream> m_stream310, m_stream311; // null if there are no bytes
};

class KvGiAsset : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiAsset);
  static constexpr const KvChar* m_serviceDictionary = L"KvGiAsset";

  virtual void apply(KvDbBaseHostAppServices* host, KvRxObject* database, KvMaterialFBXAssetXData* data,
                     const KvSmartPtr<KvGiMaterialTraits>& traits, KvRxObjectPtr& result) = 0;
};
