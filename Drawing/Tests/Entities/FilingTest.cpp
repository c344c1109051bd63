/*
 * Sends entities through DWG, DXF, undo, copying and paging, then checks what comes back and what
 * was written on the way. Whole trips go through roundTrip() and are judged by the text of
 * differences(). Tests of the file format instead set up a recording filer with prepare(), let the
 * entity write to its tape, and compare the tape's text or read the same tape again. Complaints
 * gather in services.warnings, which a test must empty itself if it counts them more than once.
 */
#include "DbObjectName.h"
#include "DwgProxyFiler.h"
#include "RoundTrip.h"
#include "TestEntities.h"

namespace {

class EntityFiling : public Entities {
protected:
  // With withDefaults set, a plain wire also writes the groups that it otherwise omits, such as
  // 62:256 and 370:-1.
  struct Dxf : KvStaticRxObject<RecordingDxfFiler> {
    bool includesDefaultValues() const override { return withDefaults; }
    bool withDefaults = false;
  };
  // Must run before the filer is used, because the version on the tape decides which values are
  // written and how they are read. It is a template because it needs nothing from a filer but its
  // tape.
  template<class Filer> void prepare(Filer& filer, KvDb::DwgVersion version, KvDbFilerController* loader = nullptr) {
    filer.tape.version = version;
    filer.tape.database = database;
    filer.tape.controller = loader;
  }
  static std::string after(const std::string& text, const std::string& start) {
    // The extra 1 skips the separator behind the marker. If the marker ends the text, that
    // position lies one past the end and substr() would throw, so it is limited to the length and
    // the result is empty.
    return text.substr(std::min(text.find(start) + start.size() + 1, text.size()));
  }
  std::string groupsOf(const KvDbEntity* entity, KvDb::DwgVersion version, bool withDefaults = false) {
    Dxf file;
    prepare(file, version);
    file.withDefaults = withDefaults;
    entity->dxfOutFields(&file);
    return after(file.tape.text(), "100:AcDbEntity");
  }
  using Groups = std::vector<std::pair<int, std::any>>;
  // Plays a DXF file made by hand: the groups go on the tape behind the subclass marker and
  // dxfIn() takes them off again. The id is returned rather than the wire, so a caller with a
  // loader can resolve the pending names before opening the entity.
  KvDbObjectId read(const Groups& groups, KvDbFilerController* loader) {
    Dxf file;
    prepare(file, KvDb::vAC21, loader);
    file.wrSubclassMarker(L"AcDbEntity");
    for (const auto& [code, value] : groups) file.tape.put(code, value);
    const WirePtr wire = add();
    EXPECT_EQ(wire->dxfIn(&file), eOk);
    return wire->objectId();
  }
  static std::string valuesOf(const Tape& tape) { // handles are replaced by '#'
    std::string text = tape.text();
    // A handle leaves no text between its separators, so it shows as two spaces in a row.
    // Searching anew after each insertion also handles neighbours: three spaces between two zeros
    // become "0 #  0" and then "0 # # 0".
    for (size_t at; (at = text.find("  ")) != text.npos;) text.insert(at + 1, "#");
    return text;
  }
  static std::string handleOf(const KvDbObjectId& id) { return id.getHandle().ascii().toUtf8(); }
};

} // namespace

