// KvDbBaseLongTransactionPE: gives code that knows no database classes access to a long transaction, in which copies of
// entities are edited in place. It is used like KvDbBaseLayerPE; KvDbBaseDatabasePE::getCurrentLongTransation returns
// the transaction of a database. For drawings, the functions throw KvError_NotThatKindOfClass if the object is of
// another class, and eNullPointer for null.
#pragma once

#include "KvRxIterator.h"

class KvDbStub;

class KvDbBaseLongTransactionPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbBaseLongTransactionPE);
  virtual KvDbStub* destinationBlock(const KvRxObject* transaction) const = 0; // the block with the copies
  virtual KvRxObject* database(const KvRxObject* transaction) const = 0;
  virtual bool workSetHas(const KvRxObject* transaction, KvDbStub* id) const = 0; // not if it is removed or erased
  // Whether the entity is displayed faded, unless it is in the work set.
  virtual bool needsFading(const KvRxObject* transaction, KvDbStub* id) const = 0;
  virtual KvSmartPtr<KvRxIterator> newWorkSetIterator(const KvRxObject* transaction, bool includeRemoved,
                                                      bool includeSecondary) const = 0;
};
