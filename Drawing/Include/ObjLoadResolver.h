// KvObjLoadResolver: what the stub of an object holds while the object is still in its file (kObjectLeftOnDisk). Asked
// for a KvDbObject, it has the drawing's filer controller read it.
#pragma once

#include "DbObjectId.h"
#include "KvBlocks.h"
#include "KvRxDefs.h"

class KvObjLoadResolver : public KvRxObject {
public:
  static KvRxObjectPtr createObject(const KvDbObjectId& id, KvUInt32 offset);
  void init(const KvDbObjectId& id, KvUInt32 offset);
  KvUInt32 offset() const { return m_offset; }

  // The object, closed, which has taken its place in the stub. When reading throws, the object stays in the file for
  // another try. Null when the drawing has no controller, or a recovery has given the object up.
  KvRxObject* queryX(const KvRxClass* cls) const override;

private:
  KvDbObjectId m_id;
  KvUInt32 m_offset = 0;
};
