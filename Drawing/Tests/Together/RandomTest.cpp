// Random work with all subjects at once: clips, exploding, annotation scales, layer states, xrefs, editing in place,
// selection and layouts, while windows are open, objects leave memory, and the drawing is saved. Afterwards an audit
// finds nothing, the saved files load equal, and undoing everything restores the drawing. Paging makes no difference to
// the result. KV_TOGETHER_ROUNDS sets the number of rounds, for longer runs, and KV_TOGETHER_FIRST the first seed.
#include "FromEnvironment.h"
#include "ApLongTransactions.h"
#include "DbAnnotationScale.h"
#include "DbBlockReference.h"
#include "DbBlockTable.h"
#include "DbEntityExtensions.h"
#include "DbIndexFilterManager.h"
#include "DbLayerStateManager.h"
#include "DbLayerTableRecord.h"
#include "DbLayout.h"
#include "DbLine.h"
#include "DbLinetypeTableRecord.h"
#include "DbObjectContextPE.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbSelectionSet.h"
#include "DbSortentsTable.h"
#include "DbSpatialFilter.h"
#include "DbSymUtl.h"
#include "DbText.h"
#include "DbTextStyleTableRecord.h"
#include "DbUtils.h"
#include "DbViewTable.h"
#include "DbViewport.h"
#include "DbXrecord.h"
#include "DrawingWithEverything.h"
#include "LostReferences.h"
#include "PagesInMemory.h"
#include "RealDrawings.h"
#include "SameDrawings.h"
#include "UnreliableDisk.h"
#include "Windows/OpenWindow.h"
#include "XRefMan.h"
#include <random>

namespace {

constexpr KvDb::DwgVersion kVersions[] = {KvDb::vAC15, KvDb::vAC18, KvDb::vAC24, KvDb::vAC27, KvDb::vAC32};
const KvDbWriteOptions kFormats[] = {{KvDb::kDwg, KvDb::vAC15}, {KvDb::kDwg, KvDb::vAC18}, {KvDb::kDwg, KvDb::vAC24},
                                     {KvDb::kDwg, KvDb::vAC27}, {KvDb::kDwg, KvDb::vAC32}, {KvDb::kDxf, KvDb::vAC12},
                                     {KvDb::kDxf, KvDb::vAC15}, {KvDb::kDxf, KvDb::vAC18}, {KvDb::kDxf, KvDb::vAC21},
                                     {KvDb::kDxf, KvDb::vAC24}, {KvDb::kDxf, KvDb::vAC27}, {KvDb::kDxf, KvDb::vAC32}};

template<class T = KvDbObject> KvSmartPtr<T> openAs(const KvDbObjectId& id, KvDb::OpenMode mode = KvDb::kForWrite) {
  return id.safeOpenObject(mode);
}

class Together : public KvTestHost {
protected:
  Together()
      : m_folder(std::filesystem::temp_directory_path() / ("together-" + std::to_string(std::random_device()()))) {
    std::filesystem::create_directories(m_folder);
    services.stepsKept = 1000;
    const KvDbDatabasePtr site = services.createDatabase();
    drawing = site;
    layers = {addLayer(L"Trees")};
    add<KvDbLine>(site->getModelSpaceId());
    site->writeFile(pathOfSite());
    drawing.release();
  }
  ~Together() override {
    drawing.release();
    std::filesystem::remove_all(m_folder);
  }
  KvString pathOfSite() const { return KvString::fromUtf8((m_folder / "site.dwg").string()); }

