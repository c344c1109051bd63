// Writing a drawing, or a part of it, to a new database. The new database starts empty and receives a copy of the
// header, which also copies the tables and standard objects that it refers to.
#include "Classes/UnreadData.h"
#include "CloneEvents.h"
#include "CloneSteps.h"
#include "ClonedSheets.h"
#include "Database/DbDatabaseImpl.h"
#include "DbAbstractViewportData.h"
#include "DbAnnotationScale.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbDeepCloneFiler.h"
#include "DbDictionary.h"
#include "DbEntityExtensions.h"
#include "DbHostAppServices.h"
#include "DbIdMappingImpl.h"
#include "DbLayout.h"
#include "DbObjectName.h"
#include "DbSummaryInfo.h"
#include "DbSymUtl.h"
#include "DbUnits.h"
#include "DbViewportTable.h"
#include "DbXlateFilerImpl.h"
#include "Dictionaries/DbDrawingDictionaries.h"
#include "DwgProxyFiler.h"
#include "LayerStates/LyLayerFilterManagerImpl.h"
#include "LayerStates/XrefLayerStates.h"
#include "Layouts/CurrentLayout.h"
#include "Objects/ReferenceCheck.h"
#include "Ge/KvGeMatrix3d.h"
#include "Host/ApplicationEvents.h"
#include "Host/HostReports.h"
#include "Scales/DbDrawingScales.h"
#include "Tables/DbDrawingTables.h"
#include "Variables/DbDrawingSettings.h"
#include "Variables/SysVarValidator.h"
#include "XRef/DbDrawingXrefs.h"

namespace {

// Creates a new database and fills it from a whole drawing, from one block or from a list of
// objects. NewDrawing holds the new database and the id mapping, and its fill method runs the
// steps that the three wblock overloads share. It copies the header and the standard objects
// first, then has the caller's objects cloned and the ids translated, completes the defaults and
// finally runs the caller's finish step. The header must come first, because the clone steps look
// up the pairs that it leaves, such as that of model space. The overloads differ mainly in the
// clone and finish steps that they hand to fill.
KvDbObjectIdArray entryIdsOf(const KvDbObjectId& dictionaryId) {
  const KvDbDictionaryPtr dictionary = dictionaryId.safeOpenObject();
  KvDbObjectIdArray ids;
  for (const KvDbDictionaryIterator& entry : *dictionary) ids.append(entry.objectId());
  return ids;
}

// Sets current entries whose dictionary has been erased to the standard ones, as reading them does.
void replaceErasedCurrentEntries(const KvDbDatabase* drawing) {
  const auto isGone = [](const KvDbObjectId& id) { return !id.isNull() && KvDbDrawingDictionaries::isGone(id); };
  // The returned ids are not needed. The calls are made because they put a standard entry in place
  // of the lost one.
  if (isGone(drawing->getCMATERIAL())) drawing->byLayerMaterialId();
  if (isGone(drawing->getCTABLESTYLE())) drawing->tablestyle();
  if (isGone(drawing->getCMLEADERSTYLE())) drawing->mleaderstyle();
}

class NewDrawing {
public:
  NewDrawing(KvDbDatabase* source, KvDbIdMappingImpl::WblockKind kind) : m_ownNames(source), m_pSource(source) {
    // The new database is created by the host services of the source, so a source without them
    // cannot be written.
    if (!source->appServices()) throw KvError(eNotInitialized);
    m_pDrawing = source->appServices()->createDatabase(false);
    m_pDrawing->setMEASUREMENT(source->getMEASUREMENT());
    m_pIdMap = KvDbIdMappingImpl::createObject(source, m_pDrawing, KvDb::kDcWblock, KvDb::kDrcReplace, kind);
  }

