// Xrecords in which an object keeps, from its conversion for a file until it is loaded, what the file's fields have no
// place for. Unlike the groups of RoundTripRecord.h, each of these belongs to one writer as a whole.
#pragma once

#include "DbXrecDxfFiler.h"
#include <functional>

// The owner is open for write. An extension dictionary that becomes empty goes too.
void kvdbRemoveRecord(KvDbObject* owner, const KvString& key);
void kvdbWriteRecord(KvDbObject* owner, const KvString& key, const std::function<void(KvDbDxfFiler*)>& write);
// The record is removed when `read` answers true. It stays when that answers false or throws KvError, which is
// asserted.
void kvdbTakeRecord(KvDbObject* owner, const KvString& key, const std::function<bool(KvDbDxfFiler*)>& read);
