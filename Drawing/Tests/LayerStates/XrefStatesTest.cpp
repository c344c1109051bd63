#include "DbDictionary.h"
#include "DbLayerState.h"
#include "ResBuf.h"
#include "DbXrecord.h"
#include "LyLayerFilterManager.h"
#include "XRef/TestXrefs.h"

namespace {

struct XrefStates : TestXrefs {
  using Manager = KvDbLayerStateManager;
  XrefStates() : states(database->getLayerStateManager()) {
    add<KvDbLayerTableRecord>(database->getLayerTableId(), L"Walls")->setColorIndex(6);
    const KvDbDatabasePtr site = newSite(1);
    const KvDbObjectId walls = KvDbSymUtil::getLayerId(L"Walls", site.get());
    openAs<KvDbLayerTableRecord>(walls)->setLinetypeObjectId(KvDbSymUtil::getLinetypeId(L"Spare", site));
    openAs<KvDbLayerTableRecord>(site->getLayerZeroId())->setColorIndex(4);
    site->setCLAYER(walls);
    KvDbLayerState::save(site, L"Night", Manager::kMaskAll);
    KvDbLayerState::save(site, L"Named", Manager::kMaskAll);
    // As some programs do, with the name and the id of the layer.
    const KvDbObjectId named =
        openAs<KvDbDictionary>(site->getLayerStateManager()->layerStatesDictionaryId())->getAt(L"Named");
    const KvResBufPtr items = KvResBuf::newRb(91, KvInt32(Manager::kMaskAll));
    for (const KvResBufPtr& item :
         {KvResBuf::newRb(8, L"Walls"), KvResBuf::newRb(330, walls), KvResBuf::newRb(62, KvInt16(3)),
          KvResBuf::newRb(8, L"Walls"), KvResBuf::newRb(90, KvInt32(9))})
      items->last()->setNext(item);
    EXPECT_EQ(openAs<KvDbXrecord>(named)->setFromRbChain(items), eOk);
    openAs<KvDbLayerTableRecord>(walls)->setLinetypeObjectId(KvDbSymUtil::getLinetypeId(L"Dashed", site));
    openAs<KvDbLayerTableRecord>(walls)->setColorIndex(2);
    site->setCLAYER(site->getLayerZeroId());
    write("Site", site);
  }
  std::string names(const KvDbDatabase* drawing) const {
    KvArray<KvString> found;
    (void)drawing->getLayerStateManager()->getLayerStateNames(found); // there may be none
    std::string text;
    for (const KvString& name : found) text += name.toUtf8() + " ";
    return text;
  }
  Manager* const states;
};

TEST_F(XrefStates, comeAndGoWithTheXrefAndChangeOnlyItsLayers) {
  const auto look = [&] { return names(database) + picture(); };
  std::vector<std::string> steps{look()};
  const auto step = [&](auto work) {
    database->startUndoRecord();
    work();
    steps.push_back(look());
  };
  step([&] { attachAndLoad("Site"); });
  EXPECT_EQ(names(database), "Site__Night Site__Named ");
  EXPECT_TRUE(states->isDependentLayerState(L"Site__Night"));
  KvArray<KvString> own;
  EXPECT_EQ(states->getLayerStateNames(own, true, false), eOk);
  EXPECT_TRUE(own.isEmpty());
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Site__Night"), eOk); });
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 1);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(layer(L"Site|Walls")->linetypeObjectId()), L"Site|Spare");
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Site__Named"), eOk); });
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 3);
  EXPECT_TRUE(layer(L"Site|Walls")->isOff());
  EXPECT_EQ(layer(L"Walls")->colorIndex(), 6);
  EXPECT_FALSE(layer(L"Walls")->isOff());
  EXPECT_EQ(layer(L"0")->colorIndex(), 7);
  EXPECT_EQ(database->getCLAYER(), database->getLayerZeroId());

  const std::string beforeSave = look();
  EXPECT_EQ(names(throughFile(database, {KvDb::kDwg, KvDb::vAC32})), "");
  EXPECT_EQ(look(), beforeSave);
  step([&] { KvDbXRefMan::unload(block("Site")); });
  EXPECT_EQ(names(database), "");
  step([&] { EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk); });
  EXPECT_EQ(names(database), "Site__Night Site__Named ");
  step([&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); });
  EXPECT_EQ(names(database), "");
  expectUndoneAndRedone(steps, look);
}

TEST_F(XrefStates, stayWhenItIsBound) {
  for (const bool inserted : {false, true}) {
    const std::string name = inserted ? "Inserted" : "Bound";
    std::filesystem::copy_file(folder / "Site.dwg", folder / (name + ".dwg"));
    attachAndLoad(name);
    EXPECT_EQ(KvDbXRefMan::bind(block(name), inserted), eOk);
    const KvString state = inserted ? L"Named" : L"Bound$0$Named";
    ASSERT_TRUE(states->hasLayerState(state)) << names(database);
    EXPECT_FALSE(states->isDependentLayerState(state));
    EXPECT_EQ(states->restoreLayerState(state), eOk);
    EXPECT_EQ(layer(inserted ? L"Walls" : L"Bound$0$Walls")->colorIndex(), 3);
    EXPECT_EQ(layer(L"Walls")->isOff(), inserted);
  }
}

TEST_F(XrefStates, areNotInsertedIntoOtherDrawings) {
  attachAndLoad("Site");
  KvDbLayerState::save(database, L"Own", Manager::kMaskAll);
  const KvDbDatabasePtr other = services.createDatabase();
  other->insert(L"Plan", database);
  EXPECT_EQ(names(other), "Own ");
}

TEST_F(XrefStates, filtersForXrefsAreGenerated) {
  attachAndLoad("Site");
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(kvlyGetLayerFilterManager(database)->load(root, current), eOk);
  ASSERT_EQ(root->getNestedFilters().size(), 3u);
  const KvLyLayerFilterPtr site = root->getNestedFilters()[2]->getNestedFilters()[0];
  EXPECT_EQ(site->name(), L"Site");
  EXPECT_TRUE(site->filter(layer(L"Site|Walls")));
  EXPECT_FALSE(site->filter(layer(L"Walls")));
  EXPECT_TRUE(root->getNestedFilters()[1]->filter(layer(L"Walls")));
}

} // namespace