  KvDbDatabasePtr fill(KvDbWblockSteps steps) {
    // Done before the header is copied, because the header would otherwise carry ids of erased
    // entries into the new drawing.
    replaceErasedCurrentEntries(m_pSource);
    KvDbAtomicChange transaction(m_pDrawing);
    // No abort notification is given to this step, as the begin event of the caller is sent only
    // by kvdbRunWblock below.
    transaction.attempt([this] {
      kvdbNotifyReactors([this](KvRxEventImpl& events) { events.fire_wblockNotice(m_pDrawing); });
      copyHeader();
      kvdbCloneInOrder(idMap(), [this] { cloneStandardObjects(); });
    });
    // The capture copies the caller's step before the member is overwritten. A capture by
    // reference would make the new function call itself. Since complete runs first, the finish
    // steps find adjusted layouts and the standard records.
    steps.afterTranslation = [this, rest = steps.afterTranslation] {
      complete();
      rest();
    };
    kvdbRunWblock(transaction, idMap(), steps);
    // The argument false switches undo recording on, which happens only once the drawing has been
    // filled.
    m_pDrawing->disableUndoRecording(false);
    return m_pDrawing;
  }

  KvDbDatabase* operator->() const { return m_pDrawing; }
  KvDbDatabase* get() const { return m_pDrawing; }
  KvDbIdMapping& idMap() const { return *m_pIdMap; }
  KvDbObjectId copyOf(const KvDbObjectId& id) const { return kvdbPairOf(idMap(), id).value(); }

  void cloneEntities(const KvDbObjectId& block, const KvDbObjectId& space) {
    for (const KvDbObjectId& id : kvdbEntityIds(block)) kvdbWblockCloneIntoOwner(id, idMap(), space);
  }

  // An erased dictionary is passed over. Otherwise the dictionary itself is cloned first, so that
  // its entries find their owner in the mapping.
  void cloneEntries(const KvDbObjectId& dictionary) {
    if (dictionary.isErased()) return;
    kvdbWblockCloneDependency(dictionary, idMap());
    for (const KvDbObjectId& id : entryIdsOf(dictionary)) kvdbWblockCloneDependency(id, idMap());
  }

  void takeSummary() {
    const KvDbDatabaseSummaryInfoPtr summary = kvdbGetSummaryInfo(m_pSource);
    // The summary was read from the source, so it is given the new database before it is stored,
    // which makes it land there.
    summary->setDatabase(m_pDrawing);
    kvdbPutSummaryInfo(summary);
  }

  // The layouts were copied without their viewports, or with the viewports of another layout.
  void forgetViewports() {
    for (const KvDbObjectId& layout : entryIdsOf(m_pDrawing->getLayoutDictionaryId(true)))
      kvdbInvalidateLayoutViewports(KvDbLayoutPtr(layout.safeOpenObject()));
    KvClonedSheets(idMap()).keepViewportsFloating();
  }

