// KvObjLoadResolver: the placeholder in the stub of an object that has not been loaded from its file yet
// (kObjectLeftOnDisk). When it is queried for KvDbObject, the filer controller of the drawing loads the object.
#pragma once

#include "DbObjectId.h"
#include "KvBlocks.h"
#include "KvRxDefs.h"

class KvObjLoadResolver : public KvRxObject {
public:
  static KvRxObjectPtr createObject(const KvDbObjectId& id, KvUInt32 offset);
  void init(const KvDbObjectId& id, KvUInt32 offset);
  KvUInt32 offset() const { return m_offset; }

  // Loads the object, stores it in the stub in place of the resolver, and returns it closed. Returns null if the
  // drawing has no filer controller, or if the object was discarded during a recovery. If loading throws, the resolver
  // stays in the stub and loading can be tried again.
  KvRxObject* queryX(const KvRxClass* cls) const override;

private:
  KvDbObjectId m_id;
  KvUInt32 m_offset = 0;
};
