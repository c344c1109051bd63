// wblock, insert, layouts in copies, and exploding block references.
#include "DbScale.h"
#include "TestCopies.h"

#include "DbClassList.h"
#include "DbDeepCloneFiler.h"
#include "DbEntityExtensions.h"
#include "DbDynamicBlockPE.h"
#include "DbLayoutManager.h"
#include "DbPlotSettingsValidator.h"
#include "DbObjectReactor.h"
#include "DbRoot/KvAuditInfo.h"
#include "DbViewportTable.h"
#include "DrawingWithEverything.h"
#include "DwgProxyFiler.h"
#include "Files.h"
#include "Ge/KvGePlane.h"
#include "SameDrawings.h"
#include "XRefMan.h"
#include <cmath>
#include <functional>

namespace {

using Numbers = std::vector<double>;

// Describes each entity by class, layer, linetype and material. Names are used because ids and
// handles differ between an original and its copy, so the lists of two drawings can be compared
// directly.
std::vector<KvString> classesOf(const KvDbObjectId& block) { // in draw order
  std::vector<KvString> names;
  for (const KvDbEntityPtr entity : KvDbBlockTableRecordPtr(block.safeOpenObject())->entities(true, true, true))
    names.push_back(entity->isA()->name() + L" " + entity->layer() + L" " + entity->linetype() + L" " +
                    entity->material());
  return names;
}

KvDbLayoutPtr sheetOf(const KvDbDatabase* drawing, const KvChar* name) {
  return drawing->findLayoutNamed(name).safeOpenObject();
}

// Checks that a drawing refers to nothing outside itself, then writes it as DWG and as DXF and
// reads it again. The model space must come back with the same entities in the same order.
void expectFitForFiles(KvDbDatabase* drawing) {
  EXPECT_TRUE(isSelfContained(drawing));
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf})
    EXPECT_EQ(classesOf(throughFile(drawing, {type})->getModelSpaceId()), classesOf(drawing->getModelSpaceId()));
}

} // namespace

// Classes that optional modules for dynamic blocks and associativity define. They are found by these names.
class AcDbDynamicBlockPurgePreventer : public KvDbObject, public KvDbPurgePreventer {
public:
  KV_DECLARE_MEMBERS(AcDbDynamicBlockPurgePreventer);
  void setBlockId(const KvDbObjectId& id) override { block = id; }
  KvDbObjectId block;
};
KV_CONS_DEFINE_MEMBERS(AcDbDynamicBlockPurgePreventer, KvDbObject, KvDbNewObject<AcDbDynamicBlockPurgePreventer>);

class KvDbAssocNetCloneCtx : public KvDbObjectReactor, public KvDbCloneTransformListener {
public:
  KV_DECLARE_MEMBERS(KvDbAssocNetCloneCtx);
  // Keeps the x part of each movement, so that a test can see which copies were reported as moved,
  // how far and in what order.
  void clonesTransformed(const KvGeMatrix3d& transform) override { moves.push_back(transform.translation().x); }
  Numbers moves;
};
KV_CONS_DEFINE_MEMBERS(KvDbAssocNetCloneCtx, KvDbObjectReactor, KvRxObjectImpl<KvDbAssocNetCloneCtx>);

// The library has no class for multileaders, which are proxies.
class AcDbMLeader : public KvDbEntity {
public:
  KV_DECLARE_MEMBERS(AcDbMLeader);
};
KV_CONS_DEFINE_MEMBERS(AcDbMLeader, KvDbEntity, KvDbNewObject<AcDbMLeader>);

// --- wblock

TEST_F(Copies, aWholeDrawingIsWrittenWithItsSheetsAndSettings) {
  source = drawingWithEverything(services);
  // Nothing uses this layer. A written drawing takes only what is needed, so the layer must be
  // missing from the copy.
  addLayer(source, L"Unused", 1);
  const DrawingImage before(source);
  const KvDbDatabasePtr copy = source->wblock();
  EXPECT_EQ(diary.taken(),
            "wblockNotice beginDeepClone beginWblock otherWblock beginDeepCloneXlation endDeepClone endWblock");
  EXPECT_TRUE(sameDrawings(before, DrawingImage(source)));
  for (const KvChar* name : {L"Model", L"Layout1", L"Layout2"}) {
    EXPECT_EQ(classesOf(sheetOf(copy, name)->getBlockTableRecordId()),
              classesOf(sheetOf(source, name)->getBlockTableRecordId()));
    EXPECT_EQ(sheetOf(copy, name)->getTabOrder(), sheetOf(source, name)->getTabOrder());
    EXPECT_EQ(sheetOf(copy, name)->getViewportArray().size(), sheetOf(source, name)->getViewportArray().size());
  }
  // What follows reads only the copy, which has to hold its settings, sheets and scales without
  // the drawing it came from.
  source.release();
  EXPECT_EQ(copy->countLayouts(), 3);
  EXPECT_EQ(copy->getLTSCALE(), 1.0 / 7);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(copy->getCLAYER()), everything::kWalls);
  EXPECT_EQ(copy->getCANNOSCALE()->getName(), L"1:2");
  EXPECT_EQ(look<KvDbDictionary>(copy->getScaleListDictionaryId(false))->numEntries(), 17u);
  EXPECT_TRUE(KvDbSymUtil::getLayerId(L"Unused", copy).isNull());
  copy->startUndoRecord();
  // The limits are set on the drawing but read from its Model sheet, so the two must be connected
  // in the copy as well. Undo then has to take the change back.
  copy->setLIMMAX({7, 8});
  EXPECT_EQ(sheetOf(copy, L"Model")->getLIMMAX(), KvGePoint2d(7, 8));
  copy->undo();
  EXPECT_NE(copy->getLIMMAX(), KvGePoint2d(7, 8));
  expectFitForFiles(copy);
  EXPECT_TRUE(services.warnings.empty()) << services.warnings[0].second.toUtf8();
}