  // Moves the model so that the UCS of the source's active viewport becomes the world system. With
  // the origin at (5,0,0) and unturned axes, a point at (5,0,0) ends at (0,0,0). If the UCS
  // already is the world system, or there is no active viewport, nothing moves.
  void transformUcsToWorld() {
    const KvDbObjectPtr view = m_pSource->activeViewportId().openObject();
    if (view.isNull()) return;
    KvGePoint3d origin;
    KvGeVector3d x = KvGeVector3d::kXAxis, y = KvGeVector3d::kYAxis;
    KvDbAbstractViewportDataPtr(view)->getUcs(view, origin, x, y);
    if (origin == KvGePoint3d::kOrigin && x == KvGeVector3d::kXAxis && y == KvGeVector3d::kYAxis) return;
    KvGeMatrix3d toWorld;
    // The axes are normalised, so the matrix turns and moves but does not scale. The z axis is
    // derived from x and y.
    toWorld.setToAlignCoordSys(origin, x.normal(), y.normal(), x.crossProduct(y).normal(), KvGePoint3d::kOrigin,
                               KvGeVector3d::kXAxis, KvGeVector3d::kYAxis, KvGeVector3d::kZAxis);
    kvdbMoveModel(m_pDrawing, toWorld);
  }

private:
  void copyHeader() {
    // Pairs the two databases themselves, so that references to the source database are translated
    // to the new one.
    idMap().assign({m_pSource->objectId(), m_pDrawing->objectId(), true, true, false});
    const KvDbWblockCloneFilerPtr filer = KvDbWblockCloneFiler::createObject(m_pIdMap);
    m_pSource->dwgOut(filer);
    // The header is written and read through the same filer, so it has to go back to the start
    // between the two.
    filer->seek(0, KvDb::kSeekFromStart);
    kvThrowIfFailed(m_pDrawing->dwgIn(filer));
    // From here until translateObjectIds, the header variables hold ids of the source.
    m_pDrawing->setKvDbObjectIdsInFlux();
    KvFirstException failed; // the header of the new database must not keep ids of the source, even after a failure
    // Clones the objects to which the header refers and which the filer has queued. An exception
    // is kept until the ids have been translated, and thrown again after that.
    failed.attempt([&] { filer->cloneQueuedObjects(); });
    KvStaticRxObject<KvDbXlateFilerImpl>(m_pIdMap.get()).translateObjectIds(m_pDrawing);
    failed.rethrow();

    KvDbDrawingSettings& settings = KvDbDrawingSettings::of(m_pDrawing);
    // The header brought the UCS of the source. Both model and paper space start in the world
    // system here, and transformUcsToWorld may move the model to match.
    settings.setUCSORG(KvGePoint3d::kOrigin);
    settings.setUCSXDIR(KvGeVector3d::kXAxis);
    settings.setUCSYDIR(KvGeVector3d::kYAxis);
    settings.setPUCSORG(KvGePoint3d::kOrigin);
    settings.setPUCSXDIR(KvGeVector3d::kXAxis);
    settings.setPUCSYDIR(KvGeVector3d::kYAxis);
  }

  // Clones the standard objects to which no header variable refers.
  void cloneStandardObjects() {
    const auto take = [this](const KvDbObjectId& id) { kvdbWblockCloneDependency(id, idMap()); };
    for (const KvDbObjectId& id : KvDbSymbolTablePtr(m_pSource->getViewportTableId().safeOpenObject())->ids()) {
      // Only the records of the active tiled configuration are taken. Saved configurations under
      // other names are passed over.
      if (!KvDbSymUtil::isViewportActiveName(KvDbSymUtil::getSymbolName(id))) continue;
      take(id);
      // The copy may be missing, so it is opened with a null check. Its UCS is reset like the ones
      // in the header.
      if (const KvDbViewportTableRecordPtr tile = copyOf(id).openObject(KvDb::kForWrite); !tile.isNull())
        tile->setUcsToWorld();
    }
    for (const KvDbObjectId& scale : entryIdsOf(m_pSource->getScaleListDictionaryId(true))) take(scale);
    for (const KvDbObjectId& id :
         {m_pSource->byLayerMaterialId(), m_pSource->byBlockMaterialId(), m_pSource->globalMaterialId(),
          m_pSource->getTextStyleStandardId(), m_pSource->getLayerZeroId(), m_pSource->getRegAppAcadId()})
      take(id);
    // Asked with false, so the source does not get a dictionary just because it is being copied.
    if (const KvDbDictionaryPtr styles = m_pSource->getMLStyleDictionaryId(false).openObject(); !styles.isNull())
      take(styles->getAt(standardStr));
  }

