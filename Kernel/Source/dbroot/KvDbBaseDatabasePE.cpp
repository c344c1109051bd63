#include "DbRoot/KvDbBaseDatabasePE.h"

#include "DbRoot/KvDbBaseBlockPEs.h"
#include "DbRoot/KvDbBaseLayerPE.h"
#include "DbRoot/KvDbBaseLayoutPE.h"
#include "DbRoot/KvDbBaseGeoDataExportPE.h"
#include "DbRoot/KvDbBaseLongTransactionPE.h"
#include "DbRoot/KvDbBaseStylePEs.h"
#include "Gi/KvGiContext.h"
#include "Gs/KvGsDevice.h"
#include "KvDbStub.h"
#include "KvError.h"
#include "KvFontServices.h"
#include "KvTimeStamp.h"

using Access = KvDbBaseDatabasePE;

KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseDatabasePE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseLayerPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseLinetypePE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseMaterialPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseVisualStylePE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseBlockPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseBlockRefPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseSortEntsPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseLongTransactionPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseGeoDataExportPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbBaseLayoutPE, KvRxObject);
KV_NO_CONS_DEFINE_MEMBERS(KvDbSetBasePlotSettingsPE, KvRxObject);

KvDbHandle Access::getHandle(KvDbStub* id) const { return id ? id->handle() : KvDbHandle(); }
KvRxObject* Access::getDatabase(KvDbStub* id) const { return baseDatabaseBy(id); }
KvDbStub* Access::getOwner(KvDbStub* id) const { return id ? id->owner() : nullptr; }

KvRxObjectPtr Access::getLayout(KvRxObject* database, const KvString& name) const {
  return openObject(findLayoutNamed(database, name));
}

void Access::setCurrentLayoutId(KvRxObject* database, KvDbStub* layout) const {
  const KvRxObjectPtr opened = openObject(layout);
  if (const auto access = KvDbBaseLayoutPE::cast(opened); !access.isNull())
    setCurrentLayout(database, access->name(opened));
}

// --- defaults of a database that does not have these things

KvDbBaseHostAppServices* Access::appServices(KvRxObject*) const { return nullptr; }
KvString Access::getFilename(KvRxObject*) const { return {}; }
KvCodePageId Access::getCodePage(KvRxObject*) const { return kCpUndefined; }
KvTimeStamp Access::getCreationTime(KvRxObject*) const { return {}; }
KvTimeStamp Access::getUpdateTime(KvRxObject*) const { return {}; }
KvString Access::getFingerPrintGuid(KvRxObject*) const { return {}; }
KvString Access::getVersionGuid(KvRxObject*) const { return {}; }
int Access::getUnits(KvRxObject*) const { return 0; }
int Access::getMeasurement(KvRxObject*) const { return 0; }
KvUnitsFormatter* Access::baseFormatter(KvRxObject*) const { return nullptr; }

void Access::startTransaction(KvRxObject*) const {}
void Access::abortTransaction(KvRxObject*) const {}
KvResult Access::startUndoRecord(KvRxObject*) const { return eNotImplemented; }
KvResult Access::undo(KvRxObject*) const { return eNotImplemented; }
KvResult Access::evaluateFields(KvRxObject*, int) const { return eNotImplemented; }
KvDbStub* Access::getCurrentLongTransation(const KvRxObject*) const { return nullptr; }

KvDbStub* Access::getId(const KvRxObject*) const { return nullptr; }
KvDbStub* Access::getObject(KvRxObject*, KvUInt64) const { return nullptr; }
KvRxObjectPtr Access::openObject(KvDbStub*, bool) const { return {}; }
bool Access::upgradeOpen(KvRxObject*) const { return false; }
void Access::downgradeOpen(KvRxObject*) const {}
bool Access::isAProxy(const KvRxObject*) const { return false; }
bool Access::getAnnoScaleSet(KvDbStub*, KvGiAnnoScaleSet&) const { return false; }

KvSmartPtr<KvRxIterator> Access::layouts(KvRxObject*) const { return {}; }
KvDbStub* Access::findLayoutNamed(KvRxObject*, const KvString&) const { return nullptr; }
KvDbStub* Access::currentLayoutId(KvRxObject*) const { return nullptr; }
KvDbStub* Access::getModelLayoutId(KvRxObject*) const { return nullptr; }
void Access::setCurrentLayout(KvRxObject*, const KvString&) const {}
KvDbStub* Access::viewportLayoutId(KvRxObject*, KvDbStub*) const { return nullptr; }
KvDbStub* Access::getModelBlockId(KvRxObject*) const { return nullptr; }
KvDbStub* Access::getPaperBlockId(KvRxObject*) const { return nullptr; }

KvSmartPtr<KvRxIterator> Access::layers(KvRxObject*) const { return {}; }
KvSmartPtr<KvRxIterator> Access::visualStyles(KvRxObject*) const { return {}; }
KvDbStub* Access::getVisualStyleId(KvRxObject*, const KvString&) const { return nullptr; }
bool Access::getLineTypeById(KvRxObject*, KvDbStub*, KvGiLinetype&) const { return false; }
bool Access::getTextStyleById(KvRxObject*, KvDbStub*, KvGiTextStyle&) const { return false; }

KvSmartPtr<KvGiDefaultContext> Access::createGiContext(KvRxObject*) const { return {}; }
KvSmartPtr<KvGiDefaultContext> Access::createFilteredGiContextForExport(KvRxObject*, const KvRxObject*) const {
  return {};
}
KvResult Access::faceConversionHelper(KvDbStub*&, KvRxObject*, KvRxObject*, const KvGiMaterialTraits*,
                                      const KvGiMapper*, const KvCmEntityColor*) const {
  return eNotImplemented;
}
KvSmartPtr<KvGsDevice> Access::setupActiveLayoutViews(KvGsDevice*, KvGiDefaultContext*) const { return {}; }
KvSmartPtr<KvGsDevice> Access::setupLayoutView(KvGsDevice*, KvGiDefaultContext*, KvDbStub*) const { return {}; }
void Access::setupPalette(KvGsDevice*, KvGiDefaultContext*, KvDbStub*, KvUInt32) const {}
void Access::applyLayoutSettings(KvGsDCRect&, KvGsDevice*, KvRxObject*, KvUInt32, KvUInt32) const {}
void Access::zoomToExtents(const KvGsDCRect&, KvGsDevice*, KvRxObject*, KvGeBoundBlock3d&, KvUInt32, KvDbStub*) const {}
void Access::putNamedViewInfo(KvRxObject*, KvDbStub*, KvArray<KvString>&, KvArray<KvGePoint3d>&, KvGsDevice*) const {}
void Access::loadPlotstyleTableForActiveLayout(KvGiDefaultContext*, KvRxObject*) const {}
KvSmartPtr<KvBaseTextIterator> Access::createTextIterator(KvRxObject*, const KvChar*, int, bool,
                                                          const KvGiTextStyle*) const {
  return {};
}
KvInt16 Access::obscuredLineSettings(KvRxObject*, KvUInt16&) const { return 0; }

void Access::loadXrefs(KvRxObject*) const {}
KvDbStub* Access::xrefBlockId(KvRxObject*) const { return nullptr; }
void Access::setMultiThreadedRender(KvRxObject*, bool) const {}
bool Access::isExclusiveReadingEnabled(KvRxObject*) const { return true; }

KvRxObjectPtr Access::addDatabaseUnloadReactor(KvRxObject*, KvRxObject*, DatabaseUnloadReactor*) const { return {}; }
void Access::removeDatabaseUnloadReactor(KvRxObject*, KvRxObject*) const {}
