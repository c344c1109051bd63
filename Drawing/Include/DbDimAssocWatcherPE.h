// What the module of associative dimensions attaches to its classes. That module also registers this class.
#pragma once

#include "DbObjectReactor.h"

class KvDbDimAssocWatcherPE : public KvDbEvalWatcherPE {
public:
  KV_DECLARE_MEMBERS(KvDbDimAssocWatcherPE);
  // Besides changes of what it measures, an association hears of its copy and of its erasure.
  virtual void copied(KvDbObject* association, const KvDbObject* measured, const KvDbObject* copy) = 0;
  virtual void erased(KvDbObject* association, const KvDbObject* measured, bool erasing) = 0;
};
