// Drawings for code that knows no database classes.
#include "Annotation/DbObjectContextDataManager.h"
#include "ApLongTransactions.h"
#include "Blocks/DbBlockTableRecordImpl.h"
#include "DbBlockReference.h"
#include "DbDictionary.h"
#include "DbEntitiesModule.h"
#include "DbGeoData.h"
#include "DbGsManager.h"
#include "DbHostAppServices.h"
#include "DbLayerTable.h"
#include "DbLayout.h"
#include "DbRoot/KvDbBaseDatabasePE.h"
#include "DbRoot/KvDbBaseGeoDataExportPE.h"
#include "DbTextStyleTableRecord.h"
#include "DbUnitsFormatter.h"
#include "DbViewport.h"
#include "DbViewportTable.h"
#include "DbXrefGraph.h"
#include "Database/DbDatabaseState.h"
#include "GiFilteredContextForDbDatabase.h"
#include "Gi/KvGiAnnoScaleSet.h"
#include "Gs/KvGsClientViewInfo.h"
#include "Gs/KvGsView.h"
#include "GsLayoutHelper.h"
#include "KvFontServices.h"
#include "KvRxInit.h"
#include "KvTextIterator.h"
#include "Module/ClassTable.h"
#include "RxIterators.h"
#include "Styles/DbLinetypeTableRecordImpl.h"
#include "Views/ViewportData.h"
#include "Visuals/MaterialProperties.h"
#include "Windows/DevicePlots.h"
#include "Windows/DrawingWindows.h"
#include "XRefMan.h"
#include <algorithm>

namespace {

// The smart pointer holds a reference to the database while the calling expression runs.
KvDbDatabasePtr as(const KvRxObject* database) { return kvdbAs<KvDbDatabase>(database); }

// Passes the calls on to a KvTextIterator, so that code which knows only KvBaseTextIterator can
// step through a text.
class KvDbTextIterator : public KvBaseTextIterator {
public:
  KvDbTextIterator(const KvChar* text, int length, bool raw) : m_it(text, length, raw) {}
  KvChar nextChar() override { return m_it.nextChar(); }
  const KvCharacterProperties& currProperties() const override { return m_it.currProperties(); }
  int currPos() const override { return m_it.currPos(); }

private:
  KvTextIterator m_it;
};

// Translates the goodbye of a database into the interface that lower layers implement. Other
// database events are not passed on.
class KvDbGsXrefUnloadReactor : public KvDbDatabaseReactor {
public:
  explicit KvDbGsXrefUnloadReactor(KvDbBaseDatabasePE::DatabaseUnloadReactor* notified) : m_pNotified(notified) {}
  void goodbye(const KvDbDatabase* drawing) override { m_pNotified->goodbye(drawing); }

private:
  // Not owned. The notified object must live until the database is gone or the reactor has been
  // removed, since goodbye calls it without a test.
  KvDbBaseDatabasePE::DatabaseUnloadReactor* const m_pNotified;
};

KvDbObjectId layoutOfBlock(const KvDbObjectId& id) { // null if the object is no block
  const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::cast(id.openObject());
  return block.isNull() ? KvDbObjectId() : block->getLayoutId();
}

// Lengths, shape scales, shape offsets and the pattern length must grow together, or the dashes
// would no longer fill the pattern. With factor 2, lengths of 0.5 and -0.25 become 1 and -0.5, so
// the sign that tells a gap from a dash is kept, and a pattern length of 0.75 becomes 1.5.
void enlarge(KvGiLinetype& linetype, double factor) {
  if (factor == 1) return;
  // The loop changes a copy, which takes effect only through setDashes below.
  KvGiLinetype::Dashes dashes = linetype.dashes();
  for (KvGiLinetypeDash& dash : dashes) {
    dash.length *= factor;
    dash.shapeScale *= factor;
    dash.shapeOffset *= factor;
  }
  linetype.setPatternLength(linetype.patternLength() * factor);
  linetype.setDashes(dashes);
}

class KvDbDatabasePE : public KvDbBaseDatabasePE {
  using Object = KvRxObject;

