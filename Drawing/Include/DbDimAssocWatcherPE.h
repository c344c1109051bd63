// Protocol extension that the module for associative dimensions attaches to its classes. That module also registers
// this class.
#pragma once

#include "DbObjectReactor.h"

class KvDbDimAssocWatcherPE : public KvDbEvalWatcherPE {
public:
  KV_DECLARE_MEMBERS(KvDbDimAssocWatcherPE);
  // In addition to changes of the measured object, an association is notified when that object is copied or erased.
  virtual void copied(KvDbObject* association, const KvDbObject* measured, const KvDbObject* copy) = 0;
  virtual void erased(KvDbObject* association, const KvDbObject* measured, bool erasing) = 0;
};
