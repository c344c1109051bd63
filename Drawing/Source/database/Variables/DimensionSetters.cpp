#include "Objects/JoiningDrawings.h"
#include "SysVarValidator.h"
#include "VariableChange.h"
#include <cfloat>

// While an undo record is replayed, the old value is stored without a check.
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  void KvDbDatabase::setDim##N(T value) {                                                                              \
    static constexpr KvVariable variable{L"dim" #N, kUndoDim##N,                                                       \
                                         &KvDbDatabaseReactor::headerSysVar_dim##N##_WillChange,                       \
                                         &KvDbDatabaseReactor::headerSysVar_dim##N##_Changed};                         \
    if (!isUndoing()) KvSysVarValidator<T>(this, variable.name, value).Check;                                          \
    T& stored = KvDbDrawingSettings::of(this).m_dim##N;                                                                \
    if (!(stored == value)) kvdbChangeVariable(*this, variable, stored, kvdbValueWithin(this, std::move(value)));      \
  }
#include "Variables/DimensionVariables.def"
