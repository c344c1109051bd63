#include "VariableChange.h"

bool replayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer) {
  switch (code) {
  case kUndoFileVersion: {
    const auto version = static_cast<KvDb::DwgVersion>(filer.rdInt16());
    kvDbSetCurrentVersion(&database, version, static_cast<KvDb::MaintReleaseVer>(filer.rdInt16()));
    return true;
  }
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
