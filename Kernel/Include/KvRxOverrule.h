// KvRxOverrule: replaces or extends operations of objects of other classes. Before the database runs an operation of an
// object, it looks for the first applicable overrule of the matching kind and calls that instead. The overrule calls
// next() to continue with the following one.
#pragma once

#include "KvRxDefs.h"
#include <atomic>

namespace KvRx {
enum OverruleKind : int {
  kObjectOverrule = 1,
  kPropertiesOverrule,
  kGeometryOverrule,
  kHighlightOverrule,
  kSubentityOverrule,
  kGripOverrule,
  kTransformOverrule,
  kOsnapOverrule,
  kVisibilityOverrule
};
}

class KvRxOverrule : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvRxOverrule);
  virtual bool isApplicable(const KvRxObject* subject) const = 0;

  static std::atomic<bool> s_bIsOverruling; // switches all overrules on; false at first
  static bool isOverruling() { return s_bIsOverruling.load(std::memory_order_relaxed); }

  // An overrule applies to the class and all derived classes, including those registered later. The newest one comes
  // first unless `atEnd`. A removed overrule may still be called by operations in progress, which hold a reference to
  // it. Both throw eInvalidInput for an unknown kind, and addOverrule also for null.
  static void addOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind, bool atEnd = false);
  static void removeOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind);

  // Returns null if there is none or overruling is switched off. Hold the pointer during the call, since another thread
  // may remove the overrule meanwhile. `Kind` is the base class of the overrules of this kind.
  template<class Kind> static KvSmartPtr<Kind> first(const KvRxObject* subject, int kind) {
    return isOverruling() ? as<Kind>(applicableFrom(nullptr, subject, kind)) : KvSmartPtr<Kind>();
  }
  template<class Kind> static KvSmartPtr<Kind> next(const Kind* current, const KvRxObject* subject, int kind) {
    return current ? as<Kind>(applicableFrom(current, subject, kind)) : KvSmartPtr<Kind>();
  }

  // Called when a class is registered and unregistered.
  static void inheritOverrules(KvRxClass* cls);
  static void dropOverrules(KvRxClass* cls);

private:
  static KvSmartPtr<KvRxOverrule> applicableFrom(const KvRxOverrule* previous, const KvRxObject* subject, int kind);
  template<class Kind> static KvSmartPtr<Kind> as(KvSmartPtr<KvRxOverrule> overrule) {
    return KvSmartPtr<Kind>(static_cast<Kind*>(overrule.detach()), kKvRxAttach);
  }
};
