// KvDbSelectionSetImpl: the only class of selection sets for database objects.
#pragma once

#include "DbSelectionSet.h"
#include "SelectedEntities.h"

class KvDbDrawingScales;

// Reading functions go straight to m_pSelected, while changes go through own(), so that iterators
// and other sets with the same contents do not notice them.
class KvDbSelectionSetImpl : public KvDbSelectionSet {
public:
  explicit KvDbSelectionSetImpl(const KvDbDatabase* database);

  // Gives null once the drawing is gone, so callers have to test the result even though the set
  // was created with a database.
  KvDbDatabase* database() const override { return m_pLife.expired() ? nullptr : m_pDatabase; }
  KvRxObject* baseDatabase() const override;
  KvSmartPtr<KvSelectionSetIterator> newIterator() const override;
  KvDbObjectIdArray objectIdArray() const override { return m_pSelected->ids(); }
  KvUInt32 numEntities() const override { return static_cast<KvUInt32>(m_pSelected->numEntities()); }
  // For a null entity the count is for the whole set instead of one entity.
  KvUInt32 subentCount(KvDbStub* entity) const override {
    return static_cast<KvUInt32>(entity ? m_pSelected->numParts(entity) : m_pSelected->numPicks());
  }
  bool isMember(KvDbStub* entity) const override { return m_pSelected->contains(entity); }
  bool isMember(const KvDbBaseFullSubentPath& part) const override { return m_pSelected->contains(part); }
  KvDbSelectionMethodPtr method(KvDbStub* entity) const override { return m_pSelected->method(entity); }
  KvDbSelectionMethodPtr method(const KvDbFullSubentPath& part) const override { return m_pSelected->method(part); }
  bool getSubentity(const KvDbObjectId& entity, KvUInt32 index, KvDbBaseFullSubentPath& part) const override {
    return m_pSelected->getPart(entity, index, part);
  }

  using KvDbSelectionSet::append, KvDbSelectionSet::remove;
  void append(const KvSelectionSet* other) override;
  void append(KvDbStub* entity, const KvDbSelectionMethod* method) override;
  void append(const KvDbBaseFullSubentPath& part, const KvDbSelectionMethod* method) override;
  void append(const KvDbObjectIdArray& entities, const KvDbSelectionMethod* method) override;
  void remove(const KvSelectionSet* other) override;
  void remove(KvDbStub* entity) override;
  void remove(const KvDbBaseFullSubentPath& part) override;
  void remove(const KvDbObjectIdArray& entities) override;
  // Starts with new contents instead of emptying the old ones, which an iterator or another set
  // may still be using.
  void clear() override { m_pSelected = std::make_shared<KvSelectedEntities>(); }

private:
  KvSelectedEntities& own(); // copies the contents if an iterator or another set needs them unchanged

  // Not owned, and possibly dangling after the drawing is gone. Read it through database(), which
  // checks m_pLife.
  KvDbDatabase* const m_pDatabase;
  const std::weak_ptr<KvDbDrawingScales> m_pLife; // expires with the drawing
  // Never null: the constructor, clear and own() create it, and append takes it from another set.
  std::shared_ptr<KvSelectedEntities> m_pSelected;
};