TEST_F(EntityFiling, keepsWhatEachVersionCanHold) {
  // The texts are the exact output of differences() for the dressed entity, so their word order
  // counts too. DXF loses "face edge" even in the newest version here, where DWG loses nothing.
  const std::pair<Way, const char*> kLosses[] = {
      {{Via::kCopy}, ""},
      {{Via::kUndo}, ""},
      {{Via::kPage}, ""},
      {{Via::kDwg, KvDb::vAC32}, ""},
      {{Via::kDwg, KvDb::vAC24}, ""},
      {{Via::kDwg, KvDb::vAC21}, "full face edge"},
      {{Via::kDwg, KvDb::vAC18}, "material cast full face edge"},
      {{Via::kDwg, KvDb::vAC15}, "color transparency material cast full face edge"},
      {{Via::kDwg, KvDb::vAC14}, "weight color transparency plotstyle material cast full face edge"},
      {{Via::kDxf, KvDb::vAC32}, "face edge"},
      {{Via::kDxf, KvDb::vAC21}, "face edge"},
      {{Via::kDxf, KvDb::vAC18}, "material cast full face edge"},
      {{Via::kDxf, KvDb::vAC15}, "color transparency material cast full face edge"},
      {{Via::kDxf, KvDb::vAC14}, "weight color transparency plotstyle material cast full face edge"},
      {{Via::kDxf, KvDb::vAC12}, "scale weight color transparency plotstyle material cast visibility full face edge"},
  };
  // The plain entity must survive each way unchanged, the dressed one shows the losses, and the
  // third holds values that the dressed one cannot have at the same time, such as a second
  // linetype.
  const WirePtr plain = add(), dressed = add(), other = add();
  setNonDefaultProperties(dressed);
  EXPECT_EQ(other->setColor(rgb(0, 0, 255)), eOk);
  other->setReceiveShadows(false);
  EXPECT_EQ(other->setPlotStyleName(KvDb::kPlotStyleByBlock), eOk);
  for (const auto& [way, lost] : kLosses) {
    EXPECT_EQ(differences(dressed, roundTrip(dressed, way)), lost) << way;
    EXPECT_EQ(differences(plain, roundTrip(plain, way)), "") << way;
    for (const KvChar* linetype : {L"ByBlock", L"Continuous"}) {
      EXPECT_EQ(other->setLinetype(linetype), eOk);
      const WirePtr read = roundTrip(other, way);
      // Up to vAC18 a version may drop some of the properties set above, so there only the
      // linetype is compared, which has to survive everywhere.
      EXPECT_EQ(way.version > KvDb::vAC18 ? differences(other, read) : "", "") << way;
      EXPECT_EQ(read->linetype(), linetype) << way;
    }
  }
  // Properties that an old version cannot hold are dropped silently; a warning is kept for damaged
  // data.
  EXPECT_TRUE(services.warnings.empty());
}

TEST_F(EntityFiling, writesTheValuesOfDwgFilesInTheirOrder) {
  const KvDbEntityPtr entity = add();
  useNamedPlotStyles();
  EXPECT_EQ(entity->setLinetype(L"ByBlock"), eOk);
  EXPECT_EQ(entity->setPlotStyleName(KvDb::kPlotStyleByBlock), eOk);
  EXPECT_EQ(entity->setColor(rgb(255, 0, 0)), eOk);
  EXPECT_EQ(entity->setTransparency(alpha(1)), eOk);
  entity->setCastShadows(false);
  // The colour and transparency set above can be found in the first record: -1023475712 is
  // 0xC2FF0000 as a signed number, with rgb(255, 0, 0) in its lower three bytes, and 33554433 is
  // 0x02000001, with alpha(1) in its lowest byte.
  const std::pair<KvDb::DwgVersion, std::string> kRecords[] = {
      {KvDb::vAC32, "0 0 # 0 1 0 -24575 -1023475712 33554433 1.000000 # 0 1 0 0 2 1 0 0 0 0 0 29"},
      {KvDb::vAC15, "0 0 # 0 # 0 0 1 1.000000 # 0 1 1 0 0 29"},
      {KvDb::vAC14, "0 0 # 0 # # 0 # 0 0 1 1.000000 0"},
  };
  for (const auto& [version, values] : kRecords) {
    KvStaticRxObject<RecordingDwgFiler> file;
    prepare(file, version);
    // The qualified call bypasses the override of the derived class, so the record ends with the
    // values common to entities.
    entity->KvDbEntity::dwgOutFields(&file);
    EXPECT_EQ(valuesOf(file.tape), values) << version;
  }
}

TEST_F(EntityFiling, writesTheGroupsOfDxfFilesInTheirOrder) {
  const WirePtr wire = add();
  EXPECT_EQ(groupsOf(wire, KvDb::vAC18), "8:0");
  EXPECT_EQ(groupsOf(wire, KvDb::vAC21, true),
            "8:0 347:" + handleOf(wire->materialId()) + " 62:256 48:1.000000 370:-1 284:0");
  EXPECT_EQ(wire->setLinetype(L"ByBlock"), eOk);
  // This colour must leave no group 62 behind, which the expected text below confirms.
  EXPECT_EQ(wire->setColorIndex(KvCmEntityColor::kACInone), eOk);
  EXPECT_EQ(groupsOf(wire, KvDb::vAC14), "8:0 6:BYBLOCK");
  setNonDefaultProperties(wire);
  KvDbObjectId plotStyle;
  wire->getPlotStyleNameId(plotStyle);
  // Group 420 packs the colour as red * 65536 + green * 256 + blue, so (250, 10, 10) gives
  // 16384000 + 2560 + 10 = 16386570. Group 440 is 0x02000000 plus the alpha of 100.
  EXPECT_EQ(groupsOf(wire, KvDb::vAC32), "8:Walls 6:Dashed 347:" + handleOf(wire->materialId()) +
                                             " 62:1 420:16386570 430:Paints$Brick 440:33554532 60:1 48:2.500000 370:35"
                                             " 390:" +
                                             handleOf(plotStyle) + " 284:2 348:" + handleOf(wire->visualStyleId()));

  Dxf old;
  prepare(old, KvDb::vAC12);
  wire->dxfOut(&old);
  EXPECT_EQ(old.tape.text(), "") << "that version has no classes of hosts";
  asserted("Invalid Execution.");
}

