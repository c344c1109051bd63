// From objects to proxies and back; see DbProxyObject.h.
#pragma once

#include "DbProxyObject.h"

KvDbProxyObjectPtr kvNewProxyOf(const KvDbObject& object, KvDb::DwgVersion version, KvDb::MaintReleaseVer maintRelease);

// The proxy, open for write, hands over to an object of its real class. That is `original` then: open for write, and as
// it has been read, not composed yet.
KvResult kvReadOriginalOf(KvDbObject* proxy, KvDbObjectPtr& original);
KvResult kvResurrect(KvDbObject* proxy); // the same, composed and closed
