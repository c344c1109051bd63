/*
 * Checks that viewports keep their settings when they are filed, converted for older versions,
 * shown as extended data or audited. Most tests create a viewport, fill it, send it through
 * roundTrip, saveAndLoad or one of the conversion steps, and compare the result with the source.
 * Whole viewports are compared by the bytes they file beyond those of a plain entity, so a field
 * that gets lost shows up without being named. Extended data is looked at in two ways: as the
 * viewport presents it, with its view included, and as it is really stored.
 */
#include "Audits.h"
#include "DbVXTable.h"
#include "Dictionaries/ObjectXrecords.h"
#include "Dictionaries/RoundTripRecord.h"
#include "SaveAndLoad.h"
#include "TestViewports.h"

namespace {

// Records a DXF output and returns the group codes after the last subclass marker. The list is
// cleared at each code 100, so the fields of the base classes drop out.
std::vector<int> dxfCodesOf(const Viewport* viewport, int version) {
  KvStaticRxObject<RecordingDxfFiler> file;
  file.tape.version = KvDb::DwgVersion(version);
  file.tape.database = viewport->database();
  viewport->dxfOutFields(&file);
  std::vector<int> codes;
  while (!file.tape.isAtEnd())
    if (const int code = file.tape.next(); code == 100)
      codes.clear();
    else
      codes.push_back(code);
  return codes;
}

// Files the viewport twice, once completely and once with the entity part only, and cuts the
// second length off the front of the first result. This works only while the viewport files the
// entity fields first and both filers have the same type and database.
std::vector<int> ownFieldsOf(const Viewport* viewport) { // without the fields of all entities
  ways::MemoryFiler filer(viewport->database(), KvDbFiler::kCopyFiler), common(viewport->database(), filer.type);
  viewport->dwgOutFields(&filer);
  // The qualified name bypasses the virtual call, which would write the whole viewport again.
  viewport->KvDbEntity::dwgOutFields(&common);
  const KvDbObjectState all = filer.takeState();
  return {all.bytes() + common.takeState().size(), all.bytes() + all.size()};
}

// The list must have at least that many items; a shorter one ends in a null pointer that is then
// dereferenced.
KvResBufPtr itemOf(KvResBufPtr list, int number) { // starting at 1
  while (--number > 0) list = list->next();
  return list;
}

int lengthOf(KvResBufPtr list) {
  int length = 0;
  for (; !list.isNull(); list = list->next()) ++length;
  return length;
}

// Calls the base implementation by its qualified name, because the viewport's own xData() adds
// items that describe its view. Only what is really stored is returned, or null if there is
// nothing.
KvResBufPtr storedXData(const KvDbObject* object) {
  return implOf<KvDbObjectImpl>(object)->KvDbObjectImpl::xData(nullptr, false);
}

} // namespace

TEST_F(Viewports, ComeBackFromEveryFiler) {
  const KvDbViewportPtr viewport = edit(addViewport());
  fillAll(viewport);
  viewport->setPlotStyleSheet(L"grey.ctb");
  KvCmColor ambient;
  ambient.setRGB(1, 2, 3);
  viewport->setAmbientLightColor(ambient);
  for (const Way& way : kAllWays) EXPECT_EQ(ownFieldsOf(roundTrip(viewport, way)), ownFieldsOf(viewport)) << way;

  viewport->setSnapIsoPair(2); // newer files do not store it
  EXPECT_EQ(roundTrip(viewport, {Via::kUndo})->snapIsoPair(), 2);
  // Any non-null address will do, as only the pointer value is compared. Paging must keep the link
  // to the view, while a copy must start without one.
  viewport->setGsView(reinterpret_cast<KvGsView*>(&ambient));
  EXPECT_EQ(roundTrip(viewport, {Via::kPage})->gsView(), viewport->gsView());
  EXPECT_EQ(roundTrip(viewport, {Via::kCopy})->gsView(), nullptr);
}

