// KvDbIOModule: the module that knows the file formats, as the database calls it. Loaded by name for each use.
#pragma once

#include "KvRxModule.h"

class KvDbDatabase;
class KvStreamBuf;
struct KvDbReadOptions;

class KvDbIOModule : public KvRxModule {
public:
  virtual void readFile(KvDbDatabase* database, KvStreamBuf* stream, const KvDbReadOptions& options) = 0;
};
