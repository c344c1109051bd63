// What an error carries: its code and how its text is made. Derive from it for errors with data of their own, and
// create the context as KvRxObjectImpl<...>.
#pragma once

#include "KvRxDefs.h"

class KvErrorContext : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvErrorContext);
  virtual KvString description() const = 0;
  virtual KvResult code() const = 0;

  KvErrorContext* previous() const { return m_pPrevious.get(); }
  void setPrevious(KvErrorContext* previous) { m_pPrevious = previous; }
  KvString completeDescription() const; // own text, then " - " and the previous ones

private:
  KvSmartPtr<KvErrorContext> m_pPrevious;
};
