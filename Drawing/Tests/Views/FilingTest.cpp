// Views, model-space viewports and UCSs in files, including damaged ones.
#include "Audits.h"
#include "DbEntitiesModule.h"
#include "DbSun.h"
#include "DbVXTable.h"
#include "DbVisualStyle.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"
#include "DxfTape.h"
#include "Files.h"
#include "SaveAndLoad.h"
#include "TestViews.h"
#include "Unchecked.h"
#include "Views/DbVXTableImpl.h"
#include "Views/SceneClasses.h"
#include <cmath>

namespace {

// DXF is tried with all versions of the list, DWG only with those after vAC12.
std::vector<Way> allFiles() {
  std::vector<Way> ways;
  for (const KvDb::DwgVersion version : kFileVersions) {
    ways.push_back({Via::kDxf, version});
    if (version > KvDb::vAC12) ways.push_back({Via::kDwg, version});
  }
  return ways;
}

// Changes the saved record to match the flag of the one read, so the caller needs it open for
// writing.
testing::AssertionResult sameRecords(KvDbSymbolTableRecord* saved, const KvDbSymbolTableRecord* read) {
  // old DWG files mark every record as referenced
  writing<KvDbSymbolTableRecordImpl>(saved)->setReferenced(reading<KvDbSymbolTableRecordImpl>(read)->isReferenced());
  return sameObjects(saved, read);
}

struct ViewFiling : Views {
  ViewFiling() { kvdbEntitiesModule(); } // for the sun
  // Sets all values that this kind of file restores, directly or from round-trip records.
  void fill(Tile* tile, const Way& way) {
    fillCamera(tile);
    tile->setLowerLeftCorner({0.25, 0.125});
    tile->setUpperRightCorner({0.5, 0.75});
    tile->setSnapBase({1, 2});
    tile->setSnapIncrements({3, 4});
    tile->setGridIncrements({5, 6});
    tile->setSnapAngle(0.5);
    tile->setCircleSides(40000);
    tile->setSnapPair(2);
    tile->setFastZoomsEnabled(false);
    tile->setIconEnabled(false);
    tile->setGridEnabled(true);
    tile->setIsometricSnapEnabled(true);
    tile->setUcsFollowMode(true);
    // True only for DXF files after vAC12 and up to vAC14. With the other ways the tile is given
    // false, which is what it has after loading.
    tile->setUcsPerViewport(way.via == Via::kDxf && way.version > KvDb::vAC12 && way.version <= KvDb::vAC14);
    writing<KvDbViewportTableRecordImpl>(tile)->m_iconFlag4 = way.version > KvDb::vAC12;
    // DXF files up to vAC14 have no groups for the UCS of a tile, as the test of the group order
    // shows, so nothing is set that would be lost.
    if (way.via == Via::kDwg || way.version > KvDb::vAC14) fillUcs(tile, way);
    // From vAC14 on the values below come back even where the file has no groups for them, because
    // round-trip records carry them.
    if (way.version < KvDb::vAC14) return;
    fillStyle(tile);
    fillLighting(tile, way);
    tile->setGridBoundToLimits(true);
    tile->setGridFollow(true);
    tile->setGridMajor(9);
    // The tile is made the owner of the sun; expectLoadedAsSaved checks that this is so again
    // after loading.
    recordOf(tile)->m_sunId = addAnything<KvDbSun>(tile->objectId());
  }
  void fill(View* view, const Way& way) {
    const bool isDwg = way.via == Via::kDwg;
    fillCamera(view);
    if (isDwg || way.version > KvDb::vAC14) fillUcs(view, way);
    // DXF files up to vAC18 bring back neither style nor lighting nor sun of a view, whereas DWG
    // files go on.
    if (!isDwg && way.version <= KvDb::vAC18) return;
    fillStyle(view);
    view->setIsCameraPlottable(true);
    view->setLiveSection(addAnything());
    if (isDwg && way.version > KvDb::vAC18) fillLighting(view, way);
    // A DXF file of vAC21 thus gets a style but no sun.
    if (isDwg || way.version > KvDb::vAC21) recordOf(view)->m_sunId = addAnything<KvDbSun>(view->objectId());
  }
  void fillUcs(KvDbAbstractViewTableRecord* view, const Way& way) {
    view->setUcs(KvDb::kLeftView);
    view->setElevation(13);
    view->setRenderMode(KvDb::kHiddenLine);
    // The references to other UCSs are set only after vAC14. Older DWG files still get the
    // orthographic UCS, the elevation and the render mode.
    if (way.version <= KvDb::vAC14) return;
    recordOf(view)->m_baseUcsId = addAnything();
    recordOf(view)->m_namedUcsId = addAnything();
  }
  void fillStyle(KvDbAbstractViewTableRecord* view) {
    view->setBackground(addAnything());
    view->setVisualStyle(addAnything<KvDbVisualStyle>());
  }
  static void fillLighting(KvDbAbstractViewTableRecord* view, const Way& way) {
    view->setDefaultLightingOn(false);
    view->setDefaultLightingType(KvGiViewportTraits::kOneDistantLight);
    view->setBrightness(14);
    view->setContrast(15);
    KvCmColor color;
    color.setRGB(1, 2, 3);
    // Older versions do not bring this color back, although they do keep the other light settings
    // of a tile.
    if (way.version > KvDb::vAC18) view->setAmbientLightColor(color);
  }

