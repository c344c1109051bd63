// KvRxOverrule: stands in for operations of other classes' objects. The database asks for the first applicable overrule
// of a kind before it runs an object's own operation; an overrule goes on with next().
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

  static std::atomic<bool> s_bIsOverruling; // the switch; false at start
  static bool isOverruling() { return s_bIsOverruling.load(std::memory_order_relaxed); }

  // For the class and all derived from it, also those registered later. Newest first unless atEnd. A removed overrule
  // may still get calls that are in progress; their callers hold it.
  static void addOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind, bool atEnd = false);
  static void removeOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind);

  // Null when there is none, or while overruling is switched off. Keep the pointer for the call: another thread may
  // remove the overrule meanwhile. Kind is the class that overrules of this kind derive from.
  template<class Kind> static KvSmartPtr<Kind> first(const KvRxObject* subject, int kind) {
    return isOverruling() ? as<Kind>(applicableFrom(nullptr, subject, kind)) : KvSmartPtr<Kind>();
  }
  template<class Kind> static KvSmartPtr<Kind> next(const Kind* current, const KvRxObject* subject, int kind) {
    return current ? as<Kind>(applicableFrom(current, subject, kind)) : KvSmartPtr<Kind>();
  }

  // Called when a class comes and goes.
  static void inheritOverrules(KvRxClass* cls);
  static void dropOverrules(KvRxClass* cls);

private:
  static KvSmartPtr<KvRxOverrule> applicableFrom(const KvRxOverrule* previous, const KvRxObject* subject, int kind);
  template<class Kind> static KvSmartPtr<Kind> as(KvSmartPtr<KvRxOverrule> overrule) {
    return KvSmartPtr<Kind>(static_cast<Kind*>(overrule.detach()), kKvRxAttach);
  }
};
