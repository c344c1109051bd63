// Properties that older DWG versions do not support, saved and loaded in these versions.
#include "DbEntityExtensions.h"
#include "DbUtils.h"
#include "SaveAndLoad.h"
#include "TestEntities.h"

namespace {

class EntityRoundTrip : public Entities {
protected:
  static KvResBufPtr text(const KvChar* value, int code = 1000) { return KvResBuf::newRb(code, value); }
  static KvResBufPtr number(int value) { return KvResBuf::newRb(1070, KvInt16(value)); }
  // Adds the items to the end of the "ACAD" extended data, where the groups for older versions are
  // kept too.
  static void append(KvDbObject* object, std::initializer_list<KvResBufPtr> items) {
    for (const KvResBufPtr& item : items) KvDbUtils::appendAcadXData(object, item);
  }
  // Gives the "ACAD" extended data as one line of text. The loop steps past the first item, the
  // application name, and yields an empty string if there is no data. Ids appear as "id" because
  // their values vary, and integers as hexadecimal; the cast to 16 bits makes -1 "FFFF" and not
  // "FFFFFFFF".
  static std::string acadData(const KvDbObject* object) {
    std::string all;
    for (KvResBufPtr item = object->xData(L"ACAD"); !item.isNull() && !(item = item->next()).isNull();) {
      const int code = item->restype();
      all += code == 1005   ? "id"
             : code == 1070 ? KvString().format(L"%X", KvUInt16(item->getInt16())).toUtf8()
             : code == 1071 ? KvString().format(L"%X", item->getInt32()).toUtf8()
                            : item->getString().toUtf8();
      all += item->next().isNull() ? "" : " ";
    }
    return all;
  }
  static constexpr Way kOldest{Via::kDwg, KvDb::vAC14};
};

} // namespace

TEST_F(EntityRoundTrip, keepsPropertiesInEveryDwgVersion) {
  for (const KvDb::DwgVersion version : kFileVersions) {
    if (version == KvDb::vAC12) continue;
    // A named colour is saved through a colour object, an unnamed one as a plain value, so both
    // ways are tested.
    for (const KvChar* name : {L"Brick", L""}) {
      const WirePtr wire = add();
      setNonDefaultProperties(wire);
      EXPECT_EQ(wire->setColor(rgb(250, 10, 10, name)), eOk);
      append(wire, {text(L"mine")});
      // The clone has to come before saving, which may change the wire itself.
      const WirePtr before = wire->clone(), loaded = saveAndLoad(wire, {Via::kDwg, version});
      const char* lost = version > KvDb::vAC15 ? "" : version > KvDb::vAC14 ? "transparency" : "transparency plotstyle";
      EXPECT_EQ(differences(before, loaded), lost) << version;
      EXPECT_EQ(record(loaded)->colorId(), record(before)->colorId());
      // The groups added for the older version are gone after loading, while data that was there
      // before stays.
      EXPECT_EQ(acadData(loaded), "mine");
      EXPECT_EQ(loaded->setColorId(KvDbObjectId()), eOk);
      EXPECT_EQ(loaded->entityColor(), KvCmEntityColor(250, 10, 10)) << "the value that it is drawn with";
    }
  }
}

TEST_F(EntityRoundTrip, writesGroupsForWhatTheVersionLacks) {
  // The groups add up: the older the DWG version, the more properties it lacks. The oldest one
  // here, vAC14, needs all of them, but vAC12 and DXF get none.
  const std::string styles = "RTEdgeStyle id RTFaceStyle id RTVisualStyle id",
                    material = " RTShadowFlags 2 RTMaterial id", color = " RTTcAl D201 C2FA0A0A Paints$Brick";
  const std::pair<Way, std::string> kGroups[] = {
      {{Via::kDwg, KvDb::vAC24}, ""},
      {{Via::kDwg, KvDb::vAC21}, styles},
      {{Via::kDwg, KvDb::vAC18}, styles + material},
      {{Via::kDwg, KvDb::vAC15}, styles + material + color},
      {kOldest, styles + material + color + " RTLwPs 89"},
      {{Via::kDwg, KvDb::vAC12}, ""},
      {{Via::kDxf, KvDb::vAC14}, ""},
  };
  for (const bool isWanted : {true, false})
    for (const auto& [way, groups] : kGroups) {
      services.setSAVEROUNDTRIP(isWanted);
      const WirePtr wire = add(), plain = add();
      setNonDefaultProperties(wire);
      ways::convert({wire->objectId(), plain->objectId()}, way);
      EXPECT_EQ(acadData(wire), isWanted ? groups : "") << way;
      // Properties that still have their defaults need no group, not even an empty one.
      EXPECT_FALSE(plain->hasXData());
    }
}