  // Loading sets a visual style if a record has none. Another test checks that.
  void expectLoadedAsSaved(KvDbAbstractViewTableRecord* saved, const KvDbObjectId& id, bool hadStyle) {
    // Besides equal values, this checks that loading cleans up: the round-trip records have been
    // used and their extension dictionary removed, and a sun belongs to the record again.
    const KvDbAbstractViewTableRecordPtr loaded = openAs(id);
    if (!hadStyle) saved->setVisualStyle(loaded->visualStyle());
    EXPECT_TRUE(sameRecords(saved, loaded));
    EXPECT_TRUE(loaded->extensionDictionary().isNull());
    EXPECT_TRUE(loaded->sunId().isNull() || loaded->sunId()->ownerId() == id);
  }
  // The record joins the database before it is read, so it has an id while its groups come in. The
  // tape must hold the groups from the first subclass marker on.
  template<class T> KvSmartPtr<T> readDxf(DxfTape& file, KvResult expected = eOk) {
    const KvSmartPtr<T> record = T::createObject();
    database->addKvDbObject(record);
    EXPECT_EQ(record->dxfInFields(&file), expected);
    return record;
  }
  // Writes only the markers that lead a record. The caller adds just the groups that matter for
  // its case, and those left out keep their defaults.
  static void beginRecord(DxfTape& file, const KvChar* subclass) {
    file.wrSubclassMarker(L"AcDbSymbolTableRecord");
    file.wrSubclassMarker(subclass);
  }
};

} // namespace

TEST_F(ViewFiling, aTileComesBackFromEveryFile) {
  for (const Way& way : allFiles()) {
    SCOPED_TRACE(way);
    const KvDbObjectId id = addTile(L"SAVED"), table = database->getViewportTableId();
    const KvDbViewportTableRecordPtr saved = openAs<Tile>(id);
    // A new tile has a style from the start, so whether fill has set one shows only in comparison
    // with this id. For views the test of null is enough.
    const KvDbObjectId standardStyle = saved->visualStyle();
    fill(saved, way);
    const bool hadStyle = saved->visualStyle() != standardStyle;
    // The table goes along with the tile because round-trip values of tiles can be kept at the
    // table, under keys made of their corners.
    saveAndLoad({table, id}, way);
    expectLoadedAsSaved(saved, id, hadStyle);
    EXPECT_TRUE(tiles()->extensionDictionary().isNull());
    // Clears the way for the next round, which adds a tile of the same name.
    tiles()->DeleteConfiguration(L"SAVED");
  }
}

