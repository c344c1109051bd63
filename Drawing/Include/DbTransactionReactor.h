// KvDbTransactionReactor: follows the transactions of one database. Added twice, it hears each event twice. A
// transaction that is not to end may be aborted in transactionAboutToEnd and endCalledOnOutermostTransaction; from then
// on it cannot be stopped.
#pragma once

#include "KvRxDefs.h"

class KvDbDatabase;
class KvDbObject;

class KvDbTransactionReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbTransactionReactor);
  virtual void transactionAboutToStart(KvDbDatabase*) {}
  virtual void transactionStarted(KvDbDatabase*) {}
  virtual void transactionAboutToEnd(KvDbDatabase*) {}
  virtual void transactionEnded(KvDbDatabase*) {}
  virtual void transactionAboutToAbort(KvDbDatabase*) {}
  virtual void transactionAborted(KvDbDatabase*) {}
  virtual void endCalledOnOutermostTransaction(KvDbDatabase*) {}
  virtual void objectIdSwapped(const KvDbObject*, const KvDbObject*, KvDbDatabase*) {}
};
