// Plots and named views of windows, for code that knows no database classes; see KvDbBaseDatabasePE.
#pragma once

#include "DbObjectId.h"
#include "Ge/KvGeBoundBlock3d.h"
#include "Gs/KvGsDCRect.h"
#include "KvArray.h"
#include "KvString.h"

class KvGsDevice;

void kvdbApplyLayoutSettings(KvGsDCRect& clip, KvGsDevice* device, KvDbDatabase* drawing, KvUInt32 extentsFlags,
                             KvUInt32 dpi);
void kvdbZoomToExtents(const KvGsDCRect& size, KvGsDevice* device, KvDbDatabase* drawing, KvGeBoundBlock3d& extents,
                       KvUInt32 extentsFlags);
void kvdbPutNamedViewInfo(KvDbDatabase* drawing, const KvDbObjectId& layout, KvArray<KvString>& names,
                          KvArray<KvGePoint3d>& corners, KvGsDevice* device);
