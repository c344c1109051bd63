// KvErrorContext: the data of a KvError, which supplies its code and description. Derive from it for errors with
// additional data, and create the context with KvRxObjectImpl<...>.
#pragma once

#include "KvRxDefs.h"

class KvErrorContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvErrorContext);
  virtual KvString description() const = 0;
  virtual KvResult code() const = 0;

  KvErrorContext* previous() const { return m_pPrevious.get(); }
  void setPrevious(KvErrorContext* previous) { m_pPrevious = previous; }
  KvString completeDescription() const; // description(), then " - " and that of each previous error

private:
  KvSmartPtr<KvErrorContext> m_pPrevious;
};