TEST_F(ViewFiling, aViewComesBackFromEveryFile) {
  for (const Way& way : allFiles()) {
    SCOPED_TRACE(way);
    const KvDbObjectId id = addView();
    const KvDbViewTableRecordPtr saved = openAs<View>(id);
    fill(saved, way);
    const bool hadStyle = !saved->visualStyle().isNull();
    saveAndLoad(saved, way);
    expectLoadedAsSaved(saved, id, hadStyle);
    EXPECT_EQ(openAs(id)->erase(), eOk);
  }
}

TEST_F(ViewFiling, systemsAndViewportLinksComeBackFromEveryFile) {
  for (const Way& way : allFiles()) {
    const KvDbUCSTableRecordPtr ucs = openAs<Ucs>(addUcs());
    // Base origins survive in DXF files after vAC12, but in DWG files only after vAC14. For older
    // files the UCS is saved without any.
    if (way.version > (way.via == Via::kDxf ? KvDb::vAC12 : KvDb::vAC14))
      for (const auto side : {KvDb::kRightView, KvDb::kTopView}) ucs->setUcsBaseOrigin(KvGePoint3d(side, 1, 2), side);
    const KvDbUCSTableRecordPtr loaded = saveAndLoad(ucs, way);
    EXPECT_TRUE(sameRecords(ucs, loaded)) << way;
    EXPECT_EQ(loaded->erase(), eOk);

    const KvDbVXTableRecordPtr link = KvDbVXTableRecord::createObject();
    link->setViewportOn(false);
    storeUnchecked(link, [&](KvDbVXTableRecord& it) {
      it.setViewportEntityId(addAnything());
      it.setPrevActiveRecordId(addAnything());
    });
    // Links between viewports and layers are compared only for files after vAC12.
    if (way.version > KvDb::vAC12) {
      database->addKvDbObject(link);
      EXPECT_TRUE(sameRecords(link, roundTrip(link, way))) << way;
    }
  }
}

TEST_F(ViewFiling, aViewWithoutAStyleGetsTheOneOfItsRenderMode) {
  const KvDbDictionaryPtr styles = database->getVisualStyleDictionaryId(false).safeOpenObject();
  // A DXF file of vAC14 does not hold the render mode of a view, so flat shading is lost and the
  // view loads as 2D wireframe. The later versions keep the mode, and the style is chosen to match
  // it.
  const struct {
    KvDb::DwgVersion version;
    const KvChar* style;
    KvDb::RenderMode mode;
  } cases[] = {{KvDb::vAC14, L"2dWireframe", KvDb::k2DOptimized},
               {KvDb::vAC18, L"Flat", KvDb::kFlatShaded},
               {KvDb::vAC21, L"Flat", KvDb::kFlatShaded},
               {KvDb::vAC32, L"Flat", KvDb::kFlatShaded}};
  for (const auto& [version, style, mode] : cases) {
    const KvDbViewTableRecordPtr view = openAs<View>(addView());
    view->setRenderMode(KvDb::kFlatShaded);
    const KvDbViewTableRecordPtr loaded = saveAndLoad(view, {Via::kDxf, version});
    EXPECT_EQ(styles->nameAt(loaded->visualStyle()), style);
    EXPECT_EQ(loaded->renderMode(), mode);
    EXPECT_EQ(loaded->erase(), eOk);
  }
}

