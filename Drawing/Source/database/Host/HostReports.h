// Reporting repaired errors to the application.
#pragma once

#include "KvError.h"
#include "KvMessages.h"
#include "KvString.h"

class KvDbAuditInfo;
class KvDbBaseHostAppServices;
class KvDbDatabase;
class KvDbFiler;
class KvDbObject;
class KvDbObjectId;

// Returns the services of the drawing's application, or default services that write messages to the trace.
KvDbBaseHostAppServices& kvdbHostOf(const KvDbDatabase* database);

// Sends a warning to the application of the object's drawing; does nothing if there is none.
void kvdbWarn(KvResult code, const KvDbObjectId& id);

// Marks an object as different from its file record, because a value was repaired while reading. The functions below do
// this too. Does nothing for a null id.
void kvdbNoteRepaired(const KvDbObjectId& id);

// Reports an error that was found and repaired while reading: to the audit or, if there is none, as a warning to the
// application.
void kvdbReportRepair(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                      const KvString& validation, const KvString& repair);
void kvdbReportRepair(KvDbAuditInfo* audit, const KvDbObject* object, const KvString& value, const KvString& validation,
                      const KvString& repair);
// Warns the application that a file has no place for a value; once for each message and file. Does nothing for filers
// in memory.
void kvdbWarnOfLoss(const KvDbFiler* filer, KvMessage message);
// The same for a name that a DXF file uses but does not define. Without an audit, the application gets only one warning
// for each name when a DXF file is loaded, and none otherwise.
void kvdbReportUndefined(const KvDbFiler* filer, const KvDbObject* object, const KvString& value,
                         const KvString& repair);
