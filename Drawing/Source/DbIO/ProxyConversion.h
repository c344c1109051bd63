// Converts objects to proxies and back; see DbProxyObject.h.
#pragma once

#include "DbProxyObject.h"

KvDbProxyObjectPtr kvNewProxyOf(const KvDbObject& object, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);

// Replaces a proxy, which must be open for write, by an object of its original class. Returns that object in
// `original`, open for write and not composed yet.
KvResult kvReadOriginalOf(KvDbObject* proxy, KvDbObjectPtr& original);
KvResult kvResurrect(KvDbObject* proxy); // also composes and closes the object
