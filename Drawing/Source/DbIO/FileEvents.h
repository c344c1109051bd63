// FileEvents: notifies the application when reading or writing a file begins and ends. The end is reported as a failure
// unless succeeded() has been called. An exception that a reactor throws at the beginning prevents the operation.
#pragma once

#include "DbTypes.h"
#include "KvString.h"

class KvDbDatabase;

class FileEvents {
public:
  enum Work { kReading, kWriting };
  FileEvents(Work work, KvDb::SaveType type, KvDbDatabase* database, const KvString& fileName);
  ~FileEvents();
  FileEvents(const FileEvents&) = delete;
  FileEvents& operator=(const FileEvents&) = delete;
  void succeeded();

private:
  const bool m_isReading, m_isDwg;
  KvDbDatabase* m_pDatabase;
  KvString m_fileName;
  bool m_hasSucceeded = false;
};
