// Access by name to the header and dimension variables. Their typed setters check values, write undo records and notify
// reactors.
#include "ByName.h"
#include "DbAnnotationScale.h"
#include "SysVarValidator.h"

namespace KvByName {

void fillWithScaleName(const KvDbAnnotationScalePtr& scale, KvResBuf* buffer) {
  KvString_to_resbuf(scale.isNull() ? KvString() : scale->getName(), buffer);
}

namespace {

// -1 means the same number of places as for lengths.
void setDIMADECSysVar(KvDbDatabase* database, const KvResBuf* value) {
  if (!database) return;
  const KvInt16 places = KvVarValRef(value, database, L"dimadec");
  KvSysVarValidator<KvInt16>(database, L"dimadec", places).validateRange(-1, 8);
  database->setDimadec(places == -1 ? database->dimdec() : places);
}

// If model space contains annotative entities, the value is always 0.
void setANNOTATIVEDWGSysVar(KvDbDatabase* database, const KvResBuf* value) {
  if (database && !kvdbCheckAnnotativeObjects(database))
    database->setANNOTATIVEDWG(KvVarValRef(value, database, L"ANNOTATIVEDWG"));
}

} // namespace
} // namespace KvByName

void kvdbRegisterDimensionVars() {
  using namespace KvByName;
#define KV_DIM(N, T, Dxf, Check, ByName, ...)                                                                          \
  enter<L"dim" #N, KvByName::ByName, Member<&KvDbDatabase::dim##N, &KvDbDatabase::setDim##N>>();
#include "Variables/DimensionVariables.def"
  entryNamed(L"DIMADEC").setter = setDIMADECSysVar;
}

void kvdbRegisterHeaderVars() {
  using namespace KvByName;
#define KV_HDR(N, T, Mode, Undo, Check, ByName, ...)                                                                   \
  enter<L"" #N, KvByName::ByName, Member<&KvDbDatabase::get##N KV_IF_SETTABLE(Mode, , &KvDbDatabase::set##N)>>();
#include "Variables/HeaderVariables.def"
  entryNamed(L"ANNOTATIVEDWG").setter = setANNOTATIVEDWGSysVar;
}
