// TransChangesFlusher: sends the modification notices of objects that a transaction still holds open.
#pragma once

#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include <deque>

class TransChangesFlusher : public KvStaticRxObject<KvDbDatabaseReactor> {
public:
  TransChangesFlusher(KvDbDatabase* database, const std::deque<KvDbObjectPtr>& objects);
  ~TransChangesFlusher() override;
  void objectOpenedForModify(const KvDbDatabase* database, const KvDbObject* object) override;
  bool flush(); // false when nothing was pending
  void stop();  // the transaction is over

private:
  KvDbDatabase* m_pDatabase;
  std::deque<KvDbObjectPtr> m_queue; // held: an object may close between its change and the flush
};
