/*
 * Tests how the layer states of an attached drawing show up in the host drawing. The fixture
 * writes a drawing "Site" with two states and then changes its layers, so that a restore in the
 * host has a visible effect. The tests attach that file and follow the states through unloading,
 * loading, binding, renaming and detaching of the xref. They also check that such states stay out
 * of saved files, copies and imports until the user changes them. Most checks compare the list of
 * state names, which includes the order.
 */
#include "DbDictionary.h"
#include "DbLayerState.h"
#include "DbViewTable.h"
#include "ResBuf.h"
#include "DbXrecord.h"
#include "Dictionaries/DbXrecordImpl.h"
#include "LyLayerFilterManager.h"
#include "XRef/TestXrefs.h"

namespace {

struct XrefStates : TestXrefs {
  using Manager = KvDbLayerStateManager;
  XrefStates() : states(database->getLayerStateManager()) {
    // The host has a layer of the same name as the site, to show that restoring a state of the
    // xref leaves it alone.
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
    // Walls is listed twice, first by name and id with a colour, then by name alone with another
    // value. Both entries must reach the layer: the test below expects colour 3 and the layer
    // turned off.
    for (const KvResBufPtr& item :
         {KvResBuf::newRb(8, L"Walls"), KvResBuf::newRb(330, walls), KvResBuf::newRb(62, KvInt16(3)),
          KvResBuf::newRb(8, L"Walls"), KvResBuf::newRb(90, KvInt32(9))})
      items->last()->setNext(item);
    EXPECT_EQ(openAs<KvDbXrecord>(named)->setFromRbChain(items), eOk);
    // From here on the site differs from both states in linetype, colour and current layer, and is
    // written that way.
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
  // The name of the xref and two underscores are put before the state's own name, whereas layers
  // get a bar, as in "Site|Walls".
  EXPECT_EQ(names(database), "Site__Night Site__Named ");
  EXPECT_TRUE(states->isDependentLayerState(L"Site__Night"));
  KvArray<KvString> own;
  // The last argument leaves out the states that come from xrefs.
  EXPECT_EQ(states->getLayerStateNames(own, true, false), eOk);
  EXPECT_TRUE(own.isEmpty());
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Site__Night"), eOk); });
  // The colour from the time of saving is back; the file itself has 2.
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 1);
  EXPECT_EQ(KvDbSymUtil::getSymbolName(layer(L"Site|Walls")->linetypeObjectId()), L"Site|Spare");
  step([&] { EXPECT_EQ(states->restoreLayerState(L"Site__Named"), eOk); });
  EXPECT_EQ(layer(L"Site|Walls")->colorIndex(), 3);
  EXPECT_TRUE(layer(L"Site|Walls")->isOff());
  EXPECT_EQ(layer(L"Walls")->colorIndex(), 6);
  EXPECT_FALSE(layer(L"Walls")->isOff());
  // Layer 0 had colour 4 in the site and Walls was current there, but neither is carried over to
  // the host.
  EXPECT_EQ(layer(L"0")->colorIndex(), 7);
  EXPECT_EQ(database->getCLAYER(), database->getLayerZeroId());

  const std::string beforeSave = look();
  // States of the xref are not written to the file, and leaving them out must not remove them from
  // the open drawing.
  EXPECT_EQ(names(throughFile(database, {KvDb::kDwg, KvDb::vAC32})), "");
  EXPECT_EQ(look(), beforeSave);
  step([&] { KvDbXRefMan::unload(block("Site")); });
  EXPECT_EQ(names(database), "");
  step([&] { EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk); });
  EXPECT_EQ(names(database), "Site__Night Site__Named ");
  // Unloading and loading within one transaction form one undo step and must not leave the states
  // double or missing.
  step([&] {
    database->startTransaction();
    KvDbXRefMan::unload(block("Site"));
    EXPECT_EQ(KvDbXRefMan::load(block("Site")), eOk);
    database->endTransaction();
  });
  EXPECT_EQ(names(database), "Site__Night Site__Named ");
  step([&] { EXPECT_EQ(KvDbXRefMan::detach(block("Site")), eOk); });
  EXPECT_EQ(names(database), "");
  expectUndoneAndRedone(steps, look);
}