  // --- random choices
  int upTo(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
  bool chance() { return upTo(2) == 0; }
  double number() { return upTo(400) * 0.5; }
  KvGePoint3d point() { return {number(), number(), 0}; }
  template<class List> auto any(const List& list) {
    return list[static_cast<size_t>(upTo(static_cast<int>(list.size())))];
  }

  // --- what there is
  template<class Entity = KvDbEntity> std::vector<KvDbObjectId> allIn(const KvDbObjectId& block) {
    std::vector<KvDbObjectId> ids;
    const KvDbObjectId overall = drawing->paperSpaceVportId();
    const auto open = openAs<KvDbBlockTableRecord>(block, KvDb::kForRead);
    for (const KvDbEntityPtr entity : open->entities())
      if (entity->isKindOf(Entity::desc()) && entity->objectId() != overall) ids.push_back(entity->objectId());
    return ids;
  }
  KvDbObjectId model() const { return drawing->getModelSpaceId(); }
  KvDbObjectId addLayer(const KvChar* name) { return KvDbSymUtil::getLayerId(drawing, name); }
  template<class Record> KvDbObjectId addRecord(const KvDbObjectId& table, const KvString& name) {
    const KvSmartPtr<Record> record = Record::createObject();
    record->setName(name);
    return openAs<KvDbSymbolTable>(table)->add(record);
  }
  KvDbObjectContextCollection* scales() const {
    return drawing->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION);
  }
  template<class Entity> KvSmartPtr<Entity> add(const KvDbObjectId& block) {
    const KvSmartPtr<Entity> entity = Entity::createObject();
    entity->setDatabaseDefaults(drawing);
    openAs<KvDbBlockTableRecord>(block)->appendKvDbEntity(entity);
    EXPECT_EQ(entity->setLayer(any(layers)), eOk);
    return entity;
  }

