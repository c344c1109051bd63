// KvDbHeaderFiler: files the header of a drawing: the ids of its tables, dictionaries and standard records, and its
// variables. KvDbDatabase::dwgOutFields and dwgInFields ask the host services for it. A file gets the fields of its
// version in their order, any other filer all but HANDSEED. Reading stores without notices and without undo.
#pragma once

#include "KvError.h"

class KvDbDatabase;
class KvDbDwgFiler;

struct KvDbHeaderLoadInfo {
  bool hasMenuName = false; // though the version has dropped it, as some programs write
};

class KvDbHeaderFiler {
public:
  virtual ~KvDbHeaderFiler() = default;
  virtual KvResult dwgInFields(KvDbDatabase* database, KvDbDwgFiler& filer, KvDbHeaderLoadInfo& info) const;
  virtual void dwgOutFields(const KvDbDatabase* database, KvDbDwgFiler& filer) const;
};