  // --- the application and the file
  KvDbBaseHostAppServices* appServices(Object* db) const override { return as(db)->appServices(); }
  KvString getFilename(Object* db) const override { return as(db)->getFilename(); }
  KvCodePageId getCodePage(Object* db) const override { return as(db)->getDWGCODEPAGE(); }
  KvTimeStamp getCreationTime(Object* db) const override { return as(db)->getTDCREATE(); }
  KvTimeStamp getUpdateTime(Object* db) const override { return as(db)->getTDUPDATE(); }
  KvString getFingerPrintGuid(Object* db) const override { return as(db)->getFINGERPRINTGUID(); }
  KvString getVersionGuid(Object* db) const override { return as(db)->getVERSIONGUID(); }
  int getUnits(Object* db) const override { return as(db)->getINSUNITS(); }
  int getMeasurement(Object* db) const override { return as(db)->getMEASUREMENT(); }
  KvUnitsFormatter* baseFormatter(Object* db) const override { return &as(db)->formatter(); }

  // --- editing
  void startTransaction(Object* db) const override { as(db)->startTransaction(); }
  void abortTransaction(Object* db) const override { as(db)->abortTransaction(); }
  KvResult startUndoRecord(Object* db) const override {
    // The call gives no result to pass on, so eOk says only that it returned. The same holds for
    // undo.
    as(db)->startUndoRecord();
    return eOk;
  }
  KvResult undo(Object* db) const override {
    as(db)->undo();
    return eOk;
  }
  KvResult evaluateFields(Object* db, int context) const override {
    constexpr int kForPlot = 4; // what is plotted must show the new texts
    KvDbEntitiesModule* const module = kvdbFindEntitiesModule();
    // Without the entities module no field is evaluated, and the caller can tell this from a
    // failed evaluation by the code.
    if (!module) return eServiceNotFound;
    const KvDbDatabasePtr drawing = as(db);
    const KvResult result = module->evaluateFields(drawing, context);
    // Only a successful evaluation for plotting flushes the transacted changes. With context 4 and
    // eOk they are flushed; with context 3, or after an error, they stay as they are in the
    // transaction.
    if (result == eOk && context == kForPlot) drawing->flushAllTransactedChanges();
    return result;
  }

  KvDbStub* getCurrentLongTransation(const Object* db) const override {
    // Without a database the answer is a null id, and the transaction manager is not asked.
    return db ? kvapLongTransactionManager()->currentLongTransaction(as(db)) : KvDbObjectId();
  }

  // --- objects and ids
  KvDbStub* getId(const Object* object) const override {
    // Objects that are not database objects are allowed here and give a null id.
    const KvDbObjectPtr known = KvDbObject::cast(object);
    return known.isNull() ? KvDbObjectId() : known->objectId();
  }
  KvDbStub* getObject(Object* db, KvUInt64 handle) const override { return as(db)->getKvDbObjectId(handle); }
  KvRxObjectPtr openObject(KvDbStub* id, bool forWrite) const override {
    // openObject gives null for an id that cannot be opened, where safeOpenObject would throw, so
    // callers must test the result.
    return KvDbObjectId(id).openObject(forWrite ? KvDb::kForWrite : KvDb::kForRead);
  }
  bool upgradeOpen(Object* object) const override {
    const KvDbObjectPtr known = KvDbObject::cast(object);
    // An object that is already open for writing counts as a success without a second upgrade.
    // False means that it is no database object or that the upgrade failed, and the caller must
    // not write to it.
    return !known.isNull() && (known->isWriteEnabled() || known->upgradeOpen() == eOk);
  }
  // Collects the ids of the annotation scales that an object supports and notes which is the
  // default. An object without context data for scales gives false and leaves `scales` untouched.
  // True only says that such data exists: the set can still be empty.
  bool getAnnoScaleSet(KvDbStub* id, KvGiAnnoScaleSet& scales) const override {
    const KvDbObjectPtr object = KvDbObjectId(id).openObject();
    const KvDbObjectContextDataManager* contexts =
        object.isNull() ? nullptr : KvDbSystemInternals::getImpl(object)->contextDataManager();
    const KvDbContextDataSubManager* data =
        contexts ? contexts->getSubManager(KVDB_ANNOTATIONSCALES_COLLECTION) : nullptr;
    if (!data) return false;
    KvGiAnnoScaleSet found;
    for (KvDbObjectContextDataIterator it(data); !it.done(); it.next())
      if (const KvDbObjectContext* context = it.contextData()->context()) {
        found.scaleIds.append(context->uniqueIdentifier());
        // The first default found is kept. A later one does not replace it.
        if (it.contextData()->isDefaultContextData() && !found.defaultScaleId)
          found.defaultScaleId = context->uniqueIdentifier();
      }
    // Sorting makes the result independent of the order in which the object keeps its contexts:
    // 30, 10, 20 and 20, 30, 10 both become 10, 20, 30. The default is stored by its id and not by
    // its position, so it survives the sorting.
    std::ranges::sort(found.scaleIds);
    scales = found;
    return true;
  }
  void downgradeOpen(Object* object) const override {
    // Objects of other kinds are ignored, which lets callers pair this with upgradeOpen without
    // testing the class.
    if (const KvDbObjectPtr known = KvDbObject::cast(object); !known.isNull()) known->downgradeOpen();
  }
  bool isAProxy(const Object* object) const override {
    const KvDbObjectPtr known = KvDbObject::cast(object);
    if (known.isNull()) return false;
    const KvDbBlockReferencePtr reference = KvDbBlockReference::cast(object);
    // A reference that lies in the very block it refers to would be expanded without end, so it is
    // reported as a proxy. The test for null is needed because a reference with no block and no
    // owner has two equal null ids. Only direct containment is found: if A contains B and B
    // contains A, neither reference matches.
    const bool containsItself = !reference.isNull() && !reference->blockTableRecord().isNull() &&
                                reference->blockTableRecord() == reference->blockId();
    return containsItself || known->isAProxy();
  }

