// KvDbTransactionReactor: is notified of the transactions of a database (KvDbDatabase::addTransactionReactor). If it is
// added twice, it receives each notification twice. To prevent a transaction from being committed, abort it in
// transactionAboutToEnd or endCalledOnOutermostTransaction; later notifications are too late. DbDatabaseEvents.def
// lists the callbacks.
#pragma once

#include "KvRxDefs.h"

class KvDbDatabase;
class KvDbObject;

class KvDbTransactionReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbTransactionReactor);
#define KV_TRANSACTION_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbDatabaseEvents.def"
};
