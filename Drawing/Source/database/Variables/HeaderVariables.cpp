/*
 * Sets the defaults of the header variables and defines getters of KvDbDatabase. The macros expand
 * the tables of variables into getters that pass the call on to m_pDatabaseImpl. The functions
 * written out derive their results, such as local times from the stored universal ones, or set all
 * times of a drawing anew.
 */
#include "HeaderVariables.h"

#include "Database/DbDatabaseImpl.h"
#include "DbEntityExtensions.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "VariableDefault.h"

void KvHeaderVariables::setDefaultVar(KvDb::MeasurementValue measurement) {
// The columns after ByName go to variableDefault as they are, so their number and order must suit
// its parameters.
#define KV_HDR(N, T, Mode, Undo, Check, ByName, ...) m_##N = variableDefault<T>(measurement, __VA_ARGS__);
#include "Variables/HeaderVariables.def"
}

#define KV_HDR(N, T, Mode, ...)                                                                                        \
  KV_IF_PLAIN_GETTER(                                                                                                  \
      Mode, T KvDbDatabase::get##N() const { return m_pDatabaseImpl->get##N(); })
#include "Variables/HeaderVariables.def"
#define KV_DIM(N, T, ...)                                                                                              \
  T KvDbDatabase::dim##N() const { return m_pDatabaseImpl->dim##N(); }
#include "Variables/DimensionVariables.def"

int KvDbDatabase::dimfit() const { return m_pDatabaseImpl->dimfit(); }
int KvDbDatabase::dimunit() const { return m_pDatabaseImpl->dimunit(); }
void KvDbDatabase::setDimfit(int fit) { m_pDatabaseImpl->KvDimensionInfo::setDimfit(fit); }
void KvDbDatabase::setDimunit(int unit) { m_pDatabaseImpl->KvDimensionInfo::setDimunit(unit); }

namespace {

// Works on a copy, so the stored date stays universal.
KvDbDate localTime(KvDbDate universal) {
  try {
    universal.universalToLocal();
  } catch (const KvError& error) {
    if (error.code() != eOutOfRange) throw; // there is no such date, so the value is not converted
  }
  return universal;
}

} // namespace

// Converted at each call; nothing local is stored.
KvDbDate KvDbDatabase::getTDCREATE() const { return localTime(getTDUCREATE()); }
KvDbDate KvDbDatabase::getTDUPDATE() const { return localTime(getTDUUPDATE()); }

// False also when the dimension style has no annotative extension.
bool KvDbDatabase::getDIMANNO() const {
  const KvDbObjectPtr style = getDIMSTYLE().openObject();
  const KvSmartPtr<KvDbAnnotativeObjectPE> extension = KvDbAnnotativeObjectPE::cast(style);
  return !extension.isNull() && extension->annotativeState(style);
}

// Stores directly in the implementation, past the setters of KvDbDatabase.
void KvDbDatabase::resetTimes() {
  KvDbDate now(KvTimeStamp::kInitUniversalTime), least;
  least.setJulianDate(0, 1);
  m_pDatabaseImpl->setTDUCREATE(now);
  // One millisecond after TDUCREATE, so the update is later than the creation.
  m_pDatabaseImpl->setTDUUPDATE(now.addMilliseconds(1));
  m_pDatabaseImpl->setTDINDWG(least);
  m_pDatabaseImpl->setTDUSRTIMER(least);
}
