// KvDbObjectReactor: hears what happens to one object (KvDbObject::addReactor). Every callback does nothing here. While
// one runs, the object can be read but not changed.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbObject;

class KvDbObjectReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectReactor);
#define KV_OBJECT_EVENT(name, parameters, arguments) virtual void name parameters;
#include "DbObjectEvents.def"
  virtual void objectClosed(const KvDbObjectId&) {}
  virtual void goodbye(const KvDbObject*) {}
  virtual void cancelled(const KvDbObject*) {}

  // The first transient reactor of the object whose class is exactly this one, or null.
  static KvDbObjectReactor* findReactor(const KvDbObject* object, const KvRxClass* cls);

protected:
  KvDbObjectReactor() = default;
};

// A protocol extension through which a class watches objects associated with its own.
class KvDbEvalWatcherPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEvalWatcherPE);
  virtual void modified(KvDbObject* object, const KvDbObject* associatedObject) = 0;
  virtual void openedForModify(KvDbObject*, const KvDbObject* /*associatedObject*/) {}
};