TEST_F(ViewFiling, groupsStandInTheirOrder) {
  const auto codesOf = [&](const KvDbObject* record, KvDb::DwgVersion version) {
    DxfTape file(database);
    file.tape.version = version;
    record->dxfOutFields(&file);
    std::string codes;
    // Skips everything up to the flags in group 70. The record must contain that group, as the
    // loop has no other end.
    while (file.nextItem() != 70) {
    }
    while (!file.tape.isAtEnd()) codes += std::to_string(file.nextItem()) + " ";
    return codes;
  };
  const KvDbViewportTableRecordPtr tile = openAs<Tile>(addTile());
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  fill(tile, {Via::kDxf});
  fill(view, {Via::kDxf});
  // Each version only adds to what the one before wrote: the first part stands alone in vAC14, the
  // second joins it in vAC18, and the third in vAC21.
  const std::string old = "10 11 12 13 14 15 16 17 40 41 42 43 44 50 51 71 72 73 74 75 76 77 78 ",
                    ucs = "281 65 110 111 112 345 346 79 146 ";
  EXPECT_EQ(codesOf(tile, KvDb::vAC14), old);
  EXPECT_EQ(codesOf(tile, KvDb::vAC18), old + ucs);
  EXPECT_EQ(codesOf(tile, KvDb::vAC21), old + ucs + "332 348 60 61 292 282 141 142 63 421 361 ");
  // A view orders its groups differently from a tile. In newer files the sun, 361, even stands in
  // the middle, so these lists are not built from a common part.
  EXPECT_EQ(codesOf(view, KvDb::vAC15), "40 10 41 11 12 42 43 44 50 71 281 72 111 112 79 146 345 346 ");
  EXPECT_EQ(codesOf(view, KvDb::vAC24),
            "40 10 41 11 12 42 43 44 50 361 71 281 72 73 332 334 348 111 112 79 146 345 346 ");
  EXPECT_EQ(codesOf(openAs(addUcs()), KvDb::vAC14), "10 11 12 ");
}

TEST_F(ViewFiling, theTableKeepsGroupsByCornersAndOnlyWhenTheHostWantsIt) {
  const KvDbObjectId id = addTile(), table = database->getViewportTableId();
  fill(openAs<Tile>(id), {Via::kDwg});
  const KvDbObjectId sun = openAs<Tile>(id)->sunId();
  // With this setting off, the conversion must leave no record behind, neither at the table nor at
  // the tile.
  services.setSAVEROUNDTRIP(false);
  ways::convert({table}, {Via::kDwg, KvDb::vAC14});
  EXPECT_TRUE(tiles()->extensionDictionary().isNull() && openAs(id)->extensionDictionary().isNull());

  services.setSAVEROUNDTRIP(true);
  // The conversion changes the drawing itself. The transaction lets the test look at the converted
  // state and then take it back.
  database->startTransaction();
  ways::convert({table}, {Via::kDwg, KvDb::vAC18});
  // The key is made of the lower left and the upper right corner with three decimals each, here
  // those that fill has set.
  EXPECT_TRUE(KvRoundTripReader(tiles()).key(L"VTR_0.250_0.125_0.500_0.750_BRIGHTNESS"));
  // While converted, the sun belongs to the record that carries it and not to the tile. The abort
  // gives it back.
  EXPECT_EQ(sun->ownerId().objectClass(), KvDbXrecord::desc());
  database->abortTransaction();
  EXPECT_TRUE(tiles()->extensionDictionary().isNull() && sun->ownerId() == id);
}

// Both tiles keep their default corners, so a key made of corners alone cannot tell them apart.
// Different values and a sun for each tile reveal a mix-up.
TEST_F(ViewFiling, tilesWithEqualCornersKeepTheirOwnGroups) {
  for (const KvChar* name : {L"Plan", L"Elevation"}) {
    const KvDbViewportTableRecordPtr tile = openAs<Tile>(addTile(name));
    // The length of the name serves as the value, 4 for Plan and 9 for Elevation, so that the
    // check after reading can work it out again.
    tile->setGridMajor(static_cast<KvInt16>(tile->getName().getLength()));
    kvdbSetupDefaultSun(tile);
  }
  for (const KvDb::SaveType type : {KvDb::kDwg, KvDb::kDxf}) {
    const KvDbDatabasePtr read = throughFile(database, {type, KvDb::vAC18});
    const KvDbViewportTablePtr table = read->getViewportTableId().safeOpenObject();
    EXPECT_TRUE(table->extensionDictionary().isNull());
    for (const KvString name : {L"Plan", L"Elevation"}) {
      const KvDbViewportTableRecordPtr tile = table->getAt(name).safeOpenObject();
      EXPECT_EQ(tile->gridMajor(), name.getLength());
      // Checks the owner, since a sun that was handed to the wrong tile could still be opened.
      EXPECT_TRUE(tile->sunId().safeOpenObject()->ownerId() == tile->objectId());
    }
  }
}