  // Standard records may have been looked up while the tables still contained the originals.
  void complete() {
    KvDbDrawingTables::of(m_pDrawing).forgetStandardRecords();
    KvDbDrawingDictionaries::of(m_pDrawing).forgetStandardDictionaries();
    KvDbDatabaseImpl::getImpl(m_pDrawing)->auditDefaultObjects(nullptr, true); // adds what the source lacks
    kvAdjustLayouts(m_pDrawing);
    // Added after kvAdjustLayouts, so the layout updater does not react to that adjustment.
    m_pDrawing->addReactor(dbLayoutUpdater());
    // The current scale is an object of the source. The new drawing gets its own scale of the same
    // name, and if it has none, the setting stays as it is.
    const KvDbAnnotationScalePtr scale = m_pSource->cannoscale();
    const KvDbAnnotationScalePtr own =
        scale.isNull() ? nullptr
                       : KvDbDrawingScales::of(m_pDrawing).findScale(KvDbDrawingScales::kPlainScale, scale->getName());
    if (!own.isNull()) m_pDrawing->setCannoscale(own);
  }

  const KvDbDrawingXrefs::OwnNames m_ownNames;
  KvDbDatabasePtr m_pSource, m_pDrawing;
  KvDbIdMappingPtr m_pIdMap;
};

// The space belongs to the source drawing, with its location and all else that its extension dictionary contains.
void dropDictionaryOfSpace(NewDrawing& drawing, const KvDbObjectId& originalSpace) {
  const KvDbIdPair pair = kvdbPairOf(drawing.idMap(), originalSpace.safeOpenObject()->extensionDictionary());
  // If the dictionary was not cloned, there is nothing to drop.
  if (!pair.isCloned()) return;
  pair.value()->setOwnerId(KvDbObjectId()); // so that it is dropped
  // The pair remains, so the id can still be translated, but it no longer counts as primary or as
  // having a translated owner.
  drawing.idMap().assign({pair.key(), pair.value(), true, false, false});
}

// The space gets the extension dictionary and the other common object data of the block instead of its own.
void takeRecordData(NewDrawing& drawing, const KvDbBlockTableRecord* block, const KvDbObjectId& originalSpace) {
  KvDbIdMapping& idMap = drawing.idMap();
  const KvDbBlockTableRecordPtr space = drawing.copyOf(originalSpace).safeOpenObject(KvDb::kForWrite);
  space->setBlockScaling(block->blockScaling());
  space->setBlockInsertUnits(block->blockInsertUnits());
  // If the block is the space itself, its other data has come with its own record.
  if (block->objectId() == originalSpace) return;
  // From here on the space stands for the block, so references to the block and the owners of its
  // entities are translated to the space.
  idMap.assign({block->objectId(), space->objectId(), true, true, true});
  if (block->isLayout()) { // kvAdjustLayouts erases the former layout of the space
    kvdbWblockCloneDependency(block->getLayoutId(), idMap);
    writing<KvDbBlockTableRecordImpl>(space)->m_layoutId = block->getLayoutId(); // translated with the other ids
  }
  const KvDbWblockCloneFilerPtr filer = KvDbWblockCloneFiler::createObject(&idMap);
  // The qualified calls write and read only the part common to all objects. The space therefore
  // keeps its name and its other record fields.
  block->KvDbObject::dwgOutFields(filer);
  filer->seek(0, KvDb::kSeekFromStart);
  kvThrowIfFailed(space->KvDbObject::dwgInFields(filer));
  // Clones what the fields just read refer to, such as the extension dictionary of the block.
  filer->cloneQueuedObjects();
}

// If the header refers to the block, for example as a dimension arrow, the block remains a block, and the space gets
// copies of its entities. Explode is the kind of copying that also translates the handles in extended data.
void copyBlockIntoSpace(KvDbDatabase* drawing, const KvDbObjectId& block, const KvDbObjectId& space) {
  // Source and destination are both the new drawing, because the block has already been copied
  // there. The main mapping has been translated by then, so these copies need a mapping and a
  // translation of their own.
  const KvDbIdMappingPtr idMap = KvDbIdMappingImpl::createObject(drawing, drawing, KvDb::kDcExplode);
  for (const KvDbObjectId& id : kvdbEntityIds(block)) id.safeOpenObject()->deepClone(*idMap, space.safeOpenObject());
  kvdbTranslateClonedIds(*idMap);
  KvDbClone::updateSortentsTable(*idMap, block, space);
}

// Null if the object may be copied. Multileaders and tables are only proxies here, and their classes do not speak about
// this.
const KvRxClass* classForbiddingCopies(const KvDbObject* object) {
  constexpr KvUInt32 kCloningAllowed = 0x80;
  const KvRxClass* cls = kvdbRepresentedClass(object);
  // Only bit 0x80 counts: flags of 0x81 allow the copy, flags of 0x01 do not. An object for which
  // no class is found may be copied too.
  return !cls || (cls->proxyFlags() & kCloningAllowed) || cls->name() == L"AcDbMLeader" || cls->name() == L"AcDbTable"
             ? nullptr
             : cls;
}

} // namespace

