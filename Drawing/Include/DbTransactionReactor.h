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
#define KV_TRANSACTION_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbDatabaseEvents.def"
};
