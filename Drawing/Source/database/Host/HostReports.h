// What the database tells its host about faults that it repairs.
#pragma once

#include "KvError.h"
#include "KvMessages.h"
#include "KvString.h"

class KvDbBaseHostAppServices;
class KvDbDatabase;
class KvDbFiler;
class KvDbObject;
class KvDbObjectId;

// The drawing's host. Without one, services that know the messages and speak to the trace.
KvDbBaseHostAppServices& kvdbHostOf(const KvDbDatabase* database);

void kvdbWarn(KvResult code, const KvDbObjectId& id); // to the host of that object's drawing, if it has one

// An error that reading has found and repaired: to the audit, or else as a warning to the host.
void kvdbReportRepair(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                      const KvString& validation, const KvString& repair);
// The same for a name that a DXF file uses and does not define. The host hears of each once; other filers tell nothing.
void kvdbReportUndefined(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                         const KvString& repair);
