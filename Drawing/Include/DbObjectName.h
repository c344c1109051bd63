// Short texts that name objects in messages: "AcDbLayerTableRecord(1F)"; and names for things that must have one but
// have none.
#pragma once

#include "DbObjectId.h"

class KvDbBaseHostAppServices;

KvString kvDbGetHandleName(const KvDbHandle& handle); // "(1F)"
KvString kvDbGetObjectIdName(const KvDbObjectId& id); // "(0)" for null
KvString kvDbGetObjectName(const KvDbObject* object); // "Null" for null
KvString kvDbGenerateName(const KvDbObjectId& id, KvDbBaseHostAppServices* services);
KvString kvDbGenerateName(KvUInt32 number, KvDbBaseHostAppServices* services);
