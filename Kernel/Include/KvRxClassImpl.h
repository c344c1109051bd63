// The record behind a class descriptor. Also embedded by value in the table of built-in drawing classes; classes that
// stand in for a missing application set its values from the drawing.
#pragma once

#include "KvRxOverrule.h"
#include "KvSnapshot.h"
#include <utility>
#include <vector>

class KvRxClassImpl {
public:
  // Mind the order: it is not that of newKvRxClass.
  void init(KvRxModule* module, KvRxClass* parent, KvPseudoConstructor constructor, const KvString& name,
            const KvString& dxfName, const KvString& appName, KvAppNameCallback appNameCallback, int dwgVersion,
            int maintRelease, KvUInt32 proxyFlags, KvUInt32 customFlags, void (*memberConstructor)(), void* userData);
  void reset(); // back to empty; drops extensions and overrule lists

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

  // Both are read on any thread while modules and hosts change them.
  using Extensions = std::vector<std::pair<KvSmartPtr<KvRxClass>, KvRxObjectPtr>>; // protocol and what stands for it
  KvSnapshot<Extensions> m_extensions;
  using Overrules = std::vector<KvSmartPtr<KvRxOverrule>>;
  KvSnapshot<std::shared_ptr<const Overrules>> m_overrules[KvRx::kVisibilityOverrule + 1]; // by kind
};
