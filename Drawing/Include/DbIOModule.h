// KvDbIOModule: the module that knows the file formats, as the database calls it. Loaded by name for each use.
#pragma once

#include "DbTypes.h"
#include "KvRxModule.h"

class KvBinaryData;
class KvDbDatabase;
class KvDbEntity;
class KvStreamBuf;
struct KvDbReadOptions;

class KvDbIOModule : public KvRxModule {
public:
  virtual void readFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbReadOptions& options) = 0;
  // What the entity draws, as files of that version store it. A module may leave it empty: the file then has none.
  virtual void createGrData(const KvDbEntity*, KvBinaryData& /*graphics*/, KvDb::DwgVersion) {}
};