TEST_F(EntityFiling, namesNeighboursInOldFilesOnce) {
  const WirePtr first = add(), middle = add(), last = add();
  // The last wire was added right after the middle one and so has the adjacent handle, while the
  // layer's handle is not adjacent. The two rounds thus cover the short and the long form of the
  // record.
  for (const KvDbObjectId& next : {last->objectId(), walls}) {
    record(middle)->attachEntityStub({first->objectId(), next});
    EXPECT_EQ(record(roundTrip(middle, {Via::kPage}))->entityStub().next, next);
    Loader loader(database);
    KvStaticRxObject<RecordingDwgFiler> file;
    prepare(file, KvDb::vAC15, &loader);
    middle->dwgOutFields(&file);
    // Writing to a file uses up the stub, so each round has to attach it anew. Paging, tested just
    // before, must keep it instead.
    EXPECT_TRUE(record(middle)->entityStub().isEmpty());
    // A single bit replaces the two handles if they are adjacent.
    EXPECT_EQ(valuesOf(file.tape).starts_with("0 0 # 0 # 1 256"), next == last->objectId());
    // Reading the same tape restores both neighbours, even where only the single bit was written
    // and they must be derived from the entity's own handle.
    EXPECT_EQ(middle->dwgInFields(&file), eOk);
    EXPECT_EQ(record(middle)->entityStub().previous, first->objectId());
    EXPECT_EQ(record(middle)->entityStub().next, next);
    EXPECT_EQ(loader.references, std::vector{next});
  }
  KvProxyStuff alone;
  alone.dwgVersion = KvDb::vAC15;
  KvDwgProxyFiler filer(database, &alone);
  filer.openW(&alone.data, nullptr);
  middle->dwgOutFields(&filer);
  // The ids gathered while writing become the ids that reading hands out, in the same order. This
  // must happen before the data are opened for reading.
  filer.setIds(KvArray<KvDbTypedId>(filer.getIds()));
  filer.close();
  filer.openR(&alone.data, nullptr);
  EXPECT_EQ(Wire::createObject()->dwgInFields(&filer), eOk);
}

TEST_F(EntityFiling, repairsWhatADwgFileLacks) {
  const WirePtr wire = add();
  // The handle 0xBAD belongs to no object, so the id leads nowhere. Together with the erased
  // linetype and the colour index above 256 this makes three defects, each to be replaced by the
  // default.
  record(wire)->setLayerId(database->getKvDbObjectId(0xBAD, true));
  EXPECT_EQ(wire->setLinetype(dashed), eOk);
  EXPECT_EQ(wire->setColorIndex(300), eOk);
  EXPECT_EQ(openAs(dashed)->erase(), eOk);
  for (const bool recovers : {false, true}) {
    AuditingLoader loader(database);
    DwgTestFiler file(database, KvDbFiler::kFileFiler);
    if (recovers) file.setController(&loader);
    const WirePtr read = add();
    file.copy(wire, read);
    EXPECT_EQ(differences(read, add()), "");
    // The warnings are not emptied between the rounds. The first round, without a controller, adds
    // three; the second reports its three fixes to the audit and adds none, so the total stays at
    // three.
    EXPECT_EQ(loader.audit.numFixes(), recovers ? 3 : 0);
    EXPECT_EQ(services.warnings.size(), 3u);
  }
}

