#include "SelectedEntities.h"

#include <algorithm>

static KvDbStub* entityOf(const KvDbFullSubentPath& part) { // the outermost one; null if the path is empty
  const KvDbObjectIdArray& ids = part.objectIds();
  return ids.isEmpty() ? KvDbObjectId() : ids.first();
}

size_t SelectedEntities::PathHash::operator()(const KvDbFullSubentPath& path) const {
  const KvDbSubentId part = path.subentId();
  size_t hash = static_cast<size_t>(part.index()) * 31 + static_cast<size_t>(part.type());
  for (const KvDbObjectId& id : path.objectIds()) hash = hash * 31 + std::hash<KvDbStub*>()(id);
  return hash;
}

SelectedEntities::Parts& SelectedEntities::Pick::ownParts() {
  if (!parts || parts.use_count() > 1) parts = parts ? std::make_shared<Parts>(*parts) : std::make_shared<Parts>();
  return *parts;
}

const SelectedEntities::Pick* SelectedEntities::pickOf(const KvDbFullSubentPath& part) const {
  if (const Picks* picks = m_entities.find(entityOf(part)))
    for (const Pick& pick : *picks)
      if (pick.has(part)) return &pick;
  return nullptr;
}

size_t SelectedEntities::numPicks() const {
  size_t sum = 0;
  for (const KvDbObjectId& id : ids()) sum += m_entities.find(id)->size();
  return sum;
}

size_t SelectedEntities::numParts(KvDbStub* entity) const {
  size_t sum = 0;
  if (const Picks* picks = m_entities.find(entity))
    for (const Pick& pick : *picks) sum += pick.numParts();
  return sum;
}

KvDbSelectionMethodPtr SelectedEntities::method(KvDbStub* entity) const {
  const Picks* picks = m_entities.find(entity);
  return picks ? picks->front().method : nullptr;
}

KvDbSelectionMethodPtr SelectedEntities::method(const KvDbFullSubentPath& part) const {
  const Pick* pick = pickOf(part);
  return pick ? pick->method : nullptr;
}

bool SelectedEntities::getPart(KvDbStub* entity, size_t index, KvDbBaseFullSubentPath& part) const {
  const Picks* picks = m_entities.find(entity);
  if (!picks) return false;
  for (const Pick& pick : *picks) {
    if (index < pick.numParts()) {
      part = pick.parts->inOrder()[index];
      return true;
    }
    index -= pick.numParts();
  }
  return false;
}

void SelectedEntities::append(KvDbStub* entity, const KvDbSelectionMethod* method) {
  m_entities.add(entity, {Pick{method, nullptr}});
}

void SelectedEntities::append(const KvDbFullSubentPath& part, const KvDbSelectionMethod* method) {
  KvDbStub* entity = entityOf(part);
  if (!entity || contains(part)) return;
  Pick added{method, nullptr};
  added.ownParts().add(part, {});
  Picks* const picks = m_entities.add(entity, {added});
  if (!picks) return;
  const auto same = std::ranges::find_if(*picks, [&](const Pick& pick) { return pick.method.get() == method; });
  if (same == picks->end())
    picks->push_back(added);
  else
    same->ownParts().add(part, {});
}

void SelectedEntities::remove(const KvDbFullSubentPath& part) {
  KvDbStub* entity = entityOf(part);
  Picks* const picks = m_entities.find(entity);
  if (!picks) return;
  std::erase_if(*picks, [&](Pick& pick) { return pick.has(part) && pick.ownParts().remove(part) && !pick.numParts(); });
  if (picks->empty()) m_entities.remove(entity);
}