TEST_F(XrefStates, stayWhenItIsBound) {
  // The order matters: inserting merges the site's Walls into the host's own and then turns it
  // off, so the check of the own layer after plain binding has to come first.
  for (const bool inserted : {false, true}) {
    const std::string name = inserted ? "Inserted" : "Bound";
    // Each way needs a file of its own name, as the names of xref, layers and states follow from
    // it.
    std::filesystem::copy_file(folder / "Site.dwg", folder / (name + ".dwg"));
    attachAndLoad(name);
    const auto view = add<KvDbViewTableRecord>(database->getViewTableId(), inserted ? L"A" : L"B");
    view->setLayerState(wide(name) + L"__Named");
    // Renaming the xref renames its states, and the view has to follow there and back again.
    block(name)->setName(wide(name + "Site"));
    EXPECT_EQ(view->getLayerState(), wide(name) + L"Site__Named");
    block(name + "Site")->setName(wide(name));
    EXPECT_EQ(KvDbXRefMan::bind(block(name), inserted), eOk);
    // Insertion drops the prefix, while binding turns it into "Bound$0$", as with the names of
    // layers.
    const KvString state = inserted ? L"Named" : L"Bound$0$Named";
    EXPECT_EQ(view->getLayerState(), state);
    ASSERT_TRUE(states->hasLayerState(state)) << names(database);
    EXPECT_FALSE(states->isDependentLayerState(state));
    EXPECT_EQ(states->restoreLayerState(state), eOk);
    EXPECT_EQ(layer(inserted ? L"Walls" : L"Bound$0$Walls")->colorIndex(), 3);
    EXPECT_EQ(layer(L"Walls")->isOff(), inserted);
  }
}

TEST_F(XrefStates, areNotCopiedIntoOtherDrawings) {
  attachAndLoad("Site");
  KvDbLayerState::save(database, L"Own", Manager::kMaskAll);
  const KvDbDatabasePtr other = services.createDatabase();
  other->insert(L"Plan", database);
  // The xref's states belong to the attached file, so neither way of copying takes them along.
  EXPECT_EQ(names(other), "Own ");
  EXPECT_EQ(names(database->wblock()), "Own ");
}

TEST_F(XrefStates, importsBringNothingOfTheXref) {
  const KvDbDatabasePtr site = newSite();
  addShapeToDashed(site);
  // Replaces the file that the constructor has written under this name.
  write("Site", site);
  attachAndLoad("Site");
  KvDbLayerState::save(database, L"All", Manager::kMaskAll);
  const KvSmartPtr<KvStreamBuf> file = streamOf("");
  EXPECT_EQ(states->exportLayerState(L"All", file), eOk);
  // The export has left the position at the end. Once is enough, since the stream is read only in
  // the second round.
  file->rewind();
  // Keeps the exporting drawing alive while database, which picture() looks at, is set to a new
  // one in each round.
  const KvDbDatabasePtr plan = database;
  for (const bool fromFile : {false, true}) {
    database = services.createDatabase();
    Manager* const theirs = database->getLayerStateManager();
    EXPECT_EQ(fromFile ? theirs->importLayerState(file) : theirs->importLayerStateFromDb(L"All", plan), eOk);
    EXPECT_EQ(picture(), "Walls:7 ");
    KvArray<KvString> listed;
    EXPECT_EQ(theirs->getLayerStateLayers(listed, L"All"), eOk);
    EXPECT_TRUE(listed.contains(L"Site|Walls")); // for the case that the xref is attached later
  }
}