TEST_F(EntityFiling, namesItselfInTheWarningWhileSeveralLoad) {
  const WirePtr wire = add(), read = add();
  record(wire)->setLayerId(database->getKvDbObjectId(0xBAD, true));
  KvStaticRxObject<KvDbFilerController> controller;
  controller.setDatabase(database);
  DwgTestFiler file(database, KvDbFiler::kFileFiler);
  file.setController(&controller);
  // The mode is on only during the copy. The single warning must then carry the name of the entity
  // being read below the description of the error.
  controller.setMTMode(true);
  file.copy(wire, read);
  controller.setMTMode(false);
  ASSERT_EQ(services.warnings.size(), 1u);
  EXPECT_EQ(services.warnings[0].second,
            services.getErrorDescription(eNoLayer) + L"\n" + kvDbGetObjectIdName(read->objectId()));
}

TEST_F(EntityFiling, writesSoundRecordsOfUnsoundValues) {
  useNamedPlotStyles();
  const WirePtr wire = add();
  // The setters accept these values without complaint, so it is the writer that has to replace
  // them. A wire read back must equal a new one.
  EXPECT_EQ(wire->setColorIndex(0xE001), eOk);
  EXPECT_EQ(wire->setPlotStyleName(KvDb::PlotStyleNameType(7)), eOk);
  EXPECT_EQ(wire->setLineWeight(KvDb::LineWeight(17)), eOk);
  EXPECT_EQ(differences(roundTrip(wire, {Via::kDwg}), add()), "");
}

TEST_F(EntityFiling, makesLayersAndColoursThatGroupsNameOnce) {
  // The new wires lie on layer 0, so locking it proves that loading may change entities whose
  // layer is locked, even when locks are honoured.
  services.setHonourLockedLayer(true);
  openAs<KvDbLayerTableRecord>(database->getLayerZeroId())->setIsLocked(true);
  const auto groups = [](const KvChar* layer) {
    return Groups{{8, KvString(layer)}, {62, KvInt16(1)}, {420, KvInt32(0x010203)}, {430, KvString(L"Paints$Night")}};
  };
  DxfLoader loader(database);
  // Spaces around a name and the case of its letters do not count, so the first two groups name
  // one layer. It keeps the spelling that was read first.
  const KvDbObjectId ids[] = {read(groups(L"Roof"), &loader), read(groups(L" ROOF "), &loader),
                              read(groups(L"Gone"), &loader)};
  // Erasing this entity before resolve() means that nobody needs its layer any more, so that layer
  // must never be made.
  EXPECT_EQ(KvDbEntityImpl::openDespiteLock(ids[2])->erase(), eOk);
  // With a loader, names wait until resolve(); before that the drawing has no such layer.
  EXPECT_TRUE(KvDbSymUtil::getLayerId(L"Roof", database).isNull());
  loader.resolve();
  const WirePtr first = ids[0].safeOpenObject(), second = ids[1].safeOpenObject();
  EXPECT_EQ(first->layer(), L"Roof");
  // The value 0x010203 splits into 1, 2 and 3, and the colour's name is the part of the text after
  // the dollar sign.
  EXPECT_EQ(first->color(), rgb(1, 2, 3, L"Night"));
  EXPECT_EQ(differences(first, second), "");
  EXPECT_EQ(first->colorId(), second->colorId());
  EXPECT_TRUE(KvDbSymUtil::getLayerId(L"Gone", database).isNull());

  for (const auto& [named, layer] : {std::pair{L"Cellar", L"Cellar"}, {L" walls", L"Walls"}, {L"", L"0"}})
    EXPECT_EQ(WirePtr(read(groups(named), nullptr).safeOpenObject())->layer(), layer) << "without a loader: at once";
}

TEST_F(EntityFiling, readsOddGroups) {
  AuditingLoader loader(database);
  KvBinaryData piece;
  piece.resize(3);
  // The file below omits the linetype scale. If it counted as unset, setDatabaseDefaults() would
  // bring in this 5 and the comparison with a new wire would fail.
  database->setCELTSCALE(5);
  const WirePtr wire = openAs<Wire>(read({{6, KvString(L"Wavy")},
                                          {62, KvInt16(257)},
                                          {370, KvInt16(17)},
                                          {380, KvInt16(-4)},
                                          {92, KvInt32(1 << 30)},
                                          {310, piece},
                                          {77, KvInt16(0)},
                                          {310, piece}},
                                         &loader));
  EXPECT_EQ(loader.audit.numFixes(), 1);
  wire->setDatabaseDefaults(); // properties that the file omits also count as set
  EXPECT_EQ(differences(wire, add()), "");
  // What counts is the data found, 3 + 3 = 6 bytes, and not the size of 1 << 30 announced before
  // them. The unknown group 77 between the pieces does not end the collection.
  EXPECT_EQ(record(roundTrip(wire, {Via::kCopy}))->grData().size(), 6u);
}

