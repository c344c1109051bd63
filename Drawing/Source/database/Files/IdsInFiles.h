// What a file may refer to. It must not refer to objects that it does not contain. Everything that writes references or
// names of records to files gets them here.
#pragma once

#include "DbObjectId.h"
#include <map>

class KvDbFiler;
class KvXDataIteratorImpl;

// Whether a file that is being written contains the object. It has none whose owner is left out.
inline bool kvdbIsInFile(const KvDbObjectId& id) { return !id.isNull() && !id->isObjectEffectivelyErased(); }

// Returns the object itself or, for an erased record, its stand-in (see kvdbStandInFor); null if the file contains
// neither.
KvDbObjectId kvdbNeededInFile(const KvDbDatabase* drawing, const KvDbObjectId& id);
// For each erased record to which file records have referred, the id that a new file has in its place.
std::map<KvDbObjectId, KvDbObjectId> kvdbStandInsInFile(const KvDbDatabase* drawing);
// Returns the id to which a file refers in the place of this one. That is the same one, its stand-in if it is needed,
// or, for an object of an xref, the one of the drawing itself; null if the file contains none of them. `filer` must
// write a file of a drawing.
KvDbObjectId kvdbIdInFile(const KvDbFiler* filer, KvDbObjectId id, bool isNeeded);

// The following functions do the same if the filer writes a file of a drawing. For other filers, nothing is replaced.

// Each handle in the rest of the extended data or xrecord.
void kvdbReplaceHandlesForFile(const KvDbFiler* filer, KvXDataIteratorImpl items);
// For a record, which is needed.
KvDbObjectId kvdbRecordForFiler(const KvDbFiler* filer, const KvDbObjectId& record);
// For a record to which a DXF group refers by its name; empty if there is none.
KvString kvdbNameForFiler(const KvDbFiler* filer, const KvDbObjectId& record);