KvDbDatabasePtr KvDbDatabase::wblock() {
  NewDrawing drawing(this, KvDbIdMappingImpl::kOfDatabase);
  const auto clone = [&] {
    for (const KvDbObjectId& layout : entryIdsOf(getLayoutDictionaryId(true))) {
      const KvDbObjectId block = KvDbLayoutPtr(layout.safeOpenObject())->getBlockTableRecordId();
      // A layout may remain whose block has been erased. It has no entities to copy.
      if (block.isErased()) continue;
      // The block record goes first, since copyOf(block) in the next line needs its counterpart as
      // the owner of the entities.
      kvdbWblockCloneDependency(block, drawing.idMap());
      drawing.cloneEntities(block, drawing.copyOf(block));
    }
    kvdbCloneLinetypesOfLayerStates(drawing.idMap());
    kvdbCloneLayerStates(drawing.idMap());
    kvlyCloneFilters(drawing.idMap());
    drawing.cloneEntries(getPlotSettingsDictionaryId(false));
    // Without VISRETAIN the layer settings of xrefs are not kept, so their layers need no copy.
    // This return ends the clone step, so anything added after it would depend on VISRETAIN.
    if (!getVISRETAIN()) return;
    for (const KvDbSymbolTableRecordPtr layer : KvDbSymbolTablePtr(getLayerTableId().safeOpenObject())->records())
      if (layer->isDependent()) kvdbWblockCloneDependency(layer->objectId(), drawing.idMap());
  };
  const auto finish = [&] {
    drawing.takeSummary();
    drawing.transformUcsToWorld();
  };
  // Only this overload hands over a fourth step, which clones the groups, as only it copies the
  // whole drawing.
  return drawing.fill({[&](KvRxEventImpl& events) { events.fire_beginWblock(drawing.get(), this); }, clone, finish,
                       [&] { kvdbCloneGroups(drawing.idMap()); }});
}

