// The hooks of system variables; KvSysVarInfo::hook says what they promise. All throw eNullObject without a value, and
// those of objects eNoDatabase without a drawing.
#pragma once

#include "DbSysVarInfo.h"

using KvSysVarHook = void(KvDbDatabase* database, KvResBuf* value, int direction);

// --- to 16-bit numbers: a switch, which takes back 0 and 1 only; a byte, from 0 to 255
KvSysVarHook map_type_KVTBOOL, map_type_KVTUINT8;

// --- to texts
KvSysVarHook map_type_KVTCOLOR, map_type_KVTCODEPAGE, map_type_KVTCHAR;

// --- to the names of objects. No object has the empty name, unless another one is given here.
KvSysVarHook map_type_KVTLAYERID, map_type_KVTTEXTSTYLEID, map_type_KVTLINETYPEID, map_type_KVTDIMSTYLEID;
KvSysVarHook map_type_KVTMATERIALID, map_type_KVTVISUALSTYLEID, map_type_LAYOUT;
KvSysVarHook map_type_KVTARROWID;                                           // makes a built-in one; "." is none, too
KvSysVarHook map_type_KVTMLSTYLEID;                                         // an unknown name is no object
KvSysVarHook map_type_KVTUCSID;                                             // "."
KvSysVarHook map_type_KVTTABLESTYLEID, map_type_KVTMLEADERSTYLEID;          // "Standard"
KvSysVarHook map_type_KVTDETAILVIEWSTYLEID, map_type_KVTSECTIONVIEWSTYLEID; // "Imperial24" or "Metric50"
KvSysVarHook map_type_UCSNAME; // outward only; the numbers of orthographic systems become "*TOP*" and so on

void map_type_TABLE_RECORD_ID(const KvDbObjectId& table, KvResBuf* value, int direction, const KvChar* noneName);
// An entry that has noneName goes first.
void map_type_DICT_ITEM_ID(const KvDbObjectId& dictionary, KvResBuf* value, int direction, const KvChar* noneName);
