// The layer states of xrefs. While an xref is loaded, the host drawing has copies of them, under names such as
// "Site__Night", which contain only the layers of that xref. They are not saved.
#pragma once

#include "DbObjectId.h"

class KvDbIdMapping;

// --- loading
// Copies the linetypes that the states need, so that the mapping contains them.
void kvdbCloneLinetypesOfLayerStates(KvDbIdMapping& idMap);
// Called after the ids have been translated. States that the host drawing already has are not copied.
void kvdbCopyXrefLayerStates(KvDbIdMapping& idMap);

// --- removing. `block` is that of the xref, or null for all xrefs.
void kvdbEraseXrefLayerStates(KvDbDatabase* host, const KvDbObjectId& block);

// --- binding: the states become part of the host drawing, with all their layers
void kvdbCloneLayerStates(KvDbIdMapping& idMap);
// Called after the translation. States of other programs may contain names, which are replaced.
void kvdbRenameLayersOfClonedStates(KvDbIdMapping& idMap);
