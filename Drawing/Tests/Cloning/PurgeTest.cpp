/*
 * Checks which of some candidates a drawing's purge reports as not needed, in its two forms. Given
 * a list, it keeps what has a hard reference from elsewhere, even from a fellow candidate, but not
 * from the object's own parts. Given a graph, it keeps what can be reached from objects that are
 * not candidates, so that those which need just one another can go together. The tests build
 * layers, blocks or records, tie them by references and compare the answers with the expected ids.
 * Purging erases nothing itself, so the same ids can be asked about again.
 */
#include "DbAnnotationScale.h"
#include "DbBlockReference.h"
#include "DbBlockTableRecord.h"
#include "DbDictionary.h"
#include "DbLayerTable.h"
#include "DbObjectIdGraph.h"
#include "DbPlotSettings.h"
#include "DbScale.h"
#include "DbViewport.h"
#include "DbVisualStyle.h"
#include "DbXrecord.h"
#include "Files.h"
#include "Growth.h"
#include "ResBuf.h"
#include "TestDrawing.h"
#include "XRefMan.h"
#include <map>
#include <random>

namespace {

class Purge : public TestDrawing {
protected:
  KvDbObjectId addLayer(const KvChar* name) {
    return addRecord<KvDbLayerTableRecord>(database->getLayerTableId(), name);
  }
  // Numbers must be unique within a drawing, or the new record would take the place of the older
  // one.
  KvDbObjectId addNamed(int number) {
    return openAs<KvDbDictionary>(database->getNamedObjectsDictionaryId())
        ->setAt(KvString().format(L"N%d", number), KvDbXrecord::createObject());
  }
  // The group code decides the strength of the reference: 340 is a hard pointer, 330 a soft one
  // and 360 hard ownership. Items are appended, so one record can refer to many objects.
  static void link(const KvDbObjectId& from, int code, const KvDbObjectId& to) {
    const KvResBufPtr item = KvResBuf::newRb(code);
    item->setObjectId(to);
    EXPECT_EQ(openAs<KvDbXrecord>(from)->appendRbChain(item), eOk);
  }
  KvDbObjectIdArray purged(KvDbObjectIdArray ids) const {
    database->purge(ids);
    return ids;
  }
  KvDbObjectIdArray purgedTogether(const KvDbObjectIdArray& ids) const {
    KvDbObjectIdGraph graph;
    for (const KvDbObjectId& id : ids) graph.addNode(KvDbObjectIdGraphNode::createObject(id));
    database->purge(graph);
    KvDbObjectIdArray left;
    for (const KvDbObjectId& id : ids)
      if (graph.findNode(id)) left.append(id);
    return left;
  }
  KvDbAnnotationScalePtr scaleNamed(const KvChar* name) const {
    return database->objectContextManager()->contextCollection(KVDB_ANNOTATIONSCALES_COLLECTION)->getContext(name);
  }
  KvDbObjectIdArray scales() const {
    KvDbObjectIdArray ids;
    const KvDbDictionaryPtr list = openAs<KvDbDictionary>(database->getScaleListDictionaryId(false), KvDb::kForRead);
    for (const KvDbDictionaryIterator& entry : *list) ids.append(entry.objectId());
    return ids;
  }
};

TEST_F(Purge, leavesWhatNeitherEntitiesNorSettingsNeed) {
  const KvDbObjectId used = addLayer(L"Used"), current = addLayer(L"Current"), idle = addLayer(L"Idle");
  const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door");
  KvDbBlockReferencePtr reference = KvDbBlockReference::createObject();
  reference->setBlockTableRecord(door);
  const KvDbObjectId placed = openAs<KvDbBlockTableRecord>(database->getModelSpaceId())->appendKvDbEntity(reference);
  EXPECT_EQ(reference->setLayer(used), eOk);
  reference.release();
  database->setCLAYER(current);
  const KvDbDatabasePtr other = services.createDatabase();
  const KvDbObjectIdArray all = {used,
                                 current,
                                 idle,
                                 door,
                                 database->getModelSpaceId(),
                                 database->activeViewportId(),
                                 {},
                                 other->getLayerZeroId()};
  // The null id and the layer of another drawing are dropped as well: the answer contains what can
  // be purged here, nothing else.
  EXPECT_TRUE(purged(all) == KvDbObjectIdArray{idle});
  EXPECT_TRUE(purgedTogether(all) == KvDbObjectIdArray{idle});

  database->startUndoRecord();
  // Without the reference, its layer and its block are free; undo brings both needs back.
  EXPECT_EQ(openAs(placed)->erase(), eOk);
  EXPECT_TRUE(purged(all) == (KvDbObjectIdArray{used, idle, door}));
  database->undo();
  openAs<KvDbLayerTable>(database->getLayerTableId(), KvDb::kForRead)->generateUsageData();
  EXPECT_TRUE(openAs<KvDbLayerTableRecord>(used)->isInUse());
  EXPECT_FALSE(openAs<KvDbLayerTableRecord>(idle)->isInUse());
  // The queries above must not have changed the drawing, as a change would discard what can be
  // redone, and the marks of their search have to be cleared.
  EXPECT_TRUE(database->hasRedo());
  for (const KvDbObjectId& id : {used, idle}) EXPECT_EQ(id->flags(kOwnedMark | kReferencedMark), 0u);
}

TEST_F(Purge, keepsTheVisualStylesOfPlots) {
  const KvDbDictionaryPtr styles = openAs<KvDbDictionary>(database->getVisualStyleDictionaryId(true));
  KvDbObjectIdArray all;
  for (const KvChar* name : {L"Of a viewport", L"Of a page setup", L"Idle"})
    all.append(styles->setAt(name, KvDbVisualStyle::createObject()));
  const KvDbViewportPtr viewport = KvDbViewport::createObject();
  openAs<KvDbBlockTableRecord>(database->getPaperSpaceId())->appendKvDbEntity(viewport);
  viewport->setShadePlot(KvDbViewport::kVisualStyle, all[0]);
  const KvDbPlotSettingsPtr setup = KvDbPlotSettings::createObject();
  setup->setPlotSettingsName(L"Shaded");
  setup->addToPlotSettingsDict(database);
  EXPECT_EQ(setup->setShadePlot(KvDbPlotSettings::kVisualStyle, all[1]), eOk);
  EXPECT_TRUE(purged(all) == KvDbObjectIdArray{all[2]});
  EXPECT_TRUE(purgedTogether(all) == KvDbObjectIdArray{all[2]});
}

// The drawing knows it by its name only.
TEST_F(Purge, keepsTheCurrentScaleOfModelSpace) {
  for (const KvChar* name : {L"1:1", L"1/4\" = 1'-0\""}) {
    // The scale is set for model space while that is current; the purge then runs with a paper
    // layout current, when it is not the scale of the active layout.
    database->setCurrentLayout(L"Model");
    database->setCANNOSCALE(scaleNamed(name));
    database->setCurrentLayout(L"Layout1");
    for (int i = 0; i < 2; ++i) {
      SCOPED_TRACE(testing::Message() << KvString(name).toUtf8() << (i ? ", read from a file" : ""));
      KvDbObjectIdArray all = scales(), expected = all;
      expected.remove(kvdbFindScale(database, name));
      // Guards the expectation itself: if the scale had not been found, nothing would be removed
      // and the test would ask for the wrong answer.
      EXPECT_EQ(expected.size(), all.size() - 1);
      all.append(database->getScaleListDictionaryId(false)); // with which the scale would be erased
      EXPECT_TRUE(purged(all) == expected);
      EXPECT_TRUE(purgedTogether(all) == expected);
      database = throughFile(database, {});
    }
  }
  const KvDbObjectId idle = addLayer(L"Idle"), user = addNamed(0), list = database->getScaleListDictionaryId(false);
  for (const KvDbObjectId& id : scales()) link(user, 340, id);
  EXPECT_TRUE(purged({list}).isEmpty()) << "also if something else needs all scales";
  // a list that is empty or missing stays so
  KvDbObjectIdArray erased = scales();
  erased.append(list);
  // Scales go one by one and the list last, so purge meets a shrinking, an empty and a missing
  // list. An unchanged next handle shows that it made no object to replace them.
  const KvDbHandle next = database->handseed();
  for (const KvDbObjectId& id : erased) {
    EXPECT_EQ(openAs(id)->erase(), eOk);
    EXPECT_TRUE(purged({idle}) == KvDbObjectIdArray{idle});
    EXPECT_TRUE(purgedTogether({idle}) == KvDbObjectIdArray{idle});
    EXPECT_EQ(database->handseed(), next);
  }
}

TEST_F(Purge, keepsTheOwnerOfWhatAKeptCandidateNeeds) {
  const KvDbObjectId user = addNamed(0), kept = addNamed(1), owner = addNamed(2);
  openAs(owner)->createExtensionDictionary();
  link(kept, 340, openAs(owner)->extensionDictionary());
  EXPECT_EQ(purgedTogether({kept, owner}).size(), 2u);
  // Now kept is needed from outside. It needs the extension dictionary, which would be erased with
  // its owner, so the owner must stay too; before, the two could go together.
  link(user, 340, kept);
  EXPECT_EQ(purgedTogether({kept, owner}).size(), 0u);
}

// Each dynamic block has data that point to it, in its extension dictionary. Those of a reference point to it, too.
TEST_F(Purge, leavesWhatOnlyItsOwnPartsNeed) {
  const KvDbObjectId door = addRecord<KvDbBlockTableRecord>(database->getBlockTableId(), L"Door"),
                     layer = addLayer(L"Doors"), user = addNamed(0);
  for (const KvDbObjectId& whole : {door, layer}) {
    openAs(whole)->createExtensionDictionary();
    const KvDbDictionaryPtr nested = KvDbDictionary::createObject();
    openAs<KvDbDictionary>(openAs(whole)->extensionDictionary())->setAt(L"Data", nested);
    link(nested->setAt(L"Whole", KvDbXrecord::createObject()), 340, whole);
  }
  KvUInt32 count = 0;
  database->countHardReferences({door}, &count);
  // The record inside the extension dictionary does count as a hard reference, yet it is a part of
  // the door and goes with it, so it must not keep the door.
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(purged({door, layer}).size(), 2u);
  EXPECT_EQ(purgedTogether({door, layer}).size(), 2u);
  link(user, 340, door);
  EXPECT_TRUE(purged({door, layer}) == KvDbObjectIdArray{layer});
  EXPECT_TRUE(purgedTogether({door, layer}) == KvDbObjectIdArray{layer});
}

TEST_F(Purge, agreesWithAPlainSearch) {
  constexpr int kObjects = 14, kCandidates = 11;
  std::mt19937 random(1);
  for (int round = 0; round < 30; ++round) {
    KvDbObjectIdArray ids;
    for (int i = 0; i < kObjects; ++i) ids.append(addNamed(round * kObjects + i));
    std::vector<std::pair<unsigned, unsigned>> needs;
    std::vector<KvUInt32> expected(kObjects), counted(kObjects);
    for (int n = 0; n < round; ++n) {
      const unsigned from = random() % kObjects, to = random() % kObjects, isHard = random() % 4 != 0;
      link(ids[from], isHard ? 340 : 330, ids[to]);
      if (isHard) needs.emplace_back(from, to);
      expected[to] += isHard;
    }
    database->countHardReferences(ids, counted.data());
    ASSERT_EQ(counted, expected);

    std::vector<bool> stays(kCandidates);
    // Objects 11 to 13 are not candidates, so they stay from the start, while 0 to 10 begin as
    // false.
    stays.resize(kObjects, true);
    // Each pass carries the need at least one link further. A path without repetition among 14
    // objects has at most 13 links, so 14 passes are enough.
    for (int pass = 0; pass < kObjects; ++pass)
      for (const auto& [from, to] : needs) stays[to] = stays[to] || stays[from];
    KvDbObjectIdArray alone, together;
    for (unsigned i = 0; i < kCandidates; ++i) {
      // Alone, a single hard reference saves a candidate, whoever holds it; together, it takes a
      // path from an object that stays.
      if (!expected[i]) alone.append(ids[i]);
      if (!stays[i]) together.append(ids[i]);
    }
    ids.resize(kCandidates);
    ASSERT_TRUE(purged(ids) == alone) << round;
    ASSERT_TRUE(purgedTogether(ids) == together) << round;
  }
}

TEST_F(Purge, followsLongChainsOfOwnersAndEndsOnTheirRings) {
  const KvDbObjectId needed = addLayer(L"Needed"), idle = addLayer(L"Idle"), first = addNamed(0);
  KvDbObjectId last = first;
  for (int i = 0; i < 20000; ++i) {
    const KvDbObjectId next = database->addKvDbObject(KvDbXrecord::createObject(), last);
    link(std::exchange(last, next), 360, next);
  }
  link(last, 360, first);
  // The sole need for the layer is at the end of 20000 owners, a great depth for a search that
  // calls itself per level, and the link back to the first would make a search without marks run
  // forever.
  link(last, 340, needed);
  EXPECT_TRUE(purged({needed, idle}) == KvDbObjectIdArray{idle});
}

TEST_F(Purge, isNotSlowedDownByManyXrefsThatNothingInserts) {
  constexpr int kMost = 800;
  std::map<int, KvDbObjectIdArray> xrefs;
  std::vector<KvDbDatabasePtr> drawings;
  // Made beforehand, so that the lambda below does little but purge. It looks up the lists by
  // count, so these counts must be those that isNotQuadratic calls it with.
  for (const int count : {kMost / 8, kMost}) {
    drawings.push_back(services.createDatabase());
    for (int i = 0; i < count; ++i) {
      const auto xref =
          KvDbXRefManExt::addNewXRefDefBlock(drawings.back(), L"site.dwg", KvString().format(L"site %d", i));
      for (const KvChar* layer : {L"Walls", L"Doors", L"Roof"}) KvDbXRefManExt::addNewXRefDependentLayer(xref, layer);
      xrefs[count].append(xref->objectId());
    }
  }
  EXPECT_TRUE(isNotQuadratic(kMost, [&](int count) {
    KvDbObjectIdArray ids = xrefs[count];
    ids[0].database()->purge(ids);
    EXPECT_EQ(ids.size(), static_cast<KvUInt32>(count));
  }));
}

} // namespace