TEST_F(ViewFiling, aDamagedGroupCostsOnlyItself) {
  const KvChar* kRecord = L"ACAD_XREC_ROUNDTRIP";
  for (const KvDbObjectId& id : {addView(), addTile()}) {
    const KvDbAbstractViewTableRecordPtr record = openAs(id);
    KvRoundTripWriter out(record);
    out.key(L"UCS");
    // The codes of the leading flags differ: a view uses 72, a tile uses 74 and 71.
    record->isKindOf(View::desc()) ? out.value(72, 1) : out.value(74, 1).value(71, 1);
    // The second axis should come as group 12 but comes as another 10, which damages the UCS
    // group. The origin read before that is kept, while the x axis of kY is dropped and the
    // default axes remain. Behind it stands a group with an unknown name.
    out.value(10, KvGePoint3d(1, 2, 3)).value(11, kY).value(10, kZ).group(L"FOREIGN", 70, 1);
    // Comes after the damage on purpose: reading has to find its way to the next group.
    out.group(L"VIEW", 281, KvDb::kFlatShaded);
    out.append();
    ways::compose({id}, {Via::kDwg, KvDb::vAC14});
    KvGePoint3d origin;
    KvGeVector3d x, y;
    record->getUcs(origin, x, y);
    EXPECT_TRUE(origin == KvGePoint3d(1, 2, 3) && x == kX && y == kY);
    EXPECT_EQ(record->renderMode(), KvDb::kFlatShaded);
    // Only the unknown group may be left, which makes two items, its name and its one value. Known
    // groups are used up, even the damaged one.
    const KvResBufPtr rest = kvdbXrecordItems(record, kRecord);
    EXPECT_TRUE(rest->getString() == L"FOREIGN" && rest->next() == rest->last());
  }
}

TEST_F(ViewFiling, aViewOfPaperIsWrittenWithTheNormalLens) {
  const KvDbViewTableRecordPtr view = openAs<View>(addView());
  view->setIsPaperspaceView(true);
  view->setLensLength(35);
  // The lens length of 35 is replaced by 50 on writing, with one warning for each of the two
  // files. The view in the drawing keeps its 35 until the audit below repairs it.
  for (const KvDb::DwgVersion version : {KvDb::vAC12, KvDb::vAC32}) {
    const KvDbViewTableRecordPtr read = roundTrip(view, {Via::kDxf, version});
    EXPECT_TRUE(read->isPaperspaceView() && read->lensLength() == 50);
  }
  EXPECT_EQ(services.warnings.size(), 2u);
  expectAuditRepairs(view->objectId(), 1);
  EXPECT_EQ(view->lensLength(), 50);
}

TEST_F(ViewFiling, cornersThatEncloseNothingBecomeTheWindow) {
  // With the lower left corner at {0.5, 0} the first has no width, the second reaches beyond 1,
  // and the third is no number. Each falls back to the whole window as a single fix.
  for (const KvGePoint2d& upperRight : {KvGePoint2d(0.5, 1), KvGePoint2d(1.2, 1), KvGePoint2d(1, NAN)}) {
    DxfTape file(database);
    beginRecord(file, L"AcDbViewportTableRecord");
    file.wrPoint2d(10, {0.5, 0}, -1);
    file.wrPoint2d(11, upperRight, -1);
    const KvDbViewportTableRecordPtr tile = readDxf<Tile>(file);
    EXPECT_TRUE(tile->lowerLeftCorner() == KvGePoint2d(0, 0) && tile->upperRightCorner() == KvGePoint2d(1, 1));
    EXPECT_EQ(file.audit.numFixes(), 1);
    // Now equal to the upper right corner, so the tile is empty again. This time the DWG path has
    // to correct it.
    tile->setLowerLeftCorner({1, 1});
    EXPECT_EQ(roundTrip(tile, {Via::kDwg})->lowerLeftCorner(), KvGePoint2d(0, 0));
  }
}

