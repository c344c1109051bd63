// KvDmUtil: conversion of two dimension variables of old file versions, and the names of the built-in arrowheads.
#pragma once

#include "DbObjectId.h"
#include "KvString.h"

namespace KvDmUtil {

// --- DIMFIT was replaced by DIMATFIT and DIMTMOVE, and DIMUNIT by DIMLUNIT and DIMFRAC. Invalid values are treated
// like DIMFIT 3 and DIMUNIT 2.
int dimfit(int dimatfit, int dimtmove);
int dimatfit(int dimfit);
int dimtmove(int dimfit);
int dimunit(int dimlunit, int dimfrac);
int dimlunit(int dimunit);
int dimfrac(int dimunit);

// --- arrowheads, by the names of their blocks. The names are case-insensitive, and the leading underscore is optional.
bool isBuiltInArrow(const KvString& name);
bool isZeroLengthArrow(const KvString& name); // also accepts names with the prefix of an xref
KvString arrowName(KvDbObjectId block);       // without the underscore; empty if `block` is null
// Returns null if the drawing has no such block, and for the default arrowhead ("" or "."). Throws eNoDatabase if
// `database` is null.
KvDbObjectId findArrowId(const KvString& name, const KvDbDatabase* database);
// Like findArrowId, but creates the block of a built-in arrowhead if it is missing, unless the database works without
// the entity module.
KvDbObjectId getArrowId(const KvString& name, KvDbDatabase* database);

} // namespace KvDmUtil
