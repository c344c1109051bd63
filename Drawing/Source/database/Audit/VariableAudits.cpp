// The audits of all variables: those of the header, and the dimension variables of the header and of dimension styles.
#include "Database/DbDatabaseImpl.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "SysVarAuditor.h"
#include "Undo/DatabaseRecords.h"
#include "Variables/VariableChange.h"
#include "Variables/VariableDefault.h"
#include <cfloat>

namespace {

// For variables that have no setter. Of those, only integers and the current coordinate systems can be invalid. The
// origin and the axes of a coordinate system change together.
template<class T> void storePlain(KvDbDatabase* database, const KvChar* name, const T& value) {
  // Integers are widened to KvInt64 and stored under their name. For a coordinate system `value`
  // is ignored: one invalid vector resets the origin and both axes, those of paper space if the
  // name starts with P. Other types are not stored.
  if constexpr (std::is_integral_v<T>)
    kvdbSetPlainValue(database, name, KvInt64{value});
  else if constexpr (requires { value.z; })
    (*name == L'P' ? kvdbSetPaperUcsHeaderVars : kvdbSetUcsHeaderVars)(
        database, KvGePoint3d(), KvGeVector3d::kXAxis, KvGeVector3d::kYAxis, KvDbObjectId(), KvDb::kNonOrthoView);
}

} // namespace

// Expands KV_HDR for the entries of HeaderVariables.def. Each expansion makes a temporary auditor
// that runs its check before the next one is made, so a variable added to the table is audited
// without a change here.
void KvDbDatabaseImpl::auditHeaderVariables(KvDbAuditInfo* auditInfo) {
  KvDbDatabase* drawing = database();
  const KvVariableReports reports(auditInfo, drawing);
  const KvDb::MeasurementValue measurement = getMEASUREMENT();
// `Check` is pasted as a member call, such as validatePositive(). Where KV_IF_REPLAYED keeps its
// code for the `Mode`, the change goes through kvdbChangeVariable() with undo code and reactor
// calls, and returns before storePlain().
#define KV_HDR(N, T, Mode, Undo, Check, ByName, ...)                                                                   \
  KvSysVarAuditor<T>(reports, L"" #N, m_##N, variableDefault<T>(measurement, __VA_ARGS__), [&](const T& value) {       \
    KV_IF_REPLAYED(                                                                                                    \
        Mode, return kvdbChangeVariable(*drawing,                                                                      \
                                        KvVariable{L"" #N, Undo, &KvDbDatabaseReactor::headerSysVar_##N##_WillChange,  \
                                                   &KvDbDatabaseReactor::headerSysVar_##N##_Changed},                  \
                                        m_##N, value);)                                                                \
    storePlain(drawing, L"" #N, value);                                                                                \
  }).Check;
#include "Variables/HeaderVariables.def"
}

// Without an `object`, the variables are those of the drawing itself. The drawing is needed in
// both cases, for its measurement system and for the reports.
void KvDimensionInfo::auditDimInfo(KvDbAuditInfo* auditInfo, KvDbDatabase* database, KvDbObject* object) {
  KV_ASSERT(database);
  if (!database) return;
  const KvVariableReports reports(auditInfo, database, object);
  const KvDb::MeasurementValue measurement = database->getMEASUREMENT();
// The table is expanded twice: first into a store function per variable, then into the checks that
// use them. The field of an object is assigned directly, as report() has asserted before that it
// can be written; a variable of the drawing needs kvdbChangeVariable() for undo and reactors.
#define KV_DIM(N, T, ...)                                                                                              \
  const auto storeDim##N = [&](const T& value) {                                                                       \
    if (object) return void(m_dim##N = value);                                                                         \
    kvdbChangeVariable(*database,                                                                                      \
                       KvVariable{L"dim" #N, kUndoDim##N, &KvDbDatabaseReactor::headerSysVar_dim##N##_WillChange,      \
                                  &KvDbDatabaseReactor::headerSysVar_dim##N##_Changed},                                \
                       m_dim##N, value);                                                                               \
  };
#include "Variables/DimensionVariables.def"
#define KV_DIM(N, T, Dxf, Check, ...)                                                                                  \
  KvSysVarAuditor<T>(reports, L"Dim" #N, m_dim##N, defValDim##N(measurement), storeDim##N).Check;
#include "Variables/DimensionVariables.def"
}