TEST_F(EntityRoundTrip, leavesSavingToTheExtensionThatTakesItOver) {
  struct Splitter : KvStaticRxObject<KvDbAnnotativeObjectPE> {
    bool annotativeState(const KvDbObject*) const override { return true; }
    KvResult setAnnotativeState(KvDbObject*, bool) override { return eNotApplicable; }
    // Returning true means that the extension has done the saving itself, so the wire gets no
    // groups. For vAC15 it returns false and the usual conversion adds the colour group.
    bool decompose(KvDbObject*, KvDb::SaveType, KvDb::DwgVersion version) override { return version <= KvDb::vAC14; }
  } splitter;
  Wire::desc()->addX(KvDbAnnotativeObjectPE::desc(), &splitter);
  for (const KvDb::DwgVersion version : {KvDb::vAC14, KvDb::vAC15}) {
    const WirePtr wire = add();
    EXPECT_EQ(wire->setColor(rgb(250, 10, 10)), eOk);
    ways::convert({wire->objectId()}, {Via::kDwg, version});
    EXPECT_EQ(wire->hasXData(), version == KvDb::vAC15);
  }
  // The extension is registered for the whole class, but splitter is local to this test. Left in
  // place, it would be used by later tests after its end.
  Wire::desc()->delX(KvDbAnnotativeObjectPE::desc());
}

TEST_F(EntityRoundTrip, leavesAColourThatAnOlderProgramHasChanged) {
  const WirePtr wire = add();
  EXPECT_EQ(wire->setColor(rgb(250, 10, 10)), eOk);
  ways::convert({wire->objectId()}, kOldest);
  EXPECT_EQ(acadData(wire), "RTTcAl 9201 C2FA0A0A $$NoName$$");
  // The group still holds 250, 10, 10 (FA0A0A), which no longer fits the colour of the wire. The
  // newer change wins, and the group is dropped unused.
  EXPECT_EQ(wire->setColorIndex(5), eOk);
  ways::compose({wire->objectId()}, kOldest);
  EXPECT_EQ(wire->colorIndex(), 5);
  EXPECT_FALSE(wire->hasXData());
}

TEST_F(EntityRoundTrip, joinsEntitiesAndColourObjectsInAnyOrder) {
  const WirePtr wire = add();
  const KvCmColor brick = rgb(250, 10, 10, L"Brick");
  EXPECT_EQ(wire->setColor(brick), eOk);
  const KvDbObjectId id = wire->objectId(), colorId = wire->colorId();
  append(openAs(colorId), {text(L"mine")});
  // The order of the ids decides whether the wire or its colour object is handled first. The
  // reference has to be restored either way.
  for (const ways::Ids& ids : {ways::Ids{id, colorId}, {colorId, id}}) {
    saveAndLoad(ids, kOldest);
    EXPECT_EQ(openAs<Wire>(id)->colorId(), colorId);
    EXPECT_EQ(openAs<Wire>(id)->color(), brick);
    EXPECT_EQ(acadData(openAs(colorId)), "mine");
  }
  ways::convert({id, colorId}, kOldest);
  EXPECT_EQ(acadData(openAs(colorId)), "DBColXD 1 C2FA0A0A Paints$Brick mine");
  EXPECT_EQ(openAs(colorId)->erase(), eOk); // as if an older program had removed it
  // With the colour object gone, the wire is left with its own group. This holds both the value
  // and the key "Paints$Brick", enough to restore the colour with its names.
  ways::writeAndRead({id}, kOldest);
  ways::compose({id}, kOldest);
  EXPECT_EQ(openAs<Wire>(id)->color(), brick);
}

TEST_F(EntityRoundTrip, dropsAColourObjectThatIsNone) {
  const WirePtr wire = add();
  EXPECT_EQ(wire->setColor(rgb(250, 10, 10, L"Brick")), eOk);
  // After the swap, the id that the wire refers to belongs to an object that is not a colour.
  // Loading must notice this and still give a usable colour, here index 1.
  openAs(wire->colorId())->swapIdWith(something());
  EXPECT_EQ(saveAndLoad(wire, {Via::kDwg})->color().colorIndex(), 1);
}

TEST_F(EntityRoundTrip, takesHatchesAndWarnsOfBrokenGroups) {
  const WirePtr wire = add();
  const KvDbObjectId first = something(), second = something();
  // Two groups are broken: RTLwPs is followed by text where a number is due, and RTTcAl ends after
  // its first number. Each gives a warning and stays in the data, and the groups after it are
  // still read. The hatch ids are accepted with and without braces and become persistent reactors.
  append(wire, {text(L"RTLwPs"), text(L"ASC_BOUNDS"), text(L"HATCH"), text(L"{", 1002), KvResBuf::newRb(1005, first),
                text(L"}", 1002), text(L"RTShadowFlags"), number(3), text(L"RTTcAl"), number(0), text(L"ASC_BOUNDS"),
                text(L"HATCH"), KvResBuf::newRb(1005, second)});
  ways::compose({wire->objectId()}, kOldest);
  EXPECT_EQ(wire->getPersistentReactors(), (KvDbObjectIdArray{first, second}));
  EXPECT_EQ(differences(wire, add()), "cast receive");
  EXPECT_EQ(acadData(wire), "RTLwPs RTTcAl 0");
  EXPECT_EQ(services.warnings.size(), 2u);
}

TEST_F(EntityRoundTrip, isNotHinderedByLockedLayers) {
  const KvDbObjectId id = add()->objectId();
  setNonDefaultProperties(openAs<Wire>(id));
  openAs<KvDbLayerTableRecord>(walls)->setIsLocked(true);
  services.setHonourLockedLayer(true);
  saveAndLoad(ways::Ids{id}, kOldest);
  // Opened for reading, because the lock is still honoured here and would refuse an open for
  // writing on that layer.
  EXPECT_EQ(openAs<Wire>(id, KvDb::kForRead)->lineWeight(), 35);
}
