// KvSelectionSet: entities, and parts of entities, that the user has selected, each with the method by which it was
// selected. Null is a method of its own. Functions that take an id ignore the parts of the entity.
//
//   for (const KvSmartPtr<KvSelectionSetIterator> it = set->newIterator(); !it->done(); it->next()) use(it->id());
#pragma once

#include "Ge/KvGePoint3d.h"
#include "KvDbSubentId.h"
#include "KvRxDefs.h"

class KvDbSelectionMethod : public KvRxObject { // methods are compared by their addresses
public:
  KV_DECLARE_MEMBERS(KvDbSelectionMethod);
};

// How a user has picked something in a view.
class KvDbVisualSelection : public KvDbSelectionMethod {
public:
  KV_DECLARE_MEMBERS(KvDbVisualSelection);
  enum Mode : int {
    kPoint,    // a click
    kBox,      // a window if drawn from left to right, otherwise a crossing window
    kWindow,   // everything that lies completely in a rectangle
    kCrossing, // everything of which a part lies in a rectangle
    kFence,    // everything that crosses a line
    kWPoly,    // a window with any outline
    kCPoly     // a crossing window with any outline
  };
  virtual KvDbStub* viewportId() const = 0;
  virtual KvArray<KvGePoint3d> pickPoints() const = 0; // in world coordinates
  virtual Mode mode() const = 0;
};

class KvSelectionSetIterator : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvSelectionSetIterator);
  virtual KvDbStub* id() const = 0;
  virtual KvSmartPtr<KvDbSelectionMethod> method() const = 0;
  virtual bool done() const = 0;
  virtual bool next() = 0;
  virtual KvUInt32 subentCount() const = 0; // selected parts of the entity
  virtual bool getSubentity(KvUInt32 index, KvDbBaseFullSubentPath& path) const = 0;
};

class KvSelectionSet : public KvRxObject {
public:
  KV_DECLARE_MEMBERS(KvSelectionSet);
  virtual KvRxObject* baseDatabase() const = 0;
  virtual KvSmartPtr<KvSelectionSetIterator> newIterator() const = 0;
  virtual KvUInt32 numEntities() const = 0;
  virtual KvUInt32 subentCount(KvDbStub* entity) const = 0; // of all entities if `entity` is null
  virtual void append(const KvSelectionSet* set) = 0;
  virtual void append(KvDbStub* entity, const KvDbSelectionMethod* method = nullptr) = 0;
  virtual void append(const KvDbBaseFullSubentPath& path, const KvDbSelectionMethod* method = nullptr) = 0;
  virtual void remove(const KvSelectionSet* set) = 0;
  virtual void remove(KvDbStub* entity) = 0;
  virtual void remove(const KvDbBaseFullSubentPath& path) = 0;
  virtual bool isMember(KvDbStub* entity) const = 0;
  virtual bool isMember(const KvDbBaseFullSubentPath& path) const = 0;
  virtual KvSmartPtr<KvDbSelectionMethod> method(KvDbStub* entity) const = 0;
  virtual void clear() = 0;
};
using KvSelectionSetPtr = KvSmartPtr<KvSelectionSet>;

class KvSSetFilter {
public:
  explicit KvSSetFilter(const KvSelectionSet* set) : m_pSet(set) {}
  bool isMember(KvDbStub* entity) const { return entity && !m_pSet.isNull() && m_pSet->isMember(entity); }

private:
  const KvSelectionSetPtr m_pSet;
};
