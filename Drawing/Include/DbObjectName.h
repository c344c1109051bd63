// Short names of objects for messages, such as "AcDbLayerTableRecord(1F)", and generated names for objects that must
// have a name but lack one.
#pragma once

#include "DbObjectId.h"

class KvDbBaseHostAppServices;

KvString kvDbGetHandleName(const KvDbHandle& handle); // "(1F)"
KvString kvDbGetObjectIdName(const KvDbObjectId& id); // "(0)" for a null id
KvString kvDbGetObjectName(const KvDbObject* object); // "Null" for a null pointer
// A text from the message table of `services`, which may be null, followed by "_" and the handle or the number.
KvString kvDbGenerateName(const KvDbObjectId& id, KvDbBaseHostAppServices* services);
KvString kvDbGenerateName(KvUInt32 number, KvDbBaseHostAppServices* services);