  // --- layouts and their blocks
  KvSmartPtr<KvRxIterator> layouts(Object* db) const override {
    // The iterator gathers its ids when it is constructed, at the end of this file, so layouts
    // added during the iteration do not appear in it.
    return KvRxObjectImpl<KvDbLayoutIterator, KvRxIterator>::createObject(as(db).get());
  }
  KvDbStub* findLayoutNamed(Object* db, const KvString& name) const override { return as(db)->findLayoutNamed(name); }
  KvDbStub* currentLayoutId(Object* db) const override { return as(db)->currentLayoutId(); }
  KvDbStub* getModelLayoutId(Object* db) const override { return layoutOfBlock(as(db)->getModelSpaceId()); }
  void setCurrentLayout(Object* db, const KvString& name) const override { as(db)->setCurrentLayout(name); }
  KvDbStub* viewportLayoutId(Object* db, KvDbStub* viewport) const override;
  KvDbStub* getModelBlockId(Object* db) const override { return as(db)->getModelSpaceId(); }
  KvDbStub* getPaperBlockId(Object* db) const override { return as(db)->getPaperSpaceId(); }

  // --- layers and styles
  KvSmartPtr<KvRxIterator> layers(Object* db) const override {
    return kvdbRxIterator(KvDbLayerTablePtr(as(db)->getLayerTableId().safeOpenObject())->newIterator());
  }
  KvSmartPtr<KvRxIterator> visualStyles(Object* db) const override {
    // With true the dictionary is expected to exist, so it is opened with safeOpenObject and used
    // untested. getVisualStyleId below passes false and takes a missing dictionary as "no such
    // style".
    const KvDbDictionaryPtr styles = as(db)->getVisualStyleDictionaryId(true).safeOpenObject();
    return styles->newIterator(KvRx::kDictSorted);
  }
  KvDbStub* getVisualStyleId(Object* db, const KvString& name) const override {
    const KvDbDictionaryPtr styles = as(db)->getVisualStyleDictionaryId(false).openObject();
    return styles.isNull() ? KvDbObjectId() : styles->getAt(name);
  }
  bool getLineTypeById(Object*, KvDbStub* id, KvGiLinetype& linetype) const override;
  bool getTextStyleById(Object*, KvDbStub* id, KvGiTextStyle& style) const override {
    const KvDbTextStyleTableRecordPtr record = KvDbObjectId(id).openObject();
    // On failure `style` keeps what the caller had in it, whereas getLineTypeById clears its
    // output first.
    if (!record.isNull()) giFromDbTextStyle(record, style);
    return !record.isNull();
  }