  // --- changes, one for each subject
  void changeShapes() {
    const KvDbObjectId block = upTo(4) ? model() : drawing->getPaperSpaceId();
    const std::vector<KvDbObjectId> all = allIn(block);
    if (all.size() < 5 || upTo(3) == 0) return addShape(block);
    const auto entity = openAs<KvDbEntity>(any(all));
    if (drawing->getCLAYER() != entity->layerId() &&
        openAs<KvDbLayerTableRecord>(entity->layerId(), KvDb::kForRead)->isLocked())
      return;
    if (upTo(4) == 0) return (void)entity->erase();
    (void)entity->transformBy(KvGeMatrix3d::translation({number(), -number(), 0})); // some entities refuse
  }
  void addShape(const KvDbObjectId& block) {
    switch (upTo(3)) {
    case 0: return add<KvDbLine>(block)->setEndPoint(point());
    case 1: {
      const KvDbTextPtr text = add<KvDbText>(block);
      text->setTextString(L"\u00D8 2");
      text->setPosition(point());
      EXPECT_EQ(KvDbAnnotativeObjectPE::cast(text)->setAnnotativeState(text, chance()), eOk);
      return;
    }
    default:
      const KvDbBlockReferencePtr placed = add<KvDbBlockReference>(block);
      const KvDbObjectId shown = chance() ? door : room;
      placed->setBlockTableRecord(shown);
      placed->setPosition(point());
      if (upTo(4) == 0) placed->setScaleFactors({1, 2, 1}); // shears the door in the room
      KvDbUtils::appendAttributeToBlockRef(placed, shown);
    }
  }
  void explode() {
    const std::vector<KvDbObjectId> references = allIn<KvDbBlockReference>(model());
    if (references.empty()) return;
    const auto reference = openAs<KvDbBlockReference>(any(references));
    const auto space = openAs<KvDbBlockTableRecord>(model());
    KvArray<KvRxObjectPtr> pieces;
    if (openAs<KvDbBlockTableRecord>(reference->blockTableRecord(), KvDb::kForRead)->isFromExternalReference()) return;
    if (chance() ? reference->explodeToBlock(space) != eOk : reference->explode(pieces) != eOk) return;
    for (const KvDbEntityPtr piece : std::as_const(pieces)) space->appendKvDbEntity(piece);
    (void)reference->erase();
  }
  void changeClips() {
    const std::vector<KvDbObjectId> references = allIn<KvDbBlockReference>(model());
    if (references.empty()) return;
    const auto reference = openAs<KvDbBlockReference>(any(references));
    if (const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::getFilter(reference, KvDb::kForWrite); !clip.isNull())
      return chance() ? clip->setFilterInverted(chance()) : (void)clip->erase();
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(reference, clip);
    clip->setDefinition({{0, 0}, {1 + number(), 1 + number()}}, KvGeVector3d::kZAxis);
    if (chance()) KvDbIndexFilterManager::updateIndexes(drawing);
  }
  void changeScales() {
    const KvDbAnnotationScalePtr scale = scales()->getContext(any(std::vector{L"1:1", L"1:2", L"1:10"}));
    if (scale.isNull()) return; // of another name in this drawing
    const std::vector<KvDbObjectId> all = allIn(model());
    if (all.empty() || upTo(3) == 0) return drawing->setCannoscale(scale);
    const auto entity = openAs<KvDbEntity>(any(all));
    const KvSmartPtr<KvDbObjectContextInterface> contexts = KvDbObjectContextInterface::cast(entity);
    if (contexts.isNull() || !contexts->supportsCollection(entity, KVDB_ANNOTATIONSCALES_COLLECTION)) return;
    (void)(upTo(3) ? contexts->addContext(entity, scale) : contexts->removeContext(entity, scale));
  }
  void changeLayers() {
    const auto layer = openAs<KvDbLayerTableRecord>(any(layers));
    KvDbLayerStateManager* const states = drawing->getLayerStateManager();
    const KvChar* const state = chance() ? L"Night" : L"Day";
    switch (upTo(7)) {
    case 0: return (void)states->saveLayerState(state, KvDbLayerStateManager::kMaskAll);
    case 1: return (void)states->restoreLayerState(state);
    case 2: return (void)states->deleteLayerState(state);
    case 3: return (void)states->renameLayerState(state, L"Night"); // a named view follows
    case 4: return layer->setIsOff(chance());
    case 5: return (void)layer->setIsFrozen(chance()); // refused for the current one
    default: return layer->setColorIndex(static_cast<KvUInt16>(1 + upTo(250)));
    }
  }
  void changeXrefs() {
    const KvDbObjectId id = KvDbSymUtil::getBlockId(L"Site", drawing);
    if (id.isErased()) {
      const KvDbObjectId block = KvDbXRefManExt::addNewXRefDefBlock(drawing, pathOfSite(), L"Site")->objectId();
      const KvDbBlockReferencePtr placed = add<KvDbBlockReference>(model());
      placed->setBlockTableRecord(block);
      return;
    }
    const auto block = openAs<KvDbBlockTableRecord>(id);
    switch (upTo(5)) {
    case 0: return KvDbXRefMan::unload(block);
    case 1: return (void)KvDbXRefMan::detach(block);
    default: return (void)KvDbXRefMan::load(block);
    }
  }
  void editInPlace() {
    KvDbObjectIdArray parts;
    for (const KvDbObjectId& id : allIn(door)) parts.append(id);
    if (parts.isEmpty()) return;
    KvApLongTransactionManager* const edits = kvapLongTransactionManager();
    const KvDbIdMappingPtr refused = KvDbIdMapping::createObject();
    KvDbObjectId edit;
    if (edits->checkOut(edit, parts, model(), *refused) != eOk) return;
    KvDbIdPair copy(parts[0]);
    EXPECT_TRUE(openAs<KvDbLongTransaction>(edit)->activeIdMap()->lookup(copy));
    (void)openAs<KvDbEntity>(copy.value())->transformBy(KvGeMatrix3d::translation({1, 0, 0}));
    EXPECT_EQ(chance() ? edits->checkIn(edit, *refused) : edits->abortLongTransaction(edit), eOk);
  }
  void changeSelected() {
    const KvGePoint3d corners[] = {point(), point()};
    const KvDbSelectionSetPtr found =
        KvDbSelectionSet::select(drawing->activeViewportId(), 2, corners, KvDbVisualSelection::kBox);
    KvDbObjectIdArray inModel;
    for (const KvDbObjectId& id : found->objectIdArray()) {
      if (openAs(id, KvDb::kForRead)->ownerId() != model()) continue;
      inModel.append(id);
      EXPECT_EQ(openAs<KvDbEntity>(id)->setColorIndex(static_cast<KvUInt16>(1 + upTo(250))), eOk);
    }
    if (!inModel.isEmpty()) openAs<KvDbBlockTableRecord>(model())->getSortentsTable()->moveToTop(inModel);
  }
  void changeLayouts() {
    if (chance())
      return drawing->setCurrentLayout(any(std::vector<KvString>{drawing->findActiveLayout(false), L"Model"}));
    const KvDbViewportPtr viewport = add<KvDbViewport>(drawing->getPaperSpaceId());
    viewport->setCenterPoint(point());
    viewport->setWidth(20 + number());
    viewport->setHeight(20 + number());
    viewport->setViewHeight(100);
    if (chance()) viewport->freezeLayersInViewport({any(layers)});
    viewport->setOn();
  }
  void changeStyles() {
    const std::vector<KvDbObjectId> all = allIn(model());
    if (all.empty()) return;
    const auto entity = openAs<KvDbEntity>(any(all));
    const KvString name = KvString().format(L"Style %d", upTo(4));
    KvDbObjectId linetype = KvDbSymUtil::getLinetypeId(name, drawing),
                 style = KvDbSymUtil::getTextStyleId(name, drawing);
    if (KvDbObjectIdArray unused{linetype, style}; upTo(4) == 0) {
      drawing->purge(unused);
      for (const KvDbObjectId& id : unused) EXPECT_EQ(openAs(id)->erase(), eOk);
      return;
    }
    if (const KvDbTextPtr text = KvDbText::cast(entity); !text.isNull()) {
      if (style.isNull()) style = addRecord<KvDbTextStyleTableRecord>(drawing->getTextStyleTableId(), name);
      return text->setTextStyle(style);
    }
    if (linetype.isNull()) {
      linetype = addRecord<KvDbLinetypeTableRecord>(drawing->getLinetypeTableId(), name);
      openAs<KvDbLinetypeTableRecord>(linetype)->setNumDashes(2);
    }
    EXPECT_EQ(entity->setLinetype(linetype), eOk);
  }
  void changeProperties() {
    const std::vector<KvDbObjectId> all = allIn(model());
    if (all.empty()) return;
    const auto entity = openAs<KvDbEntity>(any(all));
    KvCmColor color;
    color.setRGB(static_cast<KvUInt8>(upTo(256)), 20, 30);
    KvCmTransparency half;
    half.setAlphaPercent(0.5);
    switch (upTo(8)) {
    case 0: EXPECT_EQ(entity->setColor(color), eOk); break;
    case 1: EXPECT_EQ(entity->setTransparency(half), eOk); break;
    case 2: EXPECT_EQ(entity->setLineWeight(KvDb::LineWeight(chance() ? 50 : 13)), eOk); break;
    case 3: EXPECT_EQ(entity->setLinetypeScale(1 + upTo(3)), eOk); break;
    case 4: EXPECT_EQ(entity->setVisibility(chance() ? KvDb::kVisible : KvDb::kInvisible), eOk); break;
    case 5: EXPECT_EQ(entity->setMaterial(drawing->globalMaterialId()), eOk); break;
    case 6: entity->setCastShadows(chance()); break;
    default: drawing->setLTSCALE(1 + upTo(5));
    }
  }
  void changeData() { // of applications, which may refer to anything
    const std::vector<KvDbObjectId> all = allIn(model());
    if (all.empty()) return;
    const auto entity = openAs<KvDbEntity>(any(all));
    const KvDbObjectId layer = any(layers), other = any(all);
    if (chance()) {
      const KvResBufPtr data = KvResBuf::newRb(1001, KvString(L"NOTES"));
      drawing->newRegApp(L"NOTES");
      data->setNext(KvResBuf::newRb(1003, KvDbSymUtil::getSymbolName(layer)))->setNext(KvResBuf::newRb(1005, other));
      return entity->setXData(data);
    }
    const auto notes = openAs<KvDbDictionary>(drawing->getNamedObjectsDictionaryId());
    const KvString key = KvString().format(L"Note %d", upTo(4));
    // in a transaction, the dictionary lists it until the end
    if (const KvDbObjectId old = notes->getAt(key); !old.isErased()) return (void)openAs(old)->erase();
    const KvDbXrecordPtr note = KvDbXrecord::createObject();
    const KvDbObjectId id = notes->setAt(key, note);
    const KvResBufPtr data = KvResBuf::newRb(340, layer);
    data->setNext(KvResBuf::newRb(330, other))->setNext(KvResBuf::newRb(1, KvString(L"\u00D8 2")));
    EXPECT_EQ(note->setFromRbChain(data), eOk);
    entity->addPersistentReactor(id);
  }
  void change() {
    using Change = void (Together::*)();
    constexpr Change kChanges[] = {&Together::changeShapes,   &Together::changeClips,   &Together::changeScales,
                                   &Together::changeLayers,   &Together::changeXrefs,   &Together::editInPlace,
                                   &Together::changeSelected, &Together::changeLayouts, &Together::explode,
                                   &Together::changeStyles,   &Together::changeData,    &Together::changeProperties};
    const int kind = upTo(static_cast<int>(std::size(kChanges)) + 2);
    (this->*kChanges[kind < static_cast<int>(std::size(kChanges)) ? kind : 0])();
  }

