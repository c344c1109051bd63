/*
 * Answers whether the owner of an object really lists it, and corrects the owner if another object
 * does. The test depends on the kind of owner: dictionaries and symbol tables are asked directly,
 * containers through their entity list, and others through the ids that they own. While a
 * KvDbKnownOwners exists, a pointer for each thread leads the checks of tables and of owners
 * without a list to its remembered sets.
 */
#include "OwnerListing.h"

#include "Blocks/EntityContainer.h"
#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingTables.h"
#include "DbDwgClassMap.h"
#include "DbSymUtl.h"
#include "DbSymbolTable.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ReferencedIds.h"
#include <algorithm>
#include <array>

namespace {

// The markers of a block are not in its list, and neither is the end of a sequence.
bool isMarker(const KvDbObjectId& id) {
  return std::ranges::any_of(std::array{kBlockBeginClass, kBlockEndClass, kSequenceEndClass},
                             [&](KvUInt16 type) { return kvdbIsOfDwgClass(id.objectClass(), type); });
}

thread_local KvDbKnownOwners* t_pKnownOwners = nullptr;

} // namespace

// --- what audits have read of owners: tables, and objects without a list, such as a view that has a sun

KvDbKnownOwners::KvDbKnownOwners() : m_current(t_pKnownOwners, this) {}

bool KvDbKnownOwners::isOwned(const KvDbObject* owner, const KvDbObjectId& id) {
  // The first question about an owner reads all its ids; later ones use that set, and do not see
  // what the owner has gained since.
  const auto [known, isNew] = m_owned.try_emplace(owner->objectId());
  if (isNew) {
    const KvDbObjectIdArray ids = kvdbOwnedIds(owner);
    known->second.insert(ids.begin(), ids.end());
  }
  return known->second.contains(id);
}

// --- all owners

bool kvdbBelongsToDrawing(const KvDbObjectId& id) {
  const auto slots = KvDbDrawingTables::of(id.database()).slots();
  return id == id.database()->getNamedObjectsDictionaryId() ||
         std::ranges::any_of(slots, [&](const auto& slot) { return *slot.id == id; });
}

bool kvdbIsListedByOwner(const KvDbObjectId& id) {
  // This must come first: these objects have a null owner, so the search below could not find a
  // list.
  if (kvdbBelongsToDrawing(id)) return true;
  const KvDbObjectId ownerId = id->ownerId();
  const KvDbObjectPtr owner = ownerId.openObject();
  // An owner that cannot be opened gets the benefit of the doubt, unless it is erased.
  if (owner.isNull()) return !ownerId.isErased();
  // The owner refers to its extension dictionary separately, not through its list.
  if (owner->extensionDictionary() == id) return true;
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(owner); !dictionary.isNull())
    return dictionary->has(id);
  if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(owner); !table.isNull()) return kvdbIsListedIn(table, id);
  KvEntityContainer* list = KvDbSystemInternals::getImpl(owner)->entContainer();
  if (!list) return t_pKnownOwners ? t_pKnownOwners->isOwned(owner, id) : kvdbOwnedIds(owner).contains(id);
  // Only entities are excused by a list that is not fully read; other objects must be in it.
  const bool isUnread = !list->isFullyLoaded() && id.objectClass()->isDerivedFrom(KvDbEntity::desc());
  return isUnread || isMarker(id) || list->isListed(id);
}

bool kvdbIsListedIn(const KvDbSymbolTable* table, const KvDbObjectId& record) {
  if (!t_pKnownOwners) return table->has(record);
  // The remembered set may be older than the table, for example after an audit has added a record.
  // A miss is therefore checked by name in the table itself.
  return t_pKnownOwners->isOwned(table, record) || table->getAt(KvDbSymUtil::getSymbolName(record)) == record;
}

bool kvdbMayBeOwnerOf(const KvDbObjectId& id, const KvDbObjectId& other) {
  constexpr int kDeepest = 1000; // sound drawings have about ten levels
  KvDbObjectId each = other;
  for (int level = 0; level < kDeepest && !each.isNull(); ++level, each = each->ownerId())
    if (each == id) return true;
  // An id that is not null here means that the limit was reached, as in a cycle, so the answer is
  // a cautious yes.
  return !each.isNull();
}

void kvdbClaimListed(const KvDbObjectId& owner, const KvDbObjectId& id) {
  // Read this before changeOwner, which replaces it.
  const KvDbObjectId former = id->ownerId();
  KvDbObjectImpl::changeOwner(id, owner);
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(former.openObject());
      !dictionary.isNull() && dictionary->has(id))
    KvDbDictionaryPtr(former.safeOpenObject(KvDb::kForWrite))->remove(id);
}