// Each expectation compares a condition with the versions in which it should hold, so it fails
// both when a field is lost and when an older format unexpectedly carries it.
TEST_F(Viewports, HaveInEachVersionWhatThatHasAPlaceFor) {
  const KvDbViewportPtr viewport = edit(addViewport());
  fillAll(viewport);
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const int version : {19, 21, 22, 23, 24, 25, 26, 27}) {
      const Way way{via, KvDb::DwgVersion(version)};
      SCOPED_TRACE(way);
      const KvDbViewportPtr read = roundTrip(viewport, way);
      EXPECT_EQ(read->width(), 10);
      EXPECT_EQ(read->ucsName() == ucs, version > 21);
      EXPECT_EQ(frozenIn(read).size(), version > 21 ? 2u : 0u);
      // The one field here that depends on the format as well: version 26 keeps the snap angle in
      // DXF but not in DWG.
      EXPECT_EQ(read->snapAngle() == 0.5, version > 21 && (version != 26 || via == Via::kDxf));
      EXPECT_EQ(read->shadePlot() == Viewport::kHidden, version > 23);
      EXPECT_EQ(read->gridMajor() == 7 && read->sunId() == viewport->sunId(), version > 25);
    }
  using Codes = std::vector<int>;
  // For this version the viewport writes nothing after the last subclass marker.
  EXPECT_EQ(dxfCodesOf(viewport, 13), Codes());
  EXPECT_EQ(dxfCodesOf(viewport, 19), (Codes{68, 10, 40, 41, 68, 69}));
  EXPECT_EQ(dxfCodesOf(viewport, 21), (Codes{10, 40, 41, 68, 69}));
  // Code 341 occurs twice because fillAll freezes two layers, and each gets an entry of its own.
  EXPECT_EQ(dxfCodesOf(viewport, 23), (Codes{10, 40,  41,  69, 12,  13, 14,  15, 16, 17,  42,  43,  44,  45, 50, 51,
                                             72, 341, 341, 90, 340, 1,  281, 71, 74, 110, 111, 112, 345, 79, 146}));
}

// Calls the switches one after another on the same viewport and checks the whole flag word each
// time, so a switch that also touches a foreign bit is noticed.
TEST_F(Viewports, FileEachSwitchAsItsBit) {
  const KvDbViewportPtr viewport = Viewport::createObject();
  const std::pair<void (Viewport::*)(), KvInt32> switches[] = {
      {&Viewport::setPerspectiveOn, 0x1},      {&Viewport::setFrontClipOn, 0x2},
      {&Viewport::setBackClipOn, 0x4},         {&Viewport::setUcsFollowModeOn, 0x8},
      {&Viewport::setFrontClipAtEyeOff, 0x10}, {&Viewport::setUcsIconInvisible, 0x20},
      {&Viewport::setUcsIconAtCorner, 0x40},   {&Viewport::setFastZoomOn, 0x80},
      {&Viewport::setSnapOn, 0x100},           {&Viewport::setGridOn, 0x200},
      {&Viewport::setSnapIsometric, 0x400},    {&Viewport::removeHiddenLines, 0x800},
      {&Viewport::setLocked, 0x4000},          {&Viewport::setOpaque, 0x8000},
      {&Viewport::setNonRectClipOn, 0x10000},  {&Viewport::setOff, 0x20000}};
  // The flags of a new viewport. The bits 0x20, 0x40 and 0x8000 are already set, so their switches
  // clear them while the others set theirs: after the fifth switch the word is 0x8807F, after the
  // sixth 0x8805F and after the seventh 0x8801F.
  KvInt32 word = 0x88060;
  for (const auto& [flip, bit] : switches) {
    (viewport.get()->*flip)();
    KvStaticRxObject<RecordingDxfFiler> file;
    file.tape.database = database;
    viewport->dxfOutFields(&file);
    // Updates the expected word within the search. The spaces around the entry keep a longer
    // number from matching.
    EXPECT_NE(file.tape.text().find(" 90:" + std::to_string(word ^= bit) + " "), std::string::npos) << bit;
  }
}

// An erased layer can come back through undo, so every way except the two file formats has to keep
// the reference to it. frozenIn() lists only the layer that still exists, whichever way was taken.
TEST_F(Viewports, KeepErasedLayersForUndoButNotForFiles) {
  const KvDbViewportPtr viewport = edit(addViewport());
  viewport->freezeLayersInViewport(idsOf({walls, doors}));
  EXPECT_EQ(openAs(walls)->erase(), eOk);
  for (const Way& way : kAllWays) {
    const KvDbViewportPtr read = roundTrip(viewport, way);
    EXPECT_EQ(read->isLayerFrozenInViewport(walls), way.via != Via::kDwg && way.via != Via::kDxf) << way;
    EXPECT_EQ(frozenIn(read), idsOf({doors})) << way;
  }
}

