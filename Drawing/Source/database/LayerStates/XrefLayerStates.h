// The layer states of xrefs. While an xref is loaded, the host drawing has copies of them, under names such as
// "Site__Night", which contain only the layers of that xref. They are not saved. A state that the user changes or
// renames becomes part of the host drawing.
#pragma once

#include "DbObjectId.h"

class KvDbIdMapping;

// --- loading
// Called after the ids have been translated. States that the host drawing already has are not copied.
void kvdbCopyXrefLayerStates(KvDbIdMapping& idMap);
void kvdbRenameXrefLayerStates(const KvDbObjectId& block, const KvString& formerName); // after the block was renamed

// --- removing. `block` is that of the xref, or null for all xrefs.
void kvdbEraseXrefLayerStates(KvDbDatabase* host, const KvDbObjectId& block);

// --- copying a drawing into another one, which gets the states with all their layers
void kvdbPairLayerStates(KvDbIdMapping& idMap); // call this before copying objects
void kvdbCloneLayerStates(KvDbIdMapping& idMap);
void kvdbCloneLinetypesOfLayerStates(KvDbIdMapping& idMap); // unless all linetypes are copied anyway
// Called after binding an xref, with its name. Replaces the names of layers that states of other programs may contain,
// and the names of the states in named views.
void kvdbRenameBoundLayerStates(KvDbIdMapping& idMap, const KvString& xref);
