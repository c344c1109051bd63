// The default objects and variables of a new database.
#include "DbDatabaseImpl.h"
#include "DbHostAppServices.h"
#include "DbSymUtl.h"
#include "KvRxDynamicLinker.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "Layers/DbLayerTableImpl.h"
#include "Layouts/DbLayoutImpl.h"
#include "Styles/DbDimStyleTableRecordImpl.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "Tables/DbRegAppTableImpl.h"
#include "Styles/DbTextStyleTableImpl.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "DbNames.h"

// Loads the module that redraws dimensions, if the application has one. It is not part of this library.
static void loadRecomputeDimBlock(const KvDbHostAppServices* host) {
  if (host && host->getRecomputeDimBlocksRequired()) kvrxDynamicLinker()->loadModule(L"RecomputeDimBlock", true);
}

void KvDbDatabase::initialize(KvDb::MeasurementValue measurement) {
  // calling it twice would lose the existing tables
  if (m_pDatabaseImpl->isInitialized()) throw KvError(eNotApplicable);
  const KvDbDatabasePtr kept(this);
  m_pDatabaseImpl->initializePaging();
  const bool withStyles = !usingCoreOnly();
  const bool isNew = !m_pDatabaseImpl->isDatabaseLoading(); // otherwise the variables come from a file up to AC1009
  const bool hasOwnRecords = !isNew && originalFileType() == KvDb::kDwg; // unlike a DXF file, which may lack them
  if (isNew) {
    m_pDatabaseImpl->setDefaultVar(measurement);
    m_pDatabaseImpl->setDWGCODEPAGE(kvCodePageForFiles(kvSystemCodePage()));
  }
  m_pDatabaseImpl->createTables();
  if (withStyles && isNew) loadRecomputeDimBlock(appServices());
  m_pDatabaseImpl->createNamedObjectsDictionary();
  getGroupDictionaryId(true);
  getPlotStyleNameDictionaryId(true);
  if (!hasOwnRecords) {
    implOf<KvDbLayerTableImpl>(KvDbLayerTablePtr(getLayerTableId().safeOpenObject()))->auditLayerZero(nullptr);
    implOf<KvDbTextStyleTableImpl>(KvDbTextStyleTablePtr(getTextStyleTableId().safeOpenObject()))
        ->auditStandardStyle(nullptr);
    implOf<KvDbRegAppTableImpl>(KvDbRegAppTablePtr(getRegAppTableId().safeOpenObject()))->auditAcadRegApp(nullptr);
    m_pDatabaseImpl->skipHandle(19);
  }
  auto* linetypes = implOf<KvDbLinetypeTableImpl>(KvDbLinetypeTablePtr(getLinetypeTableId().safeOpenObject()));
  hasOwnRecords ? linetypes->addSpecialLinetypes() : linetypes->auditStandardLinetypes(nullptr);
  if (withStyles) setCMLSTYLE(KvDbSymUtil::MLineStyleStandardId(this));
  getPlotSettingsDictionaryId(true);
  getLayoutDictionaryId(true);
  addReactor(dbLayoutUpdater());
  kvdbCreatePaperLayout(this, m_pDatabaseImpl->addSpace(paperSpaceStr), 1);
  kvdbCreateModelLayout(this, m_pDatabaseImpl->addSpace(modelSpaceStr));
  if (!isNew) return; // the file has the other objects, or its reader adds them
  kvdbCreatePaperLayout(this, m_pDatabaseImpl->addSpace(paperSpaceStr), 2);
  if (withStyles) m_pDatabaseImpl->setDIMSTYLE(kvdbAddStandardDimStyle(this, measurement));
  m_pDatabaseImpl->skipHandle(handseed());
  kvdbAddActiveViewport(this, measurement);
  getVisualStyleDictionaryId(true);
  getMaterialDictionaryId(true);
  getScaleListDictionaryId(true);
  tablestyle();
  mleaderstyle();
  setCLAYER(getLayerZeroId());
  setTEXTSTYLE(getTextStyleStandardId());
  setDimtxsty(getTextStyleStandardId());
  setCELTYPE(getLinetypeByLayerId());
  resetTimes();
  disableUndoRecording(false);
}
