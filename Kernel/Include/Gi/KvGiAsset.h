// KvGiAsset: an optional service that completes a material's traits from the FBX asset data that the material carries.
// Whoever offers it puts it into the service dictionary under m_serviceDictionary.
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

// The items of the data, named by their group codes: only the service knows what they mean.
class KvMaterialFBXAssetXDataImpl : public KvMaterialFBXAssetXData {
public:
  KvInt16 m_value70 = -1;
  KvInt16 m_value71 = -1;
  KvInt32 m_value90 = -1;
  KvString m_text;
  KvSmartPtr<KvMemoryStream> m_stream310, m_stream311; // null without bytes
};

class KvGiAsset : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvGiAsset);
  static constexpr const KvChar* m_serviceDictionary = L"KvGiAsset";

  virtual void apply(KvDbBaseHostAppServices* host, KvRxObject* database, KvMaterialFBXAssetXData* data,
                     const KvSmartPtr<KvGiMaterialTraits>& traits, KvRxObjectPtr& result) = 0;
};
