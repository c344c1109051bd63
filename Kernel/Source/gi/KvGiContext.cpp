/*
 * Gives contexts their default answers: no drawable is opened, ids are resolved through the stub
 * itself, and both kinds of plot style request yield the default style. A null stub has an empty
 * handle and no owner.
 */
#include "Gi/KvGiContext.h"

#include "Gi/KvGiDrawable.h"
#include "Gi/KvGiSectionGeometryManager.h"
#include "Gi/KvPsPlotStyleData.h"
#include "KvDbStub.h"

KvSmartPtr<KvGiDrawable> KvGiContext::openDrawable(KvDbStub*) { return {}; }
KvDbHandle KvGiContext::getIDByStub(KvDbStub* id) const { return id ? id->handle() : KvDbHandle(); }
KvRxObject* KvGiContext::getDatabaseByStub(KvDbStub* id) const { return baseDatabaseBy(id); }
KvDbStub* KvGiContext::getOwnerIDByStub(KvDbStub* id) const { return id ? id->owner() : nullptr; }

KvSmartPtr<KvGiSectionGeometryManager> KvGiContext::getSectionGeometryManager() const {
  // Created by its class name, so this code needs only the interface, not the implementation's
  // header.
  const KvRxObjectPtr manager = kvrxCreateObject(L"KvGiSectionGeometryManagerImpl");
  return KvGiSectionGeometryManager::cast(manager);
}

void KvGiContext::plotStyle(int, KvPsPlotStyleData& data) const { data = KvPsPlotStyleData::kDefault; }
void KvGiContext::plotStyle(KvDbStub*, KvPsPlotStyleData& data) const { data = KvPsPlotStyleData::kDefault; }
