// Resolvers: placeholders in the stubs of objects that are in a drawing file and not in memory (kObjectLeftOnDisk).
// When a resolver is queried for KvDbObject, the filer controller of the drawing reads the object. Paging has resolvers
// of its own.
#pragma once

#include "DbObjectId.h"
#include "KvBlocks.h"
#include "KvRxDefs.h"
#include <memory>
#include <utility>
#include <vector>

class KvDbFilerController;
class KvDbObject;

// For an object that has not been read yet.
class KvObjLoadResolver : public KvRxObject {
public:
  static KvRxObjectPtr createObject(const KvDbObjectId& id, KvUInt32 offset);
  // The resolver of an object that has not been read yet. Null for other objects, also if they were read and unloaded.
  static KvObjLoadResolver* ofUnread(const KvDbObjectId& id) {
    auto* resolver = id.objectLeftOnDisk() ? static_cast<KvObjLoadResolver*>(id->getObjectPtr()) : nullptr;
    return resolver && !resolver->restoresMore() ? resolver : nullptr;
  }
  void init(const KvDbObjectId& id, KvUInt32 offset);
  const KvDbObjectId& id() const { return m_id; }
  KvUInt32 offset() const { return m_offset; }

  // Reads the object, stores it in the stub in place of the resolver, and returns it closed. Returns null if the
  // drawing has no filer controller, or if the object was discarded during a recovery. If reading throws, the resolver
  // stays in the stub and reading can be tried again.
  KvRxObject* queryX(const KvRxClass* cls) const override;

  // Returns true if the object gets something back that is not in the file.
  virtual bool restoresMore() const { return false; }

protected:
  virtual KvSmartPtr<KvDbObject> load(KvDbFilerController& controller) const;
  virtual KvRxObject* resultWithoutFile() const { return nullptr; }

private:
  KvDbObjectId m_id;
  KvUInt32 m_offset = 0;
};

// For an object that a worker thread may read before it is needed.
class KvObjMTLoadResolver : public KvObjLoadResolver {
public:
  static KvRxObjectPtr createObject(const KvDbObjectId& id, KvUInt32 offset);
  ~KvObjMTLoadResolver() override;

  // Reads the object on worker `thread`. The stub keeps this resolver, which then holds the object. Returns the result
  // of KvDbFilerController::loadObject; if that is not eOk, the object is read when it is needed.
  KvResult loadObject(KvDbFilerController* controller, int thread);

  // What a worker has read, for the loader.
  struct Read {
    KvSmartPtr<KvDbObject> object; // has its id
    KvDbObjectId owner;
    std::vector<std::pair<KvDbObjectId, KvDb::ReferenceType>> references; // in the order of the file
    KvUInt32 flags;        // kErased if the object has erased itself; the final flags of the stub if it is complete
    KvUInt16 length, type; // of the file record
  };
  std::unique_ptr<Read> read; // null until a worker has read the object

protected:
  KvSmartPtr<KvDbObject> load(KvDbFilerController& controller) const override;
};