TEST_F(Viewports, ShowALayerWithTheNameOfAnErasedOneThatWasFrozen) {
  KvDbObjectId layer = addLayer(L"Beds");
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15, KvDb::vAC32}) {
      const KvDbViewportPtr viewport = edit(addViewport());
      viewport->freezeLayersInViewport(idsOf({layer, doors}));
      EXPECT_EQ(openAs(layer)->erase(), eOk);
      // Takes over the name of the layer just erased. If the file still mentioned the old one by
      // name, loading would freeze this new layer. The variable is reassigned so that the next
      // pass freezes and erases a layer that exists.
      layer = addLayer(L"Beds");
      EXPECT_FALSE(viewport->isLayerFrozenInViewport(layer));
      EXPECT_EQ(frozenIn(saveAndLoad(viewport, {via, version})), idsOf({doors})) << Way{via, version};
    }
}

TEST_F(Viewports, LookAsTheyDidAfterASaveInAnyVersion) {
  for (const Via via : {Via::kDwg, Via::kDxf})
    for (const KvDb::DwgVersion version : kFileVersions) {
      const Way way{via, version};
      if (via == Via::kDwg && version == KvDb::vAC12) continue;
      SCOPED_TRACE(way);
      const KvDbViewportPtr viewport = edit(addViewport());
      // Older formats have no place for some settings, so only the view is filled for them; the
      // byte comparison below would otherwise fail over values that cannot be kept. DWG of vAC14
      // does bring everything back, DXF of that version does not.
      const bool keepsAll = version > KvDb::vAC14 || (via == Via::kDwg && version == KvDb::vAC14);
      keepsAll ? fillAll(viewport) : fillView(viewport);
      // The counterpart to the first test: these older versions do keep the isometric pair, so it
      // is given a value here.
      if (version <= KvDb::vAC14) viewport->setSnapIsoPair(2);
      if (version == KvDb::vAC12) viewport->setUcsPerViewport(false);
      // Uses the application name under which old files also hold the view. Loading has to take
      // the view out again and leave exactly these two items.
      const KvResBufPtr own = KvResBuf::newRb(1001, L"ACAD");
      own->setNext(KvResBuf::newRb(1000, L"other"));
      viewport->setXData(own);
      const std::vector<int> before = ownFieldsOf(viewport);

      const KvDbViewportPtr loaded = saveAndLoad(viewport, way);
      EXPECT_EQ(ownFieldsOf(loaded), before);
      EXPECT_TRUE(kvdbCompareRbChains(storedXData(loaded), own));
      // No extension dictionary may remain on the loaded viewport once its settings have been
      // restored.
      EXPECT_TRUE(loaded->extensionDictionary().isNull());
      if (keepsAll) {
        // The sun must belong to the loaded viewport, not merely be referenced by it.
        EXPECT_EQ(openAs(loaded->sunId())->ownerId(), loaded->objectId());
      }
    }
}

// Converting for an old version rewrites the viewport, its extended data and the objects it owns.
// Aborting the transaction must bring all of that back.
TEST_F(Viewports, ConversionIsUndone) {
  const KvDbObjectId id = addViewport();
  fillAll(edit(id));
  const std::vector<int> before = ownFieldsOf(look(id));
  database->startTransaction();
  ways::convert({id}, {Via::kDwg, KvDb::vAC14});
  // Shows that the conversion really happened before it is undone: the view takes 32 items without
  // frozen layers, plus one for each of the two layers.
  EXPECT_EQ(lengthOf(storedXData(look(id))), 34);
  database->abortTransaction();
  EXPECT_EQ(ownFieldsOf(look(id)), before);
  // The viewport may still name the dictionary, but the dictionary itself must be erased again
  // because the transaction created it.
  EXPECT_TRUE(look(id)->extensionDictionary().isErased());
  EXPECT_EQ(openAs(look(id)->sunId())->ownerId(), id);
}