// Each round first makes sure that the standard dictionaries exist and then erases one of them
// from the root. The drawing written from such a source must have it all the same, which the audit
// shows by finding no error.
TEST_F(Copies, aWrittenDrawingHasTheStandardObjectsThatItsSourceLacks) {
  for (const KvString key : {ACAD_MLINESTYLE, ACAD_MATERIAL_DICT, ACAD_TABLESTYLE_DICT, ACAD_MLEADERSTYLE}) {
    source = services.createDatabase();
    (void)source->byLayerMaterialId(), source->tablestyle(), source->mleaderstyle();
    const KvDbDictionaryPtr root = source->getNamedObjectsDictionaryId().safeOpenObject(KvDb::kForWrite);
    EXPECT_EQ(KvDbObjectPtr(root->getAt(key).safeOpenObject(KvDb::kForWrite))->erase(), eOk);
    KvDbAuditInfo info;
    source->wblock()->auditDatabase(&info);
    EXPECT_EQ(info.numErrors(), 0) << key.toUtf8();
  }
}

TEST_F(Copies, linksWithinAWrittenBlockLeadToTheCopies) {
  source->newRegApp(L"LINKS");
  const KvDbObjectId door = addBlock(source, L"Door"), target = addLine(door, 1);
  const KvResBufPtr data = KvResBuf::newRb(1001, L"LINKS");
  data->setNext(KvResBuf::newRb(1005, target));
  openAs(addLine(door, 2))->setXData(data);
  for (const bool isArrow : {false, true}) {
    // As the arrow of dimensions the block is needed in the written drawing as a block too. Its
    // contents are then copied twice, into the model space and into Door. In each copy the handle
    // has to lead to the line beside it and not to the one in the other copy.
    if (isArrow) source->setDimblk(door);
    const KvDbDatabasePtr copy = source->wblock(door);
    for (const KvDbObjectId& block : {copy->getModelSpaceId(), KvDbObjectId(copy->dimblk())}) {
      if (block.isNull()) continue;
      const Ids lines = entitiesOf(block);
      ASSERT_EQ(lines.size(), 2u);
      EXPECT_EQ(look(lines[1])->xData(L"LINKS")->next()->getHandle(), lines[0].getHandle()) << isArrow;
    }
  }
}

TEST_F(Copies, aBlockIsWrittenAsASpace) {
  const KvDbObjectId door = addBlock(source, L"Door"), bottom = addLine(door, 1);
  addLine(door, 2);
  addLine(sourceModel(), 9);
  openAs(sourceModel())->createXrecord(L"Of the space");
  openAs<KvDbBlockTableRecord>(door)->setOrigin({10, 5, 0});
  openAs<KvDbBlockTableRecord>(door)->getSortentsTable()->moveToTop({bottom});
  EXPECT_EQ(linesOf(source->insert(L"Door", L"Gate", source), true), (Numbers{2, 1}));
  for (const bool isArrow : {false, true}) {
    if (isArrow) source->setDimblk(door);
    const KvDbDatabasePtr copy = source->wblock(door);
    EXPECT_EQ(linesOf(copy->getModelSpaceId(), true), (Numbers{2, 1}));
    EXPECT_EQ(copy->getINSBASE(), KvGePoint3d(10, 5, 0));
    // Without the arrow both sides are null, as Door itself is not in the written drawing. With it
    // both are the block that was copied for the sake of the setting.
    EXPECT_EQ(KvDbSymUtil::getBlockId(L"Door", copy), copy->dimblk());
    expectFitForFiles(copy);
  }
  EXPECT_EQ(linesOf(source->wblock(sourceModel())->getModelSpaceId()), Numbers{9});
  for (const bool isAnnotative : {false, true}) {
    const auto block = openAs<KvDbBlockTableRecord>(door);
    EXPECT_EQ(KvDbAnnotativeObjectPE::cast(block)->setAnnotativeState(block, isAnnotative), eOk);
    EXPECT_EQ(source->wblock(door)->getANNOTATIVEDWG(), isAnnotative);
  }

  source = drawingWithEverything(services);
  // A paper space is written as a paper space: its contents go to the paper space of the new
  // drawing and the model space stays empty. Of the sheets only Model and this one are left, with
  // the limits and the paper size set above.
  const KvDbObjectId paper = sheetOf(source, L"Layout2")->getBlockTableRecordId();
  {
    const KvDbLayoutPtr sheet = openAs<KvDbLayout>(sheetOf(source, L"Layout2")->objectId());
    sheet->setLIMMAX({123, 45});
    EXPECT_EQ(services.plotSettingsValidator()->setCanonicalMediaName(sheet, L"ISO_A0_(841.00_x_1189.00_MM)"), eOk);
  }
  const KvDbDatabasePtr copy = source->wblock(paper);
  EXPECT_EQ(classesOf(copy->getPaperSpaceId()), classesOf(paper));
  EXPECT_EQ(entitiesOf(copy->getModelSpaceId()), Ids{});
  const KvDbLayoutPtr sheet = sheetOf(copy, L"Layout2");
  EXPECT_EQ(sheet->getBlockTableRecordId(), copy->getPaperSpaceId());
  EXPECT_EQ(sheet->getViewportArray().size(), sheetOf(source, L"Layout2")->getViewportArray().size());
  EXPECT_EQ(sheet->getCanonicalMediaName(), L"ISO_A0_(841.00_x_1189.00_MM)");
  EXPECT_EQ(copy->getPLIMMAX(), KvGePoint2d(123, 45));
  EXPECT_EQ(copy->countLayouts(), 2);
  expectFitForFiles(copy);
}