TEST_F(XrefStates, becomePartOfTheDrawingWhenTheUserChangesThem) {
  attachAndLoad("Site");
  // Each of these edits a state of the xref, and that alone must make it the drawing's own. The
  // first one gives the name in lower case, but the stored spelling is expected to stay.
  const std::function<KvResult()> changes[] = {
      [&] { return states->saveLayerState(L"site__night", Manager::kMaskAll); },
      [&] { return KvDbLayerState::saveGroup(database, L"Site__Night", {}, 1, 0, 1); },
      [&] { return states->setLayerStateDescription(L"Site__Night", L"dark"); },
      [&] { return states->removeLayerStateLayers(L"Site__Night", {L"Site|Walls"}); },
      [&] { return states->addLayerStateLayers(L"Site__Night", {database->getLayerZeroId()}); },
      [&] { return states->renameLayerState(L"Site__Night", L"Dark"); }};
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    // The change and the later unloading fall into one record, so a single undo brings back the
    // start for the next change.
    database->startUndoRecord();
    EXPECT_EQ(change(), eOk);
    // Only the last change, the renaming, leaves another name.
    const std::string changed = &change == std::end(changes) - 1 ? "Dark " : "Site__Night ";
    EXPECT_EQ(names(database), changed + "Site__Named ");
    // Just the changed state is written to the file and outlives the unloading; the untouched one
    // goes with the xref.
    EXPECT_EQ(names(throughFile(database, {KvDb::kDwg, KvDb::vAC32})), changed);
    KvDbXRefMan::unload(block("Site"));
    EXPECT_EQ(names(database), changed);
    database->undo();
    EXPECT_EQ(names(database), "Site__Night Site__Named ");
    EXPECT_TRUE(states->isDependentLayerState(L"Site__Night"));
  }
}

TEST_F(XrefStates, areRenamedWithTheXref) {
  attachAndLoad("Site");
  // The drawing's own state merely looks like one of the xref and must keep its name when the xref
  // is renamed.
  KvDbLayerState::save(database, L"Site__Mine", Manager::kMaskAll);
  database->startUndoRecord();
  block("Site")->setName(L"Plot");
  EXPECT_EQ(names(database), "Plot__Night Plot__Named Site__Mine ");
  // Reloading removes the xref's states and adds them again, so they now come after the own one.
  reload("Plot");
  EXPECT_EQ(names(database), "Site__Mine Plot__Night Plot__Named ");
  database->undo();
  EXPECT_EQ(names(database), "Site__Night Site__Named Site__Mine ");
}

TEST_F(XrefStates, aDamagedOneDoesNotPreventLoading) {
  const KvDbDatabasePtr site = newSite();
  for (const KvChar* name : {L"Bad", L"Good"}) KvDbLayerState::save(site, name, Manager::kMaskAll);
  const KvDbXrecordPtr bad =
      openAs<KvDbDictionary>(site->getLayerStateManager()->layerStatesDictionaryId())->getAt(L"Bad").safeOpenObject();
  // Writes straight into the stored bytes, since a chain of items could not express a value that
  // breaks off.
  const_cast<KvBinaryData&>(implOf<KvDbXrecordImpl>(bad)->items()).append(KvUInt8(80)); // an incomplete value
  write("Site", site);
  attachAndLoad("Site");
  // Only the damaged state is passed over. Those from the constructor are missing because the file
  // has been written anew.
  EXPECT_EQ(names(database), "Site__Good ");
}

TEST_F(XrefStates, filtersForXrefsAreGenerated) {
  attachAndLoad("Site");
  KvLyLayerFilterPtr root, current;
  EXPECT_EQ(kvlyGetLayerFilterManager(database)->load(root, current), eOk);
  // An ASSERT, as the lines below use fixed positions in this list.
  ASSERT_EQ(root->getNestedFilters().size(), 3u);
  // The third filter groups the xrefs, with one filter for each below it. That of Site accepts the
  // layers of the xref and not the host's layer of the same name.
  const KvLyLayerFilterPtr site = root->getNestedFilters()[2]->getNestedFilters()[0];
  EXPECT_EQ(site->name(), L"Site");
  EXPECT_TRUE(site->filter(layer(L"Site|Walls")));
  EXPECT_FALSE(site->filter(layer(L"Walls")));
  EXPECT_TRUE(root->getNestedFilters()[1]->filter(layer(L"Walls")));
}

} // namespace
