// The placeholders of objects that paging has removed from memory.
#pragma once

#include "DbObjectReactor.h"
#include "Entities/DbEntityImpl.h"
#include "KvArray.h"
#include "ObjLoadResolver.h"

class KvGsCache;
class KvGsView;

// For an object that is read from the drawing's file again. Without the file it throws eNotAvailable; the object does
// not count as erased.
class KvObjUnloadResolver : public KvObjLoadResolver {
public:
  // Takes what the file does not contain: the graphics cache of the object, the graphics view of viewports, and the
  // neighbours that entities have while a file of AC1015 is written. The object gets them back.
  static KvRxObjectPtr createObject(KvDbObject* object, KvUInt32 offset);
  ~KvObjUnloadResolver() override;
  KvRxObject* queryX(const KvRxClass* cls) const override;
  bool restoresMore() const override { return true; }

protected:
  KvSmartPtr<KvDbObject> load(KvDbFilerController& controller) const override;
  KvRxObject* resultWithoutFile() const override;

private:
  mutable KvGsCache* m_pGsNode = nullptr;
};

class KvObjUnloadResolverEx : public KvObjUnloadResolver {
protected:
  KvSmartPtr<KvDbObject> load(KvDbFilerController& controller) const override;

private:
  friend class KvObjUnloadResolver;
  KvGsView* m_pGsView = nullptr;
  KvEntityStub m_neighbours;
};

// For an object in a page (kObjectPageOnDisk).
class KvObjPageResolver : public KvRxObject {
public:
  // Takes the transient reactors and the graphics cache of the object, which stay in memory.
  static KvRxObjectPtr createObject(KvDbObject* object, KvInt64 key);
  virtual bool hadReactors() const { return false; }
  // Reads the object. If that throws, the resolver stays in the stub, and the next try may succeed.
  KvRxObject* queryX(const KvRxClass* cls) const override;

protected:
  virtual void giveBack(KvDbObject*) const {}

private:
  KvDbObjectId m_id;
  KvInt64 m_key = 0;
};

class KvObjPageResolver2 : public KvObjPageResolver {
public:
  ~KvObjPageResolver2() override;
  bool hadReactors() const override { return !m_reactors.isEmpty(); }

protected:
  void giveBack(KvDbObject* object) const override;

private:
  friend class KvObjPageResolver;
  mutable KvArray<KvSmartPtr<KvDbObjectReactor>> m_reactors;
  mutable KvGsCache* m_pGsNode = nullptr;
};