TEST_F(Copies, chosenObjectsAreWrittenInTheCurrentCoordinateSystem) {
  const KvDbObjectId inBlock = addLine(addBlock(source, L"Door"), 3), layer = addLayer(source, L"Asked for", 1);
  const KvDbObjectId entry =
      openAs<KvDbDictionary>(source->getNamedObjectsDictionaryId())->setAt(L"X", KvDbXrecord::createObject());
  openAs<KvDbViewportTableRecord>(source->activeViewportId())
      ->setUcs({1, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  const KvDbDatabasePtr copy = source->wblock({addLine(sourceModel(), 5), inBlock, layer}, {1, 2, 3});
  EXPECT_EQ(linesOf(copy->getModelSpaceId()), (Numbers{4, 2}));
  EXPECT_EQ(copy->getUCSORG(), KvGePoint3d::kOrigin);
  EXPECT_EQ(copy->getINSBASE(), KvGePoint3d(1, 2, 3));
  // Nothing lies on this layer. It comes only because it was named among the objects.
  EXPECT_FALSE(KvDbSymUtil::getLayerId(L"Asked for", copy).isNull());
  expectFitForFiles(copy);
  diary.taken();
  // A record from a dictionary is neither an entity nor a table record, so it has no place in the
  // new drawing. This comes out only after the copy has begun, so both the deep clone and the
  // wblock must be reported as aborted.
  EXPECT_EQ(errorCodeOf([&] { source->wblock({entry}, {}); }), eWrongObjectType);
  EXPECT_EQ(diary.taken(), "wblockNotice beginDeepClone beginWblock abortDeepClone abortWblock");
}

TEST_F(Copies, whatCannotBeTransformedIsMovedWithTheRestAndKeepsItsPlaceInTheDrawOrder) {
  Ids entities;
  for (int i = 0; i < 5; ++i) entities.push_back(i % 2 ? addKnot(sourceModel(), i) : addLine(sourceModel(), i));
  // These knots refuse to be transformed. In place of moving them, the copy puts each into a block
  // of its own and places a reference to that, which carries the movement.
  for (const int i : {1, 3}) openAs<Knot>(entities[i])->canMove = false;
  // Entity 0 goes on top, so the order is 1, 2, 3, 4, 0. The references must take the places of
  // the knots in it.
  openAs<KvDbBlockTableRecord>(sourceModel())->getSortentsTable()->moveToTop({entities[0]});
  openAs<KvDbViewportTableRecord>(source->activeViewportId())
      ->setUcs({1, 0, 0}, KvGeVector3d::kXAxis, KvGeVector3d::kYAxis);
  const auto drawn = [](const KvDbDatabase* drawing) { // the lines, and the knots in brackets
    std::string text;
    for (const KvDbObjectId& id : entitiesOf(drawing->getModelSpaceId(), true)) {
      const KvDbObjectPtr entity = look(id);
      if (const KvDbLinePtr line = KvDbLine::cast(entity); !line.isNull()) {
        text += std::to_string(std::lround(line->startPoint().x)) + " ";
        continue;
      }
      const KvDbBlockReferencePtr aside(entity);
      for (const KvDbObjectId& inside : entitiesOf(aside->blockTableRecord()))
        text += "[" + std::to_string(look<Knot>(inside)->number) + ":" +
                std::to_string(std::lround(aside->blockTransform().translation().x)) + "] ";
    }
    return text;
  };
  EXPECT_EQ(drawn(source->wblock()), "[1:-1] 1 [3:-1] 3 -1 ");
  EXPECT_EQ(drawn(source->wblock(KvDbObjectIdArray{entities[1], entities[2]}, {})), "[1:-1] 1 ");
  expectUndoableCopy([&] { database->insert(KvGeMatrix3d::translation({10, 0, 0}), source); });
  // The same order with a movement by 10: the lines come to 12, 14 and 10.
  EXPECT_EQ(drawn(database), "[1:10] 12 [3:10] 14 10 ");
}

// The first viewport of a sheet shows the whole paper.
TEST_F(Copies, aFloatingViewportThatIsNeededStaysFloating) {
  const KvDbLayoutPtr sheet = sheetOf(source, L"Layout1");
  source->setCurrentLayout(L"Layout1");
  const KvDbViewportPtr floating = KvDbViewport::createObject();
  floating->setWidth(7);
  append(sheet->getBlockTableRecordId(), floating);
  const KvDbObjectId line = addLine(sourceModel(), 1), overall = sheet->overallVportId();
  using Widths = std::vector<double>;
  const double width = look<KvDbViewport>(overall)->width();
  const auto widthsIn = [&](const KvDbDatabasePtr& copy) {
    Widths widths;
    for (const KvDbObjectId& id : sheetOf(copy, L"Layout1")->getViewportArray())
      widths.push_back(look<KvDbViewport>(id)->width());
    return widths;
  };
  const KvDbXrecordPtr note = openAs(line)->createXrecord(L"View");
  // The record on the line refers to the floating viewport, to both, or to the overall one only.
  // The order matters, because the first viewport of a sheet counts as the overall one.
  for (const KvDbObjectIdArray& needed :
       {KvDbObjectIdArray{floating->objectId()}, {floating->objectId(), overall}, {overall}}) {
    KvResBufPtr chain;
    for (const KvDbObjectId& id : needed) {
      const KvResBufPtr next = KvResBuf::newRb(340, id);
      chain.isNull() ? void(chain = next) : void(chain->last()->setNext(next));
    }
    EXPECT_EQ(note->setFromRbChain(chain), eOk);
    // If the floating viewport alone is needed, the overall one still has to come, and before it.
    // Otherwise the viewport of width 7 would be taken for the whole paper. If only the overall
    // one is needed, no second viewport appears.
    const Widths expected = needed[0] == overall ? Widths{width} : Widths{width, 7};
    EXPECT_EQ(widthsIn(source->wblock({line}, {})), expected);
    EXPECT_EQ(widthsIn(source->wblock(sourceModel())), expected);
  }
}

// The diary throws at one event early and one late in the operation. The source may be changed for
// a time while it is written, so the image must be the same after either failure.
TEST_F(Copies, aWblockThatFailsChangesNothingInItsSource) {
  for (const char* event : {"otherWblock", "beginDeepCloneXlation"}) {
    const KvDbDatabasePtr sheets = drawingWithEverything(services);
    sheets->setCurrentLayout(L"Layout1");
    const DrawingImage before(sheets);
    diary.throwsAt = event;
    EXPECT_EQ(errorCodeOf([&] { sheets->wblock(); }), eWriteFailed) << event;
    diary.throwsAt.clear();
    EXPECT_TRUE(sameDrawings(before, DrawingImage(sheets))) << event;
  }
}

TEST_F(Copies, aProxyTakesItsClassAlongUnlessThatForbidsCopies) {
  AcDbMLeader::rxInit();
  const KvDbObjectId proxy = addKnot(sourceModel(), 1), line = addLine(sourceModel(), 1);
  append(sourceModel(), AcDbMLeader::createObject());
  openAs<Knot>(proxy)->link(KvDb::kSoftPointerRef, line);
  const std::string file = fileOf(source, {KvDb::kDwg});
  source.release();
  // Both classes are unknown while the file is read, so knot and multileader come back as proxies.
  // Knot is registered again at once, but what has been read stays a proxy.
  AcDbMLeader::rxUninit();
  Knot::rxUninit();
  source = services.readFile(streamOf(file).get());
  Knot::rxInit();
  const Ids read = entitiesOf(sourceModel());
  services.warnings.clear();
  // Three entities are asked for and two arrive. The knot forbids being copied, so it is left out
  // with a warning that begins with its class name.
  EXPECT_EQ(entitiesOf(source->wblock({read.at(0), read.at(1), read.at(2)}, {})->getModelSpaceId()).size(), 2u);
  ASSERT_EQ(services.warnings.size(), 1u);
  EXPECT_EQ(services.warnings[0].second.find(L"Knot("), 0);
  EXPECT_GE(services.warnings[0].second.find(L"does not allow copies"), 0);
  // Inserting the whole drawing does take the knot along, as the first entity of the model space.
  expectUndoableCopy([&] { database->insert(KvGeMatrix3d(), source); });
  source.release();
  const KvDbObjectPtr copy = look(entitiesOf(model()).at(0));
  const KvProxyStuff* stuff = implOf<KvDbObjectImpl>(copy)->getProxyStuff();
  // The class entry must be that of the destination and not the one in source, which is gone by
  // now. The link inside the proxy must likewise lead to the copied line.
  EXPECT_EQ(stuff->representedClass, kvDbGetClassAt(database, Knot::desc()->name()));
  EXPECT_EQ(stuff->ids.last().id, entitiesOf(model()).at(1));
}

// --- insert

TEST_F(Copies, anInsertedBlockDoesNotContainItself) {
  const KvDbObjectId house = addBlock(database, L"House");
  addReference(addBlock(database, L"Door"), house);
  addReference(sourceModel(), addBlock(source, L"Door"));
  // The Door of database is kept and refers to House. If the model space of source, which shows
  // Door, became the contents of House, House would contain itself through Door. The insert must
  // refuse this before House is changed.
  EXPECT_EQ(errorCodeOf([&] { database->insert(L"House", source); }), eBlockConflict);
  EXPECT_TRUE(entitiesOf(house).empty());
}

TEST_F(Copies, anXrefThatIsNotLoadedDoesNotBecomeAnEmptyBlockOrDrawing) {
  for (const KvDbDatabasePtr& drawing : {source, database})
    KvDbXRefManExt::addNewXRefDefBlock(drawing, L"site.dwg", L"Site", false);
  const DrawingImage before(database);
  diary.taken();
  // The block of an xref that is not loaded has no contents to copy. Both calls fail before the
  // first event, as the empty diary shows.
  EXPECT_EQ(errorCodeOf([&] { database->insert(L"Site", L"Site", source); }), eNoDatabase);
  EXPECT_EQ(errorCodeOf([&] { (void)source->wblock(KvDbSymUtil::getBlockId(L"Site", source)); }), eNoDatabase);
  EXPECT_EQ(diary.taken(), "");
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database)));
}

