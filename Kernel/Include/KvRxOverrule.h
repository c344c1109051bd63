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
  // may still get calls that are in progress: whoever removes it keeps it until they are over.
  static void addOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind, bool atEnd = false);
  static void removeOverrule(KvRxClass* cls, KvRxOverrule* overrule, int kind);

  // Null when there is none, or while overruling is switched off.
  static KvRxOverrule* first(const KvRxObject* subject, int kind);
  static KvRxOverrule* next(const KvRxOverrule* current, const KvRxObject* subject, int kind);

  // Called when a class comes and goes.
  static void inheritOverrules(KvRxClass* cls);
  static void dropOverrules(KvRxClass* cls);

private:
  static KvRxOverrule* applicableFrom(const KvRxOverrule* previous, const KvRxObject* subject, int kind);
};