TEST_F(ViewFiling, baseOriginsAreAtMostSixAndEachBehindItsView) {
  DxfTape file(database);
  beginRecord(file, L"AcDbUCSTableRecord");
  // An origin without a view in front of it belongs nowhere and must be passed over.
  file.wrPoint3d(13, {9, 9, 9}, -1);
  // The seventh pair repeats view 1 and exceeds the six that a UCS can hold. Number 6 is the right
  // view.
  for (const KvInt16 side : {1, 2, 3, 4, 5, 6, 1}) {
    file.wrInt16(71, side);
    file.wrPoint3d(13, KvGePoint3d(side, 0, 0), -1);
  }
  const KvDbUCSTableRecordPtr ucs = readDxf<Ucs>(file);
  EXPECT_EQ(ucs->ucsBaseOrigin(KvDb::kRightView), KvGePoint3d(6, 0, 0));

  // Falsifies the number of origins on its way into the file. The first 6 written is that number:
  // exchange writes the false count in its place and keeps the 6. When a 6 comes again, as the
  // number of the right view, it is swapped for the kept 6 and so stays correct.
  struct Miscounting : KvStaticRxObject<RecordingDwgFiler> {
    KvInt16 count = 0;
    void wrInt16(KvInt16 value) override {
      RecordingDwgFiler::wrInt16(value == 6 ? std::exchange(count, value) : value);
    }
  };
  // A negative count reads no origins, so the right view stays at 0. A count far too large must
  // stop at the six that exist, and then the right view has its 6.
  for (const KvInt16 count : {-1, 32767}) {
    Miscounting damaged;
    damaged.count = count;
    ucs->dwgOutFields(&damaged);
    const KvDbUCSTableRecordPtr read = Ucs::createObject();
    EXPECT_EQ(read->dwgInFields(&damaged), eOk);
    EXPECT_EQ(read->ucsBaseOrigin(KvDb::kRightView).x, count < 0 ? 0 : 6);
  }
}

TEST_F(ViewFiling, faultyAxesAreRepairedByTheAuditOrElseInLoading) {
  // The faults count wrong axes. In the case of {0.6, 0.8, 0} the length is 1, as 0.36 + 0.64 = 1,
  // so only the angle to the x axis is at fault.
  const struct {
    KvGeVector3d x, y;
    int faults;
  } cases[] = {{kX, kY, 0},     {kX * 2, kY * 3, 2},    {{}, kZ, 2},
               {kX, kX * 2, 2}, {kX, {0.6, 0.8, 0}, 1}, {{NAN, 0, 0}, kY, 2}};
  for (const auto& [x, y, faults] : cases)
    for (const bool isAudited : {true, false}) {
      DxfTape file(database);
      beginRecord(file, L"AcDbUCSTableRecord");
      file.wrVector3d(11, x, -1);
      file.wrVector3d(12, y, -1);
      const KvDbUCSTableRecordPtr ucs = readDxf<Ucs>(file);
      ucs->setName(L"Gable");
      // With an audit at hand, loading leaves the faults to it and gives no warning. Without one,
      // loading repairs them itself, and a later audit finds nothing.
      ways::compose({ucs->objectId()}, {Via::kDxf}, isAudited ? &file.audit : nullptr);
      expectAuditRepairs(ucs->objectId(), isAudited ? faults : 0);
      // Takes the warnings out as well, so that the next round counts from zero.
      EXPECT_EQ(std::exchange(services.warnings, {}).size(), size_t(isAudited ? 0 : faults));
      EXPECT_TRUE(ucs->xAxis() == kX && ucs->yAxis().isUnitLength() && ucs->yAxis().isPerpendicularTo(kX));
    }
}