TEST_F(EntityFiling, storesGraphicsOfClassesThatOthersLack) {
  struct Painter : KvDbEntityImpl {
    KvBinaryData createGrData(const KvDbEntity*, KvDb::DwgVersion) const override {
      KvBinaryData data;
      data.resize(5);
      return data;
    }
  };
  struct Painted : KvDbEntity {
    Painted() : KvDbEntity(new Painter) {}
    KvRxClass* isA() const override { return Wire::desc(); }
  };
  const KvDbEntityPtr entity = KvDbNewObject<Painted>::createObject();
  database->addKvDbObject(entity);
  // The size of the graphics moves from group 92 to group 160 between these two versions; the five
  // bytes are those that Painter makes.
  EXPECT_EQ(groupsOf(entity, KvDb::vAC21), "8:0 92:5 310:");
  EXPECT_EQ(groupsOf(entity, KvDb::vAC24), "8:0 160:5 310:");
}

TEST_F(EntityFiling, keepsColourObjects) {
  const KvDbColorPtr color = add<KvDbColor>();
  color->setColor(rgb(255, 0, 0, L"Signal"));
  for (const Way& way : kAllWays) EXPECT_EQ(roundTrip(color, way)->cmColor(), color->cmColor()) << way;
  // Version vAC15 has no room for the full colour: DWG falls back on the matching index, 1 for
  // pure red, and DXF on ByLayer.
  EXPECT_EQ(roundTrip(color, {Via::kDwg, KvDb::vAC15})->cmColor().colorIndex(), 1);
  EXPECT_TRUE(roundTrip(color, {Via::kDxf, KvDb::vAC15})->cmColor().isByLayer());
}

TEST_F(EntityFiling, repairsNormals) {
  // A normal within tolerance of unit length is returned untouched, a longer or shorter one is
  // scaled, and one without a usable direction becomes the Z axis. For example, {0.3, 0.4, 0} has
  // length 0.5 and becomes {0.6, 0.8, 0}. The squares of 3e300 and 4e300 overflow a double, so the
  // length cannot be taken directly.
  const struct {
    KvGeVector3d given, repaired;
    int errors;
  } kNormals[] = {
      {{0, 0, 1 + 1e-9}, {0, 0, 1 + 1e-9}, 0},
      {{0, -0.6, 0.8}, {0, -0.6, 0.8}, 0},
      {{0, 0, -3}, {0, 0, -1}, 1},
      {{0.3, 0.4, 0}, {0.6, 0.8, 0}, 1},
      {{-3e300, 4e300, 0}, {-0.6, 0.8, 0}, 1},
      {{1e-9, 0, 0}, {0, 0, 1}, 1},
      {{1, NAN, 0}, {0, 0, 1}, 1},
      {{INFINITY, 0, 0}, {0, 0, 1}, 1},
  };
  const KvDbObjectId id = add()->objectId();
  for (const auto& [given, repaired, errors] : kNormals) {
    KvDbAuditInfo audit;
    EXPECT_LT((checkNormal(given, &audit, id) - repaired).length(), 1e-15) << given.x;
    EXPECT_EQ(audit.numErrors(), errors);
    // The audited call reports to the audit. Of these two calls without one, exactly one warns
    // about a bad normal, and the exchange below empties the list for the next row.
    checkNormal(given, nullptr, KvDbObjectId());
    checkNormal(given, nullptr, id);
    EXPECT_EQ(std::exchange(services.warnings, {}).size(), size_t(errors));
  }
}

TEST_F(EntityFiling, auditsColourIndexes) {
  for (const bool fixes : {false, true}) {
    KvDbAuditInfo audit;
    audit.setFixErrors(fixes);
    KvCmColor color = rgb(255, 255, 255);
    EXPECT_TRUE(kvDbAuditColor(color, &audit, &services));
    color.setColorIndex(300);
    // The result is false even if the colour was repaired. Without permission to fix, the error is
    // still counted but the index stays at 300.
    EXPECT_FALSE(kvDbAuditColor(color, &audit, &services));
    EXPECT_EQ(color.colorIndex(), fixes ? 256 : 300);
    EXPECT_EQ(audit.reports().size(), 1u);
    EXPECT_EQ(audit.numErrors(), 1);
    EXPECT_EQ(audit.numFixes(), fixes);
  }
}