// A viewport placed in model space is on no sheet. Conversion for vAC12 leaves it alone, while
// conversion for version 13 erases it.
TEST_F(Viewports, OffSheetsAreDroppedFromTheOldestFiles) {
  const KvDbObjectId id =
      openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(Viewport::createObject());
  ways::convert({id}, {Via::kDxf, KvDb::vAC12});
  EXPECT_FALSE(id.isErased());
  ways::convert({id}, {Via::kDxf, KvDb::DwgVersion(13)});
  EXPECT_TRUE(id.isErased());
}

// Puts one unreadable group ahead of a sound one and an unknown one, then restores the viewport as
// if it came from an old DWG file. The damage must not stop the groups that follow from being
// read.
TEST_F(Viewports, ADamagedRoundTripGroupCostsOnlyItself) {
  for (const KvChar* damaged : {L"UCS", L"VIEW", L"NONRECTVIEWCLIP", L"NEWVIEWCONTROL", L"SHADEPLOT", L"BACKGROUND"}) {
    const KvDbViewportPtr viewport = edit(addViewport());
    KvRoundTripWriter out(viewport);
    out.group(damaged, 1, KvString(L"nonsense"));
    out.group(L"GRIDDISPLAY", 70, 5);
    out.group(L"FOREIGN", 70, 1);
    // A key without any value after it, which the reader must also get past.
    out.key(L"SHADEPLOTID");
    out.append();
    ways::compose({viewport->objectId()}, {Via::kDwg, KvDb::vAC14});
    // The sound value 5 must still take effect and turn all four grid settings off. The clip flag
    // must stay off too, even when its own group is the damaged one.
    EXPECT_FALSE(viewport->isGridBoundToLimits() || viewport->isGridSubdivisionRestricted() ||
                 viewport->isGridAdaptive() || viewport->isGridFollow() || viewport->isNonRectClipOn());
    // A group the viewport does not know is kept for whoever wrote it.
    EXPECT_TRUE(KvRoundTripReader(viewport).key(L"FOREIGN"));
  }
}

TEST_F(Viewports, ShowTheirViewInExtendedData) {
  const KvDbViewportPtr from = edit(addViewport()), to = edit(addViewport());
  // The application name is matched regardless of case. A viewport without frozen layers describes
  // its view in 32 items.
  EXPECT_EQ(lengthOf(from->xData(L"acad")), 32);
  EXPECT_TRUE(from->xData(L"OTHER").isNull());
  fillView(from);
  const KvResBufPtr list = from->xData();
  EXPECT_EQ(itemOf(list, 14)->getInt16(), 1 + 4 + 16);
  EXPECT_EQ(itemOf(list, 17)->getInt16(), 2);
  EXPECT_EQ(itemOf(list, 25)->getDouble(), 15);
  EXPECT_EQ(itemOf(list, 32)->getString(), L"Doors");

  // Adds an item that is not part of the view. When the list is set, the view goes into the
  // viewport's fields and only the application name and this number remain stored, hence the
  // length 2 below.
  list->last()->setNext(KvResBuf::newRb(1040, 2.5));
  // This layer is missing from the list, so the comparison below also shows that setting the list
  // replaces the frozen layers and does not add to them.
  to->freezeLayersInViewport(idsOf({database->getLayerZeroId()}));
  to->setXData(list);
  EXPECT_TRUE(kvdbCompareRbChains(to->xData(), list));
  EXPECT_EQ(lengthOf(storedXData(to)), 2);

  KvStaticRxObject<RecordingDxfFiler> bag; // for applications that get and set an entity as a list of values
  bag.tape.type = KvDbFiler::kBagFiler;
  bag.tape.database = database;
  to->dxfOutFields(&bag);
  implOf<KvDbObjectImpl>(to)->dxfOutXData(&bag);
  EXPECT_NE(bag.tape.text().find("1003:Walls 1003:Doors"), std::string::npos);
  EXPECT_EQ(from->dxfIn(&bag), eOk);
  // The source never had the additional 2.5, so equality shows that its extended data really came
  // through the filer.
  EXPECT_TRUE(kvdbCompareRbChains(from->xData(), list));
}