TEST_F(Copies, aDrawingIsInsertedAsABlockAndDefinedAnew) {
  source = drawingWithEverything(services);
  database->getColorDictionaryId(true);
  const KvDbObjectId walls = addLayer(database, everything::kWalls, 5);
  addBlock(source, L"Unused");
  // The base point becomes the origin of the block, so its contents move by -1 and the line at 0
  // is found at -1.
  source->setINSBASE({1, 0, 0});
  KvDbObjectId block;
  expectUndoableCopy([&] { block = database->insert(L"House", source); });
  EXPECT_EQ(diary.taken(), "beginInsert beginDeepClone otherInsert beginDeepCloneXlation endDeepClone endInsert");
  EXPECT_EQ(classesOf(block), classesOf(sourceModel()));
  EXPECT_EQ(linesOf(block), Numbers{-1});
  // The destination has this layer already, and its own definition, with colour 5, is kept.
  EXPECT_EQ(look<KvDbLayerTableRecord>(walls)->colorIndex(), 5);
  // An insert of a whole drawing brings blocks that nothing uses, unlike wblock, which leaves
  // unused definitions out.
  EXPECT_FALSE(KvDbSymUtil::getBlockId(L"Unused", database).isNull());
  EXPECT_EQ(database->countLayouts(), 3);
  // Names are compared without regard to case, so the new block would collide with Unused, which
  // source brings along.
  EXPECT_EQ(errorCodeOf([&] { database->insert(L"unused", source); }), eBlockConflict);
  for (const KvChar* name : {L"a<b", L"A|B", L"*MODEL_SPACE"})
    EXPECT_EQ(errorCodeOf([&] { database->insert(name, source); }), eInvalidName);

  const KvDbObjectId reference = addReference(model(), block),
                     room = KvDbSymUtil::getBlockId(L"Room with a longer name than old files take", database);
  EXPECT_EQ(usersOf(room).size(), 2u);
  source = services.createDatabase();
  addLine(sourceModel(), 7);
  // Defining a block anew keeps its id, so the reference placed above shows the new contents. The
  // old contents are gone, and with them the two references to room, which has no users left.
  expectUndoableCopy([&] { EXPECT_EQ(database->insert(L"House", source), block); });
  source.release();
  EXPECT_EQ(linesOf(block), Numbers{7});
  EXPECT_EQ(usersOf(block), Ids{reference});
  EXPECT_EQ(usersOf(room), Ids{});
  expectFitForFiles(database);
}

