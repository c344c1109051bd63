/*
 * Keeps the selected entities in order, with the methods that selected them and the paths of their
 * selected parts. Each entity is filed under the outermost id of a path, and its picks group the
 * parts by method. An entity selected as a whole by one method has no picks until a part of it is
 * appended. Sets may share their lists of parts, so changes go through ownParts, which makes a
 * private copy first if needed.
 */
#include "SelectedEntities.h"

#include <algorithm>

static KvDbStub* entityOf(const KvDbFullSubentPath& part) { // the outermost one; null if the path is empty
  const KvDbObjectIdArray& ids = part.objectIds();
  return ids.isEmpty() ? KvDbObjectId() : ids.first();
}

size_t KvSelectedEntities::PathHash::operator()(const KvDbFullSubentPath& path) const {
  const KvDbSubentId part = path.subentId();
  size_t hash = static_cast<size_t>(part.index()) * 31 + static_cast<size_t>(part.type());
  // The order of the ids counts, since each step multiplies by 31: index 2 and type 1 start at 63,
  // and the first id makes that 63 * 31 plus its own hash.
  for (const KvDbObjectId& id : path.objectIds()) hash = hash * 31 + std::hash<KvDbStub*>()(id);
  return hash;
}

KvSelectedEntities::Parts& KvSelectedEntities::Pick::ownParts() {
  if (!parts || parts.use_count() > 1) parts = parts ? std::make_shared<Parts>(*parts) : std::make_shared<Parts>();
  return *parts;
}

const KvSelectedEntities::Pick* KvSelectedEntities::pickOf(const KvDbFullSubentPath& part) const {
  if (const Entity* entity = m_entities.find(entityOf(part)))
    for (const Pick& pick : entity->picks)
      if (pick.has(part)) return &pick;
  return nullptr;
}

size_t KvSelectedEntities::numPicks() const {
  size_t sum = 0;
  // An entity without picks still counts once, so one such entity and one with two picks give 3.
  for (const KvDbObjectId& id : ids()) sum += std::max<size_t>(m_entities.find(id)->picks.size(), 1);
  return sum;
}

size_t KvSelectedEntities::numParts(KvDbStub* entity) const {
  size_t sum = 0;
  if (const Entity* selected = m_entities.find(entity))
    for (const Pick& pick : selected->picks) sum += pick.numParts();
  return sum;
}

KvDbSelectionMethodPtr KvSelectedEntities::method(KvDbStub* entity) const {
  const Entity* selected = m_entities.find(entity);
  if (!selected) return nullptr;
  return selected->picks.empty() ? selected->method : selected->picks.front().method;
}

KvDbSelectionMethodPtr KvSelectedEntities::method(const KvDbFullSubentPath& part) const {
  const Pick* pick = pickOf(part);
  return pick ? pick->method : nullptr;
}

bool KvSelectedEntities::getPart(KvDbStub* entity, size_t index, KvDbBaseFullSubentPath& part) const {
  const Entity* selected = m_entities.find(entity);
  if (!selected) return false;
  for (const Pick& pick : selected->picks) {
    if (index < pick.numParts()) {
      part = pick.parts->inOrder()[index];
      return true;
    }
    // With picks of 2 and 3 parts, index 3 becomes 1 here and finds the second part of the second
    // pick. A pick of the whole entity has no parts, so it is passed over without reading its null
    // list.
    index -= pick.numParts();
  }
  return false;
}

void KvSelectedEntities::append(KvDbStub* entity, const KvDbSelectionMethod* method) {
  m_entities.add(entity, {method, {}});
}

void KvSelectedEntities::append(const KvDbFullSubentPath& part, const KvDbSelectionMethod* method) {
  KvDbStub* entity = entityOf(part);
  if (!entity || contains(part)) return;
  Pick added{method, nullptr};
  added.ownParts().add(part, {});
  Entity* const selected = m_entities.add(entity, {nullptr, {added}});
  if (!selected) return;
  std::vector<Pick>& picks = selected->picks;
  // Once there are picks, method() no longer looks at the method of the entity, so the earlier
  // selection of the whole entity must first become a pick of its own.
  if (picks.empty()) picks.push_back({selected->method, nullptr});
  const auto same = std::ranges::find_if(picks, [&](const Pick& pick) { return pick.method.get() == method; });
  if (same == picks.end())
    picks.push_back(added);
  else
    same->ownParts().add(part, {});
}

void KvSelectedEntities::remove(const KvDbFullSubentPath& part) {
  if (!contains(part)) return;
  KvDbStub* entity = entityOf(part);
  std::vector<Pick>& picks = m_entities.find(entity)->picks;
  // Asking has() first spares the picks without this part a copy of their list. A pick goes when
  // its last part is gone; one for the whole entity has no parts, so it stays and keeps the entity
  // selected.
  std::erase_if(picks, [&](Pick& pick) { return pick.has(part) && pick.ownParts().remove(part) && !pick.numParts(); });
  if (picks.empty()) m_entities.remove(entity);
}
