// The coordinate systems that are current in model space and in paper space. Each changes as a whole: UCSORG, UCSXDIR,
// UCSYDIR, UCSNAME and UCSORTHOVIEW together, announced as "UCS"; their paper-space twins as "PUCS". False when nothing
// changes.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGePoint3d.h"
#include "Ge/KvGeVector3d.h"

bool kvdbSetUcs(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis, const KvGeVector3d& yAxis,
                const KvDbObjectId& name, KvInt16 orthographicView);
bool kvdbSetPaperUcs(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                     const KvGeVector3d& yAxis, const KvDbObjectId& name, KvInt16 orthographicView);
