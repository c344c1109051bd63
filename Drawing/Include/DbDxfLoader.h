// KvDbDxfLoader: the controller of a DXF file that is being read. A file may name a record before it has come; what is
// to be done with that record then waits in the loader as a DxfLoadResolver.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbDxfFiler;

class DxfLoadResolver : public KvRxObject {
public:
  virtual void resolve() = 0;    // once, when all tables have been read
  KvDbDxfFiler* filer = nullptr; // set by the loader
};

class KvDbDxfLoader {
public:
  virtual void addResolver(DxfLoadResolver* resolver) = 0;                // keeps a reference
  virtual KvDbObjectId objectBeingRead() const { return KvDbObjectId(); } // named in reports; null between objects
  virtual KvRxClass* classNamed(const KvString& /*dxfName*/) const {
    return nullptr;
  }                                                                      // null: the file cannot have such
  virtual bool isNewComplaint(const KvString& /*text*/) { return true; } // false from the second time on

protected:
  ~KvDbDxfLoader() = default;
};
