// KvDbObjectReactor: hears what happens to one object (KvDbObject::addReactor). Every callback does nothing here. While
// one runs, the object can be read but not changed.
#pragma once

#include "DbObjectId.h"
#include "KvRxDefs.h"

class KvDbObject;

class KvDbObjectReactor : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvDbObjectReactor);
  virtual void cancelled(const KvDbObject*) {}
  virtual void copied(const KvDbObject*, const KvDbObject* /*newObject*/) {}
  virtual void erased(const KvDbObject*, bool /*erasing*/) {}
  virtual void goodbye(const KvDbObject*) {}
  virtual void openedForModify(const KvDbObject*) {}
  virtual void modified(const KvDbObject*) {}
  virtual void modifiedGraphics(const KvDbObject*) {}
  virtual void subObjModified(const KvDbObject*, const KvDbObject* /*subObject*/) {}
  virtual void modifyUndone(const KvDbObject*) {}
  virtual void modifiedXData(const KvDbObject*) {}
  virtual void unappended(const KvDbObject*) {}
  virtual void reappended(const KvDbObject*) {}
  virtual void objectClosed(const KvDbObjectId&) {}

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
