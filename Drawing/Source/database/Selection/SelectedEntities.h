// KvSelectedEntities: the contents of a selection set.
#pragma once

#include "DbRoot/KvSelectionSet.h"
#include "DbSubentId.h"
#include "KeysInOrder.h"
#include <memory>
#include <variant>
#include <vector>

using KvDbSelectionMethodPtr = KvSmartPtr<KvDbSelectionMethod>;

class KvSelectedEntities {
public:
  // --- reading
  const KvDbObjectIdArray& ids() const { return m_entities.inOrder(); }
  size_t numEntities() const { return m_entities.size(); }
  size_t numPicks() const; // counts an entity once for each method by which it or its parts were selected
  size_t numParts(KvDbStub* entity) const;
  bool contains(KvDbStub* entity) const { return m_entities.find(entity); }
  bool contains(const KvDbFullSubentPath& part) const { return pickOf(part); }
  KvDbSelectionMethodPtr method(KvDbStub* entity) const;
  KvDbSelectionMethodPtr method(const KvDbFullSubentPath& part) const;
  bool getPart(KvDbStub* entity, size_t index, KvDbBaseFullSubentPath& part) const;

  // --- changing
  void reserve(size_t numEntities) { m_entities.reserve(numEntities); }
  void append(KvDbStub* entity, const KvDbSelectionMethod* method);
  void append(const KvDbFullSubentPath& part, const KvDbSelectionMethod* method);
  void remove(KvDbStub* entity) { m_entities.remove(entity); }
  void remove(const KvDbFullSubentPath& part);

private:
  struct PathHash {
    size_t operator()(const KvDbFullSubentPath& path) const;
  };
  using Parts = KvKeysInOrder<KvDbFullSubentPath, std::monostate, std::vector<KvDbFullSubentPath>, PathHash>;
  struct Pick { // an entity, or parts of it, selected by one method
    bool has(const KvDbFullSubentPath& part) const { return parts && parts->find(part); }
    size_t numParts() const { return parts ? parts->size() : 0; }
    Parts& ownParts(); // copies those that another set shares

    KvDbSelectionMethodPtr method;
    std::shared_ptr<Parts> parts; // null: the whole entity
  };
  struct Entity {
    KvDbSelectionMethodPtr method; // only for a whole entity that was selected by one method
    std::vector<Pick> picks;       // in the order of selection; empty for such an entity
  };

  const Pick* pickOf(const KvDbFullSubentPath& part) const;

  KvKeysInOrder<KvDbStub*, Entity, KvDbObjectIdArray> m_entities;
};
