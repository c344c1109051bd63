// FileEvents: tells the application that a file is read or written, and how that has ended: as a failure, unless
// succeeded() was called. What a reactor throws at the beginning keeps the work from starting.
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
