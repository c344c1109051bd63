// Clips that show what lies outside their outline, for files: their format only knows clips that show the inside. An
// inverted clip is saved as a ring that encloses the part to be shown, and its own outline is stored in the round-trip
// record of the filter.
#pragma once

#include "DbObject.h"
#include "Ge/KvGeExtents2d.h"
#include "KvArray.h"

// Makes the ring: it runs along the frame and, through a slit of 4e-5, around the outline. If the outline reaches
// beyond the frame, the ring does too. Returns false if the outline encloses no area or has coordinates that are not
// finite.
bool kvdbComputeInvertedClip(const KvArray<KvGePoint2d>& outline, const KvGeExtents2d& frame,
                             KvArray<KvGePoint2d>& ring);

// Stores both outlines.
void kvdbDecomposeInvertedClip(KvDbObject* filter, const KvArray<KvGePoint2d>& outline,
                               const KvArray<KvGePoint2d>& ring);
// Removes what was stored, and sets `outline`. Returns false, and leaves `outline` unchanged, if nothing was stored or
// another program has changed the ring.
bool kvdbComposeInvertedClip(KvDbObject* filter, const KvArray<KvGePoint2d>& ring, KvArray<KvGePoint2d>& outline);

// The frame: `outline` is enlarged by what the object draws, in the coordinates that `fromWorld` transforms to, and a
// margin of 5 %. It reaches no farther than 1e10; unbounded lines and xrefs that are not loaded count as that large.
KvGeExtents2d calcExtentsForSpatialFilter(const KvDbObject* object, const KvGeMatrix3d& fromWorld,
                                          const KvGeExtents2d& outline);
