// Partial undo records of the database itself; DatabaseRecords.def lists them.
#pragma once

#include "DbDatabase.h"

enum KvDatabaseUndoCode : KvInt16 {
#define KV_DATABASE_RECORD(name, code, replay) name = code,
#include "DatabaseRecords.def"
};
#define KV_DATABASE_RECORD(name, code, replay) void replay(KvDbDatabase*, int, KvDbDwgFiler*);
#include "DatabaseRecords.def"

inline KvDbDwgFiler* kvdbBeginUndoRecord(KvDbDatabase* database, int code) { // null when no record is due
  return database->beginUndoRecord(KvDbDatabase::desc(), code);
}

// --- changes that concern several settings at once, each with one record

// The coordinate system of model space and that of paper space, as one change with the names "UCS" and "PUCS". False
// when it is the present one within the tolerance; nothing happens then.
bool kvdbSetUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                          const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView);
bool kvdbSetPaperUcsHeaderVars(KvDbDatabase* database, const KvGePoint3d& origin, const KvGeVector3d& xAxis,
                               const KvGeVector3d& yAxis, const KvDbObjectId& ucsName, int orthoView);

// Before and after a change of a variable whose value lives in other objects: undo then announces it to the application
// too.
void kvdbWriteSysVarGroupUndo(KvDbDatabase* database, const KvString& name, bool before);

// Before a stub is redirected to another one, or no longer is.
void kvdbWriteRedirectionAddedUndo(KvDbDatabase* database, const KvDbObjectId& id);
void kvdbWriteRedirectionRemovedUndo(KvDbDatabase* database, const KvDbObjectId& id);

// Pairs of a dimension variable's group code and its old value, closed by the code 0.
void kvdbWriteDimVarsUndoRecord(KvDbDatabase* database, KvResBufPtr chain);

// Texts and numbers that are reached by name only, USERS1 to USERS5 and BINDTYPE. Only the application hears of them.
void kvdbSetUserText(KvDbDatabase* database, int number, KvString text); // from 1
void kvdbSetBindType(KvDbDatabase* database, KvInt16 type);
