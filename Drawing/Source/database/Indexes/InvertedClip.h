// What the ring that stands for an inverted clip in files must enclose. The ring itself is made by
// kvdbComputeInvertedClip (DbSpatialFilter.h).
#pragma once

#include "DbObject.h"
#include "Ge/KvGeExtents2d.h"

// The frame: `outline` is enlarged by what the object draws, in the coordinates that `fromWorld` transforms to, and a
// margin of 5 %. It reaches no farther than 1e10; unbounded lines and xrefs that are not loaded count as that large.
KvGeExtents2d calcExtentsForSpatialFilter(const KvDbObject* object, const KvGeMatrix3d& fromWorld,
                                          const KvGeExtents2d& outline);
