// The hooks of system variables; see KvSysVarInfo::hook. All throw eNullObject if `value` is null. Those of objects
// throw eNoDatabase if `database` is null.
#pragma once

#include "DbSysVarInfo.h"

using KvSysVarHook = void(KvDbDatabase* database, KvResBuf* value, int direction);

// --- to 16-bit integers: a switch, which only accepts 0 and 1, and a byte from 0 to 255
KvSysVarHook map_type_KVTBOOL, map_type_KVTUINT8;

// --- to strings
KvSysVarHook map_type_KVTCOLOR, map_type_KVTCODEPAGE, map_type_KVTCHAR;

// --- to the names of objects. The null id has an empty name, unless another one is given here.
KvSysVarHook map_type_KVTLAYERID, map_type_KVTTEXTSTYLEID, map_type_KVTLINETYPEID, map_type_KVTDIMSTYLEID;
KvSysVarHook map_type_KVTMATERIALID, map_type_KVTVISUALSTYLEID, map_type_LAYOUT;
KvSysVarHook map_type_KVTARROWID;                                  // creates built-in arrowheads; also accepts "."
KvSysVarHook map_type_KVTMLSTYLEID;                                // an unknown name gives the null id
KvSysVarHook map_type_KVTUCSID;                                    // "."
KvSysVarHook map_type_KVTTABLESTYLEID, map_type_KVTMLEADERSTYLEID; // "Standard"
KvSysVarHook map_type_KVTDETAILVIEWSTYLEID, map_type_KVTSECTIONVIEWSTYLEID; // "Imperial24" or "Metric50"
KvSysVarHook map_type_UCSNAME; // only outward; the number of an orthographic UCS becomes "*TOP*" and so on

void map_type_TABLE_RECORD_ID(const KvDbObjectId& table, KvResBuf* value, int direction, const KvChar* noneName);
// An entry with the name `noneName` has priority.
void map_type_DICT_ITEM_ID(const KvDbObjectId& dictionary, KvResBuf* value, int direction, const KvChar* noneName);
