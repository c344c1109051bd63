// A damaged file may have lost a dictionary, but not its entries. They still store their owner, but not their keys.
#pragma once

#include "DbObject.h"

// Adds the entry under its former key or, if that is not known, under its own name or, in the dictionary of named
// objects, that of its contents. If it has none, the key is generated.
void kvdbEnterLost(const KvDbObjectId& dictionary, KvDbObject* entry, KvString key = KvString());

// Dictionaries of named objects are recognised by the class of their first entry. Returns an empty text for all others.
KvString kvdbKeyByContent(const KvDbObject* entry);
