#include "OwnerListing.h"

#include "DbDatabase.h"
#include "DbDictionary.h"
#include "DbDrawingTables.h"
#include "DbDwgClassMap.h"
#include "DbSymbolTable.h"
#include "Filers/IdFiler.h"
#include "Objects/DbObjectImpl.h"
#include "Objects/ObjectContainer.h"
#include <algorithm>
#include <array>
#include <unordered_set>

namespace {

// The markers of a block are not in its list, and neither is the end of a sequence.
bool isMarker(const KvDbObjectId& id) {
  return std::ranges::any_of(std::array{kBlockBeginClass, kBlockEndClass, kSequenceEndClass},
                             [&](KvUInt16 type) { return kvdbIsOfDwgClass(id.objectClass(), type); });
}

// Finds the object among those that another one owns without a list, such as the sun of a view.
class OwnershipSearch : public KvStaticRxObject<KvIdFiler> {
public:
  OwnershipSearch(const KvDbObject* owner, const KvDbObjectId& id) : m_pDatabase(owner->database()), m_id(id) {
    owner->dwgOutFields(this);
  }
  bool isFound() const { return m_isFound; }
  KvDbDatabase* database() const override { return m_pDatabase; }
  void wrId(KvDb::ReferenceType kind, const KvDbObjectId& id) override {
    m_isFound |= id == m_id && (kind == KvDb::kSoftOwnershipRef || kind == KvDb::kHardOwnershipRef);
  }

private:
  KvDbDatabase* m_pDatabase;
  KvDbObjectId m_id;
  bool m_isFound = false;
};

} // namespace

bool kvdbBelongsToDrawing(const KvDbObjectId& id) {
  const auto slots = KvDbDrawingTables::of(id.database()).slots();
  return id == id.database()->getNamedObjectsDictionaryId() ||
         std::ranges::any_of(slots, [&](const auto& slot) { return *slot.id == id; });
}

bool kvdbIsListedByOwner(const KvDbObjectId& id) {
  if (kvdbBelongsToDrawing(id)) return true;
  const KvDbObjectId ownerId = id->ownerId();
  const KvDbObjectPtr owner = ownerId.openObject();
  if (owner.isNull()) return !ownerId.isErased();
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(owner); !dictionary.isNull())
    return dictionary->has(id);
  if (const KvDbSymbolTablePtr table = KvDbSymbolTable::cast(owner); !table.isNull()) return table->has(id);
  if (owner->extensionDictionary() == id) return true;
  KvObjectContainer* list = kvdbContainerOf(KvDbSystemInternals::getImpl(owner));
  return list ? isMarker(id) || list->isListed(id) : OwnershipSearch(owner, id).isFound();
}

bool kvdbIsOwnerOf(const KvDbObjectId& id, const KvDbObjectId& other) {
  std::unordered_set<KvDbStub*> met; // owners in a damaged drawing can form a cycle
  for (KvDbObjectId each = other; !each.isNull() && met.insert(each).second; each = each->ownerId())
    if (each == id) return true;
  return false;
}

void kvdbClaimListed(const KvDbObjectId& owner, const KvDbObjectId& id) {
  const KvDbObjectId former = id->ownerId();
  KvDbObjectImpl::changeOwner(id, owner);
  if (const KvDbDictionaryPtr dictionary = KvDbDictionary::cast(former.openObject());
      !dictionary.isNull() && dictionary->has(id))
    KvDbDictionaryPtr(former.safeOpenObject(KvDb::kForWrite))->remove(id);
}