// The host may not erase these proxies, but redefining a block has to clear out its old contents.
// That is allowed for the insert and for kDrcReplace, whether the file was read in full or only in
// part.
TEST_F(Copies, aBlockWhoseProxiesMustNotBeErasedGivesWayToItsNextVersion) {
  const KvDbObjectId plan = addBlock(database, L"Plan"), theirs = addBlock(source, L"Plan");
  // The ids are new after each reading, so the proxy is found again by its handle.
  const KvDbHandle knot = addKnot(plan, 1).getHandle();
  addLine(theirs, 7);
  const std::string file = fileOf(database, {KvDb::kDwg, KvDb::vAC15});
  const std::function<void()> kWays[] = {[&] { database->insert(L"Plan", L"Plan", source); },
                                         [&] {
                                           idMap = KvDbIdMapping::createObject();
                                           source->wblockCloneObjects({theirs}, database->getBlockTableId(), *idMap,
                                                                      KvDb::kDrcReplace);
                                         }};
  database.release();
  Knot::rxUninit();
  for (const auto& replace : kWays)
    for (const bool isPartial : {false, true}) {
      database = services.readFile(streamOf(file).get(), false, isPartial);
      const KvDbObjectId block = KvDbSymUtil::getBlockId(L"Plan", database), proxy = database->getKvDbObjectId(knot);
      EXPECT_EQ(openAs(proxy)->erase(), eCannotBeErased);
      expectUndoableCopy(replace);
      EXPECT_EQ(linesOf(block), Numbers{7});
      EXPECT_TRUE(proxy.isErased());
      // Undo has to bring back the proxy together with its protection, so a direct erase is
      // refused as before.
      database->undo();
      EXPECT_EQ(openAs(proxy)->erase(), eCannotBeErased);
    }
  Knot::rxInit();
}

TEST_F(Copies, anInsertIsMovedTurnedAndScaledEvenlyOrNotAtAll) {
  source = drawingWithEverything(services);
  database->getColorDictionaryId(true);
  openAs<KvDbLine>(entitiesOf(sourceModel())[0])->setStartPoint({3, 0, 0});
  const KvGeMatrix3d mirror = KvGeMatrix3d().setToMirroring(KvGePlane::kYZPlane);
  for (const KvGeMatrix3d& matrix :
       {KvGeMatrix3d(), KvGeMatrix3d::scaling(2), mirror, KvGeMatrix3d::scaling(KvGeScale3d(5, 1, 1))})
    expectUndoableCopy([&] { database->insert(matrix, source); });
  // The start at x = 3 comes to 3, to 6 when scaled by 2 and to -3 when mirrored. The last matrix
  // stretches x alone, so it is not applied: the contents arrive unchanged at 3 with a single
  // warning.
  EXPECT_EQ(linesOf(model()), (Numbers{3, 6, -3, 3}));
  EXPECT_EQ(entitiesOf(model()).size(), 4 * entitiesOf(sourceModel()).size());
  EXPECT_EQ(services.warnings.size(), 1u);
  source.release();
  expectFitForFiles(database);
}

