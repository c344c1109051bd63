// KvTransChangesFlusher: sends the modification notifications of objects that a transaction still holds open.
#pragma once

#include "DbDatabase.h"
#include "DbDatabaseReactor.h"
#include <deque>

class KvTransChangesFlusher : public KvStaticRxObject<KvDbDatabaseReactor> {
public:
  KvTransChangesFlusher(KvDbDatabase* database, const std::deque<KvDbObjectPtr>& objects);
  ~KvTransChangesFlusher() override;
  void objectOpenedForModify(const KvDbDatabase* database, const KvDbObject* object) override;
  bool flush(); // returns false if there was nothing to send
  void stop();  // call it when the transaction has ended

private:
  KvDbDatabase* m_pDatabase;
  std::deque<KvDbObjectPtr> m_queue; // keeps objects alive that are closed before the flush
};
