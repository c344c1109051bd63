// An object is in the list of its owner: a dictionary, a symbol table, a block, or an entity that owns others. In
// damaged drawings, an object can be in the lists of several others, or its owner does not list it.
#pragma once

#include "DbObjectId.h"

// Whether it is one of the drawing's own tables, or its named-object dictionary. Their owner is null.
bool kvdbBelongsToDrawing(const KvDbObjectId& id);
// Whether the owner has the object in its list, or refers to it as its own. Returns true if the owner refuses to be
// opened, and for the tables and the named-object dictionary, which belong to the drawing itself.
bool kvdbIsListedByOwner(const KvDbObjectId& id);
// Whether the object is the owner of the other one, or of its owner, and so on. Also returns true for the object
// itself.
bool kvdbIsOwnerOf(const KvDbObjectId& id, const KvDbObjectId& other);
// Makes `owner`, which lists the object, its owner. A dictionary that was the owner before loses its entry.
void kvdbClaimListed(const KvDbObjectId& owner, const KvDbObjectId& id);
