// Functions for properties that an object stores in xrecords of its extension dictionary.
#pragma once

#include "DbObject.h"
#include <functional>
#include <initializer_list>

class KvDbXrecord;

KvSmartPtr<KvDbXrecord> kvdbFindXrecord(const KvDbObject* owner, const KvChar* key); // null if there is none
// The values of the xrecord, which may be null, up to the first damaged one. The audit of the xrecord reports damage;
// what the library does with a drawing must not fail because of it.
KvResBufPtr kvdbReadableItems(const KvDbXrecord* xrecord);
// Returns null if there is no such xrecord, and only the readable items if it is damaged. Opens nothing for write.
KvResBufPtr kvdbXrecordItems(const KvDbObject* owner, const KvString& key);

// Throws the error code if an xrecord cannot store one of the items, for example a text that is too long. To refuse
// such a value before anything has changed.
void kvdbCheckXrecordItems(const KvResBuf* items);
// Replaces the items of the xrecord, which is created if necessary. Each element of `items` may be a chain. Throws
// eNoDatabase if the owner is not in a database, and the error code if an item cannot be stored.
void kvdbSetXrecordItems(KvDbObject* owner, const KvString& key, std::initializer_list<KvResBufPtr> items);

// --- xrecords for values that a file format cannot store. They are written when the object is converted for saving,
// and removed after loading. Unlike the groups of RoundTripRecord.h, each xrecord belongs to a single class. The owner
// must be open for write.
// Erases the xrecord, and the extension dictionary if that becomes empty.
void kvdbRemoveRecord(KvDbObject* owner, const KvString& key);
void kvdbWriteRecord(KvDbObject* owner, const KvString& key, const std::function<void(KvDbDxfFiler*)>& write);
// Passes the xrecord to `read` and removes it if that returns true. If `read` returns false or throws KvError, the
// xrecord remains, and an assertion fails.
void kvdbTakeRecord(KvDbObject* owner, const KvString& key, const std::function<bool(KvDbDxfFiler*)>& read);