TEST_F(Copies, anInsertKeepsTheDrawOrderWhereThereIsOneAlready) {
  const KvDbObjectId bottom = addLine(model(), 1), top = addLine(sourceModel(), 3);
  addLine(model(), 2);
  addLine(sourceModel(), 4);
  openAs<KvDbBlockTableRecord>(model())->getSortentsTable()->moveToTop({bottom});
  openAs<KvDbBlockTableRecord>(sourceModel())->getSortentsTable()->moveToTop({top});
  for (const double x : {0, 10}) database->insert(KvGeMatrix3d::translation({x, 0, 0}), source);
  // The destination draws 2, 1 and source 4, 3. Each insert goes on top as a whole and keeps its
  // own order, the second one shifted by 10.
  EXPECT_EQ(linesOf(model(), true), (Numbers{2, 1, 4, 3, 14, 13}));
}

TEST_F(Copies, aDrawingIsInsertedIntoItself) {
  database = drawingWithEverything(services);
  KvDbObjectId block;
  expectUndoableCopy([&] { block = database->insert(L"*U", database); });
  EXPECT_EQ(classesOf(block), classesOf(model()));
  // Source and destination are the same model space here, so the copy must not pick up entities
  // that it has just added. The number of entities doubles and goes no further.
  expectUndoableCopy([&] { database->insert(KvGeMatrix3d::translation({1, 0, 0}), database); });
  EXPECT_EQ(entitiesOf(model()).size(), 2 * entitiesOf(block).size());
}

TEST_F(Copies, theCopyOfAUnitScaleDoesNotBecomeASecondOne) {
  const KvDbObjectId theirs = kvdbFindUnitScale(source)->objectId(), list = database->getScaleListDictionaryId(true);
  openAs<KvDbScale>(theirs)->setScaleName(L"Full size");
  database->wblockCloneObjects({theirs}, list, *KvDbIdMapping::createObject(), KvDb::kDrcIgnore);
  // The destination has a unit scale of its own. The copy under another name comes in, but it must
  // not claim to be the unit scale as well, or a search for that could find either.
  EXPECT_FALSE(openAs<KvDbScale>(kvdbFindScale(database, L"Full size"))->isUnitScale());
}

TEST_F(Copies, anInsertBringsLayerStatesAndWhatIsKeptWithTheSpace) {
  const auto statesOf = [&](const KvDbDatabase* drawing, std::initializer_list<const KvChar*> names) {
    const KvDbObjectPtr layers = openAs(drawing->getLayerTableId());
    layers->createExtensionDictionary();
    const KvDbDictionaryPtr states = KvDbDictionary::createObject();
    openAs<KvDbDictionary>(layers->extensionDictionary())->setAt(L"ACAD_LAYERSTATES", states);
    for (const KvChar* name : names) states->setAt(name, KvDbXrecord::createObject());
    return states->objectId();
  };
  statesOf(source, {L"Plot", L"Review"});
  const KvDbObjectId states = statesOf(database, {L"Plot"}), plot = look<KvDbDictionary>(states)->getAt(L"Plot");
  // Of these two records on the space only one may follow to the block, which is why its extension
  // dictionary has one entry.
  for (const KvChar* key : {L"ACAD_ASSOCNETWORK", L"ACAD_ENHANCEDBLOCK"}) openAs(sourceModel())->createXrecord(key);
  // Static, because the callback is a plain function without captures. It counts how often the
  // host is asked to deal with the new block.
  static int s_calls;
  setBlockRedefinitionCallback([](KvDbBlockTableRecord*) { ++s_calls; });
  KvDbObjectId block;
  expectUndoableCopy([&] { block = database->insert(L"Dynamic", source); });
  setBlockRedefinitionCallback(nullptr);
  // Plot exists in both drawings and the state in the destination is kept, with the same id.
  // Review is only in source and is added to the dictionary that is there.
  EXPECT_EQ(look<KvDbDictionary>(states)->getAt(L"Plot"), plot);
  EXPECT_TRUE(look<KvDbDictionary>(states)->has(L"Review"));
  EXPECT_EQ(look<KvDbDictionary>(look(block)->extensionDictionary())->numEntries(), 1u);
  EXPECT_EQ(look(block)->xData(L"AcDbDynamicBlockTrueName")->next()->getString(), L"Dynamic");
  EXPECT_EQ(s_calls, 1);
  ASSERT_EQ(services.warnings.size(), 1u);
  // The class of the purge preventer is not registered in this test, so the block gets none and
  // the user is warned. The next test shows the other case.
  EXPECT_EQ(services.warnings[0].second, L"AcDbDynamicBlockPurgePreventer class was not found");
}

TEST_F(Copies, aDynamicBlockGetsThePurgePreventerOfItsModule) {
  AcDbDynamicBlockPurgePreventer::rxInit();
  openAs(sourceModel())->createXrecord(L"ACAD_ENHANCEDBLOCK");
  const KvDbObjectId block = database->insert(L"Dynamic", source);
  const KvDbObjectId preventer =
      look<KvDbDictionary>(look(block)->extensionDictionary())->getAt(L"AcDbDynamicBlockRoundTripPurgePreventer");
  EXPECT_EQ(look<AcDbDynamicBlockPurgePreventer>(preventer)->block, block);
  EXPECT_TRUE(services.warnings.empty());
  // The drawing holds an object of the class, so it has to go before the class is taken out.
  database.release();
  AcDbDynamicBlockPurgePreventer::rxUninit();
}