KvDbDatabasePtr KvDbDatabase::wblock(KvDbObjectId blockId) {
  const KvDbBlockTableRecordPtr block = blockId.safeOpenObject();
  if (block->database() != this) throw KvError(eDifferentDatabase);
  // An xref block has its content in another drawing, so the model space of that drawing is
  // written instead, and the origin of the xref block becomes the base point.
  if (KvDbDatabase* shown = kvdbShownDrawing(block)) {
    const KvDbDatabasePtr copy = shown->wblock(shown->getModelSpaceId());
    copy->setINSBASE(kvdbFiniteOr0(block->origin()));
    // The base point was set after fill had switched undo recording on, so the undo history is
    // emptied again.
    copy->clearUndo();
    return copy;
  }
  // A paper space block goes to paper space. Model space and all named blocks go to model space.
  const KvDbObjectId space = kvdbIsPaperSpaceName(block->getName()) ? getPaperSpaceId() : getModelSpaceId();
  NewDrawing drawing(this, KvDbIdMappingImpl::kOfBlock);
  bool staysBlock = false;
  const auto clone = [&] {
    // Can be decided only here, after the header has been copied and has perhaps brought the block
    // along. The finish step reads the result later.
    staysBlock = !block->isLayout() && kvdbPairOf(drawing.idMap(), blockId).isCloned();
    // If another block fills the space, the space must not keep the dictionary that came with it
    // from the source.
    if (blockId != space) dropDictionaryOfSpace(drawing, space);
    if (staysBlock) return;
    takeRecordData(drawing, block, space);
    drawing.cloneEntities(blockId, drawing.copyOf(space));
  };
  const auto finish = [&] {
    // Waits for the finish step, because it copies from the block in the new drawing, whose ids
    // have been translated by now.
    if (staysBlock) copyBlockIntoSpace(drawing.get(), drawing.copyOf(blockId), drawing.copyOf(space));
    drawing.forgetViewports();
    kvdbTakeVariablesFromLayout(drawing.get());
    const KvSmartPtr<KvDbAnnotativeObjectPE> annotation = KvDbAnnotativeObjectPE::cast(block);
    // Stored as ANNOTATIVEDWG for a named block or an annotative one. For any other layout block
    // the value from the copied header stays.
    const bool isAnnotative = !annotation.isNull() && annotation->annotativeState(block);
    // The source itself may be the drawing of an annotative block.
    if (isAnnotative || !block->isLayout()) KvDbDrawingSettings::of(drawing.get()).setANNOTATIVEDWG(isAnnotative);
    drawing->setINSBASE(kvdbFiniteOr0(block->origin()));
    // If the block has no unit, INSUNITS keeps the value that came with the header.
    if (const KvDb::UnitsValue units = kvdbUnitsOf(block); kvdbIsUnit(units)) drawing->setINSUNITS(units);
  };
  return drawing.fill(
      {[&](KvRxEventImpl& events) { events.fire_beginWblock(drawing.get(), this, blockId); }, clone, finish});
}

KvDbDatabasePtr KvDbDatabase::wblock(const KvDbObjectIdArray& ids, const KvGePoint3d& basePoint) {
  // All ids are checked before the new database is created, so a foreign id costs no work.
  for (const KvDbObjectId& id : ids)
    if (id.database() != this) throw KvError(eWrongObjectType);
  NewDrawing drawing(this, KvDbIdMappingImpl::kOfObjects);
  const auto clone = [&] {
    for (const KvDbObjectId& id : ids) {
      const KvDbObjectPtr object = kvdbOpenUnlessErased(id);
      if (object.isNull()) continue;
      // An object whose class forbids copies is left out with a warning to the host, and the
      // others are still copied.
      if (const KvRxClass* cls = classForbiddingCopies(object)) {
        const KvString name = cls->name() + kvDbGetObjectIdName(id);
        kvdbHostOf(this).warning(kvdbHostOf(this).formatMessage(msgNotCopied, name));
        continue;
      }
      // Entities go to model space, whatever block they were in. Any other object needs an owner
      // that the mapping already covers or must be cloned already, as a record can be through the
      // copied header. If neither holds, the whole operation fails.
      const KvDbIdPair pair = kvdbPairOf(drawing.idMap(), id);
      if (object->isKindOf(KvDbEntity::desc()))
        kvdbWblockCloneIntoOwner(id, drawing.idMap(), drawing.copyOf(getModelSpaceId()));
      else if (pair.isOwnerXlated() || pair.isCloned())
        kvdbWblockCloneDependency(id, drawing.idMap());
      else
        throw KvError(eWrongObjectType);
    }
  };
  const auto finish = [&] {
    drawing.forgetViewports();
    drawing->setINSBASE(basePoint);
    // All chosen entities went to model space, so the new drawing is set to show it.
    drawing->setTILEMODE(true);
    drawing.transformUcsToWorld();
  };
  return drawing.fill(
      {[&](KvRxEventImpl& events) { events.fire_beginWblock(drawing.get(), this, basePoint); }, clone, finish});
}
