/*
 * Turns the tables of records and variables into one switch over undo codes, so that a new row
 * gets its case without a change here. Codes of the database's other records leave before the
 * filer is touched.
 */
#include "VariableChange.h"

bool kvdbReplayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer) {
  switch (code) {
#define KV_DATABASE_RECORD(name, ...) case name:
#include "Undo/DatabaseRecords.def"
    return false; // a duplicate code does not compile
#define KV_HDR(N, T, Mode, Undo, ...)                                                                                  \
  KV_IF_REPLAYED(Mode, case Undo : database.set##N(kvdbReadUndoValue<T>(filer)); return true;)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, T, ...)                                                                                              \
  case kUndoDim##N:                                                                                                    \
    database.setDim##N(kvdbReadUndoValue<T>(filer));                                                                   \
    return true;
#include "Variables/DimensionVariables.def"
  }
  // A code that is in none of the tables ends here, also with nothing read.
  return false;
}
