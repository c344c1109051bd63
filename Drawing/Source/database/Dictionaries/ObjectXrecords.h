// For properties that an object keeps in xrecords of its extension dictionary.
#pragma once

#include "DbObject.h"
#include <initializer_list>

// Null without such an xrecord; of a damaged one, what can be read. Opens nothing for write and creates nothing.
KvResBufPtr kvdbXrecordItems(const KvDbObject* owner, const KvString& key);

// Replaces the items, and makes the xrecord if need be. Each of `items` may be a list. eNoDatabase outside a drawing.
void kvdbSetXrecordItems(KvDbObject* owner, const KvString& key, std::initializer_list<KvResBufPtr> items);
