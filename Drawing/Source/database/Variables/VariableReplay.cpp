#include "CurrentUcs.h"
#include "VariableChange.h"

bool replayVariable(KvDbDatabase& database, KvInt16 code, KvDbDwgFiler& filer) {
  switch (code) {
  case kUndoFileVersion: {
    const auto version = static_cast<KvDb::DwgVersion>(filer.rdInt16());
    kvDbSetCurrentVersion(&database, version, static_cast<KvDb::MaintReleaseVer>(filer.rdInt16()));
    return true;
  }
  case kUndoUcs:
  case kUndoPaperUcs: {
    const KvGePoint3d origin = filer.rdPoint3d();
    const KvGeVector3d xAxis = filer.rdVector3d(), yAxis = filer.rdVector3d();
    const KvDbObjectId name = filer.rdHardPointerId();
    const auto set = code == kUndoUcs ? kvdbSetUcs : kvdbSetPaperUcs;
    set(&database, origin, xAxis, yAxis, name, filer.rdInt16());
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
