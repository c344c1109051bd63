// KvDbHeaderFiler: reads and writes the header of a drawing: the ids of its tables, dictionaries and standard objects,
// and the header variables. KvDbDatabase::dwgOutFields and dwgInFields get it from the host application services. A
// file contains the fields of its version in the prescribed order; other filers get all fields except HANDSEED. Reading
// sends no notifications and is not recorded for undo.
#pragma once

#include "KvError.h"

class KvDbDatabase;
class KvDbDwgFiler;

struct KvDbHeaderLoadInfo {}; // reserved for information about the file that is being read

class KvDbHeaderFiler {
public:
  virtual ~KvDbHeaderFiler() = default;
  virtual KvResult dwgInFields(KvDbDatabase* database, KvDbDwgFiler& filer, KvDbHeaderLoadInfo& info) const;
  virtual void dwgOutFields(const KvDbDatabase* database, KvDbDwgFiler& filer) const;
};