TEST_F(Copies, associationsHearHowCopiesWereMoved) {
  KvDbAssocNetCloneCtx::rxInit();
  KvStaticRxObject<KvDbAssocNetCloneCtx> context;
  database->KvDbObject::addReactor(&context);
  addLine(sourceModel(), 1);
  database->insert(KvGeMatrix3d(), source);
  database->insert(KvGeMatrix3d::translation({2, 0, 0}), source);
  source->setINSBASE({3, 0, 0});
  const KvDbObjectId reference = addReference(model(), database->insert(L"Door", source));
  openAs<KvDbBlockReference>(reference)->setPosition({4, 0, 0});
  EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToOwnerSpace(), eOk);
  // The first insert moves nothing and is not reported. Then come the translation by 2, the base
  // point 3, which moves the contents by -3, and the reference at 4, whose contents move by 4 when
  // it is exploded.
  EXPECT_EQ(context.moves, (Numbers{2, -3, 4}));
  database->KvDbObject::removeReactor(&context);
  KvDbAssocNetCloneCtx::rxUninit();
}

TEST_F(Copies, aFailedInsertTellsBeforeItGoesBack) {
  addLine(sourceModel(), 1, addLayer(source, L"New", 1));
  // Without undo recording the way back has to come from the transaction alone.
  database->disableUndoRecording(true);
  diary.throwsAt = "otherInsert";
  EXPECT_EQ(errorCodeOf([&] { database->insert(KvGeMatrix3d(), source); }), eWriteFailed);
  // The host hears abortInsert while the partly copied objects are still there and again after the
  // copy was taken back, with abortDeepClone in between.
  EXPECT_EQ(diary.taken(), "beginInsert beginDeepClone otherInsert abortInsert abortDeepClone abortInsert");
  source.release();
  EXPECT_TRUE(isSelfContained(database));
}

// --- layouts

TEST_F(Copies, aSheetIsCopiedWithinADrawingAndIntoAnother) {
  struct Tabs : KvStaticRxObject<KvDbLayoutManagerReactor> {
    void layoutCopied(Name, Layout, Name name, Layout) override { heard += name + L" "; }
    void abortLayoutCopied(Name, Layout) override { heard += L"abort "; }
    KvString heard;
  } tabs;
  const KvSmartPtr<KvDbLayoutManager> manager = services.layoutManager();
  manager->addReactor(&tabs);
  source = drawingWithEverything(services);
  database->getColorDictionaryId(true);
  // First a sheet comes from the other drawing, then the copy itself is copied within database.
  // Each gets the next tab behind those that are there, 3 and then 4.
  for (const auto& [from, original, name, tab] :
       {std::tuple{source.get(), L"Layout2", L"Foreign", 3}, {database.get(), L"Foreign", L"Own", 4}}) {
    const KvDbLayoutPtr sheet = sheetOf(from, original);
    const KvString newName = name;
    expectUndoableCopy([&] { manager->cloneLayout(database, sheet, newName); });
    const KvDbLayoutPtr copy = sheetOf(database, name);
    EXPECT_EQ(copy->getTabOrder(), tab);
    // Sheet and block refer to each other. Both ends have to be changed, or the copied sheet would
    // show the block of the original.
    EXPECT_EQ(look<KvDbBlockTableRecord>(copy->getBlockTableRecordId())->getLayoutId(), copy->objectId());
    EXPECT_EQ(classesOf(copy->getBlockTableRecordId()), classesOf(sheet->getBlockTableRecordId()));
    EXPECT_EQ(copy->getViewportArray().size(), sheet->getViewportArray().size());
    EXPECT_EQ(look(copy->overallVportId())->ownerId(), copy->getBlockTableRecordId());
    EXPECT_EQ(look<KvDbViewport>(copy->overallVportId())->width(),
              look<KvDbViewport>(sheet->overallVportId())->width());
  }
  const DrawingImage before(database);
  for (KvDbDatabase* from : {source.get(), database.get()}) {
    // A bad name, a name that is taken apart from its case, and a copy of Model are refused. The
    // result is a null id and not an exception, and the reactor hears six aborts for the two
    // drawings.
    EXPECT_TRUE(manager->cloneLayout(database, sheetOf(from, L"Layout1"), L"<bad>").isNull());
    EXPECT_TRUE(manager->cloneLayout(database, sheetOf(from, L"Layout1"), L"own").isNull());
    EXPECT_TRUE(manager->cloneLayout(database, sheetOf(from, L"Model"), L"Second model").isNull());
  }
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database), isChangedByQueries));
  EXPECT_EQ(look<KvDbLayout>(manager->cloneLayout(database, sheetOf(database, L"Layout1"), L"Last", 9))->getTabOrder(),
            9);
  EXPECT_EQ(tabs.heard, L"Foreign Own abort abort abort abort abort abort Last ");
  manager->removeReactor(&tabs);
  source.release();
  expectFitForFiles(database);
}

// --- exploding

TEST_F(Copies, aSheetThatIsCopiedWithoutItsBlockGetsAnEmptyOne) {
  for (const KvChar* name : {L"Layout1", L"Model"}) {
    const KvDbObjectId original = source->findLayoutNamed(name);
    expectUndoableCopy([&] {
      source->wblockCloneObjects({original}, database->getLayoutDictionaryId(true), *idMap, KvDb::kDrcIgnore);
    });
    const KvDbLayoutPtr copy = copyOf(original).safeOpenObject();
    EXPECT_EQ(openAs<KvDbBlockTableRecord>(copy->getBlockTableRecordId())->getLayoutId(), copy->objectId());
  }
  KvDbAuditInfo audit;
  database->auditDatabase(&audit);
  EXPECT_EQ(audit.numErrors(), 0);
}

