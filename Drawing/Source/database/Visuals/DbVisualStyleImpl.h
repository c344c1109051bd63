// KvDbVisualStyleImpl: the data of a visual style.
#pragma once

#include "DbVisualStyle.h"
#include "DbVisualStyleMorpher.h"
#include "GiVisualStyleImpl.h"
#include "Objects/DbObjectImpl.h"

class KvDbVisualStyleImpl : public KvDbObjectImpl {
public:
  // Files up to AC1024 only contain the traits below this one, and files up to AC1021 no operations.
  static constexpr KvGiVisualStyle::Property kFirstLaterTrait = KvGiVisualStyleProperties::kDrawAs2dWireframe;

  KvGiVisualStyle* morpher() const; // updated by this call; can be called by several threads at once

  void decomposeForSave(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version) override;
  void composeForLoad(KvDbObject* object, KvDb::SaveType type, KvDb::DwgVersion version,
                      KvDbAuditInfo* auditInfo) override;

  const KvSmartPtr<KvGiVisualStyleImpl> m_pTraits = KvRxObjectImpl<KvGiVisualStyleImpl>::createObject();
  KvString m_description;
  bool m_isInternalUseOnly = false;
  double m_dUnknown = 0;  // stored in files; its meaning is unknown
  KvUInt16 m_version = 3; // 2 after reading a version without the later traits

private:
  mutable KvSmartPtr<KvDbVisualStyleMorpher> m_pMorpher;
  mutable std::once_flag m_morpherMade;
};