// Feeds the same faulty lists in two ways: through setXData(), and stored as they are and then
// converted as after loading an old file. Both must use up the view completely, but they treat
// some faults differently.
TEST_F(Viewports, TakeWhatIsSoundOfAFaultyView) {
  const KvDbViewportPtr source = edit(addViewport());
  fillView(source);
  for (const bool isFromFile : {false, true}) {
    SCOPED_TRACE(isFromFile);
    const auto taking = [&](const KvResBuf* list) {
      const KvDbViewportPtr viewport = edit(addViewport());
      if (!isFromFile) {
        viewport->setXData(list);
      } else {
        // The qualified call stores the list without letting the viewport interpret it, which
        // leaves that work to the conversion in the next line.
        implOf<KvDbObjectImpl>(viewport)->KvDbObjectImpl::setXData(list, false, 0x8000, false, true);
        ways::compose({viewport->objectId()}, {Via::kDxf, KvDb::vAC12});
      }
      EXPECT_TRUE(storedXData(viewport).isNull());
      return viewport;
    };
    KvResBufPtr list = source->xData();
    // A view height of 0 is accepted from a caller but replaced by 100 when it comes from a file.
    // A snap increment of 0 makes both components 0.5 in either case.
    itemOf(list, 8)->setDouble(0);
    itemOf(list, 25)->setDouble(0);
    // The next item already names Doors, so the file case tests a duplicate and the other an
    // unknown layer. Either way only that one layer ends up frozen.
    itemOf(list, 31)->setString(isFromFile ? L"Doors" : L"Unknown");
    KvDbViewportPtr viewport = taking(list);
    EXPECT_EQ(viewport->viewHeight(), isFromFile ? 100 : 0);
    EXPECT_EQ(viewport->snapIncrement(), KvGeVector2d(0.5, 0.5));
    EXPECT_EQ(frozenIn(viewport), idsOf({doors}));

    list = source->xData();
    // Gives one item the wrong type. What precedes it, such as the grid switch, is still taken,
    // while the snap angle after it stays at 0.
    itemOf(list, 20)->setRestype(1040);
    viewport = taking(list);
    EXPECT_TRUE(viewport->isGridOn());
    EXPECT_EQ(viewport->snapAngle(), 0);
  }
}

TEST_F(Viewports, AreSwitchedByTheTableOfADwgFile) {
  const KvDbObjectId id = addViewport();
  const KvDbObjectId record = addRecord<KvDbVXTableRecord>(database->getVXTableId(), L"");
  openAs<KvDbVXTableRecord>(record)->setViewportEntityId(id);
  openAs<KvDbVXTableRecord>(record)->setViewportOn(false);
  // The DXF case has to run first: there the record must leave the viewport on, whereas the DWG
  // case below switches it off for good.
  ways::compose({record}, {Via::kDxf, KvDb::vAC14});
  EXPECT_TRUE(look(id)->isOn());
  ways::compose({record}, {Via::kDwg, KvDb::vAC14});
  EXPECT_FALSE(look(id)->isOn());
}

TEST_F(Viewports, AreRepairedByAnAudit) {
  const KvDbObjectId id = addViewport();
  {
    const KvDbViewportPtr viewport = edit(id);
    // Writes the members directly to create a state with four faults: a zero width, a height that
    // is not a number, a snap increment with one zero and an axis without length.
    KvDbViewportImpl* impl = writing<KvDbViewportImpl>(viewport);
    impl->m_width = 0;
    impl->m_height = NAN;
    impl->m_snapIncrement = {0, 2};
    impl->m_ucsXAxis = KvGeVector3d();
  }
  expectAuditRepairs(id, 4);
  const KvDbViewportPtr viewport = edit(id);
  EXPECT_EQ(viewport->width() * viewport->height(), 1);
  // The zero component takes over the valid one, so {0, 2} becomes (2, 2).
  EXPECT_EQ(viewport->snapIncrement(), KvGeVector2d(2, 2));

  // Clipping is switched on although this test sets no clip entity. The audit must count one fix
  // and switch it off again.
  viewport->setNonRectClipOn();
  KvDbAuditInfo info;
  info.setFixErrors(true);
  viewport->audit(&info);
  EXPECT_EQ(info.numFixes(), 1);
  EXPECT_FALSE(viewport->isNonRectClipOn());
}