  // --- drawing
  KvSmartPtr<KvGiDefaultContext> createGiContext(Object* db) const override {
    const KvGiContextForDbDatabasePtr context = KvGiContextForDbDatabase::createObject();
    context->setDatabase(as(db));
    return context;
  }
  KvSmartPtr<KvGiDefaultContext> createFilteredGiContextForExport(Object* db, const Object* selected) const override {
    const KvDbDatabasePtr drawing = KvDbDatabase::cast(db);
    if (drawing.isNull()) return nullptr;
    const KvSelectionSetPtr set = KvSelectionSet::cast(selected);
    // A missing or empty selection means the whole drawing, for which the ordinary context is
    // enough.
    if (set.isNull() || set->numEntities() == 0) return createGiContext(db);
    // TILEMODE is on while the model tab is current, so the second argument is true when a paper
    // layout is.
    const auto context = KvRxObjectImpl<KvGiFilteredContextForDbDatabase>::createObject(set, !drawing->getTILEMODE());
    context->setDatabase(drawing);
    return context;
  }
  // Adds the material to the destination drawing and hands back its id. The source database, the
  // mapper and the colour are ignored, and `material` is left untouched if the drawing or the
  // traits are missing.
  KvResult faceConversionHelper(KvDbStub*& material, Object*, Object* destination, const KvGiMaterialTraits* traits,
                                const KvGiMapper*, const KvCmEntityColor*) const override {
    const KvDbDatabasePtr drawing = KvDbDatabase::cast(destination);
    if (drawing.isNull() || !traits) return eInvalidInput;
    material = kvdbAddMaterial(drawing, *traits);
    return eOk;
  }
  void loadPlotstyleTableForActiveLayout(KvGiDefaultContext* context, Object* db) const override;
  KvSmartPtr<KvBaseTextIterator> createTextIterator(Object*, const KvChar* text, int length, bool raw,
                                                    const KvGiTextStyle*) const override {
    // The text style is ignored: the characters are read from the text, its length and the raw
    // flag alone.
    return KvRxObjectImpl<KvDbTextIterator, KvBaseTextIterator>::createObject(text, length, raw);
  }
  KvInt16 obscuredLineSettings(Object* db, KvUInt16& color) const override {
    const KvDbDatabasePtr drawing = KvDbDatabase::cast(db);
    // The caller's colour stays unchanged in this case, so it should hold a usable value before
    // the call.
    if (drawing.isNull()) return 0;
    color = static_cast<KvUInt16>(drawing->getOBSCUREDCOLOR());
    return drawing->getOBSCUREDLTYPE();
  }

  // --- windows
  KvSmartPtr<KvGsDevice> setupActiveLayoutViews(KvGsDevice* device, KvGiDefaultContext* context) const override {
    // The context must be a KvGiContextForDbDatabase, such as createGiContext makes. The two
    // methods below have the same precondition.
    return KvDbGsManager::setupActiveLayoutViews(device, kvdbAs<KvGiContextForDbDatabase>(context));
  }
  KvSmartPtr<KvGsDevice> setupLayoutView(KvGsDevice* device, KvGiDefaultContext* context,
                                         KvDbStub* layout) const override {
    return KvDbGsManager::setupLayoutViews(layout, device, kvdbAs<KvGiContextForDbDatabase>(context));
  }
  void setupPalette(KvGsDevice* device, KvGiDefaultContext* context, KvDbStub* layout,
                    KvUInt32 background) const override {
    KvDbGsManager::setupPalette(device, kvdbAs<KvGiContextForDbDatabase>(context), layout, background);
  }
  void applyLayoutSettings(KvGsDCRect& clip, KvGsDevice* device, Object* db, KvUInt32 extentsFlags,
                           KvUInt32 dpi) const override {
    kvdbApplyLayoutSettings(clip, device, KvDbDatabasePtr(db), extentsFlags, dpi);
  }
  void zoomToExtents(const KvGsDCRect& size, KvGsDevice* device, Object* db, KvGeBoundBlock3d& extents,
                     KvUInt32 extentsFlags, KvDbStub*) const override {
    kvdbZoomToExtents(size, device, KvDbDatabasePtr(db), extents, extentsFlags);
  }
  void putNamedViewInfo(Object* db, KvDbStub* layout, KvArray<KvString>& names, KvArray<KvGePoint3d>& corners,
                        KvGsDevice* device) const override {
    kvdbPutNamedViewInfo(as(db), layout, names, corners, device);
  }

  KvRxObjectPtr getGeoData(const Object* db, const KvGsDevice* device, const KvGsView* view) const override;

  // --- external references and threads
  void loadXrefs(Object* db) const override;
  KvDbStub* xrefBlockId(Object* db) const override { return as(db)->xrefBlockId(); }
  void setMultiThreadedRender(Object* db, bool on) const override {
    // A null database is ignored here, although most methods of this class need one.
    if (db) as(db)->setMultiThreadedMode(on ? KvDb::kMTRendering : KvDb::kSTMode);
  }
  bool isExclusiveReadingEnabled(Object* db) const override {
    // Without a database the answer is true. Otherwise the state of the drawing decides.
    return !db || KvDbDatabaseState::getImpl(as(db))->isExclusiveReadingEnabled();
  }

