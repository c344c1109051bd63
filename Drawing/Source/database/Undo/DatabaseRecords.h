// Partial undo records of the database itself; DatabaseRecords.def lists them.
#pragma once

#include "DbDatabase.h"
#include "PartialRecord.h"

enum KvDatabaseUndoCode : KvInt16 {
#define KV_DATABASE_RECORD(name, code, replay) name = code,
#include "DatabaseRecords.def"
};
#define KV_DATABASE_RECORD(name, code, replay) void replay(KvDbDatabase*, int, KvDbDwgFiler*);
#include "DatabaseRecords.def"

inline KvDbDwgFiler* kvdbBeginUndoRecord(KvDbDatabase* database, int code) { // null if no record is due
  return database->beginUndoRecord(KvDbDatabase::desc(), code);
}

// --- changes that concern several settings at once, each with one record

// Set the coordinate system of model space or of paper space as one change; reactors get the names "UCS" and "PUCS".
// Return false, and change nothing, if it equals the present one within the tolerance.
bool kvdbSetUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                          const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView);
bool kvdbSetPaperUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                               const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView);

// For a variable whose value is stored in other objects: call it before and after the change, so that undo notifies the
// application of the variable too.
void kvdbWriteSysVarGroupUndo(KvDbDatabase* database, const KvString& name, bool before);

// Call these before a stub is redirected to another one, or before that ends.
void kvdbWriteRedirectionAddedUndo(KvDbDatabase* database, const KvDbObjectId& id);
void kvdbWriteRedirectionRemovedUndo(KvDbDatabase* database, const KvDbObjectId& id);

// Sets a value that has no setter, and records the old one: a variable such as TRACEMODE or UCSORTHOREF, or the id of a
// table or of the named-object dictionary, by the name of its class.
void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, const KvDbObjectId& id);
void kvdbSetPlainValue(KvDbDatabase* database, const KvString& name, KvInt64 number);

// `chain` has pairs of a dimension variable's group code and its old value.
void kvdbWriteDimVarsUndoRecord(KvDbDatabase* database, KvResBufPtr chain);

// USERS1 to USERS5 and BINDTYPE, which are accessible by name only. Only application events are sent, no database
// events.
void kvdbSetUserText(KvDbDatabase* database, int number, KvString text); // number: 1 to 5
void kvdbSetBindType(KvDbDatabase* database, KvInt16 type);
