// What a drawing has from the start.
#include "DbDatabaseImpl.h"
#include "KvRxInit.h"
#include "KvRxSystemServices.h"
#include "Layers/DbLayerTableImpl.h"
#include "Layouts/DbLayoutImpl.h"
#include "Styles/DbLinetypeTableImpl.h"
#include "Tables/DbRegAppTableImpl.h"
#include "Styles/DbTextStyleTableImpl.h"
#include "Views/DbViewportTableRecordImpl.h"
#include "DbNames.h"

// Builds the default contents in order of dependence: tables and the named objects dictionary
// first, then the layouts, then the current settings that refer to table records. A database being
// loaded leaves after the first paper layout and the model layout.
void KvDbDatabase::initialize(KvDb::MeasurementValue measurement) {
  // a second time it would lose the tables and what is in them
  if (m_pDatabaseImpl->isInitialized()) throw KvError(eNotApplicable);
  // Holds a reference until the return, so that a smart pointer released on the way is not the
  // last.
  const KvDbDatabasePtr kept(this);
  const bool isNew = !m_pDatabaseImpl->isDatabaseLoading(); // else a file up to AC1009 has brought its variables
  if (isNew) {
    m_pDatabaseImpl->setDefaultVar(measurement);
    m_pDatabaseImpl->setDWGCODEPAGE(kvCodePageForFiles(kvSystemCodePage()));
  } else {
    m_pDatabaseImpl->setINSUNITS(KvDb::kUnitsNone);
  }
  m_pDatabaseImpl->createTables();
  m_pDatabaseImpl->createNamedObjectsDictionary();
  getGroupDictionaryId(true);
  getPlotStyleNameDictionaryId(true);
  // These four calls come before the end of the method, which takes the current layer, text style
  // and linetype from the ids of such standard records.
  implOf<KvDbLayerTableImpl>(getLayerTableId().safeOpenObject())->auditLayerZero(nullptr);
  implOf<KvDbTextStyleTableImpl>(getTextStyleTableId().safeOpenObject())->auditStandardStyle(nullptr);
  implOf<KvDbRegAppTableImpl>(getRegAppTableId().safeOpenObject())->auditAcadRegApp(nullptr);
  implOf<KvDbLinetypeTableImpl>(getLinetypeTableId().safeOpenObject())->auditStandardLinetypes(nullptr);
  getPlotSettingsDictionaryId(true);
  getLayoutDictionaryId(true);
  // Added before the first layout, so that it is in place for each one made here.
  addReactor(dbLayoutUpdater());
  kvdbCreatePaperLayout(this, m_pDatabaseImpl->addSpace(paperSpaceStr), 1);
  kvdbCreateModelLayout(this, m_pDatabaseImpl->addSpace(modelSpaceStr));
  if (!isNew) return; // the rest the file has, or its reader adds
  kvdbCreatePaperLayout(this, m_pDatabaseImpl->addSpace(paperSpaceStr), 2);
  kvdbAddActiveViewport(this, measurement);
  getVisualStyleDictionaryId(true);
  getMaterialDictionaryId(true);
  getScaleListDictionaryId(true);
  setCLAYER(getLayerZeroId());
  setTEXTSTYLE(getTextStyleStandardId());
  setDimtxsty(getTextStyleStandardId());
  setCELTYPE(getLinetypeByLayerId());
  resetTimes();
  // A new drawing leaves with undo recording on; a loading one has returned above with that
  // setting untouched.
  disableUndoRecording(false);
}