  // --- being notified when a database is destroyed
  KvRxObjectPtr addDatabaseUnloadReactor(Object* db, Object* reactor, DatabaseUnloadReactor* notified) const override {
    const KvDbDatabasePtr drawing = as(db);
    // One of the two must be given. If both are, `reactor` is added and `notified` is never called
    // by this code.
    if (!reactor && !notified) throw KvError(eNullPointer);
    const KvSmartPtr<KvDbDatabaseReactor> added =
        reactor ? KvSmartPtr<KvDbDatabaseReactor>(KvRxObjectPtr(reactor))
                : KvRxObjectImpl<KvDbGsXrefUnloadReactor, KvDbDatabaseReactor>::createObject(notified);
    drawing->addReactor(added);
    // Callers that passed only `notified` need this result, because removeDatabaseUnloadReactor
    // takes the reactor that was added and not the notified object.
    return added;
  }
  void removeDatabaseUnloadReactor(Object* db, Object* reactor) const override {
    as(db)->removeReactor(kvdbAs<KvDbDatabaseReactor>(reactor));
  }
};

KvRxObjectPtr KvDbDatabasePE::getGeoData(const Object* db, const KvGsDevice* device, const KvGsView* view) const {
  const KvDbDatabasePtr drawing = KvDbDatabase::cast(db);
  KvDbObjectId location;
  // The drawing must have geographic data, and its object must still open. Otherwise there is
  // nothing to export.
  if (drawing.isNull() || kvdbGetGeoDataObjId(drawing, location) != eOk || location.openObject().isNull())
    return nullptr;
  // The checks of the view are made only if both the device and the view are known. Without them
  // the data of the drawing is enough.
  if (device && view) {
    KvGsClientViewInfo info;
    view->clientViewInfo(info);
    // The line of sight must run along the z axis, in either direction, and without perspective.
    // From (0,0,5) to (0,0,0) the difference (0,0,5) qualifies; from (5,0,5) it does not.
    const bool isFromAbove =
        !view->isPerspective() && (view->position() - view->target()).isParallelTo(KvGeVector3d::kZAxis);
    const KvSmartPtr<KvGsPaperLayoutHelper> sheet = KvGsPaperLayoutHelper::cast(device);
    const KvDbLayoutPtr layout = sheet.isNull() ? nullptr : KvDbLayout::cast(sheet->layoutId().openObject());
    // The overall viewport displays the sheet itself, which has no place on the earth. On a device
    // that is no paper layout helper the layout stays null and this is false.
    const bool isPaper = !layout.isNull() && layout->overallVportId() == info.viewportObjectId;
    if (!isFromAbove || !KvDbObjectId(info.viewportObjectId).isValid() || isPaper) return nullptr;
  }
  // What is returned is the export extension registered with the database class, not the
  // geographic data object, whose id was needed only for the test above.
  return KvDbDatabase::desc()->getX(KvDbBaseGeoDataExportPE::desc());
}

// Every viewport on a paper displays model space, except the overall one, which displays the paper.
KvDbStub* KvDbDatabasePE::viewportLayoutId(Object* db, KvDbStub* viewport) const {
  const KvDbDatabasePtr drawing = as(db);
  const KvDbObjectPtr view = KvDbObjectId(viewport).openObject();
  if (view.isNull()) return nullptr;
  // Records of the viewport table are the tiled viewports of the model tab, so they need no look
  // at their owner.
  if (view->isKindOf(KvDbViewportTableRecord::desc())) return layoutOfBlock(drawing->getModelSpaceId());
  if (!view->isKindOf(KvDbViewport::desc())) return nullptr;
  // A viewport entity is owned by the block of its sheet, and that block leads to the layout. If
  // the owner is no block or has no layout, the result is null.
  const KvDbLayoutPtr layout = KvDbLayout::cast(layoutOfBlock(view->ownerId()).openObject());
  if (layout.isNull()) return nullptr;
  return layout->overallVportId() == viewport ? layout->objectId() : layoutOfBlock(drawing->getModelSpaceId());
}

bool KvDbDatabasePE::getLineTypeById(Object*, KvDbStub* id, KvGiLinetype& linetype) const {
  // Cleared before the record is opened, so a false result never leaves an old pattern behind.
  linetype = KvGiLinetype();
  const KvDbLinetypeTableRecordPtr record = KvDbObjectId(id).openObject();
  if (record.isNull()) return false;
  linetype = KvDbLinetypeTableRecordImpl::pattern(record);
  // The drawing is taken from the record and not from the ignored first parameter, so the ids
  // compared and the factor used below belong to the same database as the linetype.
  const KvDbDatabase* drawing = record->database();
  linetype.setByLayer(drawing->getLinetypeByLayerId() == record->objectId()); // `id` can be that of an xref
  linetype.setByBlock(drawing->getLinetypeByBlockId() == record->objectId());
  // ByLayer and ByBlock stand for the linetype of something else, so their own pattern is not
  // enlarged.
  if (!linetype.isByLayer() && !linetype.isByBlock())
    enlarge(linetype, KvDbLinetypeTableRecordImpl::currentFactor(drawing));
  return true;
}

void KvDbDatabasePE::loadPlotstyleTableForActiveLayout(KvGiDefaultContext* context, Object* db) const {
  const KvDbDatabasePtr drawing = as(db);
  const KvGiContextForDbDatabasePtr target = kvdbAs<KvGiContextForDbDatabase>(context);
  KvDbObjectId shown = KvDbDrawingWindows::of(drawing).layoutShownWith(context);
  // If the layout shown with this context has been erased, the active layout of the drawing takes
  // its place.
  if (shown.isErased()) shown = layoutOfBlock(drawing->getActiveLayoutBTRId());
  // A layout is required from here on: safeOpenObject throws if there is none, even when the
  // context is not plotting.
  const KvDbLayoutPtr layout = shown.safeOpenObject();
  const KvString sheet = layout->getCurrentStyleSheet();
  KvDbHostAppServices* host = drawing->appServices();
  // Plot styles matter only when plotting, with a layout that has them switched on and names a
  // style sheet. The host is needed to find the file.
  if (!target->isPlotGeneration() || !layout->plotPlotStyles() || sheet.isEmpty() || !host) return;
  const KvString path = host->findFile(sheet, drawing);
  if (path.isEmpty()) return;
  KvSmartPtr<KvStreamBuf> file;
  try {
    // Sharing is not restricted, so other programs can keep the file open. Only the opening is
    // guarded: an error while the table itself is read below reaches the caller.
    file = kvrxSystemServices()->openFile(path, Kvg::kFileRead, Kvg::kShareDenyNo, Kvg::kOpenExisting);
  } catch (const KvError&) { // the drawing is then plotted without plot styles
    return;
  }
  target->loadPlotStyleTable(file);
}

void KvDbDatabasePE::loadXrefs(Object* db) const {
  if (!db) return;
  KvDbXrefGraph graph;
  KvDbXrefGraph::getFrom(as(db), graph);
  KvDbObjectIdArray missing;
  // Node 0 is the drawing itself, so the search starts at 1. Only unresolved references are
  // collected: if node 1 is unresolved and node 2 is resolved, just the block of node 1 is loaded.
  for (int i = 1; i < graph.numNodes(); ++i)
    if (graph.xrefNode(i)->xrefStatus() == KvDb::kXrfUnresolved) missing.append(graph.xrefNode(i)->blockId());
  (void)KvDbXRefMan::load(missing); // the status of each xref shows its failure
}

} // namespace

KV_DEFINE_EXTENSION(DatabaseForLowerLayers, KvDbDatabase, KvDbBaseDatabasePE, KvDbDatabasePE);

// Takes the layouts from their dictionary, which is not ordered by tab, and keeps only their ids,
// so no layout stays open for the iteration. Entries that do not open as layouts are skipped.
KvDbLayoutIterator::KvDbLayoutIterator(const KvDbDatabase* drawing) {
  std::vector<std::pair<int, KvDbObjectId>> tabs;
  const KvDbDictionaryPtr layouts = drawing->getLayoutDictionaryId(true).safeOpenObject();
  for (KvDbDictionaryIterator& entry : *layouts)
    if (const KvDbLayoutPtr layout = entry.getObject(); !layout.isNull())
      tabs.emplace_back(layout->getTabOrder(), entry.objectId());
  // Only the tab order is compared, and the stable sort keeps the dictionary order among equals: A
  // with 2, Model with 0, B with 1 and C with 1 become Model, B, C, A.
  std::stable_sort(tabs.begin(), tabs.end(), [](auto& a, auto& b) { return a.first < b.first; });
  for (const auto& [order, id] : tabs) m_layouts.append(id);
}
