#include "GiContextForDbDatabase.h"

#include "Module/ClassTable.h"
#include "DbDatabase.h"
#include "DbHostAppServices.h"
#include "DbTextStyleTableRecord.h"

using Context = KvGiContextForDbDatabase;
using Base = KvGiDefaultContext;

KV_DEFINE_CLASS(KvGiContextForDbDatabase, KvGiDefaultContext, KvRxObjectImpl<KvGiContextForDbDatabase>);

Context::~KvGiContextForDbDatabase() { setDatabase(nullptr); }

void Context::setDatabase(KvDbDatabase* database, bool addReactor) {
  if (m_holder.database && m_holder.isReactor) m_holder.database->removeReactor(&m_holder);
  m_holder.database = database;
  m_holder.isReactor = addReactor;
  if (database && addReactor) database->addReactor(&m_holder);
}

KvRxObject* Context::database() const { return getDatabase(); }

KvSmartPtr<KvGiDrawable> Context::openDrawable(KvDbStub* id) {
  return KvSmartPtr<KvGiDrawable>(KvDbObjectId(id).openObject().detach(), kKvRxAttach);
}

KvDbStub* Context::getStubByID(const KvDbHandle& handle) const {
  return getDatabase() ? getDatabase()->getKvDbObjectId(handle) : KvDbObjectId();
}

int Context::defaultLineWeight() const {
  const KvDbHostAppServices* host = getDatabase() ? getDatabase()->appServices() : nullptr;
  return host ? host->getLWDEFAULT() : Base::defaultLineWeight();
}

#define KV_FROM_HEADER(T, name, VARIABLE)                                                                              \
  T Context::name() const { return getDatabase() ? getDatabase()->get##VARIABLE() : Base::name(); }
KV_FROM_HEADER(double, commonLinetypeScale, LTSCALE)
KV_FROM_HEADER(KvUInt32, numberOfIsolines, ISOLINES)
KV_FROM_HEADER(KvUInt32, textQuality, TEXTQLTY)
KV_FROM_HEADER(bool, fillMode, FILLMODE)
KV_FROM_HEADER(bool, quickTextMode, QTEXTMODE)

KvUInt32 Context::displaySilhouettes() const {
  if (!getDatabase() || !getDatabase()->getDISPSILH()) return 0;
  return isPlotGeneration() ? kSilhouettesWanted | kModelerSilhouettes : KvUInt32{kSilhouettesWanted};
}

void Context::getDefaultTextStyle(KvGiTextStyle& style) {
  const KvDbObjectId standard = getDatabase() ? getDatabase()->getTextStyleStandardId() : KvDbObjectId();
  if (!standard.isNull()) giFromDbTextStyle(standard, style);
}
