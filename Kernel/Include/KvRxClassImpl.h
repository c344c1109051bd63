// KvRxClassImpl: the implementation object of KvRxClass. The table of built-in classes of the database holds these
// objects by value. Proxy classes, which replace the classes of a missing application, get their values from the
// drawing.
#pragma once

#include "KvRxOverrule.h"
#include "KvSnapshot.h"
#include <utility>
#include <vector>

class KvRxClassImpl {
public:
  // Note that the order of the parameters differs from that of newKvRxClass.
  void init(KvRxModule* module, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
            const KvString& dxfName, const KvString& appName, KvAppNameCallback appNameCallback, int dwgVersion,
            int maintRelease, KvUInt32 proxyFlags, KvUInt32 customFlags, void (*memberConstructor)(), void* userData);
  void reset(); // clears all values, extensions and overrules

  KvString m_name;
  KvString m_dxfName;
  KvString m_appName;
  KvSmartPtr<KvRxClass> m_pParent; // a child keeps its parent's descriptor alive
  KvUInt32 m_proxyFlags = 0;
  KvUInt32 m_customFlags = 0;
  KvInt16 m_dwgVersion = 0;
  KvInt16 m_maintRelease = 0;
  KvRxModule* m_pModule = nullptr;
  KvPseudoConstructor m_pConstructor = nullptr;
  KvAppNameCallback m_pAppNameCallback = nullptr;
  void (*m_pMemberConstructor)() = nullptr;
  void* m_pUserData = nullptr;

  // Both may be read on any thread, even while another thread changes them.
  using Extensions = std::vector<std::pair<KvSmartPtr<KvRxClass>, KvRxObjectPtr>>; // protocol and its extension
  KvSnapshot<Extensions> m_extensions;
  using Overrules = std::vector<KvSmartPtr<KvRxOverrule>>;
  KvSnapshot<std::shared_ptr<const Overrules>> m_overrules[KvRx::kVisibilityOverrule + 1]; // by kind
};
