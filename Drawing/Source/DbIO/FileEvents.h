// KvFileEvents: notifies the application when reading or writing a file begins and ends. The end is reported as a
// failure unless succeeded() has been called. An exception that a reactor throws at the beginning prevents the
// operation.
#pragma once

#include "DbTypes.h"
#include "KvString.h"

class KvDbDatabase;

class KvFileEvents {
public:
  enum Work { kReading, kWriting };
  KvFileEvents(Work work, KvDb::SaveType type, KvDbDatabase* database, const KvString& fileName);
  ~KvFileEvents();
  KvFileEvents(const KvFileEvents&) = delete;
  KvFileEvents& operator=(const KvFileEvents&) = delete;
  void succeeded();

private:
  const bool m_isReading, m_isDwg;
  KvDbDatabase* m_pDatabase;
  KvString m_fileName;
  bool m_hasSucceeded = false;
};
