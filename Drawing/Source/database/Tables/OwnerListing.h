// An object is in the list of its owner: a dictionary, a symbol table, a block, or an entity that owns others. In
// damaged drawings, an object can be in the lists of several others, or its owner does not list it.
#pragma once

#include "DbObjectId.h"
#include "KvScopedValue.h"
#include <unordered_map>
#include <unordered_set>

class KvDbSymbolTable;

// Whether it is one of the drawing's own tables, or its named-object dictionary. Their owner is null.
bool kvdbBelongsToDrawing(const KvDbObjectId& id);
// Whether the owner has the object in its list, or refers to it as its own. Returns true if the owner refuses to be
// opened, for entities whose owner has not read its list yet (in partially opened AC1015 files), and for the tables and
// the named-object dictionary, which belong to the drawing itself.
bool kvdbIsListedByOwner(const KvDbObjectId& id);
bool kvdbIsListedIn(const KvDbSymbolTable* table, const KvDbObjectId& record);
// Audits and the recovery of DXF files ask about many objects of the same owner. While an object of this class
// exists, the two functions above remember, for this thread, what they read of a table or of an owner without a list.
class KvDbKnownOwners {
public:
  KvDbKnownOwners();
  bool isOwned(const KvDbObject* owner, const KvDbObjectId& id);

private:
  const KvScopedValue<KvDbKnownOwners*> m_current;
  std::unordered_map<KvDbStub*, std::unordered_set<KvDbStub*>> m_owned;
};
// Whether the object is the owner of the other one, or of its owner, and so on. Also returns true for the object
// itself, and if the owners form a cycle or a chain that is too long to tell.
bool kvdbMayBeOwnerOf(const KvDbObjectId& id, const KvDbObjectId& other);
// Makes `owner`, which lists the object, its owner. A dictionary that was the owner before loses its entry.
void kvdbClaimListed(const KvDbObjectId& owner, const KvDbObjectId& id);
