// Checks of property values, used by file readers and audits.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGeVector3d.h"

class KvCmColor;
class KvDbAuditInfo;
class KvDbBaseHostAppServices;
class KvDbFiler;
class KvDbEntityImpl;
class KvDbObject;
class KvObjectAudit;

// The implementation object of an entity; null for any other object, and for null.
KvDbEntityImpl* kvdbEntityImplOf(const KvDbObject* object);

// Returns the normal with length 1, or the Z axis if it has no direction. If the normal was invalid, this is reported
// for the object `id`, if any: to the audit or, if that is null, as a warning to the application.
KvGeVector3d checkNormal(const KvGeVector3d& normal, KvDbAuditInfo* audit, KvDbObjectId id);
void kvdbAuditNormal(KvObjectAudit& audit, KvGeVector3d& normal); // the same in the audit of an object
void kvdbRepairNormal(KvGeVector3d& normal, const KvDbFiler* filer, const KvDbObjectId& id); // of an object just read

// The layer "$AUDIT-BAD-LAYER", to which audits move entities without a valid layer. It is created if necessary.
KvDbObjectId getAuditBadLayerId(KvDbDatabase* database);

// Returns true if the index is from 0 to 256. Otherwise counts an error, reports it if `host` is not null, and sets the
// index to "by layer" if the audit repairs errors. The report contains the name of the object and, if `message` is not
// 0, that message, which identifies the colour.
bool kvDbAuditColorIndex(KvInt16& index, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host,
                         const KvDbObject* object = nullptr, KvUInt32 message = 0, KvUInt32 argument = 0);
// The same for a colour that is defined by an index. Returns true for all other colours.
bool kvDbAuditColor(KvCmColor& color, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host,
                    const KvDbObject* object = nullptr, KvUInt32 message = 0, KvUInt32 argument = 0);