TEST_F(ViewFiling, anAuditFindsEachFaultOfATileOnceAndUndoBringsItBack) {
  using Impl = KvDbViewportTableRecordImpl;
  const std::pair<int, void (*)(Impl&)> cases[] = {
      {0,
       [](Impl& tile) {
         // Grid increments of zero are accepted, unlike the snap increments of zero below, which
         // count as two faults.
         tile.m_gridIncrements = {0, 0};
       }},
      {3, [](Impl& tile) { tile.m_viewHeight = tile.m_viewWidth = 0, tile.m_lensLength = NAN; }},
      {1,
       [](Impl& tile) {
         // Not zero, but too short to serve as a direction.
         tile.m_viewDirection = {0.0005, 0, 0};
       }},
      {2, [](Impl& tile) { tile.m_viewDirection.x = tile.m_viewTwist = 2e100; }},
      {2, [](Impl& tile) { tile.m_viewMode = 48, tile.m_renderMode = KvDb::RenderMode(9); }},
      {2,
       [](Impl& tile) {
         tile.m_snapIncrements = {0, 0};
       }},
      {2,
       [](Impl& tile) {
         // One bad part is enough for a pair to count as a fault: the 0 in the snap increments and
         // the -1 in the grid increments.
         tile.m_snapIncrements = {0, 2}, tile.m_gridIncrements = {-1, 3};
       }},
      {1,
       [](Impl& tile) {
         tile.m_ucsXAxis = {2, 0, 0};
       }},
      {2, [](Impl& tile) { tile.m_ucsXAxis = {}, tile.m_ucsYAxis = kX; }},
      {1, [](Impl& tile) { tile.m_centerPoint.y = -2e100; }}};
  for (const auto& [faults, damage] : cases) {
    const KvDbObjectId id = addTile(L"Damaged");
    // The damage is done before the undo record starts, so undo takes back only the repair and the
    // tile is damaged again.
    damage(*writing<Impl>(openAs<KvDbViewportTableRecord>(id)));
    database->startUndoRecord();
    expectAuditRepairs(id, faults);
    // Without a repair there is nothing for undo to take back.
    if (faults == 0) continue;
    database->undo();
    KvDbAuditInfo again;
    id.safeOpenObject()->audit(&again);
    EXPECT_GT(again.numErrors(), 0);
  }
}

TEST_F(ViewFiling, theTableOfViewportLinksIsAuditedAndLeftOutOfNewerFiles) {
  const KvDbObjectId table = database->getVXTableId();
  const auto add = [&](const KvDbObjectId& viewport) {
    const KvDbVXTableRecordPtr record = KvDbVXTableRecord::createObject();
    // Stored without checks, since some of the records get a null id on purpose.
    storeUnchecked(record, [&](KvDbVXTableRecord& it) { it.setViewportEntityId(viewport); });
    return openAs<KvDbVXTable>(table)->add(record);
  };
  const auto audit = [&](KvDbAuditInfo* info) {
    implOf<KvDbVXTableImpl>(openAs<KvDbVXTable>(table))->auditRecords(info);
  };
  database->startUndoRecord();
  // The order counts. An empty record ahead of the first real one is accepted, one behind it is
  // surplus.
  const KvDbObjectId viewport = addAnything(), leading = add({}), first = add(viewport), surplus = add({});
  // An id without an object behind it. Together with the surplus record it makes up the two faults
  // found below.
  add(database->getKvDbObjectId(0x7777, true));
  EXPECT_TRUE(openAs<KvDbVXTableRecord>(first)->getName() == L"1" &&
              openAs<KvDbVXTableRecord>(surplus)->getName().isEmpty());
  expectOnlyFixed(2, audit);
  // Only the DWG file of vAC18 drops the table together with its records; the other two ways keep
  // it.
  for (const Way& way : {Way{Via::kDxf}, Way{Via::kDwg, KvDb::vAC15}, Way{Via::kDwg, KvDb::vAC18}}) {
    database->startTransaction();
    ways::convert({leading, table}, way);
    const bool isLeftOut = way.version == KvDb::vAC18;
    EXPECT_TRUE(table.isErased() == isLeftOut && leading.isErased() == isLeftOut && first.isErased() == isLeftOut)
        << way;
    // Brings the erased table back for the next way.
    database->abortTransaction();
  }
  EXPECT_EQ(openAs(viewport)->erase(), eOk);
  // With its viewport gone the first record is at fault as well, and the leading empty one, which
  // was accepted until now, goes with it.
  expectOnlyFixed(2, audit);
  EXPECT_TRUE(leading.isErased());
}
