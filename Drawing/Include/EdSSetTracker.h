// KvEdSSetTracker: is notified while a user selects interactively. Derive a class and override append and remove; they
// receive every entity and every part that is added to the selection or removed from it, and can refuse it by returning
// false.
#pragma once

#include "DbSubentId.h"
#include "KvEdInterfaces.h"

class KvEdSSetTracker : public KvSSetTracker {
public:
  KV_DECLARE_MEMBERS(KvEdSSetTracker);
  int addDrawables(KvGsView*) override { return 0; }
  void removeDrawables(KvGsView*) override {}

  virtual bool append(const KvDbObjectId&, const KvDbSelectionMethod*) { return true; }
  virtual bool append(const KvDbFullSubentPath&, const KvDbSelectionMethod*) { return true; }
  virtual bool remove(const KvDbObjectId&, const KvDbSelectionMethod*) { return true; }
  virtual bool remove(const KvDbFullSubentPath&, const KvDbSelectionMethod*) { return true; }

  // These call the functions above.
  bool append(KvDbStub* entity, const KvDbSelectionMethod* method) override;
  bool append(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) override;
  bool remove(KvDbStub* entity, const KvDbSelectionMethod* method) override;
  bool remove(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) override;
};
