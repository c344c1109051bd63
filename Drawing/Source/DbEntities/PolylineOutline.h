#pragma once

#include "DbObjectId.h"
#include "KvArray.h"

class KvGeMatrix3d;
class KvGePoint2d;

KvResult kvdbOutlineOfPolyline(const KvDbObjectId& polyline, KvArray<KvGePoint2d>& outline,
                               const KvGeMatrix3d& fromWorld);
