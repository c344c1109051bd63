#include "VariableChange.h"

bool replayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer) {
  switch (code) {
#define KV_DATABASE_RECORD(name, ...) case name:
#include "Undo/DatabaseRecords.def"
    return false; // a duplicate code does not compile
#define KV_HDR(N, T, Mode, Undo, ...)                                                                                  \
  KV_IF_REPLAYED(Mode, case Undo : database.set##N(readUndoValue<T>(filer)); return true;)
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, T, ...)                                                                                              \
  case kUndoDim##N:                                                                                                    \
    database.setDim##N(readUndoValue<T>(filer));                                                                       \
    return true;
#include "Variables/DimensionVariables.def"
  }
  return false;
}
