// Checks of values that entities and other objects hold, for readers of files and for audits.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGeVector3d.h"

class KvCmColor;
class KvDbAuditInfo;
class KvDbBaseHostAppServices;

// A normal as it should be: of length 1, and the Z axis for one that has no direction. One that was not is reported
// for the object of the id, if any: to the audit, or else as a warning to the host.
KvGeVector3d checkNormal(const KvGeVector3d& normal, KvDbAuditInfo* audit, KvDbObjectId id);

// True for an index from 0 to 256. Another is counted, reported if there is a host, and becomes "by layer" if the audit
// repairs. The report bears the name of the object and, unless it is 0, the message that says which colour of it.
bool kvDbAuditColorIndex(KvInt16& index, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host,
                         const KvDbObject* object = nullptr, KvUInt32 message = 0, KvUInt32 argument = 0);
// The same for a colour that is given by an index; others pass.
bool kvDbAuditColor(KvCmColor& color, KvDbAuditInfo* audit, KvDbBaseHostAppServices* host,
                    const KvDbObject* object = nullptr, KvUInt32 message = 0, KvUInt32 argument = 0);