TEST_F(Copies, aReferenceIsExplodedAsItShowsItsBlock) {
  const KvDbObjectId door = addBlock(database, L"Door"), inner = addBlock(database, L"Inner");
  const KvDbObjectId stiff = addKnot(door, 1), line = addLine(door, 1);
  // The knot cannot be moved, and its soft pointer to the line has to lead to the exploded line
  // later, even though the knot ends up in another block.
  openAs<Knot>(stiff)->canMove = false;
  openAs<Knot>(stiff)->link(KvDb::kSoftPointerRef, line);
  openAs(line)->createXrecord(L"Note");
  addLine(inner, 2);
  addReference(door, inner);
  // This reference cannot be transformed, because it would be sheared.
  openAs<KvDbBlockReference>(addReference(door, inner))->setRotation(0.5);
  const KvDbObjectId reference = addReference(model(), door), target = addBlock(database, L"Target");

  expectUndoableCopy([&] { EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToOwnerSpace(), eOk); });
  // The reference itself and the four entities of the door. With nothing to move, the knot too can
  // go directly into the model space.
  EXPECT_EQ(entitiesOf(model()).size(), 5u);
  openAs<KvDbBlockReference>(reference)->setScaleFactors({3, 1, 1});
  EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToOwnerSpace(), eNotImplemented);
  KvDbObjectIdArray ids;
  expectUndoableCopy([&] {
    EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToBlock(openAs<KvDbBlockTableRecord>(target), &ids), eOk);
  });
  ASSERT_EQ(entitiesOf(target), Ids(ids.begin(), ids.end()));
  ASSERT_EQ(ids.size(), 4u);
  EXPECT_EQ(linesOf(target), (Numbers{3, 5.265495}));
  // The knot lies in an anonymous block of its own, and the reference to that block carries the
  // scale that the knot could not take.
  const KvDbBlockReferencePtr aside = look<KvDbBlockReference>(ids[0]);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(aside->blockTableRecord()).left(2), L"*E");
  EXPECT_EQ(aside->scaleFactors(), KvGeScale3d(3, 1, 1));
  EXPECT_EQ(look<Knot>(entitiesOf(aside->blockTableRecord()).at(0))->links[0].id, ids[1]);
  EXPECT_FALSE(look(ids[1])->extensionDictionary().isNull());
  // Two references in the door, two from the first explosion and one from the second, where the
  // turned one was replaced by its contents.
  EXPECT_EQ(usersOf(inner).size(), 5u);
}

TEST_F(Copies, anExplosionThatPlacesNothingLeavesNothing) {
  const KvDbObjectId door = addBlock(database, L"Door"), reference = addReference(model(), door);
  openAs<Knot>(addKnot(door, 1))->canMove = false;
  openAs<KvDbBlockReference>(reference)->setPosition({1, 0, 0});
  const DrawingImage before(database);
  // The block holds nothing but a knot that cannot be moved. A reference to it would only replace
  // one reference by another, so the explosion fails and its begun copy is aborted without a
  // trace.
  EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToOwnerSpace(), eCannotExplode);
  EXPECT_EQ(diary.taken(), "beginDeepClone beginDeepCloneXlation abortDeepClone");
  EXPECT_TRUE(sameDrawings(before, DrawingImage(database), isChangedByQueries));
  openAs<KvDbBlockTableRecord>(door)->setExplodable(false);
  // At the origin the knot would not have to be moved, so now only the flag of the block stands
  // against the explosion.
  openAs<KvDbBlockReference>(reference)->setPosition({});
  EXPECT_EQ(look<KvDbBlockReference>(reference)->explodeToOwnerSpace(), eCannotExplode);
}

// --- extents

TEST_F(Copies, theExtentsOfTheDrawingAreThoseOfItsSpacesWithoutFrozenLayers) {
  const KvDbObjectId frozen = addLayer(database, L"Frozen", 1), door = addBlock(database, L"Door");
  openAs<KvDbLayerTableRecord>(frozen)->setIsFrozen(true);
  addLine(model(), 99, frozen);
  openAs<KvDbLine>(addLine(door, 0))->setEndPoint({1, 1, 0});
  openAs<KvDbBlockReference>(addReference(model(), door))->setRotation(-std::atan(1.0)); // makes the line horizontal
  const KvGePoint3d onEmptyPaper = database->getPEXTMAX();
  for (const bool exact : {false, true}) {
    database->updateExt(exact);
    // The door holds a line from (0, 0) to (1, 1). Turned by -45 degrees it runs from (0, 0) to
    // (1.414, 0), and the exact extents have no height. Otherwise the box around the unturned line
    // is turned, and its corners (1, 0) and (0, 1) come to y = -0.707 and 0.707. The line at 99
    // lies on a frozen layer and does not count.
    EXPECT_EQ(database->getEXTMIN(), KvGePoint3d(0, exact ? 0 : -std::sqrt(0.5), 0));
    EXPECT_EQ(database->getEXTMAX(), KvGePoint3d(std::sqrt(2.0), exact ? 0 : std::sqrt(0.5), 0));
    // The paper space is still empty, so its extents must keep the values they had at first.
    EXPECT_EQ(database->getPEXTMAX(), onEmptyPaper);
  }
  addLine(database->getPaperSpaceId(), 5);
  database->updateExt();
  EXPECT_EQ(database->getPEXTMIN(), KvGePoint3d(5, 0, 0));
  EXPECT_EQ(database->getPEXTMAX(), KvGePoint3d(5, 1, 0));
}