  void step() {
    const int kind = upTo(10);
    if (kind < 2 && drawing->hasUndo()) return drawing->undo();
    if (kind < 3 && drawing->hasRedo()) return drawing->redo();
    drawing->startUndoRecord();
    if (kind < 7) return change();
    drawing->startTransaction();
    for (int i = 0; i < 3; ++i) change();
    chance() ? drawing->endTransaction() : drawing->abortTransaction();
  }

  // --- what must hold
  static bool isTimeOfChange(const DrawingImage::Difference& each) {
    return isTimeOfSave(each) || each.name == "$HANDSEED";
  }
  // Tables still list records that were erased, and a block that has had attribute definitions keeps a mark.
  static bool isTrace(const DrawingImage::Difference& each) {
    return isTimeOfChange(each) || each.name.find("Table(") != std::string::npos ||
           (each.name.starts_with("AcDbBlockTableRecord(") && each.first == "0" && each.second == "1");
  }
  // In a file, anonymous entries get new numbers, and blocks list their references in the order of handles.
  static bool isNewInFile(const DrawingImage::Difference& each) {
    return isTrace(each) || each.value.starts_with("\"*A") ||
           (each.name.starts_with("AcDbBlockTableRecord(") && each.first.starts_with('(') &&
            each.second.starts_with('('));
  }
  static bool isNewInDxf(const DrawingImage::Difference& each) {
    const bool isTheirFormat = each.name.find("ContextData") != std::string::npos && each.value == "#5";
    return isNewInFile(each) || isTheirFormat;
  }
  void dropUnusedBlocks() { // anonymous ones, which are not read from DWG files
    for (const KvDbObjectId& id : openAs<KvDbBlockTable>(drawing->getBlockTableId())->ids()) {
      const auto block = openAs<KvDbBlockTableRecord>(id);
      KvDbObjectIdArray users;
      block->getBlockReferenceIds(users, false);
      if (block->isAnonymous() && !block->isLayout() && users.isEmpty()) (void)block->erase();
    }
  }
  // Without the groups that only DWG files up to AC1018 have for newer properties. The xrecords of layer states have
  // groups that DXF files of AC1015 lack.
  void expectDwgAndDxfToAgree() {
    services.setSAVEROUNDTRIP(0);
    for (const KvDb::DwgVersion version : kVersions) {
      const auto isExpected = [&](const DrawingImage::Difference& each) {
        const bool isOfState = each.name.starts_with("AcDbXrecord(") || each.name.starts_with("AcDbDictionary(");
        return isNewInDxf(each) || (version == KvDb::vAC15 && isOfState);
      };
      SCOPED_TRACE(testing::Message() << "version " << version);
      const KvDbDatabasePtr dwg = throughFile(drawing, {KvDb::kDwg, version}),
                            dxf = throughFile(drawing, {KvDb::kDxf, version});
      EXPECT_TRUE(sameDrawings(dwg, dxf, isExpected)) << "DWG and DXF";
      for (KvDbDatabase* read : {dwg.get(), dxf.get()}) expectSound(read);
    }
    services.setSAVEROUNDTRIP(1);
    for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC21}) { // DXF only
      SCOPED_TRACE(testing::Message() << "version " << version);
      const KvDbDatabasePtr read = throughFile(drawing, {KvDb::kDxf, version});
      expectSound(read);
      EXPECT_EQ(numInModel(read), numInModel(drawing));
    }
  }
  static int numInModel(KvDbDatabase* drawing) {
    const KvDbBlockTableRecordPtr model = drawing->getModelSpaceId().safeOpenObject();
    int count = 0;
    for (const KvDbEntityPtr entity : model->entities()) count += !entity.isNull();
    return count;
  }
  static void expectSound(KvDbDatabase* drawing) {
    KvDbAuditInfo info;
    drawing->auditDatabase(&info);
    for (const KvAuditInfo::Report& each : info.reports())
      if (each.isError)
        ADD_FAILURE() << each.name.toUtf8() << ": " << each.value.toUtf8() << " - " << each.defaultValue.toUtf8();
  }
  void expectNoLostReferences() {
    EXPECT_EQ(lostReferencesIn(disk.content), "") << "saved in place";
    for (const KvDbWriteOptions& format : kFormats)
      EXPECT_EQ(lostReferencesIn(fileOf(drawing, format)), "") << format.type << ", version " << format.version;
  }
  void save() {
    if (upTo(4) == 0) { // the disk is full
      disk.failsAt = upTo(4);
      EXPECT_THROW(drawing->save(&disk), KvError);
      EXPECT_EQ(asserted("false"), 1);
      disk.failsAt = -1;
    }
    if (upTo(4) == 0) fileOf(drawing, {KvDb::kDwg, KvDb::vAC15});
    drawing->save(&disk);
  }
  void work(int steps, bool isNew) {
    OpenWindow sheet(drawing->currentLayoutId()),
        plan(KvDbLayoutPtr(openAs(drawing->findLayoutNamed(L"Model"), KvDb::kForRead))->objectId());
    const DrawingImage before(drawing); // opening the windows has given the viewports their suns
    for (int i = 0; i < steps && !HasFailure(); ++i) {
      SCOPED_TRACE(testing::Message() << "step " << i);
      ASSERT_NO_THROW(step());
      if (upTo(5) == 0) drawing->pageObjects();
      if (upTo(5) == 0) sheet.update(), plan.update();
      if (upTo(10) == 0) save();
    }
    if (HasFailure()) return;
    drawing->startUndoRecord();
    KvDbXRefMan::unloadAll(drawing); // as they are after loading a file
    dropUnusedBlocks();
    expectSound(drawing);
    result = std::make_unique<DrawingImage>(drawing);
    drawing->save(&disk);
    const KvDbDatabasePtr saved = services.readFile(&disk);
    const KvDbDatabasePtr written = throughFile(drawing, {KvDb::kDwg, drawing->lastSavedAsVersion()});
    EXPECT_TRUE(sameDrawings(saved, written, isTimeOfChange)) << "saved in place and written anew";
    if (isNew) {
      EXPECT_TRUE(sameDrawings(drawing, saved, isNewInFile)) << "saved";
      expectDwgAndDxfToAgree();
    }
    expectNoLostReferences();
    EXPECT_TRUE(sameDrawings(*result, DrawingImage(drawing), isTimeOfChange)) << "changed by saving";
    drawing->startUndoRecord();
    for (const KvDbObjectId& used : {layers[1], layers[2], door}) (void)openAs(used)->erase(); // may be refused
    drawing->save(&disk);
    expectNoLostReferences();
    while (drawing->hasUndo()) drawing->undo();
    EXPECT_TRUE(sameDrawings(before, DrawingImage(drawing), isTrace)) << "undone";
  }

  template<class Make> void run(int usualRounds, int steps, bool isNew, Make make) {
    const int first = fromEnvironment("KV_TOGETHER_FIRST", 0),
              rounds = fromEnvironment("KV_TOGETHER_ROUNDS", usualRounds);
    for (int seed = first; seed < first + rounds && !HasFailure(); ++seed) {
      SCOPED_TRACE(testing::Message() << "seed " << seed);
      random.seed(static_cast<unsigned>(seed));
      services.pages = pagingType ? PagesInMemory::create(pagingType) : nullptr;
      disk.content.clear();
      drawing = make();
      layers = {drawing->getLayerZeroId(), addLayer(L"Walls"), addLayer(L"Pipes")};
      door = addDoor();
      room = addRoom();
      const KvDbViewTableRecordPtr view = KvDbViewTableRecord::createObject();
      view->setName(L"A view of this test");
      view->setVisualStyle(
          openAs<KvDbDictionary>(drawing->getVisualStyleDictionaryId(true))->getAt(L"2dWireframe")); // as in files
      openAs<KvDbSymbolTable>(drawing->getViewTableId())->add(view);
      view->setLayerState(L"Day");
      drawing->setCurrentLayout(drawing->findActiveLayout(false)); // gives the sheet its overall viewport
      drawing->clearUndo();
      work(steps, isNew);
      drawing.release();
      services.warnings.clear();
    }
  }
  KvDbObjectId addDoor() {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(L"A door of this test");
    const KvDbObjectId id = openAs<KvDbBlockTable>(drawing->getBlockTableId())->add(block);
    add<KvDbLine>(id)->setEndPoint({0, 90, 0});
    add<KvDbLine>(id)->setEndPoint({90, 0, 0});
    EXPECT_EQ(KvDbAnnotativeObjectPE::cast(block)->setAnnotativeState(block, true), eOk);
    return id;
  }

  KvDbObjectId addRoom() {
    const KvDbBlockTableRecordPtr block = KvDbBlockTableRecord::createObject();
    block->setName(L"A room of this test");
    const KvDbObjectId id = openAs<KvDbBlockTable>(drawing->getBlockTableId())->add(block);
    const KvDbBlockReferencePtr inside = add<KvDbBlockReference>(id);
    inside->setBlockTableRecord(door);
    inside->setRotation(0.5);
    const KvDbSpatialFilterPtr clip = KvDbSpatialFilter::createObject();
    KvDbIndexFilterManager::addFilter(inside, clip);
    clip->setDefinition({{-1, -1}, {50, 100}}, KvGeVector3d::kZAxis);
    return id;
  }

  KvStaticRxObject<WithPages<HostServices>> services;
  int pagingType = KvDb::kPage;
  KvDbDatabasePtr drawing;
  KvStaticRxObject<UnreliableDisk> disk;
  std::unique_ptr<DrawingImage> result; // of the last round
  std::mt19937 random;
  std::vector<KvDbObjectId> layers;
  KvDbObjectId door, room;

