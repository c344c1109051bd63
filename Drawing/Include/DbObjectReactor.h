// KvDbObjectReactor: is notified of the changes of the objects to which it has been added (KvDbObject::addReactor). All
// callbacks do nothing by default; DbObjectEvents.def lists most of them. During a callback the object can be read but
// not changed.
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
  virtual void goodbye(const KvDbObject*) {}   // the object is being destroyed
  virtual void cancelled(const KvDbObject*) {} // not called by this library

  // Returns the first transient reactor of the object whose class is exactly `cls`, or null. Throws eNotOpenForRead if
  // the object is not open.
  static KvDbObjectReactor* findReactor(const KvDbObject* object, const KvRxClass* cls);

protected:
  KvDbObjectReactor() = default;
};

// Protocol extension of classes whose objects depend on other objects: `object` is notified when `associatedObject`
// changes.
class KvDbEvalWatcherPE : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbEvalWatcherPE);
  virtual void modified(KvDbObject* object, const KvDbObject* associatedObject) = 0;
  virtual void openedForModify(KvDbObject*, const KvDbObject* /*associatedObject*/) {}
};
