// KvDmUtil: two dimension settings of old drawings translated to and from today's, and the names of the built-in
// arrowheads.
#pragma once

#include "DbObjectId.h"
#include "KvString.h"

namespace KvDmUtil {

// --- DIMFIT was split into DIMATFIT and DIMTMOVE, DIMUNIT into DIMLUNIT and DIMFRAC. Numbers that do not exist count
// as DIMFIT 3 and DIMUNIT 2.
int dimfit(int dimatfit, int dimtmove);
int dimatfit(int dimfit);
int dimtmove(int dimfit);
int dimunit(int dimlunit, int dimfrac);
int dimlunit(int dimunit);
int dimfrac(int dimunit);

// --- arrowheads by the names of their blocks, with or without the leading underscore, case ignored
bool isBuiltInArrow(const KvString& name);
bool isZeroLengthArrow(const KvString& name); // also behind the prefix of an external reference
KvString arrowName(KvDbObjectId block);       // without the underscore; empty for null
// Null when the drawing has no such block, and for the default arrow: "" or ".". eNoDatabase for null.
KvDbObjectId findArrowId(const KvString& name, const KvDbDatabase* database);
// The same, but the entity module makes a built-in one that is missing, unless the drawing uses the core only.
KvDbObjectId getArrowId(const KvString& name, KvDbDatabase* database);

} // namespace KvDmUtil