private:
  const std::filesystem::path m_folder;
};

TEST_F(Together, leaveNewDrawingsSound) {
  run(10, 60, true, [&] { return services.createDatabase(true, KvDb::kMetric); });
}

TEST_F(Together, leaveDrawingsWithEverythingSound) {
  run(5, 60, true, [&] { return drawingWithEverything(services); });
}

KvDbDatabasePtr readWithoutErrors(KvDbHostAppServices& host, const std::string& bytes) {
  const KvDbDatabasePtr read = host.readFile(streamOf(bytes).get());
  KvDbAuditInfo info;
  info.setFixErrors(true);
  read->auditDatabase(&info);
  return read;
}

TEST_F(Together, leaveRealDrawingsSound) {
  constexpr size_t kLargest = 200000;
  for (const RealDrawing& real : realDrawings(".dwg")) {
    const std::string bytes = real.bytes();
    if (bytes.size() > kLargest) continue;
    SCOPED_TRACE(real.name);
    run(1, 40, false, [&] { return readWithoutErrors(services, bytes); });
  }
}

// The drawings are opened partially, and saved to the file from which they come.
TEST_F(Together, endAlikeWhetherObjectsLeaveMemoryOrNot) {
  constexpr size_t kLargest = 100000;
  KvStaticRxObject<HostServices> plain;
  int number = 0;
  for (const RealDrawing& real : realDrawings(".dwg")) {
    const std::string bytes = real.bytes();
    if (bytes.size() > kLargest) continue;
    const KvDbDatabasePtr read = readWithoutErrors(plain, bytes);
    const std::string file = fileOf(read, {KvDb::kDwg, read->originalFileVersion()});
    std::unique_ptr<DrawingImage> unpaged;
    for (const int type : {0, 1 + ++number % (KvDb::kUnload | KvDb::kPage)}) {
      SCOPED_TRACE(real.name + ", paging type " + std::to_string(type));
      pagingType = type;
      run(1, 40, false, [&] {
        disk.content = file;
        return services.readFile(&disk, false, true);
      });
      if (HasFailure()) return;
      if (type == 0)
        unpaged = std::move(result);
      else
        EXPECT_TRUE(sameDrawings(*unpaged, *result, isTimeOfChange));
    }
  }
}

} // namespace
