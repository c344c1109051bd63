// For properties that an object keeps in xrecords of its extension dictionary.
#pragma once

#include "DbObject.h"
#include <functional>
#include <initializer_list>

// Null without such an xrecord; of a damaged one, what can be read. Opens nothing for write and creates nothing.
KvResBufPtr kvdbXrecordItems(const KvDbObject* owner, const KvString& key);

// Replaces the items, and makes the xrecord if need be. Each of `items` may be a list. eNoDatabase outside a drawing.
void kvdbSetXrecordItems(KvDbObject* owner, const KvString& key, std::initializer_list<KvResBufPtr> items);

// --- records that hold, from an object's conversion for a file until it is loaded, what the file's fields have no
// place for. Unlike the groups of RoundTripRecord.h, each belongs to one writer as a whole. The owner is open for
// write.
void kvdbRemoveRecord(KvDbObject* owner, const KvString& key); // an extension dictionary that becomes empty goes too
void kvdbWriteRecord(KvDbObject* owner, const KvString& key, const std::function<void(KvDbDxfFiler*)>& write);
// The record is removed when `read` answers true. It stays when that answers false or throws KvError, which is
// asserted.
void kvdbTakeRecord(KvDbObject* owner, const KvString& key, const std::function<bool(KvDbDxfFiler*)>& read);
