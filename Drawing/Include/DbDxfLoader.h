// KvDbDxfLoader: the controller while a DXF file is read. An object may refer by name to a table record that comes
// later in the file. Such a reference is stored as a DxfLoadResolver and resolved at the end.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbDxfFiler;

class DxfLoadResolver : public KvRxObject {
public:
  virtual void resolve() = 0;    // called once, after all objects have been read
  KvDbDxfFiler* filer = nullptr; // set by the loader before it calls resolve()
};

class KvDbDxfLoader {
public:
  virtual void addResolver(DxfLoadResolver* resolver) = 0;                // the loader holds it
  virtual KvDbObjectId objectBeingRead() const { return KvDbObjectId(); } // for messages; null between two objects
  // Returns a class with this DXF name, registered or declared in the file; null if there is none.
  virtual KvRxClass* classNamed(const KvString& /*dxfName*/) const { return nullptr; }
  // Returns false if the same text was passed before, so that a warning is not repeated.
  virtual bool isFirstReport(const KvString& /*text*/) { return true; }

protected:
  ~KvDbDxfLoader() = default;
};
